#include "http/api/SocketEndpoint.h"

#include "ssh/transport/SshConnection.h"

namespace quarvel {

RestEndpoint endpointOf(const Ref<ClsSocket>& socket, bool autoReconnect, std::function<uint32_t()> mostMs) {
    const Ref<Socket2> connection = socket->getConnectionRef();
    const ClsSocket::Destination last = socket->lastDestination();
    RestEndpoint endpoint;
    endpoint.host.setString(last.hostname);
    // An IPv6 address has more than one colon.
    if (endpoint.host.countCharOccurrences(':') == 1) endpoint.host.chopAtFirstChar(':');
    endpoint.port = last.port;
    endpoint.tls = connection && connection->isTls();
    endpoint.inSshTunnel = connection && connection->getSshTunnel();
    endpoint.autoReconnect = autoReconnect;
    endpoint.viaHttpProxy = socket->settings().httpProxy.hasHttpProxy();
    endpoint.reopen = [socket, mostMs = std::move(mostMs)](const SocketParams& io, LogBase& log) {
        const ClsSocket::Destination to = socket->lastDestination();
        const bool connected = socket->clsSocketConnect(to.hostname, to.port, to.tls, mostMs(), io, log);
        return connected ? socket->getConnectionRef() : nullptr;
    };
    return endpoint;
}

bool useConnectionOnce(RestExchange& exchange, ClsSocket& socket, LogBase& log) {
    const RestEndpoint endpoint = endpointOf(Ref<ClsSocket>(&socket), false, [] { return 0u; });
    return exchange.useConnection(socket.getConnectionRef(), endpoint, log) ||
           fail(log, "Unable to use the connection.");
}

}  // namespace quarvel
