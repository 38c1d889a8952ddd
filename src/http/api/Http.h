#pragma once

#include "http/api/HttpBase.h"
#include "http/engine/S3Account.h"

namespace quarvel {

class ClsBinData;
class ClsDateTime;
class ClsHashtable;
class ClsHttpRequest;
class ClsHttpResponse;
class ClsJsonObject;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class ProgressEvent;
class RevocationClient;
class TimestampClient;
class UrlObject;

// An HTTP client, whose every request is one call. Http.cpp has the object and its settings, HttpSending.cpp the ways
// by which requests go out, and the other files named Http… the methods that take them.
//
// What a request leaves in LastResponseBody:
//   body-less ones     the text, when the object keeps all or it is at most 64 KB; of those that give bytes only what
//                      is text by its type, or came with a failure
//   PostBinary and its like, uploads to S3     the text, by the same measure
//   all that give an HttpResponse, PutText, XmlRpc, downloads into files     nothing
class ClsHttp final : public _clsHttp {
public:
    void keepSettings(KeptSettings& kept) const override { _clsHttp::keepSettings(kept.keep(m_s3)); }
    static Ref<ClsHttp> createNewCls() { return makeRef<ClsHttp>(); }
    ClsHttp();

    // For other classes. The log's contexts open inside the caller's.
    struct Upload {
        std::span<const uint8_t> bytes;
        XString file;  // instead of the bytes
        XString contentType;
        bool md5 = false;   // adds Content-MD5
        bool gzip = false;  // for bytes alone
    };
    // These fail when the status is 400 or more, too; the answer is there all the same.
    bool binaryRequest(TextView verb, const XString& url, const Upload& upload, DataBuffer& answer, HttpResult& result,
                       ProgressMonitor* monitor, LogBase& log);
    bool quickGet(const XString& url, DataBuffer& answer, ProgressMonitor* monitor, LogBase& log);
    // Speaks to time-stamp authorities with this object's settings.
    Ref<TimestampClient> timestampClient();
    // Asks authorities for what they have revoked, without this object's secrets.
    Ref<RevocationClient> revocationClient();

    // Header fields that go with every request
    void get_Accept(XString& out) const { getDefaultHeader("Accept", out); }
    void put_Accept(const XString& value) { setDefaultHeader("Accept", value); }
    void get_AcceptCharset(XString& out) const { getDefaultHeader("Accept-Charset", out); }
    void put_AcceptCharset(const XString& value) { setDefaultHeader("Accept-Charset", value); }
    void get_AcceptLanguage(XString& out) const { getDefaultHeader("Accept-Language", out); }
    void put_AcceptLanguage(const XString& value) { setDefaultHeader("Accept-Language", value); }
    void get_Connection(XString& out) const { getDefaultHeader("Connection", out); }
    void put_Connection(const XString& value) { setDefaultHeader("Connection", value); }
    void get_Referer(XString& out) const { getDefaultHeader("Referer", out); }
    void put_Referer(const XString& value) { setDefaultHeader("Referer", value); }
    bool get_AutoAddHostHeader() const { return option(&HttpControl::addHostHeader); }
    void put_AutoAddHostHeader(bool add);
    void ClearHeaders();
    bool GetRequestHeader(const XString& name, XString& out);
    bool HasRequestHeader(const XString& name);
    void RemoveRequestHeader(const XString& name);
    void SetRequestHeader(const XString& name, const XString& value);

    // How requests are sent
    bool get_AllowGzip() const { return option(&HttpControl::allowGzip); }
    void put_AllowGzip(bool allow) { setOption(&HttpControl::allowGzip, allow); }
    bool get_AllowHeaderFolding() const { return option(&HttpControl::allowHeaderFolding); }
    void put_AllowHeaderFolding(bool allow) { setOption(&HttpControl::allowHeaderFolding, allow); }
    bool get_KeepResponseBody() const { return option(&HttpControl::keepResponseBody); }
    void put_KeepResponseBody(bool keep) { setOption(&HttpControl::keepResponseBody, keep); }
    int get_MaxConnections() const { return m_client.getMaxConnections(); }
    void put_MaxConnections(int most) { m_client.setMaxConnections(most); }
    void get_RedirectVerb(XString& out) const { getText(&HttpControl::redirectVerb, out); }
    void put_RedirectVerb(const XString& verb) { setText(&HttpControl::redirectVerb, verb); }
    void get_RequiredContentType(XString& out) const { getText(&HttpControl::requiredContentType, out); }
    void put_RequiredContentType(const XString& type);
    int get_SendBufferSize() const;
    void put_SendBufferSize(int size);
    void get_SessionLogFilename(XString& out) const { m_client.getSessionLogFilename(out); }
    void put_SessionLogFilename(const XString& path) { m_client.setSessionLogFilename(path); }
    void get_StreamResponseBodyPath(XString& out) const { getText(&HttpControl::streamPath, out); }
    void put_StreamResponseBodyPath(const XString& path) { setText(&HttpControl::streamPath, path); }

