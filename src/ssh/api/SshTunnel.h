#pragma once

#include "ssh/api/SshClientBase.h"
#include "ssh/client/TunnelServer.h"

namespace quarvel {

class ClsSsh;

// Lets the programs of this machine reach a network behind an SSH server, by a port of this machine that leads to one
// place there, or to any that a client names by SOCKS. The clients are served beside the program, and go on when it
// lets go of the object.
class ClsSshTunnel final : public _clsSshClient {
public:
    ClsSshTunnel();
    ~ClsSshTunnel() override;

    void get_AcceptLog(XString& out) const { getLog(m_tunnel->acceptLog, out); }
    void put_AcceptLog(const XString& text) { m_tunnel->acceptLog.clearLog(text); }
    void get_AcceptLogPath(XString& out) const { getLogPath(m_tunnel->acceptLog, out); }
    void put_AcceptLogPath(const XString& path) { m_tunnel->acceptLog.setFilePath(path); }
    void get_DestHostname(XString& out) const { get(&Settings::destHostname, out); }
    void put_DestHostname(const XString& host) { set(&Settings::destHostname, host); }
    int get_DestPort() const { return get(&Settings::destPort); }
    void put_DestPort(int port) { set(&Settings::destPort, port); }
    bool get_DynamicPortForwarding() const { return get(&Settings::namesDestination); }
    void put_DynamicPortForwarding(bool on) { set(&Settings::namesDestination, on); }
    void put_IdleTimeoutMs(int ms) override;
    void get_InboundSocksPassword(XString& out) const { get(&Settings::password, out); }
    void put_InboundSocksPassword(const XBurnAfterUsing& password) { set(&Settings::password, password); }
    void get_InboundSocksUsername(XString& out) const { get(&Settings::username, out); }
    void put_InboundSocksUsername(const XString& name) { set(&Settings::username, name); }
    bool get_IsAccepting() const { return m_tunnel->isListening(); }
    bool get_KeepAcceptLog() const { return m_tunnel->acceptLog.isKept(); }
    void put_KeepAcceptLog(bool keep);
    bool get_KeepTunnelLog() const { return m_tunnel->tunnelLog.isKept(); }
    void put_KeepTunnelLog(bool keep) { m_tunnel->tunnelLog.setKeep(keep); }
    // Empty: only this machine gets in.
    void get_ListenBindIpAddress(XString& out) const { out = m_listenAddress.snapshot(); }
    void put_ListenBindIpAddress(const XString& address);
    int get_ListenPort() const { return m_listenPort; }
    void get_TunnelLog(XString& out) const { getLog(m_tunnel->tunnelLog, out); }
    void put_TunnelLog(const XString& text) { m_tunnel->tunnelLog.clearLog(text); }
    void get_TunnelLogPath(XString& out) const { getLogPath(m_tunnel->tunnelLog, out); }
    void put_TunnelLogPath(const XString& path) { m_tunnel->tunnelLog.setFilePath(path); }

    bool Connect(const XString& hostname, int port, ProgressEvent* progress);
    bool ConnectThroughSsh(ClsSsh& ssh, const XString& hostname, int port, ProgressEvent* progress);
    bool IsSshConnected();
    void GetCurrentState(XString& out);

    bool BeginAccepting(int listenPort, ProgressEvent* progress);
    // These are done when they return, whether the program wants to wait for it or not.
    bool StopAccepting(bool waitForThreadExit);
    bool DisconnectAllClients(bool waitForThreads);
    bool CloseTunnel(bool waitForThreads);

private:
    using Settings = TunnelServer::Settings;
    template <class T>
    T get(T Settings::*field) const {
        return m_tunnel->settings.read([&](auto& all) { return all.*field; });
    }
    template <class Text>
    void get(Text Settings::*field, XString& out) const {
        m_tunnel->settings.read([&](auto& all) { out = all.*field; });
    }
    template <class T, class Value>
    void set(T Settings::*field, const Value& value) {
        m_tunnel->settings.change([&](auto& all) { all.*field = value; });
    }
    static void getLog(const QuarvelLog& log, XString& out);
    static void getLogPath(const QuarvelLog& log, XString& out);

    Ref<SshConnection> checkConnected(LogBase& log) override;
    void adapt(SshClientSettings& settings) const override;
    bool connect(const XString& hostname, int port, const ClsSsh* through, PeerCall& call);

    const Ref<TunnelServer> m_tunnel = makeRef<TunnelServer>();
    Guarded<XString> m_listenAddress;
    std::atomic<int> m_listenPort{0};
    std::atomic<bool> m_isClosed{false};  // by the program, though the connection is still there
};

}  // namespace quarvel
