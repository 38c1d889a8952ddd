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

// A client for one service: Connect once, then one request after the other. Header fields, parameters and parts stay
// for the next requests until they are cleared. For requests at the same time, take one Rest for each. Any status is a
// success: ResponseStatusCode tells. Redirects are not followed (RedirectUrl).
static constexpr Member members[] = {
    connectFailReason,
    connectTimeoutMs,
    // May split long header fields of the parts of a multipart request. Those of the request stay on one line.
    property<&ClsRest::get_AllowHeaderFolding, &ClsRest::put_AllowHeaderFolding>("AllowHeaderFolding"),
    // Has no effect.
    property<&ClsRest::get_AllowHeaderQB, &ClsRest::put_AllowHeaderQB>("AllowHeaderQB"),
    // The field of that name, whole: "Bearer …".
    secret(property<&ClsRest::get_Authorization, &ClsRest::put_Authorization>("Authorization")),
    // True sends nothing, needs no connection, and pretends an empty answer with status 201. GetLastDebugRequest has
    // what would have gone out.
    property<&ClsRest::get_DebugMode, &ClsRest::put_DebugMode>("DebugMode"),
    heartbeatMs,
    // The field of that name, for another one than the host to which it connects.
    property<&ClsRest::get_Host, &ClsRest::put_Host>("Host"),
    // How long the server may be silent. 30,000 at first; 0: for hours.
    property<&ClsRest::get_IdleTimeoutMs, &ClsRest::put_IdleTimeoutMs>("IdleTimeoutMs"),
    // As it went out, with its secrets.
    secret(property<&ClsRest::get_LastRequestHeader>("LastRequestHeader")),
    property<&ClsRest::get_LastRequestStartLine>("LastRequestStartLine"),
    property<&ClsRest::get_NumResponseHeaders>("NumResponseHeaders"),
    // Which part of a multipart request AddHeader and the methods that begin with SetMultipartBody speak to: "1" is the
    // first, "2.1" the first within the second. Empty, or "0": the request itself.
    property<&ClsRest::get_PartSelector, &ClsRest::put_PartSelector>("PartSelector"),
    // True lets PercentDone follow the sending in place of the answer.
    property<&ClsRest::get_PercentDoneOnSend, &ClsRest::put_PercentDoneOnSend>("PercentDoneOnSend"),
    // The fields, without the status line.
    secret(property<&ClsRest::get_ResponseHeader>("ResponseHeader")),
    // Of the last answer, as in 200 or 404. 0: there was none yet. -1: there was none to the last request.
    property<&ClsRest::get_ResponseStatusCode>("ResponseStatusCode"),
    // As in "Not Found".
    property<&ClsRest::get_ResponseStatusText>("ResponseStatusText"),
    // False sends streams in chunks, also where their length is known. Some servers want one, some the other.
    property<&ClsRest::get_StreamNonChunked, &ClsRest::put_StreamNonChunked>("StreamNonChunked"),
    uncommonOptions,
    // Replaces a field of that name, of the request or of the part that PartSelector names.
    method<&ClsRest::AddHeader>("AddHeader"),
    // Signs the parameters for Amazon MWS. Call it last.
    method<&ClsRest::AddMwsSignature>("AddMwsSignature"),
    // Replaces a text in the path of the requests, as in "{id}", by a value, which goes out as it is:
    // encodeURIComponent(value) for what comes from others.
    method<&ClsRest::AddPathParam>("AddPathParam"),
    // Replaces a parameter of that name. The value is percent-encoded when it goes out, in the URL or as the body of
    // FullRequestFormUrlEncoded; the name goes as it is. In a form a value such as "50%41" counts as encoded already:
    // value.replaceAll('%', '%25') for what comes from others.
    method<&ClsRest::AddQueryParam>("AddQueryParam"),
    method<&ClsRest::AddQueryParamSb>("AddQueryParamSb"),
    // Takes "a=1&b=x%20y", of each name the last value: those that come several times ("id=1&id=2") go into the path of
    // the request.
    method<&ClsRest::AddQueryParams>("AddQueryParams"),
    // Forgets what the methods that begin with SetAuth have set.
    method<&ClsRest::ClearAuth>("ClearAuth"),
    // Those of the request, or of the part that PartSelector names.
    method<&ClsRest::ClearAllHeaders>("ClearAllHeaders"),
    // Ends a multipart request, and empties PartSelector.
    method<&ClsRest::ClearAllParts>("ClearAllParts"),
    method<&ClsRest::ClearAllPathParams>("ClearAllPathParams"),
    method<&ClsRest::ClearAllQueryParams>("ClearAllQueryParams"),
    // Ends SetResponseBodyStream.
    method<&ClsRest::ClearResponseBodyStream>("ClearResponseBodyStream"),
    // host is without a path. With autoReconnect each request connects anew when the server has closed the connection,
    // as most do after a minute, and goes out once more where a kept one ends without an answer; without it, it fails.
    // Take a Rest for each server: tasks that have not begun would go to this one, with the tokens of the last.
    method<&ClsRest::Connect>("Connect", withAsync),
    // Gives the server this long to close, too; 0 is 30 seconds. Also ends a request that runs in a task: then 0 is a
    // moment.
    method<&ClsRest::Disconnect>("Disconnect", withAsync),
    // Sends the data, and replaces the text by the answer.
    method<&ClsRest::FullRequestBd>("FullRequestBd", withAsync),
    // Gives the answer as text.
    method<&ClsRest::FullRequestBinary>("FullRequestBinary", withAsync),
    // Sends the parameters as a form does.
    method<&ClsRest::FullRequestFormUrlEncoded>("FullRequestFormUrlEncoded", withAsync),
    // Sends the parts that PartSelector has made, as "multipart/form-data" unless you have set another type. Each needs
    // a field 'Content-Disposition: form-data; name="…"', a file also 'filename="…"'.
    method<&ClsRest::FullRequestMultipart>("FullRequestMultipart", withAsync),
    // For GET, DELETE and so on. The path begins with "/", and goes out as it is: encode what comes from others. The
    // answer is text; of an image or other bytes FullRequestNoBodyBd gets them.
    method<&ClsRest::FullRequestNoBody>("FullRequestNoBody", withAsync),
    // Replaces the data by the answer's bytes.
    method<&ClsRest::FullRequestNoBodyBd>("FullRequestNoBodyBd", withAsync),
    // Replaces the text by the answer.
    method<&ClsRest::FullRequestNoBodySb>("FullRequestNoBodySb", withAsync),
    // Sends one text, and replaces the other by the answer.
    method<&ClsRest::FullRequestSb>("FullRequestSb", withAsync),
    // Sends what comes from a stream, of any length.
    method<&ClsRest::FullRequestStream>("FullRequestStream", withAsync),
    // No Content-Type goes along unless you set one: AddHeader('Content-Type', 'application/json'). It stays for the
    // next requests.
    method<&ClsRest::FullRequestString>("FullRequestString", withAsync),
    // Replaces the data by the whole last request, after it was made in DebugMode.
    method<&ClsRest::GetLastDebugRequest>("GetLastDebugRequest"),
    // Details of what the last method did, such as what a server's certificate says.
    method<&ClsRest::LastJsonData>("LastJsonData"),
    // Replaces the data by the answer's body, after ReadResponseHeader.
    method<&ClsRest::ReadRespBd>("ReadRespBd", withAsync),
    // After ReadResponseHeader. When it fails, LastMethodSuccess is false, and this is what came.
    method<&ClsRest::ReadRespBodyBinary>("ReadRespBodyBinary", withAsync),
    // Writes the answer's body into a stream, after ReadResponseHeader: of any length, and events ("text/event-stream")
    // as they come, for ServerSentEvent. With autoSetStreamCharset the stream reads it in the answer's charset. What is
    // compressed (ResponseHdrByName('Content-Encoding')) stays so, unless it comes in chunks.
    method<&ClsRest::ReadRespBodyStream>("ReadRespBodyStream", withAsync),
    // After ReadResponseHeader.
    method<&ClsRest::ReadRespBodyString>("ReadRespBodyString", withAsync),
    // Appends the answer's body, after ReadResponseHeader.
    method<&ClsRest::ReadRespSb>("ReadRespSb", withAsync),
    // After one of the methods that begin with SendReq. Gives the status, as in 200; -1: there was no answer. Then one
    // of those that begin with ReadResp has to read the body.
    method<&ClsRest::ReadResponseHeader>("ReadResponseHeader", withAsync),
    // Where the last answer sends its reader, as in status 302. null: nowhere.
    method<&ClsRest::RedirectUrl>("RedirectUrl"),
    // Of the request, or of the part that PartSelector names.
    method<&ClsRest::RemoveHeader>("RemoveHeader"),
    method<&ClsRest::RemoveQueryParam>("RemoveQueryParam"),
    // null: the last answer has no such field.
    method<&ClsRest::ResponseHdrByName>("ResponseHdrByName"),
    // The first field is 0.
    method<&ClsRest::ResponseHdrName>("ResponseHdrName"),
    // The first field is 0.
    method<&ClsRest::ResponseHdrValue>("ResponseHdrValue"),
    // The methods that begin with SendReq send a request as those that begin with FullRequest do, and don't wait for
    // the answer: ReadResponseHeader does. So a large one can go into a stream or a file.
    method<&ClsRest::SendReqBd>("SendReqBd", withAsync),
    method<&ClsRest::SendReqBinaryBody>("SendReqBinaryBody", withAsync),
    method<&ClsRest::SendReqFormUrlEncoded>("SendReqFormUrlEncoded", withAsync),
    method<&ClsRest::SendReqMultipart>("SendReqMultipart", withAsync),
    method<&ClsRest::SendReqNoBody>("SendReqNoBody", withAsync),
    method<&ClsRest::SendReqSb>("SendReqSb", withAsync),
    method<&ClsRest::SendReqStreamBody>("SendReqStreamBody", withAsync),
    method<&ClsRest::SendReqStringBody>("SendReqStringBody", withAsync),
    // Signs each request from now on, for the region and service that the host's name says, else for those of auth.
    method<&ClsRest::SetAuthAws>("SetAuthAws"),
    // Sends its AccessToken with each request from now on.
    method<&ClsRest::SetAuthAzureAD>("SetAuthAzureAD"),
    // Makes a token for each request from now on, and sends it in the field "Authorization", as Service Bus and its
    // like want it. Storage wants it in the URL: put what GenerateToken gives behind the "?" of the path.
    method<&ClsRest::SetAuthAzureSas>("SetAuthAzureSas"),
    // Signs each request from now on.
    method<&ClsRest::SetAuthAzureStorage>("SetAuthAzureStorage"),
    // Sends both with each request from now on, over TLS or to this machine. Elsewhere they stay at home, unless
    // UncommonOptions is "AllowInsecureBasicAuth".
    method<&ClsRest::SetAuthBasic>("SetAuthBasic"),
    // As SetAuthBasic, without copies in JavaScript.
    method<&ClsRest::SetAuthBasicSecure>("SetAuthBasicSecure"),
    // Sends its AccessToken with each request from now on.
    method<&ClsRest::SetAuthGoogle>("SetAuthGoogle"),
    // Signs each request from now on, in its header or its URL.
    method<&ClsRest::SetAuthOAuth1>("SetAuthOAuth1"),
    // Sends its AccessToken with each request from now on, also a new one after a refresh.
    method<&ClsRest::SetAuthOAuth2>("SetAuthOAuth2"),
    // The content of the part that PartSelector names, which must be set before.
    method<&ClsRest::SetMultipartBodyBd>("SetMultipartBodyBd"),
    // As SetMultipartBodyBd.
    method<&ClsRest::SetMultipartBodyBinary>("SetMultipartBodyBinary"),
    // As SetMultipartBodyBd.
    method<&ClsRest::SetMultipartBodySb>("SetMultipartBodySb"),
    // As SetMultipartBodyBd. The stream is read when the request goes out.
    method<&ClsRest::SetMultipartBodyStream>("SetMultipartBodyStream"),
    // As SetMultipartBodyBd.
    method<&ClsRest::SetMultipartBodyString>("SetMultipartBodyString"),
    // From now on bodies of answers with that status go into the stream, and the methods that begin with FullRequest
    // give "OK" in place of them. -200 means all from 200 to 299. With autoSetStreamCharset the stream reads it in the
    // answer's charset.
    method<&ClsRest::SetResponseBodyStream>("SetResponseBodyStream"),
    // Speaks over the connection of a Socket, which may have other settings for TLS, or go through a proxy or an SSH
    // server.
    method<&ClsRest::UseConnection>("UseConnection"),
};

extern constinit const ClassBinding restBinding = classBinding<ClsRest>("Rest", members, withEvents | withTaskCaller);

}  // namespace quarvel
