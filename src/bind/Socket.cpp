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

static constexpr Member own[] = {
    alpnProtocol,
    clientIpAddress,
    clientPort,
    connectFailReason,
    httpProxyForHttp,
    preferIpv6,
    sniHostname,
    abortCurrent,
    selected<&ClsSocket::get_AcceptFailReason>("AcceptFailReason"),
    selected<&ClsSocket::get_BandwidthThrottleDown, &ClsSocket::put_BandwidthThrottleDown>("BandwidthThrottleDown"),
    selected<&ClsSocket::get_BandwidthThrottleUp, &ClsSocket::put_BandwidthThrottleUp>("BandwidthThrottleUp"),
    selected<&ClsSocket::get_BigEndian, &ClsSocket::put_BigEndian>("BigEndian"),
    selected<&ClsSocket::get_DebugLogFilePath, &ClsSocket::put_DebugLogFilePath>("DebugLogFilePath"),
    selected<&ClsSocket::get_ElapsedSeconds>("ElapsedSeconds"),
    heartbeatMs,
    selected<&ClsSocket::get_IsConnected>("IsConnected"),
    selected<&ClsSocket::get_KeepAlive, &ClsSocket::put_KeepAlive>("KeepAlive"),
    selected<&ClsSocket::get_KeepSessionLog, &ClsSocket::put_KeepSessionLog>("KeepSessionLog"),
    selected<&ClsSocket::get_LastErrorHtml>("LastErrorHtml"),
    selected<&ClsSocket::get_LastErrorText>("LastErrorText"),
    selected<&ClsSocket::get_LastErrorXml>("LastErrorXml"),
    selected<&ClsSocket::get_LastMethodFailed>("LastMethodFailed"),
    property<&ClsSocket::get_PreferIpv6, &ClsSocket::put_PreferIpv6>("ListenIpv6"),
    property<&ClsSocket::get_ListenPort>("ListenPort"),
    selected<&ClsSocket::get_LocalIpAddress>("LocalIpAddress"),
    selected<&ClsSocket::get_LocalPort>("LocalPort"),
    selected<&ClsSocket::get_MaxReadIdleMs, &ClsSocket::put_MaxReadIdleMs>("MaxReadIdleMs"),
    selected<&ClsSocket::get_MaxSendIdleMs, &ClsSocket::put_MaxSendIdleMs>("MaxSendIdleMs"),
    property<&ClsSocket::get_MyIpAddress>("MyIpAddress"),
    property<&ClsSocket::get_NumReceivedClientCerts>("NumReceivedClientCerts"),
    property<&ClsSocket::get_NumSocketsInSet>("NumSocketsInSet"),
    property<&ClsSocket::get_NumSslAcceptableClientCAs>("NumSslAcceptableClientCAs"),
    selected<&ClsSocket::get_ObjectId>("ObjectId"),
    percentDoneScale,
    property<&ClsSocket::get_RcvBytesPerSec>("RcvBytesPerSec"),
    selected<&ClsSocket::get_ReceiveFailReason>("ReceiveFailReason"),
    selected<&ClsSocket::get_ReceivePacketSize, &ClsSocket::put_ReceivePacketSize>("ReceivePacketSize"),
    selected<&ClsSocket::get_ReceivedCount, &ClsSocket::put_ReceivedCount>("ReceivedCount"),
    selected<&ClsSocket::get_ReceivedInt, &ClsSocket::put_ReceivedInt>("ReceivedInt"),
    selected<&ClsSocket::get_RemoteIpAddress>("RemoteIpAddress"),
    selected<&ClsSocket::get_RemotePort>("RemotePort"),
    property<&ClsSocket::get_SelectorIndex, &ClsSocket::put_SelectorIndex>("SelectorIndex"),
    property<&ClsSocket::get_SelectorReadIndex, &ClsSocket::put_SelectorReadIndex>("SelectorReadIndex"),
    property<&ClsSocket::get_SelectorWriteIndex, &ClsSocket::put_SelectorWriteIndex>("SelectorWriteIndex"),
    property<&ClsSocket::get_SendBytesPerSec>("SendBytesPerSec"),
    selected<&ClsSocket::get_SendFailReason>("SendFailReason"),
    selected<&ClsSocket::get_SendPacketSize, &ClsSocket::put_SendPacketSize>("SendPacketSize"),
    selected<&ClsSocket::get_SessionLog>("SessionLog"),
    selected<&ClsSocket::get_SessionLogEncoding, &ClsSocket::put_SessionLogEncoding>("SessionLogEncoding"),
    selected<&ClsSocket::get_SoReuseAddr, &ClsSocket::put_SoReuseAddr>("SoReuseAddr"),
    selected<&ClsSocket::get_Ssl, &ClsSocket::put_Ssl>("Ssl"),
    selected<&ClsSocket::get_StringCharset, &ClsSocket::put_StringCharset>("StringCharset"),
    selected<&ClsSocket::get_TcpNoDelay, &ClsSocket::put_TcpNoDelay>("TcpNoDelay"),
    uncommonOptions,
    selected<&ClsSocket::get_UserData, &ClsSocket::put_UserData>("UserData"),
    selected<&ClsSocket::get_VerboseLogging, &ClsSocket::put_VerboseLogging>("VerboseLogging"),
    property<&ClsSocket::get_Version>("Version"),
    // Waits for the next caller, in milliseconds; 0: for hours. null: nobody came. After InitSslServer a caller has as
    // long to agree on TLS, but 3 seconds at least.
    ofSelected<&ClsSocket::AcceptNextConnection>("AcceptNextConnection", withAsync),
    // Before InitSslServer: callers must show a certificate of this authority, named as in "C=AT, O=Example, CN=Our
    // Root". Its own certificate must be in TrustedRoots, or come with the server's.
    method<&ClsSocket::AddSslAcceptableClientCaDn>("AddSslAcceptableClientCaDn"),
    ofSelected<&ClsSocket::BindAndListen>("BindAndListen", withAsync),
    ofSelected<&ClsSocket::BindAndListenPortRange>("BindAndListenPortRange", withAsync | succeedsUnlessNegative),
    ofSelected<&ClsSocket::BuildHttpGetRequest>("BuildHttpGetRequest"),
    ofSelected<&ClsSocket::CheckWriteable>("CheckWriteable", withAsync | succeedsUnlessNegative),
    ofSelected<&ClsSocket::ClearSessionLog>("ClearSessionLog"),
    ofSelected<&ClsSocket::CloneSocket>("CloneSocket"),
    method<&ClsSocket::Close>("Close", withAsync),
    ofSelected<&ClsSocket::Connect>("Connect", withAsync),
    ofSelected<&ClsSocket::ConvertFromSsl>("ConvertFromSsl", withAsync),
    ofSelected<&ClsSocket::ConvertToSsl>("ConvertToSsl", withAsync),
    method<&ClsSocket::DnsCacheClear>("DnsCacheClear"),
    ofSelected<&ClsSocket::DnsLookup>("DnsLookup", withAsync),
    ofSelected<&ClsSocket::GetMyCert>("GetMyCert"),
    method<&ClsSocket::GetReceivedClientCert>("GetReceivedClientCert"),
    method<&ClsSocket::GetSslAcceptableClientCaDn>("GetSslAcceptableClientCaDn"),
    ofSelected<&ClsSocket::GetSslServerCert>("GetSslServerCert"),
    // Makes a listener speak TLS. Before BindAndListen. The certificate needs its private key: LoadPfxFile, say.
    ofSelected<&ClsSocket::InitSslServer>("InitSslServer"),
    method<&ClsSocket::LastJsonData>("LastJsonData"),
    ofSelected<&ClsSocket::PollDataAvailable>("PollDataAvailable", withAsync | alwaysSucceeds),
    ofSelected<&ClsSocket::ReceiveBd>("ReceiveBd", withAsync),
    ofSelected<&ClsSocket::ReceiveBdN>("ReceiveBdN", withAsync),
    ofSelected<&ClsSocket::ReceiveByte>("ReceiveByte", withAsync),
    ofSelected<&ClsSocket::ReceiveBytes>("ReceiveBytes", withAsync),
    ofSelected<&ClsSocket::ReceiveBytesENC>("ReceiveBytesENC", withAsync),
    ofSelected<&ClsSocket::ReceiveBytesN>("ReceiveBytesN", withAsync),
    ofSelected<&ClsSocket::ReceiveBytesToFile>("ReceiveBytesToFile", withAsync),
    ofSelected<&ClsSocket::ReceiveCount>("ReceiveCount", withAsync | succeedsUnlessNegative),
    ofSelected<&ClsSocket::ReceiveInt16>("ReceiveInt16", withAsync),
    ofSelected<&ClsSocket::ReceiveInt32>("ReceiveInt32", withAsync),
    ofSelected<&ClsSocket::ReceiveNBytesENC>("ReceiveNBytesENC", withAsync),
    ofSelected<&ClsSocket::ReceiveSb>("ReceiveSb", withAsync),
    ofSelected<&ClsSocket::ReceiveString>("ReceiveString", withAsync),
    ofSelected<&ClsSocket::ReceiveStringMaxN>("ReceiveStringMaxN", withAsync),
    ofSelected<&ClsSocket::ReceiveStringUntilByte>("ReceiveStringUntilByte", withAsync),
    ofSelected<&ClsSocket::ReceiveToCRLF>("ReceiveToCRLF", withAsync),
    ofSelected<&ClsSocket::ReceiveUntilByte>("ReceiveUntilByte", withAsync),
    ofSelected<&ClsSocket::ReceiveUntilByteBd>("ReceiveUntilByteBd", withAsync),
    ofSelected<&ClsSocket::ReceiveUntilMatch>("ReceiveUntilMatch", withAsync),
    method<&ClsSocket::ResetPerf>("ResetPerf"),
    method<&ClsSocket::SelectForReading>("SelectForReading", withAsync | succeedsUnlessNegative),
    method<&ClsSocket::SelectForWriting>("SelectForWriting", withAsync | succeedsUnlessNegative),
    ofSelected<&ClsSocket::SendBd>("SendBd", withAsync),
    ofSelected<&ClsSocket::SendByte>("SendByte", withAsync),
    ofSelected<&ClsSocket::SendBytes>("SendBytes", withAsync),
    ofSelected<&ClsSocket::SendBytesENC>("SendBytesENC", withAsync),
    ofSelected<&ClsSocket::SendCount>("SendCount", withAsync),
    ofSelected<&ClsSocket::SendInt16>("SendInt16", withAsync),
    ofSelected<&ClsSocket::SendInt32>("SendInt32", withAsync),
    ofSelected<&ClsSocket::SendSb>("SendSb", withAsync),
    ofSelected<&ClsSocket::SendString>("SendString", withAsync),
    method<&ClsSocket::SendWakeOnLan>("SendWakeOnLan"),
    method<&ClsSocket::SendWakeOnLan2>("SendWakeOnLan2"),
    method<&ClsSocket::SleepMs>("SleepMs"),
    ofSelected<&ClsSocket::SshAuthenticatePk>("SshAuthenticatePk", withAsync),
    ofSelected<&ClsSocket::SshAuthenticatePw>("SshAuthenticatePw", withAsync),
    ofSelected<&ClsSocket::SshCloseTunnel>("SshCloseTunnel", withAsync),
    ofSelected<&ClsSocket::SshOpenChannel>("SshOpenChannel", withAsync),
    ofSelected<&ClsSocket::SshOpenTunnel>("SshOpenTunnel", withAsync),
    method<&ClsSocket::StartTiming>("StartTiming"),
    method<&ClsSocket::TakeConnection>("TakeConnection"),
    method<&ClsSocket::TakeSocket>("TakeSocket"),
    ofSelected<&ClsSocket::TlsRenegotiate>("TlsRenegotiate", withAsync),
    method<&ClsSocket::UseSsh>("UseSsh"),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, tlsMembers, tlsPeerMembers, own);

extern constinit const ClassBinding socketBinding =
    classBinding<ClsSocket>("Socket", members, withEvents | withoutLog | withTaskCaller | withTaskResult);

}  // namespace quarvel