    // Logins
    bool get_BasicAuth() const { return usesAuthMethod("basic"); }
    void put_BasicAuth(bool use) { useAuthMethod("basic", use); }
    bool get_DigestAuth() const { return usesAuthMethod("digest"); }
    void put_DigestAuth(bool use) { useAuthMethod("digest", use); }
    bool get_NegotiateAuth() const { return usesAuthMethod("negotiate"); }
    void put_NegotiateAuth(bool use) { useAuthMethod("negotiate", use); }
    bool get_NtlmAuth() const { return usesAuthMethod("ntlm"); }
    void put_NtlmAuth(bool use) { useAuthMethod("ntlm", use); }
    bool get_OAuth1() const { return usesAuthMethod("oauth1"); }
    void put_OAuth1(bool use) { useAuthMethod("oauth1", use); }
    void get_OAuthCallback(XString& out) const { getOAuth(&OAuth1Params::callback, out); }
    void put_OAuthCallback(const XString& value) { setOAuth(&OAuth1Params::callback, value); }
    void get_OAuthConsumerKey(XString& out) const { getOAuth(&OAuth1Params::consumerKey, out); }
    void put_OAuthConsumerKey(const XString& value) { setOAuth(&OAuth1Params::consumerKey, value); }
    void get_OAuthConsumerSecret(XString& out) const { getOAuth(&OAuth1Params::consumerSecret, out); }
    void put_OAuthConsumerSecret(const XBurnAfterUsing& value) { setOAuth(&OAuth1Params::consumerSecret, value); }
    void get_OAuthRealm(XString& out) const { getOAuth(&OAuth1Params::realm, out); }
    void put_OAuthRealm(const XString& value) { setOAuth(&OAuth1Params::realm, value); }
    void get_OAuthSigMethod(XString& out) const { getOAuth(&OAuth1Params::signatureMethod, out); }
    void put_OAuthSigMethod(const XString& value) { setOAuth(&OAuth1Params::signatureMethod, value); }
    void get_OAuthToken(XString& out) const { getOAuth(&OAuth1Params::token, out); }
    void put_OAuthToken(const XString& value) { setOAuth(&OAuth1Params::token, value); }
    void get_OAuthTokenSecret(XString& out) const { getOAuth(&OAuth1Params::tokenSecret, out); }
    void put_OAuthTokenSecret(const XBurnAfterUsing& value) { setOAuth(&OAuth1Params::tokenSecret, value); }
    void get_OAuthVerifier(XString& out) const { getOAuth(&OAuth1Params::verifier, out); }
    void put_OAuthVerifier(const XString& value) { setOAuth(&OAuth1Params::verifier, value); }
    bool SetOAuthRsaKey(ClsPrivateKey& key);

    // Cookies
    void get_CookieDir(XString& out) const { getText(&HttpControl::cookieDir, out); }
    void put_CookieDir(const XString& dir) { setText(&HttpControl::cookieDir, dir); }
    bool get_SendCookies() const { return option(&HttpControl::sendCookies); }
    void put_SendCookies(bool send) { setOption(&HttpControl::sendCookies, send); }
    bool get_SaveCookies() const { return option(&HttpControl::saveCookies); }
    void put_SaveCookies(bool save) { setOption(&HttpControl::saveCookies, save); }
    void ClearInMemoryCookies();
    bool GetCookieXml(const XString& domain, XString& out);
    bool SetCookieXml(const XString& domain, const XString& xml);

