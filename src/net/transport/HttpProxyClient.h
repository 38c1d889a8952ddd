#pragma once

#include "net/transport/QuarvelSocket.h"

namespace quarvel {

// Reaches a host through the HTTP proxy of the settings, by CONNECT: the socket, which may have been connected before,
// is then the way to it. The proxy's challenge is answered with the settings' login, by Basic or NTLM. The flag says
// whether TLS is to follow. The time-out holds for each step, and is the socket's idle time-out.
bool httpProxyConnect(TextView host, int port, bool tls, QuarvelSocket& socket, const ConnectionSettings& settings,
                      uint32_t timeoutMs, const SocketParams& io, LogBase& log);

}  // namespace quarvel
