#include "http/api/RestCall.h"

#include "api/AsyncProgress.h"
#include "text/UrlObject.h"

namespace quarvel {

ClsRest::Call::Call(ClsRest& rest, TextView method, ProgressEvent* progress)
    : PeerCall(rest, method, progress),
      exchange(rest.m_exchange),
      m_rest(rest),
      m_isTask(dynamic_cast<AsyncProgressEvent*>(progress) != nullptr) {
    if (!takeTurn(rest.m_turn)) return;
    exchange.connectionSettings = rest.settings();
    exchange.idleTimeoutMs = uint32_t(rest.get_IdleTimeoutMs());
    exchange.allowHeaderFolding = rest.m_allowHeaderFolding;
    exchange.streamNonChunked = rest.m_streamNonChunked;
    exchange.debugMode = rest.m_debugMode;
    exchange.percentDoneOnSend = rest.m_percentDoneOnSend;
}

ClsRest::Call::~Call() {
    if (!hasTurn()) return;
    exchange.bodySink = nullptr;
    exchange.signer = nullptr;
    if (m_tookRequest)
        m_rest.m_next.change([&](Next& next) {
            if (next.changes == m_changes) next.request = exchange.request;
            if (m_hadLentFields) next.lentFields.takeBack(next.request.header);
        });
    exchange.request = {};
}

StringBuffer ClsRest::Call::takeRequest(const XString& path) {
    m_rest.m_next.read([&](const Next& next) {
        exchange.request = next.request;
        m_changes = next.changes;
        m_hadLentFields = !next.lentFields.isEmpty();
        if (next.bodyStream.stream) m_sink.emplace(next.bodyStream, m_isTask);
    });
    m_tookRequest = true;
    exchange.bodySink = m_sink ? &*m_sink : nullptr;
    m_rest.m_auth->snapshot().fill(exchange.endpoint().host, m_signing, log());
    exchange.signer = m_signing.isEmpty() ? nullptr : &m_signing;

    StringBuffer out(path);
    exchange.request.pathParams.substituteAll(out);
    log().LogData("uriPath", QuarvelUrl::forLog(out));
    return out;
}

bool ClsRest::Call::fullRequest(const XString& verb, const XString& path, const RestBody& body, XString& out) {
    out.clear();
    DataBuffer answer;
    bool success = exchange.fullRequest(verb, takeRequest(path), body, answer, io, log());
    if (m_sink && m_sink->wasUsed()) {
        out.setFromUtf8(success ? "OK" : "FAIL");
        return success;
    }
    success = success && (answer.isEmpty() || exchange.bodyToText(answer, out, log()));
    constexpr int firstError = 400;
    if (log().isVerbose() && exchange.status() >= firstError && !out.isEmpty())
        log().LogDataMax("responseBody", out, 4000);
    return success;
}

}  // namespace quarvel
