#include "http/api/Rest.h"

#include <climits>

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/HeapTally.h"
#include "core/MethodFrame.h"
#include "http/api/RestAuth.h"
#include "http/engine/MwsSignature.h"
#include "io/DateParser.h"
#include "net/conn/api/Socket.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

// What the next request carries, and what the last one brought

namespace quarvel {

namespace {

// A query without what opens doors
std::string forLog(TextView query) { return QuarvelUrl::forLog("?" + std::string(query.view())).substr(1); }

}  // namespace

ClsRest::ClsRest() : m_auth(std::make_unique<Guarded<Auth>>()) { put_HttpProxyForHttp(true); }
ClsRest::~ClsRest() = default;

void ClsRest::keepSettings(KeptSettings& kept) const {
    _clsTls::keepSettings(kept.keep(m_next, *m_auth, m_allowHeaderFolding, m_debugMode, m_percentDoneOnSend,
                                    m_streamNonChunked, m_idleTimeoutMs));
}

// Header fields

MimeHeader& ClsRest::Next::selectedHeader() {
    RestPart* const part = request.selectPart(partSelector);
    return part ? part->header : request.header;
}

void ClsRest::getField(TextView name, XString& out) const {
    StringBuffer value;
    m_next.read([&](const Next& next) { next.request.header.getMimeFieldUtf8(name, value); });
    out.setFromUtf8(value);
}

void ClsRest::putField(TextView name, const XString& value) {
    LogNull log;
    change([&](Next& next) { next.request.header.replaceMimeFieldUtf8(name, value, log); });
}

void ClsRest::lendHeader(TextView name, TextView value) {
    change([&](Next& next) { next.lentFields.lend(next.request.header, name, value); });
}

bool ClsRest::AddHeader(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddHeader");
    StringBuffer text(value);
    if (name.view() == "x-ms-date" && value.view() == "NOW") {
        text.clear();
        _qvDateParser::generateCurrentGmtDateRFC822(text);
        text.replaceAllOccurrences("+0000", "GMT");
    }
    change([&](Next& next) { next.selectedHeader().replaceMimeFieldUtf8(name, text, frame.log()); });
    return frame.finish(true);
}

bool ClsRest::RemoveHeader(const XString& name) {
    MethodFrame frame(*this, "RemoveHeader");
    change([&](Next& next) { next.selectedHeader().removeMimeField(name, true); });
    return frame.finish(true);
}

bool ClsRest::ClearAllHeaders() {
    MethodFrame frame(*this, "ClearAllHeaders");
    change([](Next& next) { next.selectedHeader().clear(); });
    return frame.finish(true);
}

// Parameters

bool ClsRest::AddQueryParam(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddQueryParam");
    return frame.finish(change([&](Next& next) { return next.request.queryParams.addParam(name, value, false); }));
}

bool ClsRest::AddQueryParamSb(const XString& name, ClsStringBuilder& value) {
    MethodFrame frame(*this, "AddQueryParamSb");
    return frame.finish(
        change([&](Next& next) { return next.request.queryParams.addParam(name, value.copy(), false); }));
}

bool ClsRest::AddQueryParams(const XString& queryString) {
    MethodFrame frame(*this, "AddQueryParams");
    LogBase& log = frame.log();
    ExtPtrArraySb pieces;
    queryString.getUtf8Sb().split(pieces, '&', true, true);
    log.LogData("queryString", forLog(queryString));
    change([&](Next& next) {
        for (const auto& piece : pieces) {
            const std::string_view text = piece->view();
            const size_t equals = std::min(text.find('='), text.size());
            StringBuffer value(text.substr(std::min(equals + 1, text.size())));
            ContentCoding::urlDecodeSb(value);
            next.request.queryParams.addParam(text.substr(0, equals), value, false);
            log.LogData("name", text.substr(0, equals));
            log.LogData("value", equals < text.size() ? forLog(text).substr(equals + 1) : "<empty>");
        }
    });
    return frame.finish(true);
}

bool ClsRest::RemoveQueryParam(const XString& name) {
    MethodFrame frame(*this, "RemoveQueryParam");
    change([&](Next& next) { next.request.queryParams.removeParam(name, true); });
    return frame.finish(true);
}

bool ClsRest::ClearAllQueryParams() {
    MethodFrame frame(*this, "ClearAllQueryParams");
    change([](Next& next) { next.request.queryParams.clearAllParams(); });
    return frame.finish(true);
}

bool ClsRest::AddPathParam(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddPathParam");
    return frame.finish(change([&](Next& next) { return next.request.pathParams.addParam(name, value, false); }));
}

bool ClsRest::ClearAllPathParams() {
    MethodFrame frame(*this, "ClearAllPathParams");
    change([](Next& next) { next.request.pathParams.clearAllParams(); });
    return frame.finish(true);
}

bool ClsRest::AddMwsSignature(const XString& httpVerb, const XString& uriPath, const XString& domain,
                              const XBurnAfterUsing& mwsSecretKey) {
    MethodFrame frame(*this, "AddMwsSignature");
    return frame.finish(change([&](Next& next) {
        return addMwsSignature(httpVerb, domain, uriPath, mwsSecretKey, next.request.queryParams, frame.log());
    }));
}

// Parts

void ClsRest::get_PartSelector(XString& out) const {
    m_next.read([&](const Next& next) { out.setFromUtf8(next.partSelector); });
}

void ClsRest::put_PartSelector(const XString& place) {
    change([&](Next& next) {
        next.partSelector.setString(place);
        next.partSelector.trim();
    });
}

size_t ClsRest::getHeapSize() const {
    return m_next.read([](const Next& next) {
        auto& params = next.request.queryParams;
        return next.bodySizes + sampledHeapSize(size_t(params.getNumParams()), [&](size_t i) {
                   return heapSizeOf(params.begin()[i].getKeySb()) + heapSizeOf(params.begin()[i].getValueSb());
               });
    });
}

bool ClsRest::setPartBody(TextView method, decltype(RestPart::body) body) {
    MethodFrame frame(*this, method);
    const bool done = change([&](Next& next) {
        RestPart* const part = next.request.selectPart(next.partSelector);
        if (!part) return false;
        next.bodySizes -= part->bodySize();
        part->body = std::move(body);
        next.bodySizes += part->bodySize();
        return true;
    });
    if (!done) frame.log().LogError("Must first set the PartSelector property to a value such as \"1\", \"1.2\", etc.");
    return frame.finish(done);
}

bool ClsRest::SetMultipartBodyBd(ClsBinData& data) {
    return setPartBody("SetMultipartBodyBd", std::make_shared<const DataBuffer>(data.copy()));
}

bool ClsRest::SetMultipartBodyBinary(const DataBuffer& bytes) {
    return setPartBody("SetMultipartBodyBinary", std::make_shared<const DataBuffer>(bytes.bytes()));
}

bool ClsRest::SetMultipartBodySb(ClsStringBuilder& text) {
    return setPartBody("SetMultipartBodySb", std::make_shared<const XString>(text.copy()));
}

bool ClsRest::SetMultipartBodyString(const XString& text) {
    return setPartBody("SetMultipartBodyString", std::make_shared<const XString>(text));
}

bool ClsRest::SetMultipartBodyStream(ClsStream& stream) {
    return setPartBody("SetMultipartBodyStream", std::make_shared<StreamBody>(Ref<ClsStream>(&stream)));
}

bool ClsRest::ClearAllParts() {
    MethodFrame frame(*this, "ClearAllParts");
    change([](Next& next) {
        next.request.parts.clear();
        next.partSelector.clear();
        next.bodySizes = 0;
    });
    return true;
}

// Streams for answers

bool ClsRest::SetResponseBodyStream(int expectedStatus, bool autoSetStreamCharset, ClsStream& responseStream) {
    MethodFrame frame(*this, "SetResponseBodyStream");
    StreamSink::Choice choice{Ref<ClsStream>(&responseStream), expectedStatus, expectedStatus, autoSetStreamCharset};
    // A negative one stands for all that begin like it: -200 for 2xx, -210 for 21x.
    if (expectedStatus < 0) {
        choice.lowest = expectedStatus == INT_MIN ? 0 : -expectedStatus;
        choice.highest = choice.lowest + (choice.lowest % 100 == 0 ? 99 : choice.lowest % 10 == 0 ? 9 : 0);
    }
    change([&](Next& next) { next.bodyStream = choice; });
    return frame.finish(true);
}

void ClsRest::ClearResponseBodyStream() {
    MethodFrame frame(*this, "ClearResponseBodyStream");
    change([](Next& next) { next.bodyStream = {}; });
}

// What the last request sent and brought

void ClsRest::get_LastRequestHeader(XString& out) const {
    m_exchange.sent().read([&](auto& sent) { out.setFromUtf8(sent.header); });
}

void ClsRest::get_LastRequestStartLine(XString& out) const {
    m_exchange.sent().read([&](auto& sent) { out.setFromUtf8(sent.startLine); });
}

int ClsRest::get_NumResponseHeaders() const {
    return m_exchange.answer().read([](auto& answer) { return answer.header.fields.getNumFields(); });
}

void ClsRest::get_ResponseHeader(XString& out) const {
    StringBuffer text;
    LogNull log;
    m_exchange.answer().read([&](auto& answer) { answer.header.fields.getMimeHeader(text, {}, 0, false, log); });
    out.setFromUtf8(text);
}

int ClsRest::get_ResponseStatusCode() const { return m_exchange.status(); }

void ClsRest::get_ResponseStatusText(XString& out) const {
    m_exchange.answer().read([&](auto& answer) { out.setFromUtf8(answer.statusText); });
}

bool ClsRest::getResponseHeaderField(TextView name, StringBuffer& out, LogBase&) const {
    return m_exchange.getResponseHeaderField(name, out);
}

bool ClsRest::ResponseHdrByName(const XString& name, XString& out) {
    MethodFrame frame(*this, "ResponseHdrByName", MethodFrame::brief);
    StringBuffer value;
    return m_exchange.getResponseHeaderField(name, value) && out.setFromUtf8(value);
}

bool ClsRest::ResponseHdrName(int index, XString& out) {
    MethodFrame frame(*this, "ResponseHdrName", MethodFrame::brief);
    StringBuffer name;
    return m_exchange.answer().read([&](auto& answer) {
        return answer.header.fields.getFieldNameByIndex(index, name);
    }) && out.setFromUtf8(name);
}

bool ClsRest::ResponseHdrValue(int index, XString& out) {
    MethodFrame frame(*this, "ResponseHdrValue", MethodFrame::brief);
    StringBuffer value;
    return m_exchange.answer().read([&](auto& answer) {
        return answer.header.fields.getFieldValueByIndex(index, value);
    }) && out.setFromUtf8(value);
}

bool ClsRest::GetLastDebugRequest(ClsBinData& out) {
    MethodFrame frame(*this, "GetLastDebugRequest");
    DataBuffer request = m_exchange.sent().read([](auto& sent) { return DataBuffer(sent.captured); });
    out.replace(request);
    return true;
}

}  // namespace quarvel
