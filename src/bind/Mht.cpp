#include "mail/api/Mht.h"

#include "bind/connection.h"

namespace quarvel {

static constexpr Member own[] = {
    connectTimeout,
    preferIpv6,
    requireSslCertVerify,
    useIEProxy,
    abortCurrent,
    property<&ClsMht::get_BaseUrl, &ClsMht::put_BaseUrl>("BaseUrl"),
    property<&ClsMht::get_DebugHtmlAfter, &ClsMht::put_DebugHtmlAfter>("DebugHtmlAfter"),
    property<&ClsMht::get_DebugHtmlBefore, &ClsMht::put_DebugHtmlBefore>("DebugHtmlBefore"),
    property<&ClsMht::get_DebugTagCleaning, &ClsMht::put_DebugTagCleaning>("DebugTagCleaning"),
    property<&ClsMht::get_EmbedImages, &ClsMht::put_EmbedImages>("EmbedImages"),
    property<&ClsMht::get_EmbedLocalOnly, &ClsMht::put_EmbedLocalOnly>("EmbedLocalOnly"),
    property<&ClsMht::get_FetchFromCache, &ClsMht::put_FetchFromCache>("FetchFromCache"),
    heartbeatMs,
    property<&ClsMht::get_IgnoreMustRevalidate, &ClsMht::put_IgnoreMustRevalidate>("IgnoreMustRevalidate"),
    property<&ClsMht::get_IgnoreNoCache, &ClsMht::put_IgnoreNoCache>("IgnoreNoCache"),
    property<&ClsMht::get_NoScripts, &ClsMht::put_NoScripts>("NoScripts"),
    property<&ClsMht::get_NtlmAuth, &ClsMht::put_NtlmAuth>("NtlmAuth"),
    property<&ClsMht::get_NumCacheLevels, &ClsMht::put_NumCacheLevels>("NumCacheLevels"),
    property<&ClsMht::get_NumCacheRoots>("NumCacheRoots"),
    property<&ClsMht::get_PreferMHTScripts, &ClsMht::put_PreferMHTScripts>("PreferMHTScripts"),
    property<&ClsMht::get_Proxy, &ClsMht::put_Proxy>("Proxy"),
    property<&ClsMht::get_HttpProxyUsername, &ClsMht::put_HttpProxyUsername>("ProxyLogin"),
    property<&ClsMht::get_HttpProxyPassword, &ClsMht::put_HttpProxyPassword>("ProxyPassword"),
    property<&ClsMht::get_ReadTimeout, &ClsMht::put_ReadTimeout>("ReadTimeout"),
    property<&ClsMht::get_UnpackDirect, &ClsMht::put_UnpackDirect>("UnpackDirect"),
    property<&ClsMht::get_UnpackUseRelPaths, &ClsMht::put_UnpackUseRelPaths>("UnpackUseRelPaths"),
    property<&ClsMht::get_UpdateCache, &ClsMht::put_UpdateCache>("UpdateCache"),
    property<&ClsMht::get_UseCids, &ClsMht::put_UseCids>("UseCids"),
    property<&ClsMht::get_UseFilename, &ClsMht::put_UseFilename>("UseFilename"),
    property<&ClsMht::get_UseInline, &ClsMht::put_UseInline>("UseInline"),
    property<&ClsMht::get_Login, &ClsMht::put_Login>("WebSiteLogin"),
    property<&ClsMht::get_LoginDomain, &ClsMht::put_LoginDomain>("WebSiteLoginDomain"),
    property<&ClsMht::get_Password, &ClsMht::put_Password>("WebSitePassword"),
    method<&ClsMht::AddCacheRoot>("AddCacheRoot"),
    method<&ClsMht::AddCustomHeader>("AddCustomHeader"),
    method<&ClsMht::AddExternalStyleSheet>("AddExternalStyleSheet"),
    method<&ClsMht::ClearCustomHeaders>("ClearCustomHeaders"),
    method<&ClsMht::ExcludeImagesMatching>("ExcludeImagesMatching"),
    method<&ClsMht::GetAndSaveEML>("GetAndSaveEML", withAsync),
    method<&ClsMht::GetAndSaveMHT>("GetAndSaveMHT", withAsync),
    method<&ClsMht::GetAndZipEML>("GetAndZipEML", withAsync),
    method<&ClsMht::GetAndZipMHT>("GetAndZipMHT", withAsync),
    method<&ClsMht::GetCacheRoot>("GetCacheRoot"),
    method<&ClsMht::GetEML>("GetEML", withAsync),
    method<&ClsMht::GetMHT>("GetMHT", withAsync),
    method<&ClsMht::HtmlToEML>("HtmlToEML", withAsync),
    method<&ClsMht::HtmlToEMLFile>("HtmlToEMLFile", withAsync),
    method<&ClsMht::HtmlToMHT>("HtmlToMHT", withAsync),
    method<&ClsMht::HtmlToMHTFile>("HtmlToMHTFile", withAsync),
    method<&ClsMht::RemoveCustomHeader>("RemoveCustomHeader"),
    method<&ClsMht::RestoreDefaults>("RestoreDefaults"),
    method<&ClsMht::UnpackMHT>("UnpackMHT"),
    method<&ClsMht::UnpackMHTString>("UnpackMHTString"),
};
static constexpr auto members = together(socksMembers, own);

extern constinit const ClassBinding mhtBinding = classBinding<ClsMht>("Mht", members, withEvents | withTaskCaller);

}  // namespace quarvel
