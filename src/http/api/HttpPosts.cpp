// The methods of Http that send a request with a body.

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "http/api/HttpCall.h"
#include "http/api/HttpRequest.h"
#include "io/FileSys.h"
#include "json/api/JsonObject.h"

namespace quarvel {
namespace {

// A text as the bytes of a body. Characters that the charset lacks are left out, with a warning; when nothing is left,
// nothing may be sent: an empty body would empty what it is put in place of.
bool convertBody(const XString& text, const XString& charset, DataBuffer& out, LogBase& log) {
    if (ClsBase::convertToBytesByCharsetName(charset, text, out, false, log)) return true;
    log.LogError("Warning: Failed to convert text body to the given charset");
    log.LogDataX("charset", charset);
    return !out.isEmpty() || text.isEmpty();
}

void logLogin(const HttpControl& options, LogBase& log) {
    if (!options.login.isEmpty()) log.LogDataX("HttpLogin", options.login);
}

}  // namespace

// Any verb, any body

Ref<ClsHttpResponse> ClsHttp::Call::sendUpload(const XString& verb, const XString& url, const Upload& what,
                                               uint64_t size) {
    log().LogDataX("verb", verb);
    log().LogDataX("contentType", what.contentType);
    log().LogDataBool("send_md5", what.md5);
    log().LogDataBool("useGzip", what.gzip);
    measure(verb, size);
    auto response = ClsHttpResponse::createNewCls();
    const bool success = setUrl(url) && upload(verb, what, response->getBodyDb(), response->getHttpResult());
    response->setDomain(target().host);
    finish(success);
    // Whoever asks for a response reads its status.
    return success || response->getHttpResult().isWhole ? response : nullptr;
}

Ref<ClsHttpResponse> ClsHttp::Call::sendText(const XString& verb, const XString& url, const XString& text,
                                             const XString& charset, Upload what) {
    log().LogDataInt64("bodyLenUtf8", int64_t(text.getSizeUtf8()));
    log().LogDataX("charset", charset);
    DataBuffer bytes;
    if (!convertBody(text, charset, bytes, log())) return finish(nullptr);
    what.bytes = std::as_const(bytes).bytes();
    return sendUpload(verb, url, what, text.getSizeUtf8());
}

Ref<ClsHttpResponse> ClsHttp::PText(const XString& verb, const XString& url, const XString& text,
                                    const XString& charset, const XString& type, bool md5, bool gzip,
                                    ProgressEvent* progress) {
    return Call(*this, "PText", progress).sendText(verb, url, text, charset, {{}, {}, type, md5, gzip});
}

Ref<ClsHttpResponse> ClsHttp::PTextSb(const XString& verb, const XString& url, ClsStringBuilder& text,
                                      const XString& charset, const XString& type, bool md5, bool gzip,
                                      ProgressEvent* progress) {
    return Call(*this, "PTextSb", progress).sendText(verb, url, text.copy(), charset, {{}, {}, type, md5, gzip});
}

Ref<ClsHttpResponse> ClsHttp::PBinary(const XString& verb, const XString& url, const DataBuffer& bytes,
                                      const XString& type, bool md5, bool gzip, ProgressEvent* progress) {
    Call call(*this, "PBinary", progress);
    return call.sendUpload(verb, url, {bytes.bytes(), {}, type, md5, gzip}, bytes.getSize());
}

Ref<ClsHttpResponse> ClsHttp::PBinaryBd(const XString& verb, const XString& url, ClsBinData& data, const XString& type,
                                        bool md5, bool gzip, ProgressEvent* progress) {
    const DataBuffer bytes = data.copy();
    Call call(*this, "PBinaryBd", progress);
    return call.sendUpload(verb, url, {bytes.bytes(), {}, type, md5, gzip}, bytes.getSize());
}

Ref<ClsHttpResponse> ClsHttp::PFile(const XString& verb, const XString& url, const XString& path, const XString& type,
                                    bool md5, bool gzip, ProgressEvent* progress) {
    Call call(*this, "PFile", progress);
    call.log().LogDataX("localFilePath", path);
    bool exists = false;
    const uint64_t size = FileSys::fileSize64(path, exists, call.log());
    if (!exists) {
        call.log().LogError("Local file does not exist.");
        return call.finish(nullptr);
    }
    return call.sendUpload(verb, url, {{}, path, type, md5, gzip}, size);
}

// The answer as text

bool ClsHttp::PostBinary(const XString& url, const DataBuffer& bytes, const XString& type, bool md5, bool gzip,
                         XString& out, ProgressEvent* progress) {
    Call call(*this, "PostBinary", progress);
    HttpResult result;
    call.measure("POST", bytes.getSize());
    return call.finish(call.setUrl(url) &&
                       call.uploadForText("POST", {bytes.bytes(), {}, type, md5, gzip}, out, result));
}

bool ClsHttp::PutBinary(const XString& url, const DataBuffer& bytes, const XString& type, bool md5, bool gzip,
                        XString& out, ProgressEvent* progress) {
    Call call(*this, "PutBinary", progress);
    HttpResult result;
    call.measure("PUT", bytes.getSize());
    return call.finish(call.setUrl(url) &&
                       call.uploadForText("PUT", {bytes.bytes(), {}, type, md5, gzip}, out, result));
}

bool ClsHttp::PutText(const XString& url, const XString& text, const XString& charset, const XString& type, bool md5,
                      bool gzip, XString& out, ProgressEvent* progress) {
    Call call(*this, "PutText", progress);
    call.log().LogDataX("charset", charset);
    call.log().LogDataX("contentType", type);
    call.log().LogDataBool("bMd5", md5);
    call.log().LogDataBool("bGzip", gzip);
    return call.finish(call.setUrl(url) && call.textRequestX("PUT", text, charset, type, {md5, gzip}, out));
}

bool ClsHttp::Call::sendXml(TextView verb, const XString& url, const XString& xml, XString& answer) {
    // The document goes out in the charset that it names.
    StringBuffer charset;
    DataBuffer::findXmlEncodingValue(xml, charset);
    if (charset.isEmpty()) charset.setString("utf-8");
    return setUrl(url) && textRequestX(verb, xml, charset, XString("text/xml"), {}, answer);
}

bool ClsHttp::XmlRpc(const XString& url, const XString& xml, XString& out, ProgressEvent* progress) {
    Call call(*this, "XmlRpcPost", progress);
    return call.finish(call.sendXml("POST", url, xml, out));
}

bool ClsHttp::XmlRpcPut(const XString& url, const XString& xml, XString& out, ProgressEvent* progress) {
    Call call(*this, "XmlRpcPut", progress);
    return call.finish(call.sendXml("PUT", url, xml, out));
}

// JSON, XML and forms, answered by a response

Ref<ClsHttpResponse> ClsHttp::Call::postJson(const XString& url, const XString& type, TextView json,
                                             bool namesEncoding) {
    log().LogDataX("contentType", type);
    log().LogDataInt64("jsonUtf8Size", int64_t(json.size()));
    logLogin(options, log());
    measure("POST", json.size());
    if (!setUrl(url)) return finish(nullptr);
    _qvHttpRequest request;
    setTarget("POST", request);
    request.setBodyBytes({reinterpret_cast<const uint8_t*>(json.data()), json.size()});
    request.setHeaderField("Accept", type, false, log());
    if (namesEncoding) request.setHeaderField("Content-Encoding", "identity", false, log());
    request.setHeaderField("Content-Type", type, false, log());
    finalizeRequestHeader(request);
    return finish(sendForResponse(request));
}

bool ClsHttp::namesContentEncoding() const {
    return m_options.read([&](auto&) { return !m_encodingRemoved; });
}

Ref<ClsHttpResponse> ClsHttp::PostJson(const XString& url, const XString& json, ProgressEvent* progress) {
    Call call(*this, "PostJson", progress);
    return call.postJson(url, XString("application/json"), json, namesContentEncoding());
}

Ref<ClsHttpResponse> ClsHttp::PostJson2(const XString& url, const XString& type, const XString& json,
                                        ProgressEvent* progress) {
    Call call(*this, "PostJson2", progress);
    return call.postJson(url, type, json, namesContentEncoding());
}

Ref<ClsHttpResponse> ClsHttp::PostJson3(const XString& url, const XString& type, ClsJsonObject& json,
                                        ProgressEvent* progress) {
    Call call(*this, "PostJson3", progress);
    StringBuffer text;
    if (!json.emitToSb(text, call.log())) return call.finish(nullptr);
    return call.postJson(url, type, text, namesContentEncoding());
}

Ref<ClsHttpResponse> ClsHttp::PostXml(const XString& url, const XString& xml, const XString& charset,
                                      ProgressEvent* progress) {
    Call call(*this, "PostXml", progress);
    call.log().LogDataX("charset", charset);
    logLogin(call.options, call.log());
    call.measure("POST", xml.getSizeUtf8());
    DataBuffer bytes;
    if (!convertBody(xml, charset, bytes, call.log()) || !call.setUrl(url)) return call.finish(nullptr);
    _qvHttpRequest request;
    call.setTarget("POST", request);
    request.data.body.takeDb(bytes);
    request.setHeaderField("Content-Type", "application/xml", false, call.log());
    call.finalizeRequestHeader(request);
    return call.finish(call.sendForResponse(request));
}

Ref<ClsHttpResponse> ClsHttp::PostUrlEncoded(const XString& url, ClsHttpRequest& form, ProgressEvent* progress) {
    Call call(*this, "PostUrlEncoded", progress);
    if (!call.setUrl(url)) return call.finish(nullptr);
    std::unique_ptr<_qvHttpRequest> request;
    {
        CritSecExitor lock(form);
        form.model().httpRequest(call.log());
        request = form.model().copy();
    }
    call.setTarget("POST", *request);
    request->contentType.setString("application/x-www-form-urlencoded");
    request->contentTypeForced = true;
    return call.finish(call.sendForResponse(*request));
}

Ref<ClsHttpResponse> ClsHttp::SynchronousRequest(const XString& domain, int port, bool tls, ClsHttpRequest& object,
                                                 ProgressEvent* progress) {
    Call call(*this, "SynchronousRequest", progress);
    LogBase& log = call.log();
    log.LogDataX("domain", domain);
    StringBuffer host(domain);
    host.trim();
    host.toLowerCase();
    if (host.contains("http://") || host.contains("https://")) {
        log.LogError(
            "The 1st argument to the SynchronousRequest method should contain just the domain, NOT the entire URL.");
        return call.finish(nullptr);
    }
    host.removeCharOccurrences('/');
    log.LogDataLong("port", port);
    log.LogDataBool("ssl", tls);
    const bool isIpv6 = host.countCharOccurrences(':') > 1;
    if (isIpv6) log.LogInfo("Assuming an ipv6 address because the domain contains a ':' char.");
    std::unique_ptr<_qvHttpRequest> request;
    {
        CritSecExitor lock(object);
        object.model().httpRequest(log);
        if (!object.sourceUrl().isEmpty()) log.LogData("originallySetFromUrl", QuarvelUrl::forLog(object.sourceUrl()));
        request = object.model().copy();
    }
    if (log.isVerbose()) {
        log.LogDataUint32("readTimeout", call.options.readTimeoutMs);
        log.LogDataLong("connectTimeout", get_ConnectTimeoutMs());
    }
    const StringBuffer& verb = request->getRequestVerb();
    if (verb.equalsNoCase("POST") || verb.equalsNoCase("PUT")) {
        const uint64_t size = request->approximateSize(log);
        if (log.isVerbose()) log.LogDataInt64("approxRequestSize", int64_t(size));
        call.measure("POST", size);
    }
    auto response = ClsHttpResponse::createNewCls();
    response->setDomain(host);
    const HttpClient::Target target{std::move(host), port, tls, isIpv6};
    const uint32_t start = ProgressMonitor::clock();
    const bool success = call.fullRequest(target, *request, response->getBodyDb(), response->getHttpResult());
    log.LogElapsedMs("totalTime", start);
    return call.finish(success ? std::move(response) : nullptr);
}

}  // namespace quarvel
