#include "http/api/HttpRequest.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "http/engine/HttpBody.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpRoute.h"
#include "http/engine/MwsSignature.h"
#include "io/FileReplacement.h"
#include "io/HandleOutput.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

// How a request looks when it is only shown.
bool render(const _qvHttpRequest& request, RenderedRequest& out, LogBase& log) {
    HttpRoute route;
    route.host.setString("DOMAIN");
    return request.generateRequestHeader(route, false, {}, out, HttpControl(), nullptr, log);
}

}  // namespace

// Properties

void ClsHttpRequest::keepSettings(KeptSettings& kept) const {
    CritSecExitor lock(*this);
    if (m_request.use_count() == 1) m_request->shareBytes();  // else a task has it, and may be reading
    ClsBase::keepSettings(kept.keepAs(m_ofTask, m_request));
}

void ClsHttpRequest::text(StringBuffer _qvHttpRequest::*field, XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(content().*field);
}

void ClsHttpRequest::setText(StringBuffer _qvHttpRequest::*field, const XString& value) {
    CritSecExitor lock(this);
    (content().*field).setString(value);
}

void ClsHttpRequest::get_ContentType(XString& out) const {
    text(&_qvHttpRequest::contentType, out);
    out.chopAtFirstChar(';');
    out.trim2();
}

void ClsHttpRequest::put_ContentType(const XString& type) {
    CritSecExitor lock(this);
    content().contentType.setString(type);
    content().contentTypeForced = !type.isEmpty();
}

void ClsHttpRequest::get_EntireHeader(XString& out) const {
    CritSecExitor lock(this);
    LogNull log;
    content().genHeaderSb(out.getUtf8SbRw(), log);
}

void ClsHttpRequest::put_EntireHeader(const XString& header) {
    CritSecExitor lock(this);
    LogNull log;
    content().setEntireHeader(header, log);
    if (!content().contentType.isEmpty()) content().contentTypeForced = true;
}

void ClsHttpRequest::get_HttpVerb(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(content().getRequestVerb());
}

void ClsHttpRequest::put_HttpVerb(const XString& verb) {
    CritSecExitor lock(this);
    content().setRequestVerb(verb);
}

int ClsHttpRequest::get_NumHeaderFields() const {
    CritSecExitor lock(this);
    return content().header.getNumFields();
}

int ClsHttpRequest::get_NumParams() const {
    CritSecExitor lock(this);
    return int(content().data.items.size());
}

void ClsHttpRequest::get_Path(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(content().getPath());
}

void ClsHttpRequest::put_Path(const XString& path) {
    CritSecExitor lock(this);
    content().setPath(path);
}

bool ClsHttpRequest::get_SendCharset() const {
    CritSecExitor lock(this);
    return content().sendCharset;
}

void ClsHttpRequest::put_SendCharset(bool send) {
    CritSecExitor lock(this);
    content().sendCharset = send;
}

// Header fields

void ClsHttpRequest::AddHeader(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddHeader", MethodFrame::brief);
    XString field(name);
    field.trim2();
    frame.log().LogDataX("name", field);
    frame.log().LogData("value", MimeField::maskedValue(field, value));
    if (field.equalsIgnoreCaseUsAscii("Content-Type")) content().contentTypeForced = !value.isEmpty();
    content().setHeaderField(field, value, true, frame.log());
}

bool ClsHttpRequest::RemoveHeader(const XString& name) {
    MethodFrame frame(*this, "RemoveHeader", MethodFrame::brief);
    frame.log().LogDataX("name", name);
    content().header.removeMimeField(name, true);
    return true;
}

bool ClsHttpRequest::GetHeaderField(const XString& name, XString& out) {
    MethodFrame frame(*this, "GetHeaderField", MethodFrame::brief);
    return content().getHeaderField(name, out.getUtf8SbRw()) && !out.isEmpty();
}

bool ClsHttpRequest::GetHeaderName(int index, XString& out) {
    MethodFrame frame(*this, "GetHeaderName", MethodFrame::brief);
    return content().header.getFieldNameByIndex(index, out.getUtf8SbRw());
}

bool ClsHttpRequest::GetHeaderValue(int index, XString& out) {
    MethodFrame frame(*this, "GetHeaderValue", MethodFrame::brief);
    return content().header.getFieldValueByIndex(index, out.getUtf8SbRw());
}

// Parameters and uploads

void ClsHttpRequest::itemsChanged() {
    m_itemsSize = sampledHeapSize(content().data.items.size(), [&](size_t i) {
        const HttpRequestItem& item = content().data.items[i];
        return sizeof item + item.data.getCapacity();
    });
}

const HttpRequestItem* ClsHttpRequest::itemAt(int index) const {
    const auto& items = content().data.items;
    return index >= 0 && size_t(index) < items.size() ? &items[size_t(index)] : nullptr;
}

void ClsHttpRequest::addParamInternal(TextView name, TextView value) {
    if (name.isNone()) return;
    CritSecExitor lock(this);
    content().addParam(name, value);
    itemsChanged();
}

