#include "ssh/api/SshTunnel.h"

#include "ssh/api/Ssh.h"

namespace quarvel {

ClsSshTunnel::ClsSshTunnel() = default;
ClsSshTunnel::~ClsSshTunnel() { m_tunnel->letGo(); }

// Properties

void ClsSshTunnel::getLog(const QuarvelLog& log, XString& out) {
    StringBuffer text;
    log.appendText(text);
    out.takeUtf8Sb(text);
}

void ClsSshTunnel::getLogPath(const QuarvelLog& log, XString& out) {
    StringBuffer path;
    log.getFilePath(path);
    out.takeUtf8Sb(path);
}

void ClsSshTunnel::put_IdleTimeoutMs(int ms) {
    _clsSshClient::put_IdleTimeoutMs(ms);
    set(&Settings::idleTimeoutMs, uint32_t(std::max(ms, 0)));
}

void ClsSshTunnel::put_KeepAcceptLog(bool keep) {
    m_tunnel->acceptLog.setKeep(keep);
    m_tunnel->acceptLog.setVerbose(keep);
}

void ClsSshTunnel::put_ListenBindIpAddress(const XString& address) {
    m_listenAddress.change([&](XString& own) { own = address; });
}

// Connecting

Ref<SshConnection> ClsSshTunnel::checkConnected(LogBase& log) {
    if (m_client.isConnected()) return m_client.connection();
    log.LogError("Not yet connected to the SSH tunnel.");
    return nullptr;
}

void ClsSshTunnel::adapt(SshClientSettings& settings) const {
    constexpr uint32_t keepAliveMs = 20'000;
    settings.triesAgain = false;
    settings.compressesLater = true;
    settings.keepAliveMs = log().hasOption("NoKeepAliveIgnoreMsg") ? 0 : keepAliveMs;
}

bool ClsSshTunnel::connect(const XString& hostname, int port, const ClsSsh* through, PeerCall& call) {
    // One that was closed, or lets nobody in, makes room.
    if (m_client.isConnected()) {
        if (!m_isClosed && m_client.isAuthenticated()) return fail(call.log(), "The SSH tunnel already exists.");
        m_tunnel->disconnectClients(call.log());
        m_client.disconnect(call.log());
    }
    const XString host = withoutScheme(hostname);
    if (port == 0) port = 22;
    if (!(through ? connectThrough(*through, host, port, call) : connectTo(host, port, call))) return false;
    m_isClosed = false;
    m_tunnel->tunnelLog.setVerbose(call.log().isVerbose());
    m_tunnel->serve(m_client.connection(), call.log());
    return true;
}

bool ClsSshTunnel::Connect(const XString& hostname, int port, ProgressEvent* progress) {
    PeerCall call(*this, "Connect_SshTunnel", progress);
    return call.finish(connect(hostname, port, nullptr, call));
}

bool ClsSshTunnel::ConnectThroughSsh(ClsSsh& ssh, const XString& hostname, int port, ProgressEvent* progress) {
    PeerCall call(*this, "ConnectThroughSsh_Tunnel", progress);
    return call.finish(connect(hostname, port, &ssh, call));
}

bool ClsSshTunnel::IsSshConnected() {
    const MethodFrame frame(*this, "IsSshConnected", MethodFrame::waiting);
    return m_client.isConnected();
}

void ClsSshTunnel::GetCurrentState(XString& out) {
    MethodFrame frame(*this, "GetCurrentState", MethodFrame::waiting);
    StringBuffer xml("<CurrentState>");
    m_tunnel->appendStateXml(xml, frame.log());
    xml.append("</CurrentState>");
    out.takeUtf8Sb(xml);
}

// The tunnel

bool ClsSshTunnel::BeginAccepting(int listenPort, ProgressEvent* progress) {
    PeerCall call(*this, "BeginAccepting", progress);
    LogBase& log = call.log();
    const Settings tunnel = m_tunnel->settings.snapshot();
    log.LogDataLong("listenPort", listenPort);
    log.LogDataBool("dynamicPortForwarding", tunnel.namesDestination);
    bool isReady = true;
    const auto require = [&](bool condition, const char* otherwise) {
        if (!condition) isReady = fail(log, otherwise);
        return condition;
    };
    require(!get_IsAccepting(), "Background thread for listening is already running or starting.");
    if (!tunnel.namesDestination) {
        const LogContextExitor context(log, "StaticPortForwarding");
        log.LogDataLong("destPort", tunnel.destPort);
        log.LogDataX("destHostname", tunnel.destHostname);
        const bool hasPort = require(tunnel.destPort != 0, "Invalid static destination port.");
        const bool hasHost =
            require(!tunnel.destHostname.isEmpty(), "Invalid static destination hostname or IP address.");
        if (!hasPort || !hasHost)
            log.LogInfo(
                "The solution is to either turn on DynamicPortForwarding, or set a static destination host and port.");
    }
    if (!checkConnected(log) || !isReady) return call.finish(false);

    ConnectionSettings where = settings();
    where.clientIpAddress = m_listenAddress.snapshot();
    if (where.clientIpAddress.isEmpty()) where.clientIpAddress.setFromUtf8("127.0.0.1");
    where.preferIpv6 = where.clientIpAddress.containsSubstringUtf8(":");
    if (!m_tunnel->listen(listenPort, where, call.io, log)) return call.finish(false);
    m_listenPort = listenPort;
    log.LogInfo("Listen thread started.");
    log.LogDataLong("AllocatedListenPort", listenPort);
    return call.finish(true);
}

bool ClsSshTunnel::StopAccepting(bool) {
    MethodFrame frame(*this, "StopAccepting", MethodFrame::waiting);
    frame.log().LogInfo(m_tunnel->stopListening(frame.log()) ? "Stopping listen thread..." : "Listen thread exited.");
    return frame.finish(true);
}

bool ClsSshTunnel::DisconnectAllClients(bool) {
    MethodFrame frame(*this, "DisconnectAllClients", MethodFrame::waiting);
    m_tunnel->disconnectClients(frame.log());
    return frame.finish(true);
}

bool ClsSshTunnel::CloseTunnel(bool) {
    MethodFrame frame(*this, "CloseTunnel", MethodFrame::waiting);
    m_tunnel->stopServing(frame.log());
    m_isClosed = true;
    return frame.finish(true);
}

}  // namespace quarvel
