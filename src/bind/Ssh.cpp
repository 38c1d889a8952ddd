#include "ssh/api/Ssh.h"

#include "api/StringArray.h"
#include "bind/ssh.h"

namespace quarvel {

// Results that are a channel, or a count of bytes
constexpr int givesNumber = withAsync | succeedsUnlessNegative;

static constexpr Member own[] = {
    clientPort,
    property<&ClsSsh::get_CaretControl, &ClsSsh::put_CaretControl>("CaretControl"),
    property<&ClsSsh::get_ChannelOpenFailCode>("ChannelOpenFailCode"),
    property<&ClsSsh::get_ChannelOpenFailReason>("ChannelOpenFailReason"),
    property<&ClsSsh::get_MaxPacketSize, &ClsSsh::put_MaxPacketSize>("MaxPacketSize"),
    property<&ClsSsh::get_NumOpenChannels>("NumOpenChannels"),
    property<&ClsSsh::get_ReadTimeoutMs, &ClsSsh::put_ReadTimeoutMs>("ReadTimeoutMs"),
    property<&ClsSsh::get_ReqExecCharset, &ClsSsh::put_ReqExecCharset>("ReqExecCharset"),
    property<&ClsSsh::get_StderrToStdout, &ClsSsh::put_StderrToStdout>("StderrToStdout"),
    property<&ClsSsh::get_StripColorCodes, &ClsSsh::put_StripColorCodes>("StripColorCodes"),
    method<&ClsSsh::ChannelIsOpen>("ChannelIsOpen"),
    method<&ClsSsh::ChannelPoll>("ChannelPoll", givesNumber),
    method<&ClsSsh::ChannelRead>("ChannelRead", givesNumber),
    method<&ClsSsh::ChannelReadAndPoll>("ChannelReadAndPoll", givesNumber),
    method<&ClsSsh::ChannelReadAndPoll2>("ChannelReadAndPoll2", givesNumber),
    method<&ClsSsh::ChannelReceivedClose>("ChannelReceivedClose"),
    method<&ClsSsh::ChannelReceivedEof>("ChannelReceivedEof"),
    method<&ClsSsh::ChannelReceivedExitStatus>("ChannelReceivedExitStatus"),
    method<&ClsSsh::ChannelReceiveToClose>("ChannelReceiveToClose", withAsync),
    method<&ClsSsh::ChannelReceiveUntilMatch>("ChannelReceiveUntilMatch", withAsync),
    method<&ClsSsh::ChannelReceiveUntilMatchN>("ChannelReceiveUntilMatchN", withAsync),
    method<&ClsSsh::ChannelRelease>("ChannelRelease"),
    method<&ClsSsh::ChannelSendClose>("ChannelSendClose", withAsync),
    method<&ClsSsh::ChannelSendData>("ChannelSendData", withAsync),
    method<&ClsSsh::ChannelSendEof>("ChannelSendEof", withAsync),
    method<&ClsSsh::ChannelSendString>("ChannelSendString", withAsync),
    method<&ClsSsh::CheckConnection>("CheckConnection"),
    method<&ClsSsh::ClearTtyModes>("ClearTtyModes"),
    method<&ClsSsh::Connect>("Connect", withAsync),
    method<&ClsSsh::ConnectThroughSsh>("ConnectThroughSsh", withAsync),
    method<&ClsSsh::GetAuthMethods>("GetAuthMethods", withAsync),
    method<&ClsSsh::GetChannelExitStatus>("GetChannelExitStatus"),
    method<&ClsSsh::GetChannelNumber>("GetChannelNumber", succeedsUnlessNegative),
    method<&ClsSsh::GetChannelType>("GetChannelType"),
    method<&ClsSsh::GetReceivedData>("GetReceivedData"),
    method<&ClsSsh::GetReceivedDataN>("GetReceivedDataN"),
    method<&ClsSsh::GetReceivedNumBytes>("GetReceivedNumBytes", succeedsUnlessNegative),
    method<&ClsSsh::GetReceivedStderr>("GetReceivedStderr"),
    method<&ClsSsh::GetReceivedStderrText>("GetReceivedStderrText"),
    method<&ClsSsh::GetReceivedText>("GetReceivedText"),
    method<&ClsSsh::GetReceivedTextS>("GetReceivedTextS"),
    method<&ClsSsh::OpenCustomChannel>("OpenCustomChannel", givesNumber),
    method<&ClsSsh::OpenDirectTcpIpChannel>("OpenDirectTcpIpChannel", givesNumber),
    method<&ClsSsh::OpenSessionChannel>("OpenSessionChannel", givesNumber),
    method<&ClsSsh::PeekReceivedText>("PeekReceivedText"),
    method<&ClsSsh::QuickCmdCheck>("QuickCmdCheck", givesNumber),
    method<&ClsSsh::QuickCmdSend>("QuickCmdSend", givesNumber),
    method<&ClsSsh::QuickCommand>("QuickCommand", withAsync),
    method<&ClsSsh::QuickShell>("QuickShell", givesNumber),
    method<&ClsSsh::ReKey>("ReKey", withAsync),
    method<&ClsSsh::SendReqExec>("SendReqExec", withAsync),
    method<&ClsSsh::SendReqPty>("SendReqPty", withAsync),
    method<&ClsSsh::SendReqSetEnv>("SendReqSetEnv", withAsync),
    method<&ClsSsh::SendReqShell>("SendReqShell", withAsync),
    method<&ClsSsh::SendReqSignal>("SendReqSignal", withAsync),
    method<&ClsSsh::SendReqSubsystem>("SendReqSubsystem", withAsync),
    method<&ClsSsh::SendReqWindowChange>("SendReqWindowChange", withAsync),
    method<&ClsSsh::SendReqX11Forwarding>("SendReqX11Forwarding", withAsync),
    method<&ClsSsh::SendReqXonXoff>("SendReqXonXoff", withAsync),
    method<&ClsSsh::SetTtyMode>("SetTtyMode"),
    method<&ClsSsh::WaitForChannelMessage>("WaitForChannelMessage", givesNumber),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, sshLoginMembers, sshClientMembers, own);

extern constinit const ClassBinding sshBinding = classBinding<ClsSsh>("Ssh", members, withEvents | withTaskCaller);

}  // namespace quarvel