void ClsHttpRequest::AddParam(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddParam", MethodFrame::brief);
    frame.log().LogDataX("name", name);
    if (!HttpRequestItem::isSecretName(name)) {
        frame.log().LogDataX("value", value);
        frame.log().LogDataQpStr("valueQP", value);
    }
    addParamInternal(name, value);
}

void ClsHttpRequest::RemoveParam(const XString& name) {
    MethodFrame frame(*this, "RemoveParam", MethodFrame::brief);
    frame.log().LogDataX("name", name);
    content().removeParam(name);
    itemsChanged();
}

void ClsHttpRequest::RemoveAllParams() {
    MethodFrame frame(*this, "RemoveAllParams", MethodFrame::brief);
    content().data.items.clear();
    itemsChanged();
}

bool ClsHttpRequest::GetParam(const XString& name, XString& out) {
    MethodFrame frame(*this, "GetParam", MethodFrame::brief);
    const HttpRequestItem* const item = content().getParam(name);
    DataBuffer value;
    return item && item->loadValue(value, frame.log()) && out.setFromUtf8(value.text());
}

bool ClsHttpRequest::GetParamName(int index, XString& out) {
    MethodFrame frame(*this, "GetParamName", MethodFrame::brief);
    const HttpRequestItem* const item = itemAt(index);
    if (item) out = item->name;
    return item && !out.isEmpty();
}

bool ClsHttpRequest::GetParamValue(int index, XString& out) {
    MethodFrame frame(*this, "GetParamValue", MethodFrame::brief);
    const HttpRequestItem* const item = itemAt(index);
    DataBuffer value;
    return item && item->loadValue(value, frame.log()) && out.setFromUtf8(value.text());
}

void ClsHttpRequest::GetUrlEncodedParams(XString& out) {
    MethodFrame frame(*this, "GetUrlEncodedParams", MethodFrame::brief);
    content().data.genUrlEncodedParams(content().charset, out.getUtf8SbRw());
}

void ClsHttpRequest::setFromUrlInternal(TextView url, bool clearParams) {
    CritSecExitor lock(this);
    LogNull log;
    content().setFromUrl(url, clearParams, log);
    m_sourceUrl.setFromUtf8(url);
    itemsChanged();
}

void ClsHttpRequest::SetFromUrl(const XString& url) {
    MethodFrame frame(*this, "SetFromUrl", MethodFrame::brief);
    frame.log().LogData("url", QuarvelUrl::forLog(url));
    setFromUrlInternal(url, true);
}

bool ClsHttpRequest::AddMwsSignature(const XString& domain, const XBurnAfterUsing& secretKey) {
    MethodFrame frame(*this, "AddMwsSignature");
    content().removeParam("Signature");
    content().removeParam("Timestamp");
    _qvParamSet params;
    content().data.copyToParamSet(params);
    if (!addMwsSignature(content().getRequestVerb(), domain, content().getPath(), secretKey, params, frame.log()))
        return frame.finish(false);
    for (auto name : {"Timestamp", "Signature"}) {
        StringBuffer value;
        params.getParamValue(name, value);
        addParamInternal(name, value);
    }
    return frame.finish(true);
}

bool ClsHttpRequest::AddBdForUpload(const XString& name, const XString& fileName, ClsBinData& data,
                                    const XString& type) {
    MethodFrame frame(*this, "AddBdForUpload");
    data.read([&](const DataBuffer& bytes) { content().addBytesForUpload(name, fileName, bytes.bytes(), type); });
    itemsChanged();
    return frame.finish(true);
}

bool ClsHttpRequest::AddBytesForUpload(const XString& name, const XString& fileName, const DataBuffer& bytes) {
    MethodFrame frame(*this, "AddBytesForUpload");
    content().addBytesForUpload(name, fileName, bytes.bytes(), {});
    itemsChanged();
    return frame.finish(true);
}

bool ClsHttpRequest::AddBytesForUpload2(const XString& name, const XString& fileName, const DataBuffer& bytes,
                                        const XString& type) {
    MethodFrame frame(*this, "AddBytesForUpload2");
    content().addBytesForUpload(name, fileName, bytes.bytes(), type);
    itemsChanged();
    return frame.finish(true);
}

bool ClsHttpRequest::AddFileForUpload(const XString& name, const XString& path) {
    MethodFrame frame(*this, "AddFileForUpload");
    content().addFileForUpload(name, path, {}, frame.log());
    return frame.finish(true);
}

bool ClsHttpRequest::AddFileForUpload2(const XString& name, const XString& path, const XString& type) {
    MethodFrame frame(*this, "AddFileForUpload2");
    content().addFileForUpload(name, path, type, frame.log());
    return frame.finish(true);
}

bool ClsHttpRequest::AddStringForUpload(const XString& name, const XString& fileName, const XString& text,
                                        const XString& charset) {
    MethodFrame frame(*this, "AddStringForUpload");
    const bool added = content().addStringForUpload(name, fileName, text, charset, {}, frame.log());
    itemsChanged();
    return frame.finish(added);
}

