#pragma once

#include <functional>

#include "http/rest/RestExchange.h"
#include "net/conn/api/Socket.h"

namespace quarvel {

// Where an application's socket is connected, for a client that goes on with its connection. To connect anew, the
// socket does it, and waits no longer than it is told then.
RestEndpoint endpointOf(const Ref<ClsSocket>& socket, bool autoReconnect, std::function<uint32_t()> mostMs);

// For a single request over the connection that there is
bool useConnectionOnce(RestExchange& exchange, ClsSocket& socket, LogBase& log);

}  // namespace quarvel
