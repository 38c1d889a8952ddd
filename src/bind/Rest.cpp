#include "http/api/Rest.h"

#include "api/BinData.h"
#include "api/SecureString.h"
#include "api/StringBuilder.h"
#include "bind/connection.h"
#include "http/api/AuthAws.h"
#include "http/api/AuthAzure.h"
#include "http/api/AuthAzureAD.h"
#include "http/api/AuthGoogle.h"
#include "http/api/OAuth1.h"
#include "http/api/OAuth2.h"
#include "http/api/Url.h"
#include "json/api/JsonObject.h"
#include "net/conn/api/Socket.h"

namespace quarvel {

static constexpr Member members[] = {
    connectFailReason,
    connectTimeoutMs,
    property<&ClsRest::get_AllowHeaderFolding, &ClsRest::put_AllowHeaderFolding>("AllowHeaderFolding"),
    property<&ClsRest::get_AllowHeaderQB, &ClsRest::put_AllowHeaderQB>("AllowHeaderQB"),
    property<&ClsRest::get_Authorization, &ClsRest::put_Authorization>("Authorization"),
    property<&ClsRest::get_DebugMode, &ClsRest::put_DebugMode>("DebugMode"),
    heartbeatMs,
    property<&ClsRest::get_Host, &ClsRest::put_Host>("Host"),
    property<&ClsRest::get_IdleTimeoutMs, &ClsRest::put_IdleTimeoutMs>("IdleTimeoutMs"),
    property<&ClsRest::get_LastRequestHeader>("LastRequestHeader"),
    property<&ClsRest::get_LastRequestStartLine>("LastRequestStartLine"),
    property<&ClsRest::get_NumResponseHeaders>("NumResponseHeaders"),
    property<&ClsRest::get_PartSelector, &ClsRest::put_PartSelector>("PartSelector"),
    property<&ClsRest::get_PercentDoneOnSend, &ClsRest::put_PercentDoneOnSend>("PercentDoneOnSend"),
    property<&ClsRest::get_ResponseHeader>("ResponseHeader"),
    property<&ClsRest::get_ResponseStatusCode>("ResponseStatusCode"),
    property<&ClsRest::get_ResponseStatusText>("ResponseStatusText"),
    property<&ClsRest::get_StreamNonChunked, &ClsRest::put_StreamNonChunked>("StreamNonChunked"),
    uncommonOptions,
    method<&ClsRest::AddHeader>("AddHeader"),
    method<&ClsRest::AddMwsSignature>("AddMwsSignature"),
    method<&ClsRest::AddPathParam>("AddPathParam"),
    method<&ClsRest::AddQueryParam>("AddQueryParam"),
    method<&ClsRest::AddQueryParamSb>("AddQueryParamSb"),
    method<&ClsRest::AddQueryParams>("AddQueryParams"),
    method<&ClsRest::ClearAuth>("ClearAuth"),
    method<&ClsRest::ClearAllHeaders>("ClearAllHeaders"),
    method<&ClsRest::ClearAllParts>("ClearAllParts"),
    method<&ClsRest::ClearAllPathParams>("ClearAllPathParams"),
    method<&ClsRest::ClearAllQueryParams>("ClearAllQueryParams"),
    method<&ClsRest::ClearResponseBodyStream>("ClearResponseBodyStream"),
    method<&ClsRest::Connect>("Connect", withAsync),
    method<&ClsRest::Disconnect>("Disconnect", withAsync),
    method<&ClsRest::FullRequestBd>("FullRequestBd", withAsync),
    method<&ClsRest::FullRequestBinary>("FullRequestBinary", withAsync),
    method<&ClsRest::FullRequestFormUrlEncoded>("FullRequestFormUrlEncoded", withAsync),
    method<&ClsRest::FullRequestMultipart>("FullRequestMultipart", withAsync),
    method<&ClsRest::FullRequestNoBody>("FullRequestNoBody", withAsync),
    method<&ClsRest::FullRequestNoBodyBd>("FullRequestNoBodyBd", withAsync),
    method<&ClsRest::FullRequestNoBodySb>("FullRequestNoBodySb", withAsync),
    method<&ClsRest::FullRequestSb>("FullRequestSb", withAsync),
    method<&ClsRest::FullRequestStream>("FullRequestStream", withAsync),
    method<&ClsRest::FullRequestString>("FullRequestString", withAsync),
    method<&ClsRest::GetLastDebugRequest>("GetLastDebugRequest"),
    method<&ClsRest::LastJsonData>("LastJsonData"),
    method<&ClsRest::ReadRespBd>("ReadRespBd", withAsync),
    method<&ClsRest::ReadRespBodyBinary>("ReadRespBodyBinary", withAsync),
    method<&ClsRest::ReadRespBodyStream>("ReadRespBodyStream", withAsync),
    method<&ClsRest::ReadRespBodyString>("ReadRespBodyString", withAsync),
    method<&ClsRest::ReadRespSb>("ReadRespSb", withAsync),
    method<&ClsRest::ReadResponseHeader>("ReadResponseHeader", withAsync),
    method<&ClsRest::RedirectUrl>("RedirectUrl"),
    method<&ClsRest::RemoveHeader>("RemoveHeader"),
    method<&ClsRest::RemoveQueryParam>("RemoveQueryParam"),
    method<&ClsRest::ResponseHdrByName>("ResponseHdrByName"),
    method<&ClsRest::ResponseHdrName>("ResponseHdrName"),
    method<&ClsRest::ResponseHdrValue>("ResponseHdrValue"),
    method<&ClsRest::SendReqBd>("SendReqBd", withAsync),
    method<&ClsRest::SendReqBinaryBody>("SendReqBinaryBody", withAsync),
    method<&ClsRest::SendReqFormUrlEncoded>("SendReqFormUrlEncoded", withAsync),
    method<&ClsRest::SendReqMultipart>("SendReqMultipart", withAsync),
    method<&ClsRest::SendReqNoBody>("SendReqNoBody", withAsync),
    method<&ClsRest::SendReqSb>("SendReqSb", withAsync),
    method<&ClsRest::SendReqStreamBody>("SendReqStreamBody", withAsync),
    method<&ClsRest::SendReqStringBody>("SendReqStringBody", withAsync),
    method<&ClsRest::SetAuthAws>("SetAuthAws"),
    method<&ClsRest::SetAuthAzureAD>("SetAuthAzureAD"),
    method<&ClsRest::SetAuthAzureSas>("SetAuthAzureSas"),
    method<&ClsRest::SetAuthAzureStorage>("SetAuthAzureStorage"),
    method<&ClsRest::SetAuthBasic>("SetAuthBasic"),
    method<&ClsRest::SetAuthBasicSecure>("SetAuthBasicSecure"),
    method<&ClsRest::SetAuthGoogle>("SetAuthGoogle"),
    method<&ClsRest::SetAuthOAuth1>("SetAuthOAuth1"),
    method<&ClsRest::SetAuthOAuth2>("SetAuthOAuth2"),
    method<&ClsRest::SetMultipartBodyBd>("SetMultipartBodyBd"),
    method<&ClsRest::SetMultipartBodyBinary>("SetMultipartBodyBinary"),
    method<&ClsRest::SetMultipartBodySb>("SetMultipartBodySb"),
    method<&ClsRest::SetMultipartBodyStream>("SetMultipartBodyStream"),
    method<&ClsRest::SetMultipartBodyString>("SetMultipartBodyString"),
    method<&ClsRest::SetResponseBodyStream>("SetResponseBodyStream"),
    method<&ClsRest::UseConnection>("UseConnection"),
};

extern constinit const ClassBinding restBinding = classBinding<ClsRest>("Rest", members, withEvents | withTaskCaller);

}  // namespace quarvel
