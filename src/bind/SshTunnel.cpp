#include "ssh/api/SshTunnel.h"

#include "bind/ssh.h"
#include "ssh/api/Ssh.h"

namespace quarvel {

// A port of this machine that leads to a network behind an SSH server: Connect, compare HostKeyFingerprint, log in, set
// DestHostname and DestPort, BeginAccepting. It works beside the program, until StopAccepting or the program's end.
static constexpr Member own[] = {
    abortCurrent,
    // What the port's side did, while KeepAcceptLog is on.
    property<&ClsSshTunnel::get_AcceptLog, &ClsSshTunnel::put_AcceptLog>("AcceptLog"),
    // A file for the same.
    property<&ClsSshTunnel::get_AcceptLogPath, &ClsSshTunnel::put_AcceptLogPath>("AcceptLogPath"),
    // Where the port leads, as the SSH server knows it: "localhost" is that server itself.
    property<&ClsSshTunnel::get_DestHostname, &ClsSshTunnel::put_DestHostname>("DestHostname"),
    property<&ClsSshTunnel::get_DestPort, &ClsSshTunnel::put_DestPort>("DestPort"),
    // True makes the port a SOCKS proxy, whose clients name their destinations. False at first: all go to DestHostname.
    property<&ClsSshTunnel::get_DynamicPortForwarding, &ClsSshTunnel::put_DynamicPortForwarding>(
        "DynamicPortForwarding"),
    heartbeatMs,
    // What clients have to show with DynamicPortForwarding. Empty: nothing.
    property<&ClsSshTunnel::get_InboundSocksPassword, &ClsSshTunnel::put_InboundSocksPassword>("InboundSocksPassword"),
    // Who may use the port with DynamicPortForwarding. Empty: everybody.
    property<&ClsSshTunnel::get_InboundSocksUsername, &ClsSshTunnel::put_InboundSocksUsername>("InboundSocksUsername"),
    // Whether the port takes clients.
    property<&ClsSshTunnel::get_IsAccepting>("IsAccepting"),
    property<&ClsSshTunnel::get_KeepAcceptLog, &ClsSshTunnel::put_KeepAcceptLog>("KeepAcceptLog"),
    property<&ClsSshTunnel::get_KeepTunnelLog, &ClsSshTunnel::put_KeepTunnelLog>("KeepTunnelLog"),
    // The address of this machine at which to listen. Empty: only programs of this machine get in. "0.0.0.0" lets
    // everybody in.
    property<&ClsSshTunnel::get_ListenBindIpAddress, &ClsSshTunnel::put_ListenBindIpAddress>("ListenBindIpAddress"),
    // That of BeginAccepting, also when the system has chosen it.
    property<&ClsSshTunnel::get_ListenPort>("ListenPort"),
    // The address of this machine from which to connect to the SSH server. Empty: the system's choice.
    property<&_clsTcp::get_ClientIpAddress, &_clsTcp::put_ClientIpAddress>("OutboundBindIpAddress"),
    // The port of this machine from which to connect to the SSH server. 0: the system's choice.
    property<&_clsTcp::get_ClientPort, &_clsTcp::put_ClientPort>("OutboundBindPort"),
    // What clients did, while KeepTunnelLog is on.
    property<&ClsSshTunnel::get_TunnelLog, &ClsSshTunnel::put_TunnelLog>("TunnelLog"),
    // A file for the same.
    property<&ClsSshTunnel::get_TunnelLogPath, &ClsSshTunnel::put_TunnelLogPath>("TunnelLogPath"),
    uncommonOptions,
    // Takes clients at this port of this machine; with 0 the system chooses one, which ListenPort tells. It does not
    // wait for them.
    method<&ClsSshTunnel::BeginAccepting>("BeginAccepting", withAsync),
    // Ends all clients. The port stays open until StopAccepting, and the connection until the next Connect, which may
    // lead elsewhere. The argument means nothing: it is done when this returns.
    method<&ClsSshTunnel::CloseTunnel>("CloseTunnel"),
    // The port is 22 for 0. Compare HostKeyFingerprint, then log in.
    method<&ClsSshTunnel::Connect>("Connect", withAsync),
    // Connects from the server of an Ssh object, which must have logged in there and has to stay connected.
    method<&ClsSshTunnel::ConnectThroughSsh>("ConnectThroughSsh", withAsync),
    // New ones can come. The argument means nothing: it is done when this returns.
    method<&ClsSshTunnel::DisconnectAllClients>("DisconnectAllClients"),
    // XML with each client and how much it has moved.
    method<&ClsSshTunnel::GetCurrentState>("GetCurrentState"),
    // Whether the SSH server is still there.
    method<&ClsSshTunnel::IsSshConnected>("IsSshConnected"),
    // Takes no new clients; those that are there go on. The argument means nothing: it is done when this returns.
    method<&ClsSshTunnel::StopAccepting>("StopAccepting"),
};
static constexpr auto members = together(socksMembers, httpProxyMembers, bufferMembers, sshLoginMembers, own);

extern constinit const ClassBinding sshTunnelBinding =
    classBinding<ClsSshTunnel>("SshTunnel", members, withEvents | withTaskCaller);

}  // namespace quarvel