    // The cache
    int get_DefaultFreshPeriod() const { return cacheRule(&CacheControl::defaultFreshPeriod); }
    void put_DefaultFreshPeriod(int minutes) { setCacheRule(&CacheControl::defaultFreshPeriod, minutes); }
    int get_FreshnessAlgorithm() const { return cacheRule(&CacheControl::freshnessAlgorithm); }
    void put_FreshnessAlgorithm(int algorithm) { setCacheRule(&CacheControl::freshnessAlgorithm, algorithm); }
    int get_LMFactor() const { return cacheRule(&CacheControl::lmFactor); }
    void put_LMFactor(int percent) { setCacheRule(&CacheControl::lmFactor, percent); }
    int get_MaxFreshPeriod() const { return cacheRule(&CacheControl::maxFreshPeriod); }
    void put_MaxFreshPeriod(int minutes) { setCacheRule(&CacheControl::maxFreshPeriod, std::max(minutes, 1)); }
    int get_MinFreshPeriod() const { return cacheRule(&CacheControl::minFreshPeriod); }
    void put_MinFreshPeriod(int minutes) { setCacheRule(&CacheControl::minFreshPeriod, std::max(minutes, 1)); }
    bool get_IgnoreMustRevalidate() const { return cacheRule(&CacheControl::ignoreMustRevalidate); }
    void put_IgnoreMustRevalidate(bool ignore) { setCacheRule(&CacheControl::ignoreMustRevalidate, ignore); }
    bool get_IgnoreNoCache() const { return cacheRule(&CacheControl::ignoreNoCache); }
    void put_IgnoreNoCache(bool ignore) { setCacheRule(&CacheControl::ignoreNoCache, ignore); }

    // The last request and its answer
    void get_LastContentType(XString& out) const { getLastField("Content-Type", out); }
    void get_LastHeader(XString& out) const;
    void get_LastModDate(XString& out) const;
    void get_LastResponseBody(XString& out) const { m_client.lastResponseBody(out); }
    void get_LastResponseHeader(XString& out) const;
    int get_LastStatus() const;
    void get_LastStatusText(XString& out) const;

    // Other members
    void ClearUrlVars();
    bool SetUrlVar(const XString& name, const XString& value);
    bool CloseAllConnections(ProgressEvent* progress);
    void DnsCacheClear();
    Ref<ClsCert> GetServerSslCert(const XString& domain, int port, ProgressEvent* progress);

    // Texts
    bool ExtractMetaRefreshUrl(const XString& html, XString& out);
    bool GetDomain(const XString& url, XString& out);
    bool GetUrlPath(const XString& url, XString& out);
    void UrlDecode(const XString& text, XString& out);
    void UrlEncode(const XString& text, XString& out);

    // Requests without a body
    bool Download(const XString& url, const XString& path, ProgressEvent* progress);
    bool DownloadAppend(const XString& url, const XString& path, ProgressEvent* progress);
    bool DownloadBd(const XString& url, ClsBinData& out, ProgressEvent* progress);
    bool DownloadHash(const XString& url, const XString& hash, const XString& encoding, XString& out,
                      ProgressEvent* progress);
    bool DownloadSb(const XString& url, const XString& charset, ClsStringBuilder& out, ProgressEvent* progress);
    Ref<ClsHttpResponse> GetHead(const XString& url, ProgressEvent* progress);
    bool QuickDeleteStr(const XString& url, XString& out, ProgressEvent* progress);
    bool QuickGet(const XString& url, DataBuffer& out, ProgressEvent* progress);
    bool QuickGetBd(const XString& url, ClsBinData& out, ProgressEvent* progress);
    Ref<ClsHttpResponse> QuickGetObj(const XString& url, ProgressEvent* progress);
    bool QuickGetSb(const XString& url, ClsStringBuilder& out, ProgressEvent* progress);
    bool QuickGetStr(const XString& url, XString& out, ProgressEvent* progress);
    bool QuickPutStr(const XString& url, XString& out, ProgressEvent* progress);
    Ref<ClsHttpResponse> QuickRequest(const XString& verb, const XString& url, ProgressEvent* progress);
    bool RenderGet(const XString& url, XString& out);
    bool ResumeDownload(const XString& url, const XString& path, ProgressEvent* progress);
    bool ResumeDownloadBd(const XString& url, ClsBinData& inOut, ProgressEvent* progress);

