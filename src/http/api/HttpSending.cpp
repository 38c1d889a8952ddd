// The ways by which the requests of Http go out.

#include "http/api/HttpCall.h"
#include "http/engine/HttpAnswerText.h"
#include "http/engine/HttpDownload.h"
#include "text/CharsetNames.h"

namespace quarvel {
namespace {

constexpr size_t longestKeptBody = 65536;

bool isTextual(const HttpResponseHeader& header) {
    StringBuffer type;
    header.getField("Content-Type", type);
    return type.containsNoCase("text") || type.containsNoCase("xml") || type.containsNoCase("json");
}

// The answer by the charset that it names, else as it is.
void answerText(const HttpResult& result, const DataBuffer& answer, XString& out) {
    StringBuffer charset;
    result.response.getCharset(charset);
    out.clear();
    out.appendFromCharsetDb(answer, charset.isEmpty() ? TextView("ansi") : TextView(charset));
}

}  // namespace

bool ClsHttp::Sending::setUrl(const XString& url) {
    m_url = url;
    m_url.trim2();
    m_http.replaceUrlVars(m_url);
    if (!m_target.urlObject_loadUrl(m_url, m_log)) {
        m_http.m_client.clearLastResult();
        return false;
    }
    m_http.m_options.change([&](HttpControl& own) { own.keepCredentials(m_target, m_log); });
    options.takeCredentials(m_target, m_log);
    m_http.logSessionLog(m_log);
    return true;
}

bool ClsHttp::Sending::setExactUrl(TextView url) {
    m_url.setFromUtf8(url);
    m_http.m_client.clearLastResult();
    m_http.logSessionLog(m_log);
    return m_target.urlObject_loadUrl(url, m_log);
}

void ClsHttp::Sending::forgetSecrets() {
    HttpControl plain;
    plain.readTimeoutMs = options.readTimeoutMs;
    plain.maxResponseSize = options.maxResponseSize;
    plain.cacheControl.fetchFromCache = plain.cacheControl.updateCache = false;
    plain.sendCookies = plain.saveCookies = false;
    options = std::move(plain);
}

bool ClsHttp::Sending::ended(bool success) {
    if (success && io.monitor()) io.monitor()->consumeRemaining(m_log);
    return success;
}

void ClsHttp::Sending::measure(TextView verb, uint64_t bodySize) {
    constexpr uint64_t small = 8193;
    options.progressOnResponse = bodySize < small && !StringBuffer(verb).equalsNoCase("PUT");
}

bool ClsHttp::Sending::judge(const HttpResult& result) {
    if (result.status() < 400) return true;
    m_log.LogDataLong("responseStatus", result.status());
    return false;
}

bool ClsHttp::Sending::judgeFile(const HttpResult& result) {
    if (result.status() < 300) return true;
    m_log.LogDataLong("responseStatus", result.status());
    return false;
}

void ClsHttp::Sending::openBeginning(const HttpResult& result, DataBuffer& answer) const {
    if (!staysPacked(m_target.path, answer)) ungzipBeginning(result.response, answer, options.mostInMemory);
}

bool ClsHttp::Sending::quickRequestDb(TextView verb, DataBuffer& answer, HttpResult& result) {
    const bool success = m_http.m_client.quickRequest(verb, m_url, answer, result, options, settings, io, m_log);
    const bool isGood = result.status() >= 200 && result.status() <= 299;
    const bool isKept = options.keepResponseBody || answer.getSize() <= longestKeptBody;
    if (!answer.isEmpty() && isKept && (!isGood || isTextual(result.response))) {
        StringBuffer charset;
        result.response.getCharset(charset);
        XString text;
        text.appendFromCharsetDb(answer, charset.isEmpty() ? TextView("utf-8") : TextView(charset));
        options.keepResponseBody = true;
        keepLastBody(text);
    }
    return ended(success);
}

bool ClsHttp::Sending::requestText(TextView verb, XString& answer, HttpResult& result) {
    return m_http.m_client.httpRequestStr(verb, m_url, answer, result, options, settings, io, m_log);
}

bool ClsHttp::Sending::requestTextAsBrowser(XString& answer) {
    HttpResult result;
    const bool wasBrowser = options.mimicsFireFox();
    const bool success =
        m_http.m_client.httpRequestStrRetry("GET", m_url, answer, result, options, settings, io, m_log);
    // The server turned a robot away: from now on this is a browser.
    if (!wasBrowser && options.mimicsFireFox()) m_http.put_MimicFireFox(true);
    return success;
}

bool ClsHttp::Sending::download(const XString& path, HttpClient::FileMode mode, HttpClient::Downloaded& out,
                                HttpResult& result) {
    logUrl();
    const uint32_t start = ProgressMonitor::clock();
    const bool success = m_http.m_client.download(m_url, path, mode, out, result, options, settings, io, m_log);
    m_log.LogElapsedMs("totalElapsedMs", start);
    m_log.LogDataInt64("ContentLength", int64_t(result.response.contentLength));
    // A program that asks for what has changed has the file already.
    const bool isUnchanged = result.status() == 304;
    return ended(success && (isUnchanged || out.wasWhole || judgeFile(result)));
}

void ClsHttp::Sending::setTarget(TextView verb, _qvHttpRequest& request) const {
    logUrl();
    StringBuffer path;
    m_target.getPathWithQuery(path);
    request.setPath(path);
    request.setRequestVerb(verb);
}

void ClsHttp::Sending::copyDefaultHeaders(_qvHttpRequest& request) const {
    const MimeHeader& own = options.defaultHeaders;
    for (int i = 0; i < own.getNumFields(); ++i) {
        const MimeField& field = *own.getFieldAt(i);
        request.setHeaderField(field.name(), field.value(), true, m_log);
    }
}

void ClsHttp::Sending::finalizeRequestHeader(_qvHttpRequest& request) const {
    copyDefaultHeaders(request);
    if (request.host.isEmpty() && m_log.isVerbose()) m_log.LogInfo("Auto-adding Host header.");
    if (!request.header.hasField("Accept-Encoding"))
        request.setHeaderField("Accept-Encoding", options.allowGzip ? "gzip" : "", true, m_log);
}

bool ClsHttp::Sending::fullRequest(const HttpClient::Target& target, const _qvHttpRequest& request, DataBuffer& answer,
                                   HttpResult& result) {
    StringBuffer authorization;
    std::unique_ptr<_qvHttpRequest> changed;
    // An answer to an earlier challenge
    if (request.getHeaderField("Authorization", authorization) && authorization.beginsWithNoCase("Digest")) {
        changed = request.lend();
        changed->removeDigestAuthorization();
    }
    const bool success =
        m_http.m_client.fullRequest(target, changed ? *changed : request, answer, result, options, settings, io, m_log);
    // A login that fails, or a redirect that leads nowhere, is an answer all the same.
    return ended(success || result.isWhole);
}

bool ClsHttp::Sending::send(_qvHttpRequest& request, DataBuffer& answer, HttpResult& result) {
    finalizeRequestHeader(request);
    return fullRequest({m_target.host, m_target.port, m_target.tls, m_target.ipv6}, request, answer, result);
}

Ref<ClsHttpResponse> ClsHttp::Sending::sendForResponse(const _qvHttpRequest& request) {
    auto response = ClsHttpResponse::createNewCls();
    response->setDomain(m_target.host);
    const HttpClient::Target target{m_target.host, m_target.port, m_target.tls, m_target.ipv6};
    if (!fullRequest(target, request, response->getBodyDb(), response->getHttpResult())) return nullptr;
    return response;
}

bool ClsHttp::Sending::upload(TextView verb, const Upload& upload, DataBuffer& answer, HttpResult& result) {
    logUrl();
    _qvHttpRequest request;
    if (!request.buildBinaryRequest(verb, m_target, upload.file, upload.bytes, upload.contentType,
                                    {upload.md5, upload.gzip}, m_log))
        return false;
    return send(request, answer, result) && judge(result);
}

bool ClsHttp::Sending::uploadForText(TextView verb, const Upload& what, XString& answer, HttpResult& result) {
    DataBuffer body;
    const bool success = upload(verb, what, body, result);
    answerText(result, body, answer);
    keepLastBody(answer);
    return success;
}

bool ClsHttp::Sending::textRequestX(TextView verb, const XString& text, TextView charset, const XString& type,
                                    const _qvHttpRequest::BodyOptions& body, XString& answer) {
    logUrl();
    measure(verb, text.getSizeUtf8());
    _qvHttpRequest request;
    if (!request.buildTextRequest(verb, m_target, text, charset, type, body, m_log)) return false;
    DataBuffer bytes;
    HttpResult result;
    const bool success = send(request, bytes, result) && judge(result);
    answerText(result, bytes, answer);
    return success;
}

// For other classes

bool ClsHttp::binaryRequest(TextView verb, const XString& url, const Upload& upload, DataBuffer& answer,
                            HttpResult& result, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "binaryRequest");
    Sending sending(*this, monitor, log);
    sending.measure(verb, upload.bytes.size());
    return sending.setUrl(url) && sending.upload(verb, upload, answer, result);
}

bool ClsHttp::quickGet(const XString& url, DataBuffer& answer, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "quickGet");
    Sending sending(*this, monitor, log);
    HttpResult result;
    return sending.setUrl(url) && sending.quickRequestDb("GET", answer, result) && sending.judge(result);
}

}  // namespace quarvel
