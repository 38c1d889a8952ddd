#include "http/api/HttpResponse.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsHttpResponse::get_Body>("Body"),
    property<&ClsHttpResponse::get_BodyQP>("BodyQP"),
    property<&ClsHttpResponse::get_BodyStr>("BodyStr"),
    property<&ClsHttpResponse::get_Charset>("Charset"),
    property<&ClsHttpResponse::get_ContentLength>("ContentLength"),
    property<&ClsHttpResponse::get_DateStr>("DateStr"),
    property<&ClsHttpResponse::get_Domain>("Domain"),
    property<&ClsHttpResponse::get_FinalRedirectUrl>("FinalRedirectUrl"),
    property<&ClsHttpResponse::get_FullMime>("FullMime"),
    property<&ClsHttpResponse::get_Header>("Header"),
    property<&ClsHttpResponse::get_NumCookies>("NumCookies"),
    property<&ClsHttpResponse::get_NumHeaderFields>("NumHeaderFields"),
    property<&ClsHttpResponse::get_StatusCode>("StatusCode"),
    property<&ClsHttpResponse::get_StatusLine>("StatusLine"),
    property<&ClsHttpResponse::get_StatusText>("StatusText"),
    method<&ClsHttpResponse::GetBodyBd>("GetBodyBd"),
    method<&ClsHttpResponse::GetBodySb>("GetBodySb"),
    method<&ClsHttpResponse::GetCookieDomain>("GetCookieDomain"),
    method<&ClsHttpResponse::GetCookieExpiresStr>("GetCookieExpiresStr"),
    method<&ClsHttpResponse::GetCookieName>("GetCookieName"),
    method<&ClsHttpResponse::GetCookiePath>("GetCookiePath"),
    method<&ClsHttpResponse::GetCookieValue>("GetCookieValue"),
    method<&ClsHttpResponse::GetHeaderField>("GetHeaderField"),
    method<&ClsHttpResponse::GetHeaderFieldAttr>("GetHeaderFieldAttr"),
    method<&ClsHttpResponse::GetHeaderName>("GetHeaderName"),
    method<&ClsHttpResponse::GetHeaderValue>("GetHeaderValue"),
    method<&ClsHttpResponse::SaveBodyBinary>("SaveBodyBinary"),
    method<&ClsHttpResponse::SaveBodyText>("SaveBodyText"),
    method<&ClsHttpResponse::UrlEncParamValue>("UrlEncParamValue"),
};

extern constinit const ClassBinding httpResponseBinding =
    classBinding<ClsHttpResponse>("HttpResponse", members, withTaskResult);

}  // namespace quarvel
