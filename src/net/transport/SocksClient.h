#pragma once

#include "net/transport/QuarvelSocket.h"

namespace quarvel {

// Reach a host through the SOCKS proxy of the settings: the socket, which may have been connected before, is then the
// way to it. The time-out holds for each step of the negotiation, and is the socket's idle time-out.
bool socks4Connect(TextView host, int port, QuarvelSocket& socket, const ConnectionSettings& settings,
                   uint32_t timeoutMs, const SocketParams& io, LogBase& log);
bool socks5Connect(TextView host, int port, QuarvelSocket& socket, const ConnectionSettings& settings,
                   uint32_t timeoutMs, const SocketParams& io, LogBase& log);

}  // namespace quarvel
