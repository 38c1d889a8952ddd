#include "http/api/Http.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/Hashtable.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "bind/http.h"
#include "http/api/HttpRequest.h"
#include "http/api/HttpResponse.h"
#include "json/api/JsonObject.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

// A client for web servers: QuickGetStr and QuickGetObj fetch, PostJson and SynchronousRequest send, Download writes
// into a file. Methods that give an HttpResponse give it for every status; the others fail from 400 up. Header fields,
// cookies and logins stay for all requests of the object. A "+" in the query of your URL goes out as "%2B", so that
// "+49 30" arrives as such. Write blanks as "%20": of what URLSearchParams makes, take replaceAll('+', '%20').
static constexpr Member own[] = {
    bandwidthThrottleDown,
    bandwidthThrottleUp,
    clientIpAddress,
    connectFailReason,
    connectTimeout,
    preferIpv6,
    setSslCertRequirement,
    sniHostname,
    useIEProxy,
    abortCurrent,
    // The types that are wanted, as in "application/json". All at first.
    property<&ClsHttp::get_Accept, &ClsHttp::put_Accept>("Accept"),
    // The field of that name in requests. Empty: none.
    property<&ClsHttp::get_AcceptCharset, &ClsHttp::put_AcceptCharset>("AcceptCharset"),
    // As in "de, en;q=0.5". Empty: none.
    property<&ClsHttp::get_AcceptLanguage, &ClsHttp::put_AcceptLanguage>("AcceptLanguage"),
    // Lets servers compress their answers, which arrive here uncompressed. True at first.
    property<&ClsHttp::get_AllowGzip, &ClsHttp::put_AllowGzip>("AllowGzip"),
    // Has no effect: header fields always stand on one line.
    property<&ClsHttp::get_AllowHeaderFolding, &ClsHttp::put_AllowHeaderFolding>("AllowHeaderFolding"),
    // False when you have set a Host field of your own.
    property<&ClsHttp::get_AutoAddHostHeader, &ClsHttp::put_AutoAddHostHeader>("AutoAddHostHeader"),
    // For the methods that begin with S3_, as the other Aws… members.
    property<&ClsHttp::get_AwsAccessKey, &ClsHttp::put_AwsAccessKey>("AwsAccessKey"),
    // The host of the service: "s3.amazonaws.com" at first, "s3.eu-central-1.amazonaws.com" for a region, or that of
    // any other service that speaks like S3: "192.168.1.5:9000". The bucket's name comes in front, or into the path
    // where it has a dot or this is an address.
    property<&ClsHttp::get_AwsEndpoint, &ClsHttp::put_AwsEndpoint>("AwsEndpoint"),
    // "us-east-1" at first.
    property<&ClsHttp::get_AwsRegion, &ClsHttp::put_AwsRegion>("AwsRegion"),
    property<&ClsHttp::get_AwsSecretKey, &ClsHttp::put_AwsSecretKey>("AwsSecretKey"),
    // 4, or 2 for old services.
    property<&ClsHttp::get_AwsSignatureVersion, &ClsHttp::put_AwsSignatureVersion>("AwsSignatureVersion"),
    // A query that goes with the requests of the S3_… methods, as in "acl" or "versionId=…".
    property<&ClsHttp::get_AwsSubResources, &ClsHttp::put_AwsSubResources>("AwsSubResources"),
    // Sends Login and Password at once, also in the clear over plain HTTP, where anybody on the way can read them. Over
    // TLS that is so without it.
    property<&ClsHttp::get_BasicAuth, &ClsHttp::put_BasicAuth>("BasicAuth"),
    // The field of that name. "close" ends the connection after each request.
    property<&ClsHttp::get_Connection, &ClsHttp::put_Connection>("Connection"),
    // "memory", or a folder, which several programs may share. Empty, as at first: cookies are neither kept nor sent.
    // Those of example.com go to a.example.com, too, also where browsers would not send them.
    property<&ClsHttp::get_CookieDir, &ClsHttp::put_CookieDir>("CookieDir"),
    // Minutes for which a page in the cache counts as fresh when the server has not said how long: 10 at least, 10,080
    // (a week) at first.
    property<&ClsHttp::get_DefaultFreshPeriod, &ClsHttp::put_DefaultFreshPeriod>("DefaultFreshPeriod"),
    // Waits with Login and Password until the server asks, and answers by Digest, which shows the password to nobody.
    // Turns BasicAuth and its like off.
    property<&ClsHttp::get_DigestAuth, &ClsHttp::put_DigestAuth>("DigestAuth"),
    // 1, as at first: a page that changed long ago stays fresh longer (LMFactor). 0: DefaultFreshPeriod for all.
    property<&ClsHttp::get_FreshnessAlgorithm, &ClsHttp::put_FreshnessAlgorithm>("FreshnessAlgorithm"),
    heartbeatMs,
    // Has no effect.
    property<&ClsHttp::get_IgnoreMustRevalidate, &ClsHttp::put_IgnoreMustRevalidate>("IgnoreMustRevalidate"),
    // Keeps pages in the cache, too, whose servers forbid it.
    property<&ClsHttp::get_IgnoreNoCache, &ClsHttp::put_IgnoreNoCache>("IgnoreNoCache"),
    // Keeps texts of any length for LastResponseBody, not only those of up to 64 KB.
    property<&ClsHttp::get_KeepResponseBody, &ClsHttp::put_KeepResponseBody>("KeepResponseBody"),
    // Percent of the time since a page was last modified for which it counts as fresh. 25 at first.
    property<&ClsHttp::get_LMFactor, &ClsHttp::put_LMFactor>("LMFactor"),
    // Of the last answer, as in "text/html; charset=utf-8". Empty: it named none.
    property<&ClsHttp::get_LastContentType>("LastContentType"),
    // The header of the last request, as it went out, with its secrets.
    secret(property<&ClsHttp::get_LastHeader>("LastHeader")),
    // The day on which what the last answer brought was modified, as in "2021-09-02". Empty when the server doesn't
    // say.
    property<&ClsHttp::get_LastModDate>("LastModDate"),
    // What a server answered in words, above all when QuickGetStr or PostBinary and their like have failed: then the
    // reason stands here. Empty after methods that give an HttpResponse, which has it, and after downloads.
    property<&ClsHttp::get_LastResponseBody>("LastResponseBody"),
    secret(property<&ClsHttp::get_LastResponseHeader>("LastResponseHeader")),
    // As in 200 or 404. 0: there was no answer.
    property<&ClsHttp::get_LastStatus>("LastStatus"),
    // The words behind the status, as in "Not Found".
    property<&ClsHttp::get_LastStatusText>("LastStatusText"),
    // How many connections stay open for later requests. 10 at first; 0: no limit.
    property<&ClsHttp::get_MaxConnections, &ClsHttp::put_MaxConnections>("MaxConnections"),
    // Has no effect.
    property<&ClsHttp::get_MaxFreshPeriod, &ClsHttp::put_MaxFreshPeriod>("MaxFreshPeriod"),
    // Has no effect.
    property<&ClsHttp::get_MinFreshPeriod, &ClsHttp::put_MinFreshPeriod>("MinFreshPeriod"),
    // As DigestAuth and NtlmAuth: servers that offer Kerberos alone get no answer.
    property<&ClsHttp::get_NegotiateAuth, &ClsHttp::put_NegotiateAuth>("NegotiateAuth"),
    // Logs in by NTLM when the server asks for it, with Login, Password and LoginDomain.
    property<&ClsHttp::get_NtlmAuth, &ClsHttp::put_NtlmAuth>("NtlmAuth"),
    // Signs each request by OAuth 1.0a, with the members that begin with OAuth.
    property<&ClsHttp::get_OAuth1, &ClsHttp::put_OAuth1>("OAuth1"),
    // Where the user is sent after he has agreed. Empty: "oob", for programs without a page.
    property<&ClsHttp::get_OAuthCallback, &ClsHttp::put_OAuthCallback>("OAuthCallback"),
    property<&ClsHttp::get_OAuthConsumerKey, &ClsHttp::put_OAuthConsumerKey>("OAuthConsumerKey"),
    property<&ClsHttp::get_OAuthConsumerSecret, &ClsHttp::put_OAuthConsumerSecret>("OAuthConsumerSecret"),
    property<&ClsHttp::get_OAuthRealm, &ClsHttp::put_OAuthRealm>("OAuthRealm"),
    // "HMAC-SHA1", as when it is empty, "HMAC-SHA256" or "RSA-SHA1", which needs SetOAuthRsaKey.
    property<&ClsHttp::get_OAuthSigMethod, &ClsHttp::put_OAuthSigMethod>("OAuthSigMethod"),
    secret(property<&ClsHttp::get_OAuthToken, &ClsHttp::put_OAuthToken>("OAuthToken")),
    property<&ClsHttp::get_OAuthTokenSecret, &ClsHttp::put_OAuthTokenSecret>("OAuthTokenSecret"),
    // What the service gave the user after he agreed, for the request that gets the lasting token.
    property<&ClsHttp::get_OAuthVerifier, &ClsHttp::put_OAuthVerifier>("OAuthVerifier"),
    percentDoneScale,
    // The verb after an answer 302. "GET" at first, as browsers do: a POST does not go on as a POST. Empty: that of the
    // request.
    property<&ClsHttp::get_RedirectVerb, &ClsHttp::put_RedirectVerb>("RedirectVerb"),
    property<&ClsHttp::get_Referer, &ClsHttp::put_Referer>("Referer"),
    // An answer of another type fails, and is not read. Empty: any will do.
    property<&ClsHttp::get_RequiredContentType, &ClsHttp::put_RequiredContentType>("RequiredContentType"),
    // False speaks plain HTTP with S3.
    property<&ClsHttp::get_S3Ssl, &ClsHttp::put_S3Ssl>("S3Ssl"),
    // False leaves CookieDir as it is.
    property<&ClsHttp::get_SaveCookies, &ClsHttp::put_SaveCookies>("SaveCookies"),
    // Has no effect.
    property<&ClsHttp::get_SendBufferSize, &ClsHttp::put_SendBufferSize>("SendBufferSize"),
    // False leaves the cookies in CookieDir at home.
    property<&ClsHttp::get_SendCookies, &ClsHttp::put_SendCookies>("SendCookies"),
    // A file to which goes all that is sent and received, secrets, too. Empty: none.
    property<&ClsHttp::get_SessionLogFilename, &ClsHttp::put_SessionLogFilename>("SessionLogFilename"),
    // A file into which the bodies go of answers to requests that send something (PostJson, SynchronousRequest and
    // their like); Body is then empty. It is written anew each time. Empty: none.
    property<&ClsHttp::get_StreamResponseBodyPath, &ClsHttp::put_StreamResponseBodyPath>("StreamResponseBodyPath"),
    uncommonOptions,
    // Removes what SetRequestHeader has set.
    method<&ClsHttp::ClearHeaders>("ClearHeaders"),
    // Forgets all cookies where CookieDir is "memory".
    method<&ClsHttp::ClearInMemoryCookies>("ClearInMemoryCookies"),
    // Forgets what SetUrlVar has set.
    method<&ClsHttp::ClearUrlVars>("ClearUrlVars"),
    // Ends the connections that wait for further requests. Until then, or for a minute, they may keep a server from
    // closing.
    method<&ClsHttp::CloseAllConnections>("CloseAllConnections", withAsync),
    // Makes the question whether certificates were revoked, to post to a responder yourself. OcspCheck does all of it.
    // details has "request[i].cert" with hashAlg, issuerNameHash, issuerKeyHash (both base64) and serialNumber (hex).
    method<&ClsHttp::CreateOcspRequest>("CreateOcspRequest"),
    // Makes the request for a time stamp, to post as "application/timestamp-query". hash is the name of the algorithm
    // ("sha256"), digest that of your data, in base64. policyOid may be empty.
    method<&ClsHttp::CreateTimestampRequest>("CreateTimestampRequest"),
    // Looks all names up anew, for the whole process.
    method<&ClsHttp::DnsCacheClear>("DnsCacheClear"),
    // Only an answer below 300 makes a file. What came until a download broke off or was stopped stays there, and
    // ResumeDownload goes on from it.
    method<&ClsHttp::Download>("Download", withAsync),
    // Puts what it fetches behind what is in the file.
    method<&ClsHttp::DownloadAppend>("DownloadAppend", withAsync),
    // Replaces the data. What came until a download broke off stays, and ResumeDownloadBd goes on from it.
    method<&ClsHttp::DownloadBd>("DownloadBd", withAsync),
    // The digest of what stands at the URL, as text: hash is "sha256" and so on, encoding "hex" (in capitals),
    // "hex_lower", "base64" and so on.
    method<&ClsHttp::DownloadHash>("DownloadHash", withAsync),
    // Appends what it fetches. charset says how to read the bytes.
    method<&ClsHttp::DownloadSb>("DownloadSb", withAsync),
    // Where a page sends its reader by `<meta http-equiv="refresh">`. null: nowhere.
    method<&ClsHttp::ExtractMetaRefreshUrl>("ExtractMetaRefreshUrl"),
    // Gets an access token for a Google service account, for AuthToken. iss is the account's e-mail address, scope what
    // it is for, sub the user for whom it acts or empty, cert that of the account, with its key. AuthGoogle does the
    // same with the JSON key.
    method<&ClsHttp::G_SvcOauthAccessToken>("G_SvcOauthAccessToken", withAsync),
    // As G_SvcOauthAccessToken, with claims by name: "iss", "scope", "sub", "aud".
    method<&ClsHttp::G_SvcOauthAccessToken2>("G_SvcOauthAccessToken2", withAsync),
    // Now, as header fields have it: "Thu, 02 Sep 2021 13:15:00 GMT".
    method<&ClsHttp::GenTimeStamp>("GenTimeStamp"),
    // The cookies of a domain, to keep elsewhere. null when there are none.
    method<&ClsHttp::GetCookieXml>("GetCookieXml"),
    // The host name in a URL.
    method<&ClsHttp::GetDomain>("GetDomain"),
    // Asks for the header alone: whether a page is there, how long and how old it is. UserAgent, Accept and
    // AcceptLanguage don't go along.
    method<&ClsHttp::GetHead>("GetHead", withAsync),
    // null: the field is not set.
    method<&ClsHttp::GetRequestHeader>("GetRequestHeader"),
    // What a TLS server shows, without a check. It is not trusted from then on.
    method<&ClsHttp::GetServerSslCert>("GetServerSslCert", withAsync),
    // What stands behind the host in a URL, without the query.
    method<&ClsHttp::GetUrlPath>("GetUrlPath"),
    method<&ClsHttp::HasRequestHeader>("HasRequestHeader"),
    // Details of what the last method did, for some of them: what a server's certificate or a time stamp says.
    method<&ClsHttp::LastJsonData>("LastJsonData"),
    // Asks the authority of a server's certificate whether it was revoked. 0: no. 1: it was. 2: the authority doesn't
    // know. -1: no answer that could be trusted. domain is a host name.
    method<&ClsHttp::OcspCheck>("OcspCheck", withAsync),
    // Sends bytes with any verb, once more where a kept connection ends without an answer. type is as in "image/png";
    // md5 adds a digest, gzip compresses, which the server must expect. With both, the digest is that of the bytes
    // given, which strict servers refuse.
    method<&ClsHttp::PBinary>("PBinary", withAsync),
    // As PBinary.
    method<&ClsHttp::PBinaryBd>("PBinaryBd", withAsync),
    // As PBinary, with a file of any size. md5 and gzip have no effect.
    method<&ClsHttp::PFile>("PFile", withAsync),
    // As PBinary, a text in the charset given. type is as in "text/plain".
    method<&ClsHttp::PText>("PText", withAsync),
    // As PText.
    method<&ClsHttp::PTextSb>("PTextSb", withAsync),
    // Puts what a responder says into a JsonObject. 0: it has answered, which does not say that it answered well;
    // others are refusals. -1: this is no such reply.
    method<&ClsHttp::ParseOcspReply>("ParseOcspReply"),
    // As PBinary, by POST, and gives the answer as text. null from status 400 up, when LastResponseBody has it.
    method<&ClsHttp::PostBinary>("PostBinary", withAsync),
    // json is text: for an object of your own, JSON.stringify(it). Sent once more where a kept connection ends without
    // an answer.
    method<&ClsHttp::PostJson>("PostJson", withAsync),
    // As PostJson, with another type than "application/json".
    method<&ClsHttp::PostJson2>("PostJson2", withAsync),
    // As PostJson2. Another JsonObject for each task, please: it is read when the task runs.
    method<&ClsHttp::PostJson3>("PostJson3", withAsync),
    // Sends the parameters of an HttpRequest as a form does, by POST, to this URL, and once more where a kept
    // connection ends without an answer. Its header fields go along.
    method<&ClsHttp::PostUrlEncoded>("PostUrlEncoded", withAsync),
    // As PostJson, "application/xml" in the charset given: that which the XML names, if it names one.
    method<&ClsHttp::PostXml>("PostXml", withAsync),
    // As PostBinary, by PUT.
    method<&ClsHttp::PutBinary>("PutBinary", withAsync),
    // Sends a text in the charset given, and gives the answer as text. null from status 400 up: PText('PUT', …) tells
    // what the server said then.
    method<&ClsHttp::PutText>("PutText", withAsync),
    // Sends DELETE, and gives the answer as text. null from status 400 up.
    method<&ClsHttp::QuickDeleteStr>("QuickDeleteStr", withAsync),
    // Gives an error's page, too, from status 400 up, when LastMethodSuccess is false. A file that the server calls
    // "application/gzip" comes uncompressed; DownloadBd gives it as it is.
    method<&ClsHttp::QuickGet>("QuickGet", withAsync),
    // Replaces the data, also by an error's page, when it gives false. See QuickGet for .gz files.
    method<&ClsHttp::QuickGetBd>("QuickGetBd", withAsync),
    // The answer with its status and header, whatever the status. null: there was none.
    method<&ClsHttp::QuickGetObj>("QuickGetObj", withAsync),
    // Replaces the text.
    method<&ClsHttp::QuickGetSb>("QuickGetSb", withAsync),
    // null from status 400 up, when LastStatus and LastResponseBody tell more.
    method<&ClsHttp::QuickGetStr>("QuickGetStr", withAsync),
    // Sends PUT without a body, and gives the answer as text. null from status 400 up.
    method<&ClsHttp::QuickPutStr>("QuickPutStr", withAsync),
    // As QuickGetObj, with any verb, and without a body.
    method<&ClsHttp::QuickRequest>("QuickRequest", withAsync),
    method<&ClsHttp::RemoveRequestHeader>("RemoveRequestHeader"),
    // The request that QuickGetStr would send, as text. Nothing is sent.
    method<&ClsHttp::RenderGet>("RenderGet"),
    // Fetches what is missing of a file that Download has begun, or all of it. True at once when nothing is missing. It
    // counts bytes alone: where the server has another file by now, delete yours first.
    method<&ClsHttp::ResumeDownload>("ResumeDownload", withAsync),
    // Fetches what is missing behind the data.
    method<&ClsHttp::ResumeDownloadBd>("ResumeDownloadBd", withAsync),
    // The methods that begin with S3_ need AwsAccessKey and AwsSecretKey, and for most regions AwsRegion and
    // AwsEndpoint. They work with all services that speak like Amazon S3. In the names of objects "%" and "?" mean what
    // they do in URLs: where they belong to the name, write "%25" and "%3F".
    method<&ClsHttp::S3_CreateBucket>("S3_CreateBucket", withAsync),
    // The bucket must be empty.
    method<&ClsHttp::S3_DeleteBucket>("S3_DeleteBucket", withAsync),
    // The answer lists what could not be deleted. "name;VersionId=id" deletes one version.
    method<&ClsHttp::S3_DeleteMultipleObjects>("S3_DeleteMultipleObjects", withAsync),
    method<&ClsHttp::S3_DeleteObject>("S3_DeleteObject", withAsync),
    // Replaces the data. An object of type "application/gzip" comes uncompressed; S3_DownloadFile gives it as it is.
    method<&ClsHttp::S3_DownloadBd>("S3_DownloadBd", withAsync),
    // As S3_DownloadBd. When it fails, LastMethodSuccess is false, and these are the words of the error.
    method<&ClsHttp::S3_DownloadBytes>("S3_DownloadBytes", withAsync),
    method<&ClsHttp::S3_DownloadFile>("S3_DownloadFile", withAsync),
    // charset says how to read the bytes.
    method<&ClsHttp::S3_DownloadString>("S3_DownloadString", withAsync),
    // 1: yes. 0: no, or it is not for you. -1: there was no answer.
    method<&ClsHttp::S3_FileExists>("S3_FileExists", withAsync),
    // A URL that lets whoever has it do this one thing, for so many seconds, without keys of his own. verb is "GET",
    // "PUT" and so on; service is "s3". Nothing is sent.
    method<&ClsHttp::S3_GenPresignedUrl>("S3_GenPresignedUrl"),
    // As S3_GenPresignedUrl, for GET until a certain time, signed the old way (version 2).
    method<&ClsHttp::S3_GenerateUrl>("S3_GenerateUrl"),
    // As S3_GenPresignedUrl, for GET.
    method<&ClsHttp::S3_GenerateUrlV4>("S3_GenerateUrlV4"),
    // XML with up to 1,000 objects. Further ones, or some alone:
    // "bucket?list-type=2&prefix=letters/&continuation-token=…".
    method<&ClsHttp::S3_ListBucketObjects>("S3_ListBucketObjects", withAsync),
    // XML with the buckets of the account.
    method<&ClsHttp::S3_ListBuckets>("S3_ListBuckets", withAsync),
    method<&ClsHttp::S3_UploadBd>("S3_UploadBd", withAsync),
    // type is as in "image/png". An object of that name is replaced.
    method<&ClsHttp::S3_UploadBytes>("S3_UploadBytes", withAsync),
    // Of any size up to 5 GB, which is S3's limit. The file is read twice, since its digest is signed.
    method<&ClsHttp::S3_UploadFile>("S3_UploadFile", withAsync),
    // The text in the charset given.
    method<&ClsHttp::S3_UploadString>("S3_UploadString", withAsync),
    // Puts back what GetCookieXml gave.
    method<&ClsHttp::SetCookieXml>("SetCookieXml"),
    // For OAuthSigMethod "RSA-SHA1".
    method<&ClsHttp::SetOAuthRsaKey>("SetOAuthRsaKey"),
    // Goes with every request from now on, except those that an HttpRequest makes, which has its own. An empty value
    // removes the field. A redirect to another host or port takes it along, unless it is Authorization or Cookie.
    method<&ClsHttp::SetRequestHeader>("SetRequestHeader"),
    // Replaces {$name} in the URLs of later requests, percent-encoded. Those that are not set vanish.
    method<&ClsHttp::SetUrlVar>("SetUrlVar"),
    // Signs in, and keeps the session's cookie for later requests. extra may be empty.
    method<&ClsHttp::SharePointOnlineAuth>("SharePointOnlineAuth", withAsync),
    sleepMs,
    // Sends an HttpRequest, once more where a kept connection ends without an answer. domain is a host name, no URL;
    // the path stands in the request. What SetRequestHeader, UserAgent and their like have set does not go along, while
    // logins and cookies do. In a task it does not stop your program.
    method<&ClsHttp::SynchronousRequest>("SynchronousRequest", withAsync),
    // "%20" and "+" become blanks.
    method<&ClsHttp::UrlDecode>("UrlDecode"),
    // For a value in a query: "a b&c" becomes "a%20b%26c".
    method<&ClsHttp::UrlEncode>("UrlEncode"),
    // Checks what an authority answered. 0 or 1: there is a good stamp. 2 to 5: it was refused. -1: this is no such
    // reply. -2: its signature is wrong. authority is the certificate that must have signed; an empty
    // one means anybody whose certificate is for time stamps.
    method<&ClsHttp::VerifyTimestampReply>("VerifyTimestampReply"),
    // As PostJson, XML as "text/xml" in the charset that it names, and gives the answer as text. null from status 400
    // up: PText('POST', …) tells what the server said then.
    method<&ClsHttp::XmlRpc>("XmlRpc", withAsync),
    // As XmlRpc, by PUT.
    method<&ClsHttp::XmlRpcPut>("XmlRpcPut", withAsync),
};
static constexpr auto members =
    together(socksMembers, bufferMembers, tlsMembers, tlsPeerMembers, httpMembers, httpRequestMembers, own);

extern constinit const ClassBinding httpBinding = classBinding<ClsHttp>("Http", members, withEvents | withTaskCaller);

}  // namespace quarvel
