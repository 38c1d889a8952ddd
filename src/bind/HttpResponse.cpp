#include "http/api/HttpResponse.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// A server's answer, whatever its status: StatusCode tells whether it is good, BodyStr is its text, Body its bytes.
static constexpr Member members[] = {
    // Uncompressed, if it came compressed; so is a file that the server calls "application/gzip".
    property<&ClsHttpResponse::get_Body>("Body"),
    // The bytes as quoted-printable text.
    property<&ClsHttpResponse::get_BodyQP>("BodyQP"),
    // By the charset that the answer names. A new string each time: keep a long one.
    property<&ClsHttpResponse::get_BodyStr>("BodyStr"),
    // "us-ascii" when the answer names none.
    property<&ClsHttpResponse::get_Charset>("Charset"),
    // As the server announced it, of the body as it came; 0 when it did not.
    property<&ClsHttpResponse::get_ContentLength>("ContentLength"),
    // When the server answered, as in "Thu, 02 Sep 2021 13:15:00 +0200". Without a word of it, now.
    property<&ClsHttpResponse::get_DateStr>("DateStr"),
    // The host that was asked first.
    property<&ClsHttpResponse::get_Domain>("Domain"),
    // Where the answer came from after redirects, or where one leads that was not followed. Empty: there was none.
    property<&ClsHttpResponse::get_FinalRedirectUrl>("FinalRedirectUrl"),
    // Header and body together.
    secret(property<&ClsHttpResponse::get_FullMime>("FullMime")),
    // The fields, without the status line.
    secret(property<&ClsHttpResponse::get_Header>("Header")),
    // Those that this answer sets.
    property<&ClsHttpResponse::get_NumCookies>("NumCookies"),
    property<&ClsHttpResponse::get_NumHeaderFields>("NumHeaderFields"),
    // As in 200 or 404.
    property<&ClsHttpResponse::get_StatusCode>("StatusCode"),
    // As in "HTTP/1.1 404 Not Found".
    property<&ClsHttpResponse::get_StatusLine>("StatusLine"),
    // As in "Not Found".
    property<&ClsHttpResponse::get_StatusText>("StatusText"),
    // Replaces the data.
    method<&ClsHttpResponse::GetBodyBd>("GetBodyBd"),
    // Appends the text.
    method<&ClsHttpResponse::GetBodySb>("GetBodySb"),
    // The first cookie is 0. null: there are not so many.
    method<&ClsHttpResponse::GetCookieDomain>("GetCookieDomain"),
    // Empty for a cookie that ends with the session.
    method<&ClsHttpResponse::GetCookieExpiresStr>("GetCookieExpiresStr"),
    // The first cookie is 0.
    method<&ClsHttpResponse::GetCookieName>("GetCookieName"),
    method<&ClsHttpResponse::GetCookiePath>("GetCookiePath"),
    // null for an empty value, too.
    method<&ClsHttpResponse::GetCookieValue>("GetCookieValue"),
    // null: there is no such field.
    method<&ClsHttpResponse::GetHeaderField>("GetHeaderField"),
    // One part of a field: "charset" of "Content-Type", say. null: there is none.
    method<&ClsHttpResponse::GetHeaderFieldAttr>("GetHeaderFieldAttr"),
    // The first field is 0.
    method<&ClsHttpResponse::GetHeaderName>("GetHeaderName"),
    // The first field is 0.
    method<&ClsHttpResponse::GetHeaderValue>("GetHeaderValue"),
    // Writes the body as it is.
    method<&ClsHttpResponse::SaveBodyBinary>("SaveBodyBinary"),
    // Writes the body with all its line ends as CRLF, or as LF, and in its own charset.
    method<&ClsHttpResponse::SaveBodyText>("SaveBodyText"),
    // Finds a value in text such as "a=1&b=x%20y", which need not be from this answer. null: there is no such name.
    method<&ClsHttpResponse::UrlEncParamValue>("UrlEncParamValue"),
};

extern constinit const ClassBinding httpResponseBinding =
    classBinding<ClsHttpResponse>("HttpResponse", members, withTaskResult);

}  // namespace quarvel
