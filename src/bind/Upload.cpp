#include "http/api/Upload.h"

#include "bind/connection.h"

namespace quarvel {

static constexpr Member own[] = {
    bandwidthThrottleUp,
    clientIpAddress,
    preferIpv6,
    abortCurrent,
    property<&ClsUpload::get_ChunkSize, &ClsUpload::put_ChunkSize>("ChunkSize"),
    property<&ClsUpload::get_Expect100Continue, &ClsUpload::put_Expect100Continue>("Expect100Continue"),
    heartbeatMs,
    property<&ClsUpload::get_Hostname, &ClsUpload::put_Hostname>("Hostname"),
    property<&ClsUpload::get_IdleTimeoutMs, &ClsUpload::put_IdleTimeoutMs>("IdleTimeoutMs"),
    property<&ClsUpload::get_Login, &ClsUpload::put_Login>("Login"),
    property<&ClsUpload::get_NumBytesSent>("NumBytesSent"),
    property<&ClsUpload::get_Password, &ClsUpload::put_Password>("Password"),
    property<&ClsUpload::get_Path, &ClsUpload::put_Path>("Path"),
    percentDoneScale,
    property<&ClsUpload::get_PercentUploaded>("PercentUploaded"),
    property<&ClsUpload::get_Port, &ClsUpload::put_Port>("Port"),
    property<&ClsUpload::get_ProxyDomain, &ClsUpload::put_ProxyDomain>("ProxyDomain"),
    property<&ClsUpload::get_ProxyLogin, &ClsUpload::put_ProxyLogin>("ProxyLogin"),
    property<&ClsUpload::get_ProxyPassword, &ClsUpload::put_ProxyPassword>("ProxyPassword"),
    property<&ClsUpload::get_ProxyPort, &ClsUpload::put_ProxyPort>("ProxyPort"),
    property<&ClsUpload::get_ResponseBody>("ResponseBody"),
    property<&ClsUpload::get_ResponseBodyStr>("ResponseBodyStr"),
    property<&ClsUpload::get_ResponseHeader>("ResponseHeader"),
    property<&ClsUpload::get_ResponseStatus>("ResponseStatus"),
    property<&ClsUpload::get_Ssl, &ClsUpload::put_Ssl>("Ssl"),
    property<&ClsUpload::get_TotalUploadSize>("TotalUploadSize"),
    property<&ClsUpload::get_UploadInProgress>("UploadInProgress"),
    property<&ClsUpload::get_UploadSuccess>("UploadSuccess"),
    method<&ClsUpload::AbortUpload>("AbortUpload"),
    method<&ClsUpload::AddCustomHeader>("AddCustomHeader"),
    method<&ClsUpload::AddFileReference>("AddFileReference"),
    method<&ClsUpload::AddParam>("AddParam"),
    method<&ClsUpload::BeginUpload>("BeginUpload"),
    method<&ClsUpload::BlockingUpload>("BlockingUpload", withAsync),
    method<&ClsUpload::ClearFileReferences>("ClearFileReferences"),
    method<&ClsUpload::ClearParams>("ClearParams"),
    method<&ClsUpload::SleepMs>("SleepMs"),
    method<&ClsUpload::UploadToMemory>("UploadToMemory"),
};
static constexpr auto members = together(tlsMembers, own);

extern constinit const ClassBinding uploadBinding =
    classBinding<ClsUpload>("Upload", members, withEvents | withTaskCaller);

}  // namespace quarvel