bool ClsHttpRequest::AddStringForUpload2(const XString& name, const XString& fileName, const XString& text,
                                         const XString& charset, const XString& type) {
    MethodFrame frame(*this, "AddStringForUpload2");
    const bool added = content().addStringForUpload(name, fileName, text, charset, type, frame.log());
    itemsChanged();
    return frame.finish(added);
}

bool ClsHttpRequest::AddSubHeader(int index, const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddSubHeader");
    frame.log().LogDataLong("index", index);
    frame.log().LogDataX("name", name);
    frame.log().LogData("value", MimeField::maskedValue(name, value));
    return frame.finish(content().addSubHeader(index, name, value, true, frame.log()));
}

// Bodies

void ClsHttpRequest::takeBody(DataBuffer& body) {
    content().data.body.takeDb(body);
    content().data.bodyLender.reset();
    m_bodySize = content().data.body.getCapacity();
}

bool ClsHttpRequest::LoadBodyFromBytes(const DataBuffer& bytes) {
    MethodFrame frame(*this, "LoadBodyFromBytes");
    DataBuffer body(bytes);
    takeBody(body);
    return frame.finish(true);
}

bool ClsHttpRequest::LoadBodyFromBd(ClsBinData& data) {
    MethodFrame frame(*this, "LoadBodyFromBd");
    DataBuffer body = data.copy();
    takeBody(body);
    return frame.finish(true);
}

bool ClsHttpRequest::LoadBodyFromFile(const XString& path) {
    MethodFrame frame(*this, "LoadBodyFromFile");
    frame.log().LogDataX("path", path);
    DataBuffer body;
    if (!body.loadFileUtf8(path, frame.log())) return frame.finish(false);
    takeBody(body);
    return frame.finish(true);
}

bool ClsHttpRequest::loadText(const XString& text, const XString& charset, LogBase& log) {
    DataBuffer body;
    if (!convertToBytesByCharsetName(charset, text, body, true, log)) return false;
    takeBody(body);
    return true;
}

bool ClsHttpRequest::LoadBodyFromString(const XString& text, const XString& charset) {
    MethodFrame frame(*this, "LoadBodyFromString");
    return frame.finish(loadText(text, charset, frame.log()));
}

bool ClsHttpRequest::LoadBodyFromSb(ClsStringBuilder& text, const XString& charset) {
    MethodFrame frame(*this, "LoadBodyFromSb");
    return frame.finish(loadText(text.copy(), charset, frame.log()));
}

bool ClsHttpRequest::StreamBodyFromFile(const XString& path) {
    MethodFrame frame(*this, "StreamBodyFromFile");
    content().data.bodyFile = path;
    content().data.fileOffset = content().data.fileChunkSize = 0;
    return frame.finish(true);
}

bool ClsHttpRequest::StreamChunkFromFile(const XString& path, const XString& offset, const XString& count) {
    MethodFrame frame(*this, "StreamChunkFromFile");
    frame.log().LogDataX("path", path);
    frame.log().LogDataX("offset", offset);
    frame.log().LogDataX("numBytes", count);
    const int64_t start = offset.getUtf8Sb().int64Value(), size = count.getUtf8Sb().int64Value();
    if (start < 0 || size < 0) return frame.finish(fail(frame.log(), "Offset and number of bytes cannot be negative."));
    for (const XString* number : {&offset, &count}) {
        StringBuffer digits(*number);
        digits.trim();
        if (!digits.isDecimalNumber(false))
            return frame.finish(fail(frame.log(), "Offset and number of bytes are decimal numbers."));
    }
    content().data.bodyFile = path;
    content().data.fileOffset = uint64_t(start);
    content().data.fileChunkSize = uint64_t(size);
    return frame.finish(size < int64_t(1) << 32 || fail(frame.log(), "Max number of bytes is 4GB."));
}

// The request as it would be sent

bool ClsHttpRequest::GenerateRequestText(XString& out) {
    MethodFrame frame(*this, "GenerateRequestText");
    RenderedRequest request;
    DataBuffer body;
    const _qvIoParams io;
    if (!render(content(), request, frame.log()) || !request.body.genRequestBody(body, io, frame.log()))
        return frame.finish(false);
    body.replaceChar(0, ' ');
    out.setFromUtf8(request.startLine);
    out.appendFromCharset(request.header, content().charset);
    out.appendFromCharsetDb(body, content().charset, &frame.log());
    return frame.finish(true);
}

bool ClsHttpRequest::GenerateRequestFile(const XString& path) {
    MethodFrame frame(*this, "GenerateRequestFile");
    frame.log().LogDataX("path", path);
    RenderedRequest request;
    FileReplacement file;
    if (!render(content(), request, frame.log()) || !file.begin(path, frame.log())) return frame.finish(false);
    HandleOutput output(file.handle());
    const _qvIoParams io;
    return frame.finish(
        output.writeSb(request.startLine, io, frame.log()) && output.writeSb(request.header, io, frame.log()) &&
        request.body.genRequestBodygenRequestBodyOut(output, io, frame.log()) && file.commit(frame.log()));
}

}  // namespace quarvel
