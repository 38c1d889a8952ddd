#include <algorithm>

#include "net/conn/api/SocketCall.h"
#include "ssh/api/Ssh.h"
#include "ssh/api/SshKey.h"

namespace quarvel {

// Connections through an SSH server

bool ClsSocket::SshOpenTunnel(const XString& sshHostname, int sshPort, ProgressEvent* progress) {
    PeerCall call(*this, "SshOpenTunnel", progress);
    LogBase& log = call.log();
    const Busy connecting(m_connecting);
    m_lastMethodFailed = false;
    call.io.found.triedToConnect = true;  // ConnectFailReason speaks of what goes through the tunnel
    log.LogDataX("sshHostname", sshHostname);
    log.LogDataLong("port", sshPort);
    bool success = false;
    if (const ConnectionUse connection(*this, ConnectionUse::renewed, log); connection) {
        const ConnectionSettings settings = this->settings();
        connection->setTcpNoDelay(settings.tcpNoDelay, log);
        success = connection->sshTunnel(sshHostname, sshPort, settings, SocketParams(&call.monitor()), log);
        if (success) {
            connection->setKeepAlive(m_keepAlive);
            connection->logSocketOptions(log);
        } else {
            releaseConnection(&*connection);
        }
    }
    m_lastMethodFailed = !success;
    return call.finish(success);
}

bool ClsSocket::SshAuthenticatePw(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress) {
    Call call(*this, "SshAuthenticatePw", Call::sending, progress);
    return call.finish(call.begin() && call.connection->sshAuthenticatePw(login, password, call.io, call.log()));
}

bool ClsSocket::SshAuthenticatePk(const XString& login, ClsSshKey& key, ProgressEvent* progress) {
    Call call(*this, "SshAuthenticatePk", Call::sending, progress);
    _qvPublicKey held;
    return call.finish(call.begin() && key.copyKeyTo(held, call.log()) &&
                       call.connection->sshAuthenticatePk(login, held, call.io, call.log()));
}

Ref<ClsSocket> ClsSocket::SshOpenChannel(const XString& hostname, int port, bool ssl, int maxWaitMs,
                                         ProgressEvent* progress) {
    PeerCall call(*this, "SshOpenChannel", progress);
    const Busy connecting(m_connecting);
    call.io.found.triedToConnect = true;
    m_lastMethodFailed = true;
    const auto refuse = [&](const char* why) {
        call.log().LogError(why);
        call.finish(false);
        return Ref<ClsSocket>();
    };
    if (!getConnectionRef()) return refuse("No SSH tunnel for creating a new channel.");
    Ref<SshConnection> tunnel = getSshTransport();
    if (!tunnel) return refuse("Must be an SSH tunnel to create an SSH channel.");

    Ref<ClsSocket> socket = makeRef<ClsSocket>();
    socket->copySettings(*this);
    socket->m_link.change([&](Link& link) { link.connection = socket->makeConnection(std::move(tunnel)); });
    const SocketParams io(&call.monitor());
    const bool success =
        socket->clsSocketConnect(hostname, port, ssl, uint32_t(std::max(maxWaitMs, 0)), io, call.log());
    call.io.found.connectFailReason = io.found.connectFailReason;  // nobody can ask the other one
    m_lastMethodFailed = !success;
    return success ? socket : nullptr;
}

bool ClsSocket::SshCloseTunnel(ProgressEvent* progress) {
    Call call(*this, "SshCloseTunnel", Call::sending, progress);
    if (!call.begin()) return call.finish(false);
    call.connection->sshCloseTunnel(call.io, call.log());
    return call.finish(true);
}

bool ClsSocket::UseSsh(ClsSsh& ssh) {
    MethodFrame frame(*this, "UseSsh", MethodFrame::waiting);
    Ref<SshConnection> tunnel = ssh.getSshTransport();
    if (!tunnel) {
        frame.log().LogError("No SSH transport exists (the SSH object was not connected to an SSH server).");
        return frame.finish(false);
    }
    const ConnectionUse connection(*this, ConnectionUse::renewed, frame.log());
    if (!connection) return frame.finish(false);
    connection->setSshTunnel(std::move(tunnel));
    ssh.put_StderrToStdout(false);
    return frame.finish(true);
}

}  // namespace quarvel
