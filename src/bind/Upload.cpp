#include "http/api/Upload.h"

#include "bind/connection.h"

namespace quarvel {

// Sends files to a web server as a browser's form does: set Hostname and Path, AddFileReference, then BlockingUpload.
// Of any size.
static constexpr Member own[] = {
    bandwidthThrottleUp,
    clientIpAddress,
    preferIpv6,
    abortCurrent,
    // Has no effect.
    property<&ClsUpload::get_ChunkSize, &ClsUpload::put_ChunkSize>("ChunkSize"),
    // True, as at first, asks the server before it sends, so that a refusal comes early. False for servers that don't
    // answer that.
    property<&ClsUpload::get_Expect100Continue, &ClsUpload::put_Expect100Continue>("Expect100Continue"),
    heartbeatMs,
    // Without "https://" and path. Ssl and Path say these.
    property<&ClsUpload::get_Hostname, &ClsUpload::put_Hostname>("Hostname"),
    // How long the server may be silent. 30,000 at first.
    property<&ClsUpload::get_IdleTimeoutMs, &ClsUpload::put_IdleTimeoutMs>("IdleTimeoutMs"),
    // Sent at once, with Password, also in the clear where Ssl is false.
    property<&ClsUpload::get_Login, &ClsUpload::put_Login>("Login"),
    property<&ClsUpload::get_NumBytesSent>("NumBytesSent"),
    property<&ClsUpload::get_Password, &ClsUpload::put_Password>("Password"),
    property<&ClsUpload::get_Path, &ClsUpload::put_Path>("Path"),
    percentDoneScale,
    // Of the upload that is under way, also in a task.
    property<&ClsUpload::get_PercentUploaded>("PercentUploaded"),
    // 80 at first; Ssl needs 443.
    property<&ClsUpload::get_Port, &ClsUpload::put_Port>("Port"),
    // An HTTP proxy: its name or address. Empty: none. With Ssl it is the proxy that must speak TLS, and it sees all.
    property<&ClsUpload::get_ProxyDomain, &ClsUpload::put_ProxyDomain>("ProxyDomain"),
    property<&ClsUpload::get_ProxyLogin, &ClsUpload::put_ProxyLogin>("ProxyLogin"),
    property<&ClsUpload::get_ProxyPassword, &ClsUpload::put_ProxyPassword>("ProxyPassword"),
    // 80 at first.
    property<&ClsUpload::get_ProxyPort, &ClsUpload::put_ProxyPort>("ProxyPort"),
    // Of the last upload, also when it has failed.
    property<&ClsUpload::get_ResponseBody>("ResponseBody"),
    property<&ClsUpload::get_ResponseBodyStr>("ResponseBodyStr"),
    secret(property<&ClsUpload::get_ResponseHeader>("ResponseHeader")),
    // 0: there was no answer.
    property<&ClsUpload::get_ResponseStatus>("ResponseStatus"),
    // Speaks TLS.
    property<&ClsUpload::get_Ssl, &ClsUpload::put_Ssl>("Ssl"),
    // Bytes, with all that stands around the files.
    property<&ClsUpload::get_TotalUploadSize>("TotalUploadSize"),
    // False when the upload has ended, well or not: UploadSuccess.
    property<&ClsUpload::get_UploadInProgress>("UploadInProgress"),
    property<&ClsUpload::get_UploadSuccess>("UploadSuccess"),
    // Stops the upload that is under way.
    method<&ClsUpload::AbortUpload>("AbortUpload"),
    // A header field for the request. An empty value removes it.
    method<&ClsUpload::AddCustomHeader>("AddCustomHeader"),
    // name is that of the form's field. The file is read when it is sent.
    method<&ClsUpload::AddFileReference>("AddFileReference"),
    // A field of the form beside the files.
    method<&ClsUpload::AddParam>("AddParam"),
    // Connects, then sends beside your program. UploadInProgress tells when it is over.
    method<&ClsUpload::BeginUpload>("BeginUpload"),
    // True when all was sent and the server answered with status 200.
    method<&ClsUpload::BlockingUpload>("BlockingUpload", withAsync),
    method<&ClsUpload::ClearFileReferences>("ClearFileReferences"),
    method<&ClsUpload::ClearParams>("ClearParams"),
    sleepMs,
    // The whole request, as it would be sent. Nothing is sent.
    method<&ClsUpload::UploadToMemory>("UploadToMemory"),
};
static constexpr auto members = together(tlsMembers, own);

extern constinit const ClassBinding uploadBinding =
    classBinding<ClsUpload>("Upload", members, withEvents | withTaskCaller);

}  // namespace quarvel
