#include "http/rest/RestExchange.h"

namespace quarvel {

bool RestExchange::connect(TextView host, int port, bool tls, bool autoReconnect, const SocketParams& io,
                           LogBase& log) {
    LogContextExitor context(log, "restConnect");
    const RestConnection::Work work(m_connection, io);
    std::string_view name = host;
    for (std::string_view scheme : {"https://", "http://"})
        if (name.starts_with(scheme)) name.remove_prefix(scheme.size());
    request.header.removeMimeField("Host", true);
    RestEndpoint to;
    to.host.setString(name);
    to.port = port;
    to.tls = tls;
    to.autoReconnect = autoReconnect;
    m_connection.setEndpoint(std::move(to));
    return m_connection.open(connectionSettings, idleTimeoutMs, false, io, log);
}

bool RestExchange::useConnection(Ref<Socket2> connection, const RestEndpoint& endpoint, LogBase& log) {
    LogContextExitor context(log, "useConnection");
    m_connection.setEndpoint(endpoint);
    m_connection.adopt(std::move(connection));
    log.LogDataSb("connectHostname", endpoint.host);
    log.LogDataLong("connectPort", endpoint.port);
    log.LogDataBool("connectTls", endpoint.tls);
    return bool(m_connection.get());
}

void RestExchange::disconnect(uint32_t maxWaitMs, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "disconnect");
    m_connection.disconnect(maxWaitMs, monitor, log);
}

}  // namespace quarvel
