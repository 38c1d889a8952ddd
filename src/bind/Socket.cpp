#include "net/conn/api/Socket.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/connection.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "ssh/api/Ssh.h"
#include "ssh/api/SshKey.h"

namespace quarvel {

// Most members of a set act on its selected socket: "selected" and "ofSelected" mark them.
template <auto getter>
static constexpr Member selected(const char* name) {
    return propertyOf<&ClsSocket::socketForIo, getter>(name);
}
template <auto getter, auto setter>
static constexpr Member selected(const char* name) {
    return propertyOf<&ClsSocket::socketForIo, getter, setter>(name);
}
template <auto function>
static constexpr Member ofSelected(const char* name, int flags = plain) {
    return methodOf<&ClsSocket::socketForIo, function>(name, flags);
}

// A connection by TCP or TLS, as client (Connect) or server (BindAndListen, AcceptNextConnection). After TakeSocket an
// object stands for a set of them: SelectForReading waits for all, and most members act on the one that SelectorIndex
// names.
static constexpr Member own[] = {
    alpnProtocol,
    clientIpAddress,
    clientPort,
    connectFailReason,
    httpProxyForHttp,
    preferIpv6,
    sniHostname,
    abortCurrent,
    // Why the last AcceptNextConnection failed. 5: nobody came in time. 6: it was stopped. 20: BindAndListen comes
    // first. Others: LastErrorText.
    selected<&ClsSocket::get_AcceptFailReason>("AcceptFailReason"),
    selected<&ClsSocket::get_BandwidthThrottleDown, &ClsSocket::put_BandwidthThrottleDown>("BandwidthThrottleDown"),
    selected<&ClsSocket::get_BandwidthThrottleUp, &ClsSocket::put_BandwidthThrottleUp>("BandwidthThrottleUp"),
    // For SendCount and ReceiveCount alone, and the other way round than its name says: true, as at first, has the
    // lowest byte first.
    selected<&ClsSocket::get_BigEndian, &ClsSocket::put_BigEndian>("BigEndian"),
    selected<&ClsSocket::get_DebugLogFilePath, &ClsSocket::put_DebugLogFilePath>("DebugLogFilePath"),
    // Since StartTiming.
    selected<&ClsSocket::get_ElapsedSeconds>("ElapsedSeconds"),
    heartbeatMs,
    // Asks the network, too: a peer that has hung up is noticed.
    selected<&ClsSocket::get_IsConnected>("IsConnected"),
    // True, as at first, lets the system find out about a peer that is gone without a word. That takes hours.
    selected<&ClsSocket::get_KeepAlive, &ClsSocket::put_KeepAlive>("KeepAlive"),
    // Writes all that is sent and received into SessionLog.
    selected<&ClsSocket::get_KeepSessionLog, &ClsSocket::put_KeepSessionLog>("KeepSessionLog"),
    selected<&ClsSocket::get_LastErrorHtml>("LastErrorHtml"),
    selected<&ClsSocket::get_LastErrorText>("LastErrorText"),
    selected<&ClsSocket::get_LastErrorXml>("LastErrorXml"),
    // For methods whose result does not tell.
    selected<&ClsSocket::get_LastMethodFailed>("LastMethodFailed"),
    // BindAndListen takes clients by IPv6 instead of IPv4.
    property<&ClsSocket::get_PreferIpv6, &ClsSocket::put_PreferIpv6>("ListenIpv6"),
    // That of BindAndListen, also when the system has chosen it. 0: it does not listen.
    property<&ClsSocket::get_ListenPort>("ListenPort"),
    // This machine's end of the connection.
    selected<&ClsSocket::get_LocalIpAddress>("LocalIpAddress"),
    // This machine's end of the connection.
    selected<&ClsSocket::get_LocalPort>("LocalPort"),
    // How long a method waits for a peer that sends nothing. 0, as at first: for hours.
    selected<&ClsSocket::get_MaxReadIdleMs, &ClsSocket::put_MaxReadIdleMs>("MaxReadIdleMs"),
    // How long a method waits for a peer that takes nothing. 0, as at first: for hours.
    selected<&ClsSocket::get_MaxSendIdleMs, &ClsSocket::put_MaxSendIdleMs>("MaxSendIdleMs"),
    // An address of this machine, connected or not.
    property<&ClsSocket::get_MyIpAddress>("MyIpAddress"),
    // Certificates that the client has shown: its own, and those above it.
    property<&ClsSocket::get_NumReceivedClientCerts>("NumReceivedClientCerts"),
    // See TakeSocket.
    property<&ClsSocket::get_NumSocketsInSet>("NumSocketsInSet"),
    // How many issuers the server has named, when it asked for a client's certificate.
    property<&ClsSocket::get_NumSslAcceptableClientCAs>("NumSslAcceptableClientCAs"),
    // A number that no other Socket of the program has.
    selected<&ClsSocket::get_ObjectId>("ObjectId"),
    percentDoneScale,
    // How fast data come in. ResetPerf measures anew.
    property<&ClsSocket::get_RcvBytesPerSec>("RcvBytesPerSec"),
    // Why the last method that receives failed. 2: not connected. 5: nothing came in time. 6: it was stopped. 7 to 9:
    // the connection broke. 10: the peer has closed it. 12: another task is receiving. 0: it did not fail.
    selected<&ClsSocket::get_ReceiveFailReason>("ReceiveFailReason"),
    // The most bytes that are read at once; 4,096 at first. ReceiveBytes gives no more than that.
    selected<&ClsSocket::get_ReceivePacketSize, &ClsSocket::put_ReceivePacketSize>("ReceivePacketSize"),
    // Bytes since the connection was made, or since you set it to 0. From 2 GB on it is negative.
    selected<&ClsSocket::get_ReceivedCount, &ClsSocket::put_ReceivedCount>("ReceivedCount"),
    // What ReceiveByte, ReceiveInt16 and ReceiveInt32 have received.
    selected<&ClsSocket::get_ReceivedInt, &ClsSocket::put_ReceivedInt>("ReceivedInt"),
    // The peer's end of the connection.
    selected<&ClsSocket::get_RemoteIpAddress>("RemoteIpAddress"),
    // The peer's end of the connection.
    selected<&ClsSocket::get_RemotePort>("RemotePort"),
    // Which socket of a set the members act on: 0 is the first, -1 none. See TakeSocket.
    property<&ClsSocket::get_SelectorIndex, &ClsSocket::put_SelectorIndex>("SelectorIndex"),
    // The same among those that the last SelectForReading has found.
    property<&ClsSocket::get_SelectorReadIndex, &ClsSocket::put_SelectorReadIndex>("SelectorReadIndex"),
    // The same among those that the last SelectForWriting has found.
    property<&ClsSocket::get_SelectorWriteIndex, &ClsSocket::put_SelectorWriteIndex>("SelectorWriteIndex"),
    // How fast data go out. ResetPerf measures anew.
    property<&ClsSocket::get_SendBytesPerSec>("SendBytesPerSec"),
    // Why the last method that sends failed: the numbers are those of ReceiveFailReason.
    selected<&ClsSocket::get_SendFailReason>("SendFailReason"),
    // The most bytes that are handed to the system at once; 65,535 at first.
    selected<&ClsSocket::get_SendPacketSize, &ClsSocket::put_SendPacketSize>("SendPacketSize"),
    // See KeepSessionLog.
    secret(selected<&ClsSocket::get_SessionLog>("SessionLog")),
    // How SessionLog shows bytes: "esc", as at first, "hex", "base64" or others.
    selected<&ClsSocket::get_SessionLogEncoding, &ClsSocket::put_SessionLogEncoding>("SessionLogEncoding"),
    // True, as at first, listens at a port at once, though connections from before are not quite over there.
    selected<&ClsSocket::get_SoReuseAddr, &ClsSocket::put_SoReuseAddr>("SoReuseAddr"),
    // Whether AcceptNextConnection speaks TLS. InitSslServer sets it.
    selected<&ClsSocket::get_Ssl, &ClsSocket::put_Ssl>("Ssl"),
    // That of texts that are sent and received. "ansi", as at first, is UTF-8; what comes and is none is read as
    // windows-1252.
    selected<&ClsSocket::get_StringCharset, &ClsSocket::put_StringCharset>("StringCharset"),
    selected<&ClsSocket::get_TcpNoDelay, &ClsSocket::put_TcpNoDelay>("TcpNoDelay"),
    uncommonOptions,
    // Any text of yours.
    selected<&ClsSocket::get_UserData, &ClsSocket::put_UserData>("UserData"),
    selected<&ClsSocket::get_VerboseLogging, &ClsSocket::put_VerboseLogging>("VerboseLogging"),
    property<&ClsSocket::get_Version>("Version"),
    // Waits for the next caller, in milliseconds; 0: for hours. null: nobody came. After InitSslServer a caller has as
    // long to agree on TLS, but 3 seconds at least.
    ofSelected<&ClsSocket::AcceptNextConnection>("AcceptNextConnection", withAsync),
    // Before InitSslServer: callers must show a certificate of this authority, named as in "C=AT, O=Example, CN=Our
    // Root". Its own certificate must be in TrustedRoots, or come with the server's.
    method<&ClsSocket::AddSslAcceptableClientCaDn>("AddSslAcceptableClientCaDn"),
    // Takes clients at a port; with 0 the system chooses one, which ListenPort tells. So many may wait for
    // AcceptNextConnection. It listens at all addresses, unless ClientIpAddress names one.
    ofSelected<&ClsSocket::BindAndListen>("BindAndListen", withAsync),
    // Listens at any free port of the range and gives its number, or -1.
    ofSelected<&ClsSocket::BindAndListenPortRange>("BindAndListenPortRange", withAsync | succeedsUnlessNegative),
    // The text of a request for this URL, to send by SendString. Http does all of it.
    ofSelected<&ClsSocket::BuildHttpGetRequest>("BuildHttpGetRequest"),
    // 1: the connection takes data. 0: not in this time. -1: there is none.
    ofSelected<&ClsSocket::CheckWriteable>("CheckWriteable", withAsync | succeedsUnlessNegative),
    ofSelected<&ClsSocket::ClearSessionLog>("ClearSessionLog"),
    // Another object for the same connection.
    ofSelected<&ClsSocket::CloneSocket>("CloneSocket"),
    // Gives the peer this long to read to the end and close, too; 0 is 30 seconds. Tasks that use the connection end.
    method<&ClsSocket::Close>("Close", withAsync),
    // With ssl, by TLS: the server's certificate must name the host, unless RequireSslCertVerify is false. 0 waits for
    // hours. ConnectFailReason tells why it failed. Take an object for each server: a task that was started before
    // could meet this one.
    ofSelected<&ClsSocket::Connect>("Connect", withAsync),
    // Ends TLS and keeps the connection.
    ofSelected<&ClsSocket::ConvertFromSsl>("ConvertFromSsl", withAsync),
    // Starts TLS on a connection that is there: as server where it was accepted, else as client.
    ofSelected<&ClsSocket::ConvertToSsl>("ConvertToSsl", withAsync),
    // Forgets the addresses of names, for the whole process.
    method<&ClsSocket::DnsCacheClear>("DnsCacheClear"),
    // The IPv4 address of a name.
    ofSelected<&ClsSocket::DnsLookup>("DnsLookup", withAsync),
    // What this side has shown as a server.
    ofSelected<&ClsSocket::GetMyCert>("GetMyCert"),
    // What the client has shown. The first index is 0: its own.
    method<&ClsSocket::GetReceivedClientCert>("GetReceivedClientCert"),
    // An issuer that the server has named. The first index is 0.
    method<&ClsSocket::GetSslAcceptableClientCaDn>("GetSslAcceptableClientCaDn"),
    // What the server has shown.
    ofSelected<&ClsSocket::GetSslServerCert>("GetSslServerCert"),
    // Makes a listener speak TLS. Before BindAndListen. The certificate needs its private key: LoadPfxFile, say.
    ofSelected<&ClsSocket::InitSslServer>("InitSslServer"),
    // What the last method learned, for programs.
    method<&ClsSocket::LastJsonData>("LastJsonData"),
    // Whether something can be received, or a client accepted, without a wait.
    ofSelected<&ClsSocket::PollDataAvailable>("PollDataAvailable", withAsync | alwaysSucceeds),
    // As ReceiveBytes, added to what the object has.
    ofSelected<&ClsSocket::ReceiveBd>("ReceiveBd", withAsync),
    // As ReceiveBytesN, added to what the object has.
    ofSelected<&ClsSocket::ReceiveBdN>("ReceiveBdN", withAsync),
    // The number is then in ReceivedInt.
    ofSelected<&ClsSocket::ReceiveByte>("ReceiveByte", withAsync),
    // Waits for data and gives what has come, which may be part of what the peer sent, or several messages.
    // ReceiveBytesN, ReceiveUntilMatch and their like know where to stop.
    ofSelected<&ClsSocket::ReceiveBytes>("ReceiveBytes", withAsync),
    // As ReceiveBytes, as "base64", "hex" or in another encoding.
    ofSelected<&ClsSocket::ReceiveBytesENC>("ReceiveBytesENC", withAsync),
    // Waits until exactly so many have come.
    ofSelected<&ClsSocket::ReceiveBytesN>("ReceiveBytesN", withAsync),
    // As ReceiveBytes, added to a file.
    ofSelected<&ClsSocket::ReceiveBytesToFile>("ReceiveBytesToFile", withAsync),
    // A number of four bytes, as SendCount sends it. -1: it failed.
    ofSelected<&ClsSocket::ReceiveCount>("ReceiveCount", withAsync | succeedsUnlessNegative),
    // The number is then in ReceivedInt.
    ofSelected<&ClsSocket::ReceiveInt16>("ReceiveInt16", withAsync),
    // The number is then in ReceivedInt.
    ofSelected<&ClsSocket::ReceiveInt32>("ReceiveInt32", withAsync),
    // As ReceiveBytesN, as "base64", "hex" or in another encoding.
    ofSelected<&ClsSocket::ReceiveNBytesENC>("ReceiveNBytesENC", withAsync),
    // As ReceiveString, added to what the object has.
    ofSelected<&ClsSocket::ReceiveSb>("ReceiveSb", withAsync),
    // Waits for data and gives the text that has come, which may be part of what the peer sent. ReceiveToCRLF and
    // ReceiveUntilMatch know where to stop.
    ofSelected<&ClsSocket::ReceiveString>("ReceiveString", withAsync),
    // As ReceiveString, of at most so many bytes; the rest stays for the next call.
    ofSelected<&ClsSocket::ReceiveStringMaxN>("ReceiveStringMaxN", withAsync),
    // The text before this byte, such as 0, which is taken away.
    ofSelected<&ClsSocket::ReceiveStringUntilByte>("ReceiveStringUntilByte", withAsync),
    // A line with its end, "\r\n".
    ofSelected<&ClsSocket::ReceiveToCRLF>("ReceiveToCRLF", withAsync),
    // All up to this byte and with it.
    ofSelected<&ClsSocket::ReceiveUntilByte>("ReceiveUntilByte", withAsync),
    // As ReceiveUntilByte, added to what the object has.
    ofSelected<&ClsSocket::ReceiveUntilByteBd>("ReceiveUntilByteBd", withAsync),
    // The text up to this one and with it. What comes behind it stays for the next call. Who never sends it would fill
    // the memory: where strangers connect, set HeartbeatMs and have AbortCheck look at ReceivedCount, or beside a task
    // a timer that sets AbortCurrent.
    ofSelected<&ClsSocket::ReceiveUntilMatch>("ReceiveUntilMatch", withAsync),
    // For RcvBytesPerSec (true) or SendBytesPerSec.
    method<&ClsSocket::ResetPerf>("ResetPerf"),
    // Waits until sockets of the set have something to receive, or a client to accept, and gives their number:
    // SelectorReadIndex names each. 0: none in this time. -1: it failed.
    method<&ClsSocket::SelectForReading>("SelectForReading", withAsync | succeedsUnlessNegative),
    // Waits until sockets of the set take data, and gives their number: SelectorWriteIndex names each. 0: none in this
    // time. -1: it failed.
    method<&ClsSocket::SelectForWriting>("SelectForWriting", withAsync | succeedsUnlessNegative),
    // Sends so many bytes from an offset on, of which 0 is the first. A count of 0 means all behind it.
    ofSelected<&ClsSocket::SendBd>("SendBd", withAsync),
    // Sends a number from 0 to 255.
    ofSelected<&ClsSocket::SendByte>("SendByte", withAsync),
    // True when the system has taken all. Whether the peer has read them, only its answer tells.
    ofSelected<&ClsSocket::SendBytes>("SendBytes", withAsync),
    // Sends bytes that are given as "base64", "hex" or in another encoding.
    ofSelected<&ClsSocket::SendBytesENC>("SendBytesENC", withAsync),
    // A number of four bytes, for ReceiveCount. See BigEndian.
    ofSelected<&ClsSocket::SendCount>("SendCount", withAsync),
    ofSelected<&ClsSocket::SendInt16>("SendInt16", withAsync),
    ofSelected<&ClsSocket::SendInt32>("SendInt32", withAsync),
    ofSelected<&ClsSocket::SendSb>("SendSb", withAsync),
    // Adds no line end. See StringCharset.
    ofSelected<&ClsSocket::SendString>("SendString", withAsync),
    // Switches on a machine of the same network that waits for it. The broadcast address is one such as
    // "192.168.1.255"; the port is mostly 9.
    method<&ClsSocket::SendWakeOnLan>("SendWakeOnLan"),
    // For machines that want a password with it.
    method<&ClsSocket::SendWakeOnLan2>("SendWakeOnLan2"),
    method<&ClsSocket::SleepMs>("SleepMs"),
    // Logs in with a private key after SshOpenTunnel.
    ofSelected<&ClsSocket::SshAuthenticatePk>("SshAuthenticatePk", withAsync),
    // Logs in after SshOpenTunnel.
    ofSelected<&ClsSocket::SshAuthenticatePw>("SshAuthenticatePw", withAsync),
    // Closes the connection, too. A tunnel that others share stays for them.
    ofSelected<&ClsSocket::SshCloseTunnel>("SshCloseTunnel", withAsync),
    // Another connection through the tunnel, as an object of its own. 0 waits for hours.
    ofSelected<&ClsSocket::SshOpenChannel>("SshOpenChannel", withAsync),
    // Connects to an SSH server. After the login there, every Connect goes through it.
    ofSelected<&ClsSocket::SshOpenTunnel>("SshOpenTunnel", withAsync),
    // See ElapsedSeconds.
    method<&ClsSocket::StartTiming>("StartTiming"),
    // This object gets the connection of the other one, which has none then.
    method<&ClsSocket::TakeConnection>("TakeConnection"),
    // Adds the connection of the other object to a set, which this object stands for from then on. The other one has
    // none then.
    method<&ClsSocket::TakeSocket>("TakeSocket"),
    // Agrees on new keys; what else goes on is not disturbed.
    ofSelected<&ClsSocket::TlsRenegotiate>("TlsRenegotiate", withAsync),
    // Every Connect goes through the connection of an Ssh object that has logged in.
    method<&ClsSocket::UseSsh>("UseSsh"),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, tlsMembers, tlsPeerMembers, own);

extern constinit const ClassBinding socketBinding =
    classBinding<ClsSocket>("Socket", members, withEvents | withoutLog | withTaskCaller | withTaskResult);

}  // namespace quarvel
