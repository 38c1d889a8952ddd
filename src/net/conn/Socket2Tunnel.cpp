#include "net/conn/Socket2.h"
#include "net/transport/QuarvelSocket.h"
#include "ssh/transport/SshCarrier.h"
#include "ssh/transport/SshLogin.h"
#include "ssh/transport/SshTransport.h"

// A connection through an SSH server.

namespace quarvel {

Ref<SshConnection> Socket2::getSshTunnel() const {
    CritSecExitor lock(m_stackLock);
    return m_tunnel;
}

void Socket2::setSshTunnel(Ref<SshConnection> tunnel) {
    sockCloseNoLog(Closing::quick, 60);
    CritSecExitor lock(m_stackLock);
    std::swap(m_tunnel, tunnel);
}

bool Socket2::hasTunnel() const {
    CritSecExitor lock(m_stackLock);
    return m_tunnel || m_tunnelInMaking;
}

bool Socket2::sshTunnel(TextView host, int port, const ConnectionSettings& settings, const SocketParams& io,
                        LogBase& log) {
    LogContextExitor context(log, "sshTunnel");
    constexpr uint32_t keepAliveMs = 20'000;
    setSshTunnel(nullptr);
    const Ref<SshTransport> transport = makeRef<SshTransport>();
    transport->settings.hostname.setString(host);
    transport->settings.hostname.trim();
    transport->settings.port = port;
    transport->idleTimeoutMs = greetingMs(settings);
    log.LogDataUint32("tunnelIdleTimeoutMs", getIdleTimeoutMs());
    log.LogDataUint32("tunnelConnectTimeoutMs", settings.connectTimeoutMs);
    uint32_t closings;
    {
        CritSecExitor lock(m_stackLock);
        m_tunnelInMaking = transport;
        closings = m_closings;
    }
    const bool connected = transport->sshConnectAndSetup(settings, io, log);
    const Ref<SshConnection> tunnel = connected ? makeRef<SshConnection>(transport) : nullptr;
    CritSecExitor lock(m_stackLock);
    m_tunnelInMaking = nullptr;
    if (m_closings != closings) return failClosed(io, log);
    if (!connected) return false;
    tunnel->setKeepAliveMs(keepAliveMs);
    m_tunnel = tunnel;
    return true;
}

// For closing: wakes who connects to an SSH server, or waits for a channel.
void Socket2::endConnecting(LogBase& log) {
    Ref<SshTransport> inMaking;
    {
        CritSecExitor lock(m_stackLock);
        inMaking = m_tunnelInMaking;
    }
    if (inMaking) inMaking->end(log);
    if (const Ref<SshConnection> tunnel = getSshTunnel()) tunnel->packets().noticeChange();
}

bool Socket2::login(const char* failure, const char* lost, const SocketParams& io, LogBase& log,
                    const std::function<bool(SshConnection&)>& attempt) {
    io.initFlags();
    const Ref<SshConnection> tunnel = getSshTunnel();
    if (!tunnel) return fail(log, "No SSH connection established!");
    tunnel->packets().idleTimeoutMs = getIdleTimeoutMs();
    if (attempt(*tunnel)) return true;
    log.LogError(failure);
    return tunnel->packets().hasEnded() && fail(log, lost);
}

bool Socket2::sshAuthenticatePw(const XString& user, const XBurnAfterUsing& password, const SocketParams& io,
                                LogBase& log) {
    LogContextExitor context(log, "sshAuthenticatePw");
    return login("SSH password authentication failed.", "Socket connection lost.  Must reconnect with SSH server.", io,
                 log,
                 [&](SshConnection& tunnel) { return SshLogin(tunnel, io, log).sshAuthenticatePw(user, password); });
}

bool Socket2::sshAuthenticatePk(const XString& user, const _qvPublicKey& key, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sshAuthenticatePk");
    return login("SSH publickey authentication failed.", "Socket connection lost.", io, log,
                 [&](SshConnection& tunnel) { return SshLogin(tunnel, io, log).sshAuthenticatePk(user, key); });
}

// A tunnel that has ended stays, and fails what wants to go through it: nothing may go beside it unnoticed.
bool Socket2::sshOpenChannel(const Ref<SshConnection>& tunnel, TextView host, int port,
                             const ConnectionSettings& settings, const SocketParams& io, LogBase& log) {
    // Servers answer no request for a channel before that.
    if (tunnel->transport() && !tunnel->transport()->isLoggedIn())
        return fail(log, "No user has logged in at the SSH server.");
    const uint32_t closings = m_closings;
    const Ref<SshCarrier> carrier = SshCarrier::connect(tunnel, host, port, settings.connectTimeoutMs, io, log,
                                                        [this, closings] { return m_closings != closings; });
    if (!carrier) return m_closings != closings ? failClosed(io, log) : false;
    if (setTopUnlessClosed(carrier, closings)) return true;
    LogNull quiet;
    carrier->close(pollOnce, true, io, quiet);
    return failClosed(io, log);
}

void Socket2::sshCloseTunnel(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sshCloseTunnel");
    constexpr uint32_t longest = 1000;
    if (!hasTunnel()) return;  // a connection without one stays
    sockCloseNoLog(Closing::quick, 60);
    Ref<SshConnection> tunnel;
    {
        CritSecExitor lock(m_stackLock);
        std::swap(tunnel, m_tunnel);
    }
    if (!tunnel || tunnel->getRefCount() > 1) return;  // others use it
    (void)tunnel->sendDisconnect(longest, io, log);
    tunnel->packets().end(log);
}

}  // namespace quarvel
