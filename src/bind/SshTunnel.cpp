#include "ssh/api/SshTunnel.h"

#include "bind/ssh.h"
#include "ssh/api/Ssh.h"

namespace quarvel {

static constexpr Member own[] = {
    abortCurrent,
    property<&ClsSshTunnel::get_AcceptLog, &ClsSshTunnel::put_AcceptLog>("AcceptLog"),
    property<&ClsSshTunnel::get_AcceptLogPath, &ClsSshTunnel::put_AcceptLogPath>("AcceptLogPath"),
    property<&ClsSshTunnel::get_DestHostname, &ClsSshTunnel::put_DestHostname>("DestHostname"),
    property<&ClsSshTunnel::get_DestPort, &ClsSshTunnel::put_DestPort>("DestPort"),
    property<&ClsSshTunnel::get_DynamicPortForwarding, &ClsSshTunnel::put_DynamicPortForwarding>(
        "DynamicPortForwarding"),
    heartbeatMs,
    property<&ClsSshTunnel::get_InboundSocksPassword, &ClsSshTunnel::put_InboundSocksPassword>("InboundSocksPassword"),
    property<&ClsSshTunnel::get_InboundSocksUsername, &ClsSshTunnel::put_InboundSocksUsername>("InboundSocksUsername"),
    property<&ClsSshTunnel::get_IsAccepting>("IsAccepting"),
    property<&ClsSshTunnel::get_KeepAcceptLog, &ClsSshTunnel::put_KeepAcceptLog>("KeepAcceptLog"),
    property<&ClsSshTunnel::get_KeepTunnelLog, &ClsSshTunnel::put_KeepTunnelLog>("KeepTunnelLog"),
    property<&ClsSshTunnel::get_ListenBindIpAddress, &ClsSshTunnel::put_ListenBindIpAddress>("ListenBindIpAddress"),
    property<&ClsSshTunnel::get_ListenPort>("ListenPort"),
    // The local end of the connection to the server
    property<&_clsTcp::get_ClientIpAddress, &_clsTcp::put_ClientIpAddress>("OutboundBindIpAddress"),
    property<&_clsTcp::get_ClientPort, &_clsTcp::put_ClientPort>("OutboundBindPort"),
    property<&ClsSshTunnel::get_TunnelLog, &ClsSshTunnel::put_TunnelLog>("TunnelLog"),
    property<&ClsSshTunnel::get_TunnelLogPath, &ClsSshTunnel::put_TunnelLogPath>("TunnelLogPath"),
    uncommonOptions,
    method<&ClsSshTunnel::BeginAccepting>("BeginAccepting", withAsync),
    method<&ClsSshTunnel::CloseTunnel>("CloseTunnel"),
    method<&ClsSshTunnel::Connect>("Connect", withAsync),
    method<&ClsSshTunnel::ConnectThroughSsh>("ConnectThroughSsh", withAsync),
    method<&ClsSshTunnel::DisconnectAllClients>("DisconnectAllClients"),
    method<&ClsSshTunnel::GetCurrentState>("GetCurrentState"),
    method<&ClsSshTunnel::IsSshConnected>("IsSshConnected"),
    method<&ClsSshTunnel::StopAccepting>("StopAccepting"),
};
static constexpr auto members = together(socksMembers, httpProxyMembers, bufferMembers, sshLoginMembers, own);

extern constinit const ClassBinding sshTunnelBinding =
    classBinding<ClsSshTunnel>("SshTunnel", members, withEvents | withTaskCaller);

}  // namespace quarvel