    // Requests with one
    Ref<ClsHttpResponse> PBinary(const XString& verb, const XString& url, const DataBuffer& bytes, const XString& type,
                                 bool md5, bool gzip, ProgressEvent* progress);
    Ref<ClsHttpResponse> PBinaryBd(const XString& verb, const XString& url, ClsBinData& data, const XString& type,
                                   bool md5, bool gzip, ProgressEvent* progress);
    Ref<ClsHttpResponse> PFile(const XString& verb, const XString& url, const XString& path, const XString& type,
                               bool md5, bool gzip, ProgressEvent* progress);
    Ref<ClsHttpResponse> PText(const XString& verb, const XString& url, const XString& text, const XString& charset,
                               const XString& type, bool md5, bool gzip, ProgressEvent* progress);
    Ref<ClsHttpResponse> PTextSb(const XString& verb, const XString& url, ClsStringBuilder& text,
                                 const XString& charset, const XString& type, bool md5, bool gzip,
                                 ProgressEvent* progress);
    bool PostBinary(const XString& url, const DataBuffer& bytes, const XString& type, bool md5, bool gzip, XString& out,
                    ProgressEvent* progress);
    Ref<ClsHttpResponse> PostJson(const XString& url, const XString& json, ProgressEvent* progress);
    Ref<ClsHttpResponse> PostJson2(const XString& url, const XString& type, const XString& json,
                                   ProgressEvent* progress);
    Ref<ClsHttpResponse> PostJson3(const XString& url, const XString& type, ClsJsonObject& json,
                                   ProgressEvent* progress);
    Ref<ClsHttpResponse> PostUrlEncoded(const XString& url, ClsHttpRequest& request, ProgressEvent* progress);
    Ref<ClsHttpResponse> PostXml(const XString& url, const XString& xml, const XString& charset,
                                 ProgressEvent* progress);
    bool PutBinary(const XString& url, const DataBuffer& bytes, const XString& type, bool md5, bool gzip, XString& out,
                   ProgressEvent* progress);
    bool PutText(const XString& url, const XString& text, const XString& charset, const XString& type, bool md5,
                 bool gzip, XString& out, ProgressEvent* progress);
    Ref<ClsHttpResponse> SynchronousRequest(const XString& domain, int port, bool tls, ClsHttpRequest& request,
                                            ProgressEvent* progress);
    bool XmlRpc(const XString& url, const XString& xml, XString& out, ProgressEvent* progress);
    bool XmlRpcPut(const XString& url, const XString& xml, XString& out, ProgressEvent* progress);

    // Certificates' status and time stamps
    bool CreateOcspRequest(ClsJsonObject& details, ClsBinData& out);
    int OcspCheck(const XString& domain, int port, ProgressEvent* progress);
    int ParseOcspReply(ClsBinData& reply, ClsJsonObject& out);
    bool CreateTimestampRequest(const XString& hash, const XString& digest, const XString& policyOid, bool addNonce,
                                bool requestCert, ClsBinData& out);
    void GenTimeStamp(XString& out);
    int VerifyTimestampReply(ClsBinData& reply, ClsCert& authority);

    // Sign-ins
    bool G_SvcOauthAccessToken(const XString& iss, const XString& scope, const XString& sub, int seconds, ClsCert& cert,
                               XString& out, ProgressEvent* progress);
    bool G_SvcOauthAccessToken2(ClsHashtable& claims, int seconds, ClsCert& cert, XString& out,
                                ProgressEvent* progress);
    bool SharePointOnlineAuth(const XString& siteUrl, const XString& user, ClsSecureString& password,
                              ClsJsonObject& extra, ProgressEvent* progress);

