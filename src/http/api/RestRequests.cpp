#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "http/api/RestCall.h"
#include "http/api/SocketEndpoint.h"
#include "http/api/Url.h"
#include "net/conn/api/Socket.h"

// The connection and the requests over it

namespace quarvel {

// The connection

bool ClsRest::Connect(const XString& host, int port, bool tls, bool autoReconnect, ProgressEvent* progress) {
    put_TcpNoDelay(true);
    change([](Next& next) { next.request.header.removeMimeField("Host", true); });
    Call call(*this, "Connect", progress);
    return call.run([&] {
        checkAws(host, call.log());
        m_adopted.change([](auto& socket) { socket = nullptr; });
        if (call.exchange.connect(host, port, tls, autoReconnect, call.io, call.log())) return true;
        call.log().LogDataX("ip_or_domain", host);
        call.log().LogDataLong("port", port);
        call.log().LogDataBool("tls", tls);
        return false;
    });
}

bool ClsRest::Disconnect(int maxWaitMs, ProgressEvent* progress) {
    WaitingCall call(*this, "Disconnect", progress);
    if (m_exchange.connection()) change([](Next& next) { next.request.header.removeMimeField("Host", true); });
    m_exchange.disconnect(uint32_t(std::max(maxWaitMs, 0)), &call.monitor(), call.log());
    return true;
}

bool ClsRest::UseConnection(ClsSocket& connection, bool autoReconnect) {
    Call call(*this, "UseConnection", nullptr);
    return call.run([&] {
        const Ref<ClsSocket> socket(&connection);
        const Ref<Socket2> adopted = socket->getConnectionRef();
        const RestEndpoint to = endpointOf(socket, autoReconnect, [this] { return uint32_t(get_IdleTimeoutMs()); });
        checkAws(to.host, call.log());
        m_adopted.change([&](auto& last) { last = adopted ? socket : nullptr; });
        return call.exchange.useConnection(adopted, to, call.log());
    });
}

Ref<Socket2> ClsRest::getConnectionRef() const {
    if (Ref<Socket2> own = m_exchange.connection()) return own;
    const Ref<ClsSocket> adopted = m_adopted.snapshot();
    return adopted ? adopted->getConnectionRef() : nullptr;
}

// Whole requests

bool ClsRest::fullRequest(TextView method, const XString& verb, const XString& path, const RestBody& body, XString& out,
                          ProgressEvent* progress) {
    Call call(*this, method, progress);
    return call.run([&] { return call.fullRequest(verb, path, body, out); });
}

bool ClsRest::fullRequest(TextView method, const XString& verb, const XString& path, const RestBody& body,
                          ClsStringBuilder& out, ProgressEvent* progress) {
    XString answer;
    const bool success = fullRequest(method, verb, path, body, answer, progress);
    out.replace(answer);
    return success;
}

bool ClsRest::FullRequestNoBody(const XString& httpVerb, const XString& uriPath, XString& out,
                                ProgressEvent* progress) {
    return fullRequest("FullRequestNoBody", httpVerb, uriPath, RestBody::none, out, progress);
}

bool ClsRest::FullRequestNoBodySb(const XString& httpVerb, const XString& uriPath, ClsStringBuilder& out,
                                  ProgressEvent* progress) {
    return fullRequest("FullRequestNoBodySb", httpVerb, uriPath, RestBody::none, out, progress);
}

bool ClsRest::FullRequestNoBodyBd(const XString& httpVerb, const XString& uriPath, ClsBinData& out,
                                  ProgressEvent* progress) {
    Call call(*this, "FullRequestNoBodyBd", progress);
    DataBuffer answer;
    const bool success = call.run([&] {
        const StringBuffer path = call.takeRequest(uriPath);
        RestExchange& exchange = call.exchange;
        // Debug mode pretends answers of text alone.
        if (exchange.debugMode)
            return exchange.sendRequest(httpVerb, path, RestBody::none, call.io, call.log()) &&
                   exchange.readResponseHeader(call.io, call.log()) > 0;
        return exchange.fullRequest(httpVerb, path, RestBody::none, answer, call.io, call.log());
    });
    out.replace(answer);
    return success;
}

bool ClsRest::FullRequestString(const XString& httpVerb, const XString& uriPath, const XString& bodyText, XString& out,
                                ProgressEvent* progress) {
    return fullRequest("FullRequestString", httpVerb, uriPath, RestBody::ofText(bodyText), out, progress);
}

bool ClsRest::FullRequestSb(const XString& httpVerb, const XString& uriPath, ClsStringBuilder& requestBody,
                            ClsStringBuilder& responseBody, ProgressEvent* progress) {
    const XString body = requestBody.copy();
    return fullRequest("FullRequestSb", httpVerb, uriPath, RestBody::ofText(body), responseBody, progress);
}

bool ClsRest::FullRequestBinary(const XString& httpVerb, const XString& uriPath, const DataBuffer& bodyBytes,
                                XString& out, ProgressEvent* progress) {
    return fullRequest("FullRequestBinary", httpVerb, uriPath, RestBody::ofBytes(bodyBytes.bytes()), out, progress);
}

bool ClsRest::FullRequestBd(const XString& httpVerb, const XString& uriPath, ClsBinData& body,
                            ClsStringBuilder& responseBody, ProgressEvent* progress) {
    const DataBuffer bytes = body.copy();
    return fullRequest("FullRequestBd", httpVerb, uriPath, RestBody::ofBytes(bytes.bytes()), responseBody, progress);
}

bool ClsRest::FullRequestFormUrlEncoded(const XString& httpVerb, const XString& uriPath, XString& out,
                                        ProgressEvent* progress) {
    return fullRequest("FullRequestFormUrlEncoded", httpVerb, uriPath, RestBody::form, out, progress);
}

bool ClsRest::FullRequestMultipart(const XString& httpVerb, const XString& uriPath, XString& out,
                                   ProgressEvent* progress) {
    return fullRequest("FullRequestMultipart", httpVerb, uriPath, RestBody::multipart, out, progress);
}

bool ClsRest::FullRequestStream(const XString& httpVerb, const XString& uriPath, ClsStream& stream, XString& out,
                                ProgressEvent* progress) {
    StreamBody body{Ref<ClsStream>(&stream)};
    return fullRequest("FullRequestStream", httpVerb, uriPath, RestBody::ofStream(body), out, progress);
}

// In steps

bool ClsRest::sendRequest(TextView method, const XString& verb, const XString& path, const RestBody& body,
                          ProgressEvent* progress) {
    Call call(*this, method, progress);
    return call.run([&] { return call.exchange.sendRequest(verb, call.takeRequest(path), body, call.io, call.log()); });
}

bool ClsRest::SendReqNoBody(const XString& httpVerb, const XString& uriPath, ProgressEvent* progress) {
    return sendRequest("SendReqNoBody", httpVerb, uriPath, RestBody::none, progress);
}

bool ClsRest::SendReqStringBody(const XString& httpVerb, const XString& uriPath, const XString& bodyText,
                                ProgressEvent* progress) {
    return sendRequest("SendReqStringBody", httpVerb, uriPath, RestBody::ofText(bodyText), progress);
}

bool ClsRest::SendReqSb(const XString& httpVerb, const XString& uriPath, ClsStringBuilder& bodySb,
                        ProgressEvent* progress) {
    const XString body = bodySb.copy();
    return sendRequest("SendReqSb", httpVerb, uriPath, RestBody::ofText(body), progress);
}

bool ClsRest::SendReqBinaryBody(const XString& httpVerb, const XString& uriPath, const DataBuffer& body,
                                ProgressEvent* progress) {
    return sendRequest("SendReqBinaryBody", httpVerb, uriPath, RestBody::ofBytes(body.bytes()), progress);
}

bool ClsRest::SendReqBd(const XString& httpVerb, const XString& uriPath, ClsBinData& body, ProgressEvent* progress) {
    const DataBuffer bytes = body.copy();
    return sendRequest("SendReqBd", httpVerb, uriPath, RestBody::ofBytes(bytes.bytes()), progress);
}

bool ClsRest::SendReqFormUrlEncoded(const XString& httpVerb, const XString& uriPath, ProgressEvent* progress) {
    return sendRequest("SendReqFormUrlEncoded", httpVerb, uriPath, RestBody::form, progress);
}

bool ClsRest::SendReqMultipart(const XString& httpVerb, const XString& uriPath, ProgressEvent* progress) {
    return sendRequest("SendReqMultipart", httpVerb, uriPath, RestBody::multipart, progress);
}

bool ClsRest::SendReqStreamBody(const XString& httpVerb, const XString& uriPath, ClsStream& stream,
                                ProgressEvent* progress) {
    StreamBody body{Ref<ClsStream>(&stream)};
    return sendRequest("SendReqStreamBody", httpVerb, uriPath, RestBody::ofStream(body), progress);
}

int ClsRest::ReadResponseHeader(ProgressEvent* progress) {
    Call call(*this, "ReadResponseHeader", progress);
    int status = -1;
    call.run([&] { return (status = call.exchange.readResponseHeader(call.io, call.log())) > 0; });
    return status;
}

bool ClsRest::readText(TextView method, XString& out, ProgressEvent* progress) {
    Call call(*this, method, progress);
    return call.run([&] {
        DataBuffer body;
        return call.exchange.readResponseBody(body, call.io, call.log()) &&
               (body.isEmpty() || call.exchange.bodyToText(body, out, call.log()));
    });
}

bool ClsRest::ReadRespBodyString(XString& out, ProgressEvent* progress) {
    return readText("ReadRespBodyString", out, progress);
}

bool ClsRest::ReadRespSb(ClsStringBuilder& out, ProgressEvent* progress) {
    XString text;
    const bool success = readText("ReadRespSb", text, progress);
    return out.append(text) && success;
}

bool ClsRest::ReadRespBodyBinary(DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, "ReadRespBodyBinary", progress);
    return call.run([&] { return call.exchange.readResponseBody(out, call.io, call.log()); });
}

