#include "ssh/api/Ssh.h"

#include "api/StringArray.h"
#include "bind/ssh.h"

namespace quarvel {

// Results that are a channel, or a count of bytes
constexpr int givesNumber = withAsync | succeedsUnlessNegative;

// Commands, shells and ports on an SSH server: Connect, compare HostKeyFingerprint, AuthenticatePk or AuthenticatePw,
// then QuickCommand. For more, OpenSessionChannel gives the number of a channel, to which most methods belong.
static constexpr Member own[] = {
    clientPort,
    // "^C" in texts to send becomes the key Ctrl+C, and so on. False at first.
    property<&ClsSsh::get_CaretControl, &ClsSsh::put_CaretControl>("CaretControl"),
    // Why the server opened no channel the last time. 1: it is not allowed. 2: the destination cannot be reached. 3: it
    // knows no such type. 4: it has no room. 0: it opened one.
    property<&ClsSsh::get_ChannelOpenFailCode>("ChannelOpenFailCode"),
    property<&ClsSsh::get_ChannelOpenFailReason>("ChannelOpenFailReason"),
    // The most bytes that the server may put into one message, for channels opened from now on. 8,192 at first.
    property<&ClsSsh::get_MaxPacketSize, &ClsSsh::put_MaxPacketSize>("MaxPacketSize"),
    // Those of others who share the connection count, too: Scp, tunnels, an SFtp behind it.
    property<&ClsSsh::get_NumOpenChannels>("NumOpenChannels"),
    // How long a method may wait for what it was called for. 0, as at first: for hours.
    property<&ClsSsh::get_ReadTimeoutMs, &ClsSsh::put_ReadTimeoutMs>("ReadTimeoutMs"),
    // The charset of commands. "ANSI", as at first, is UTF-8.
    property<&ClsSsh::get_ReqExecCharset, &ClsSsh::put_ReqExecCharset>("ReqExecCharset"),
    // True, as at first, puts error messages among the output. False keeps them for GetReceivedStderrText.
    property<&ClsSsh::get_StderrToStdout, &ClsSsh::put_StderrToStdout>("StderrToStdout"),
    // True, as at first, takes the colours of terminals out of texts.
    property<&ClsSsh::get_StripColorCodes, &ClsSsh::put_StripColorCodes>("StripColorCodes"),
    // False once either side has closed it, or the connection is lost. What has come can still be taken.
    method<&ClsSsh::ChannelIsOpen>("ChannelIsOpen"),
    // Waits this long for something new, and gives the number of bytes that are there to take; GetReceivedText takes
    // them. -2: nothing new yet, which is no failure, though a task's TaskSuccess is false. -1: nothing more will come.
    method<&ClsSsh::ChannelPoll>("ChannelPoll", givesNumber),
    // As ChannelPoll, but waits as long as ReadTimeoutMs says.
    method<&ClsSsh::ChannelRead>("ChannelRead", givesNumber),
    // Waits for the first bytes as long as IdleTimeoutMs says, then until nothing new has come for this long: it does
    // not return while a command goes on writing. The results are those of ChannelPoll.
    method<&ClsSsh::ChannelReadAndPoll>("ChannelReadAndPoll", givesNumber),
    // As ChannelReadAndPoll, and returns as soon as so many bytes are there.
    method<&ClsSsh::ChannelReadAndPoll2>("ChannelReadAndPoll2", givesNumber),
    // The server has closed it: its command or shell has ended.
    method<&ClsSsh::ChannelReceivedClose>("ChannelReceivedClose"),
    // The server sends no more output on it.
    method<&ClsSsh::ChannelReceivedEof>("ChannelReceivedEof"),
    // Whether GetChannelExitStatus has an answer. A command that was killed has none.
    method<&ClsSsh::ChannelReceivedExitStatus>("ChannelReceivedExitStatus"),
    // Collects all output until the server closes the channel, as it does when a command has ended. GetReceivedText
    // takes it.
    method<&ClsSsh::ChannelReceiveToClose>("ChannelReceiveToClose", withAsync),
    // Collects output until this text has come. "*" stands for anything between. What has come stays there for
    // GetReceivedText, also what is behind it.
    method<&ClsSsh::ChannelReceiveUntilMatch>("ChannelReceiveUntilMatch", withAsync),
    // As ChannelReceiveUntilMatch, for whichever of these texts comes first. Where one of them has a "*", begin those
    // without any by one: else they match nothing but all that has come.
    method<&ClsSsh::ChannelReceiveUntilMatchN>("ChannelReceiveUntilMatchN", withAsync),
    // Forgets a channel and what it has received. One that is still open is forgotten when it is closed.
    method<&ClsSsh::ChannelRelease>("ChannelRelease"),
    // Closes the channel. For a command that reads to the end of its input, ChannelSendEof is enough.
    method<&ClsSsh::ChannelSendClose>("ChannelSendClose", withAsync),
    method<&ClsSsh::ChannelSendData>("ChannelSendData", withAsync),
    // Nothing more will be sent on it. Programs such as cat or sort end by that.
    method<&ClsSsh::ChannelSendEof>("ChannelSendEof", withAsync),
    // Adds no line end: a shell starts a command at "\n".
    method<&ClsSsh::ChannelSendString>("ChannelSendString", withAsync),
    // As IsConnected.
    method<&ClsSsh::CheckConnection>("CheckConnection"),
    // Forgets what SetTtyMode has set, and that the key to erase is DEL.
    method<&ClsSsh::ClearTtyModes>("ClearTtyModes"),
    // The port is 22 for 0. The login comes next; compare HostKeyFingerprint before. Take an object for each server:
    // this ends the connection that there is, and a task that still waits for a thread would meet the new one.
    method<&ClsSsh::Connect>("Connect", withAsync),
    // Connects from the server of another object, which must have logged in there. That one has to stay connected.
    method<&ClsSsh::ConnectThroughSsh>("ConnectThroughSsh", withAsync),
    // How the server lets users log in, such as "publickey,password". Ask before the login, and connect again for it:
    // the question ends the connection.
    method<&ClsSsh::GetAuthMethods>("GetAuthMethods", withAsync),
    // What a command gave to exit; mostly, 0 means success. 0, too, while none has come: ChannelReceivedExitStatus.
    method<&ClsSsh::GetChannelExitStatus>("GetChannelExitStatus"),
    // Of the open channels; the first index is 0. -1: there is none.
    method<&ClsSsh::GetChannelNumber>("GetChannelNumber", succeedsUnlessNegative),
    // Such as "session". The first index is 0.
    method<&ClsSsh::GetChannelType>("GetChannelType"),
    // Takes all output that has come, as bytes.
    method<&ClsSsh::GetReceivedData>("GetReceivedData"),
    // Takes at most so many bytes; the rest stays.
    method<&ClsSsh::GetReceivedDataN>("GetReceivedDataN"),
    // What GetReceivedData would take now. -1: there is no such channel.
    method<&ClsSsh::GetReceivedNumBytes>("GetReceivedNumBytes", succeedsUnlessNegative),
    // Takes the error messages that have come. Without StderrToStdout = false, they are among the output.
    method<&ClsSsh::GetReceivedStderr>("GetReceivedStderr"),
    // As GetReceivedStderr, as text.
    method<&ClsSsh::GetReceivedStderrText>("GetReceivedStderrText"),
    // Takes all output that has come; "" when there is none. It waits for nothing: ChannelRead and its like do.
    method<&ClsSsh::GetReceivedText>("GetReceivedText"),
    // Takes the output up to this text and with it; "" while it has not come.
    method<&ClsSsh::GetReceivedTextS>("GetReceivedTextS"),
    // For servers with types of their own. The result is its number, or -1.
    method<&ClsSsh::OpenCustomChannel>("OpenCustomChannel", givesNumber),
    // Connects from the server to any host that it reaches. The result is the number of the channel to send and receive
    // on, or -1.
    method<&ClsSsh::OpenDirectTcpIpChannel>("OpenDirectTcpIpChannel", givesNumber),
    // For one command or shell: SendReqExec, SendReqShell or SendReqSubsystem comes next. The result is its number, or
    // -1.
    method<&ClsSsh::OpenSessionChannel>("OpenSessionChannel", givesNumber),
    // The output that has come, which stays there. It has the colours of terminals.
    method<&ClsSsh::PeekReceivedText>("PeekReceivedText"),
    // The channel of a command from QuickCmdSend that has ended since: its output and exit status can be taken. Each is
    // told once. -1: none has ended in this time. -2: there is none any more, or the connection is lost.
    method<&ClsSsh::QuickCmdCheck>("QuickCmdCheck", givesNumber),
    // Starts a command and does not wait for it, so that many run at once: QuickCmdCheck tells which has ended. The
    // result is its channel, or -1.
    method<&ClsSsh::QuickCmdSend>("QuickCmdSend", givesNumber),
    // Runs a command and gives its output, with the error messages among it. For its exit status take the steps one by
    // one: OpenSessionChannel, SendReqExec, ChannelReceiveToClose, GetChannelExitStatus. An empty charset is UTF-8.
    method<&ClsSsh::QuickCommand>("QuickCommand", withAsync),
    // Opens a shell on a channel, whose number it gives, or -1. Send lines by ChannelSendString, with "\n" behind each.
    method<&ClsSsh::QuickShell>("QuickShell", givesNumber),
    // Agrees on new keys; what else goes on is not disturbed. Servers do so by themselves now and then.
    method<&ClsSsh::ReKey>("ReKey", withAsync),
    // Runs a command on a session channel: one for each channel. It does not wait for its end.
    method<&ClsSsh::SendReqExec>("SendReqExec", withAsync),
    // Asks for a terminal, before SendReqShell or SendReqExec. The type is one such as "xterm" or "dumb"; 0 does for
    // the pixels.
    method<&ClsSsh::SendReqPty>("SendReqPty", withAsync),
    // Sets a variable for the command that comes next. Most servers refuse all but a few, such as LANG.
    method<&ClsSsh::SendReqSetEnv>("SendReqSetEnv", withAsync),
    // Starts the user's shell on a session channel.
    method<&ClsSsh::SendReqShell>("SendReqShell", withAsync),
    // Sends "TERM", "KILL", "INT" or another signal to the command. True says only that it was sent.
    method<&ClsSsh::SendReqSignal>("SendReqSignal", withAsync),
    // Starts a service that the server knows by name, such as "sftp".
    method<&ClsSsh::SendReqSubsystem>("SendReqSubsystem", withAsync),
    // Tells the terminal's new size.
    method<&ClsSsh::SendReqWindowChange>("SendReqWindowChange", withAsync),
    // Asks the server to offer a display. Nothing here shows one: what programs there draw is refused.
    method<&ClsSsh::SendReqX11Forwarding>("SendReqX11Forwarding", withAsync),
    // Always fails: only servers send that.
    method<&ClsSsh::SendReqXonXoff>("SendReqXonXoff", withAsync),
    // What a terminal does, for SendReqPty from now on: the name is that of stty, in upper case, with a V before those
    // of keys. "ECHO" 0 stops the echo; "VINTR" 3 is Ctrl+C.
    method<&ClsSsh::SetTtyMode>("SetTtyMode"),
    // The channel on which something new has come, for who reads many. -1: none in this time. -2: the connection is
    // lost.
    method<&ClsSsh::WaitForChannelMessage>("WaitForChannelMessage", givesNumber),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, sshLoginMembers, sshClientMembers, own);

extern constinit const ClassBinding sshBinding = classBinding<ClsSsh>("Ssh", members, withEvents | withTaskCaller);

}  // namespace quarvel