    // Amazon S3
    void get_AwsAccessKey(XString& out) const;
    void put_AwsAccessKey(const XString& key);
    void get_AwsSecretKey(XString& out) const;
    void put_AwsSecretKey(const XBurnAfterUsing& key);
    void get_AwsRegion(XString& out) const;
    void put_AwsRegion(const XString& region);
    void get_AwsEndpoint(XString& out) const;
    void put_AwsEndpoint(const XString& host);
    int get_AwsSignatureVersion() const;
    void put_AwsSignatureVersion(int version);
    void get_AwsSubResources(XString& out) const;
    void put_AwsSubResources(const XString& text);
    bool get_S3Ssl() const;
    void put_S3Ssl(bool tls);
    bool S3_CreateBucket(const XString& bucket, ProgressEvent* progress);
    bool S3_DeleteBucket(const XString& bucket, ProgressEvent* progress);
    Ref<ClsHttpResponse> S3_DeleteMultipleObjects(const XString& bucket, ClsStringArray& names,
                                                  ProgressEvent* progress);
    bool S3_DeleteObject(const XString& bucket, const XString& name, ProgressEvent* progress);
    bool S3_DownloadBd(const XString& bucket, const XString& name, ClsBinData& out, ProgressEvent* progress);
    bool S3_DownloadBytes(const XString& bucket, const XString& name, DataBuffer& out, ProgressEvent* progress);
    bool S3_DownloadFile(const XString& bucket, const XString& name, const XString& path, ProgressEvent* progress);
    bool S3_DownloadString(const XString& bucket, const XString& name, const XString& charset, XString& out,
                           ProgressEvent* progress);
    int S3_FileExists(const XString& bucket, const XString& name, ProgressEvent* progress);
    bool S3_GenerateUrl(const XString& bucket, const XString& path, ClsDateTime& expires, XString& out);
    bool S3_GenerateUrlV4(bool useHttps, const XString& bucket, const XString& path, int secondsValid,
                          const XString& service, XString& out);
    bool S3_GenPresignedUrl(const XString& verb, bool useHttps, const XString& bucket, const XString& path,
                            int secondsValid, const XString& service, XString& out);
    bool S3_ListBucketObjects(const XString& bucket, XString& out, ProgressEvent* progress);
    bool S3_ListBuckets(XString& out, ProgressEvent* progress);
    bool S3_UploadBd(ClsBinData& data, const XString& type, const XString& bucket, const XString& name,
                     ProgressEvent* progress);
    bool S3_UploadBytes(const DataBuffer& bytes, const XString& type, const XString& bucket, const XString& name,
                        ProgressEvent* progress);
    bool S3_UploadFile(const XString& path, const XString& type, const XString& bucket, const XString& name,
                       ProgressEvent* progress);
    bool S3_UploadString(const XString& text, const XString& charset, const XString& type, const XString& bucket,
                         const XString& name, ProgressEvent* progress);

private:
    class Sending;
    class Call;
    class S3Call;
    class TimestampSender;
    class RevocationSender;

    using _clsHttp::getText;
    void setText(StringBuffer HttpControl::*field, const XString& value) {
        m_options.change([&](auto& options) { (options.*field).setString(value); });
    }
    void getText(StringBuffer HttpControl::*field, XString& out) const {
        m_options.read([&](auto& options) { out.setFromUtf8(options.*field); });
    }
    void getOAuth(StringBuffer OAuth1Params::*field, XString& out) const {
        m_options.read([&](auto& options) { out.setFromUtf8(options.oauth1.*field); });
    }
    void setOAuth(StringBuffer OAuth1Params::*field, const XString& value) {
        m_options.change([&](auto& options) { (options.oauth1.*field).setString(value); });
    }
    template <class T>
    T cacheRule(T CacheControl::*field) const {
        return m_options.read([&](auto& options) { return options.cacheControl.*field; });
    }
    template <class T>
    void setCacheRule(T CacheControl::*field, T value) {
        m_options.change([&](auto& options) { options.cacheControl.*field = value; });
    }
    bool usesAuthMethod(TextView method) const;
    void useAuthMethod(TextView method, bool use);
    void getLastField(TextView name, XString& out) const;

    bool downloadUrlToFile(const char* method, const XString& url, const XString& path, HttpClient::FileMode mode,
                           ProgressEvent* progress);
    Ref<ClsHttpResponse> quickRequestResponse(const char* method, const XString& verb, const XString& url,
                                              ProgressEvent* progress);
    bool namesContentEncoding() const;
    // For certificates of strangers: they have no place in the object's own store.
    Ref<SystemCerts> copyOfStore(LogBase& log) const;

    // The names that SetRequestHeader was given, and whether Content-Encoding was removed. Both change with m_options,
    // under its lock.
    std::vector<StringBuffer> m_ownHeaders;
    bool m_encodingRemoved = false;
    Guarded<S3Account> m_s3;
};

}  // namespace quarvel