bool ClsRest::ReadRespBd(ClsBinData& out, ProgressEvent* progress) {
    DataBuffer body;
    const bool success = ReadRespBodyBinary(body, progress);
    out.replace(body);
    return success;
}

bool ClsRest::ReadRespBodyStream(ClsStream& stream, bool autoSetStreamCharset, ProgressEvent* progress) {
    Call call(*this, "ReadRespBodyStream", progress);
    StreamSink sink({Ref<ClsStream>(&stream), 0, 0, autoSetStreamCharset}, call.isTask());
    return call.run([&] { return call.exchange.readResponseToSink(sink, call.io, call.log()); });
}

Ref<ClsUrl> ClsRest::RedirectUrl() {
    MethodFrame frame(*this, "RedirectUrl");
    LogBase& log = frame.log();
    StringBuffer location;
    if (!m_exchange.answer().read([](auto& answer) { return answer.hasHeader; })) {
        log.LogError("No response header.");
        return nullptr;
    }
    if (!m_exchange.getResponseHeaderField("Location", location)) {
        log.LogError("No Location header.");
        return nullptr;
    }
    const RestEndpoint from = m_exchange.endpoint();
    const char* const scheme = from.tls ? "https:" : "http:";
    if (location.beginsWith("/") && !location.beginsWith("//")) {
        if (from.port != (from.tls ? 443 : 80)) location.prepend(":" + std::to_string(from.port));
        location.prepend(from.host);
        location.prepend("//");
    }
    if (location.beginsWith("//")) location.prepend(scheme);
    Ref<ClsUrl> url = makeRef<ClsUrl>();
    const bool success = url->ParseUrl(XString(location));
    if (!success) {
        log.LogError("Failed to load URL object.");
        log.LogData("url", QuarvelUrl::forLog(location));
    }
    return frame.finish(success) ? url : nullptr;
}

}  // namespace quarvel
