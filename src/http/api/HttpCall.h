#pragma once

#include "core/WaitingCall.h"
#include "http/api/Http.h"
#include "http/api/HttpResponse.h"
#include "http/engine/HttpRequestModel.h"
#include "net/transport/SocketParams.h"
#include "text/UrlObject.h"

namespace quarvel {

// A request on its way. It has its own copy of the options, to be changed as it needs: nothing that is made for one
// request reaches the next.
//
// The requests give true when the answer is whole, whatever its status; judge() fails a status of 400 or more.
class ClsHttp::Sending {
public:
    Sending(ClsHttp& http, ProgressMonitor* monitor, LogBase& log)
        : io(monitor), options(http.m_options.snapshot()), settings(http.settings()), m_http(http), m_log(log) {}
    ~Sending() { m_http.takeFindings(io); }
    Sending(const Sending&) = delete;
    Sending& operator=(const Sending&) = delete;

    const SocketParams io;
    HttpControl options;
    ConnectionSettings settings;

    // Where the request goes. Variables are replaced, and credentials become the object's. False for what is no URL.
    bool setUrl(const XString& url);
    // One that the application has not written: it is taken as it is, and changes nothing in the object.
    bool setExactUrl(TextView url);
    // Leaves out the object's header fields, logins and cookies.
    void forgetSecrets();
    const UrlObject& target() const { return m_target; }

    // Without a body; by way of the cache, where that is in use
    bool quickRequestDb(TextView verb, DataBuffer& answer, HttpResult& result);
    // These give the text, and judge the status.
    bool requestText(TextView verb, XString& answer, HttpResult& result);
    bool requestTextAsBrowser(XString& answer);  // a GET
    bool download(const XString& path, HttpClient::FileMode mode, HttpClient::Downloaded& out, HttpResult& result);

    // Of any kind, to the URL's host. The object's header fields join the request's own.
    bool send(_qvHttpRequest& request, DataBuffer& answer, HttpResult& result);
    bool fullRequest(const HttpClient::Target& target, const _qvHttpRequest& request, DataBuffer& answer,
                     HttpResult& result);
    Ref<ClsHttpResponse> sendForResponse(const _qvHttpRequest& request);
    bool upload(TextView verb, const Upload& upload, DataBuffer& answer, HttpResult& result);
    // The answer as text, which also becomes LastResponseBody.
    bool uploadForText(TextView verb, const Upload& upload, XString& answer, HttpResult& result);
    // A text in a charset; the answer as text too, but for the caller alone.
    bool textRequestX(TextView verb, const XString& text, TextView charset, const XString& type,
                      const _qvHttpRequest::BodyOptions& body, XString& answer);
    void setTarget(TextView verb, _qvHttpRequest& request) const;
    void copyDefaultHeaders(_qvHttpRequest& request) const;
    void finalizeRequestHeader(_qvHttpRequest& request) const;

    // That a server shows, whoever it is; those that come with it go into the store.
    Ref<Certificate> serverCertificate(TextView host, int port, SystemCerts& store);

    bool judge(const HttpResult& result);
    // Of a download: an answer that only points elsewhere is no file.
    bool judgeFile(const HttpResult& result);
    // Of a body that came compressed and broke off: what it holds up to there.
    void openBeginning(const HttpResult& result, DataBuffer& answer) const;
    // Percentages follow the upload, if there is much to send.
    void measure(TextView verb, uint64_t bodySize);
    void keepLastBody(const XString& text) { m_http.m_client.setLastResponseBody(text, options); }

    void disconnectHost(TextView host) { m_http.m_client.disconnectHost(host, m_log); }

private:
    void logUrl() const { m_log.LogData("url", QuarvelUrl::forLog(m_url)); }
    bool ended(bool success);

    ClsHttp& m_http;
    LogBase& m_log;
    XString m_url;
    UrlObject m_target;
};

// A method that sends one:
//
//     Call call(*this, "QuickGet", progress);
//     return call.finish(call.setUrl(url) && call.quickRequestDb("GET", out, result) && call.judge(result));
class ClsHttp::Call : public WaitingCall, public Sending {
public:
    Call(ClsHttp& http, const char* method, ProgressEvent* progress)
        : WaitingCall(http, method, progress), Sending(http, &monitor(), log()) {}
    using WaitingCall::finish;
    // Gives what came, and says whether there is anything.
    Ref<ClsHttpResponse> finish(Ref<ClsHttpResponse> response) { return (finish(bool(response)), response); }

    // What groups of methods have in common
    bool get(const XString& url, DataBuffer& answer, HttpResult& result) {
        return setUrl(url) && quickRequestDb("GET", answer, result) && judge(result);
    }
    bool get(const XString& url, DataBuffer& answer) {
        HttpResult result;
        return get(url, answer, result);
    }
    bool sendXml(TextView verb, const XString& url, const XString& xml, XString& answer);
    bool fetchAccessToken(TextView url, TextView assertion, XString& out);
    // These finish the call.
    Ref<ClsHttpResponse> sendUpload(const XString& verb, const XString& url, const Upload& what, uint64_t size);
    Ref<ClsHttpResponse> sendText(const XString& verb, const XString& url, const XString& text, const XString& charset,
                                  Upload what);
    Ref<ClsHttpResponse> postJson(const XString& url, const XString& type, TextView json, bool namesEncoding);
};

}  // namespace quarvel
