#include "http/engine/HttpRequestModel.h"

#include "compress/GzipStream.h"
#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/ParamSet.h"
#include "crypto/hash/HashDispatch.h"
#include "http/engine/HeaderLog.h"
#include "io/FileSys.h"
#include "text/CharsetChoice.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"
#include "text/UrlObject.h"
#include "xml/api/Xml.h"

namespace quarvel {
namespace {

StringBuffer cleanedName(TextView name) {
    StringBuffer cleaned(name);
    cleaned.trim();
    for (char c : {' ', '\n', '\r', '\t'}) cleaned.removeCharOccurrences(uint8_t(c));
    return cleaned;
}

// A name in URL-encoded text: what would end it, or is no URL character, is encoded; a blank is "+".
void appendFormName(std::string_view name, StringBuffer& out) {
    for (char c : name) {
        if (c == ' ')
            out.appendChar('+');
        else if (uint8_t(c) < 0x20 || uint8_t(c) >= 0x7F ||
                 std::string_view("&=+#").find(c) != std::string_view::npos) {
            out.appendChar('%');
            out.appendHexBytes(&c, 1, false);
        } else
            out.appendChar(uint8_t(c));
    }
}

void addMd5(std::span<const uint8_t> bytes, MimeHeader& header, LogBase& log) {
    DataBuffer digest;
    doHashToDb(bytes.data(), bytes.size(), digest, HashId::md5);
    StringBuffer text;
    text.appendBase64(digest.getData(), digest.getSize());
    header.replaceMimeFieldUtf8("Content-MD5", text, log);
}

}  // namespace

void appendInCharset(TextView utf8, TextView charset, StringBuffer& out) {
    _qvCharset named;
    const int codePage = !charset.empty() && named.setByName(charset) ? named.getCodePage() : codepage::utf8;
    if (codePage == codepage::utf8) {
        out.append(utf8);
        return;
    }
    EncodingConvert convert;
    convert.setErrorAction(EncodingConvert::writeReference);
    DataBuffer bytes;
    LogNull log;
    convert.EncConvert(codepage::utf8, codePage, utf8.data(), utf8.size(), bytes, log);
    out.append(bytes.text());
}

bool HttpRequestItem::loadValue(DataBuffer& out, LogBase& log) const {
    return stream ? out.loadFileUtf8(fileName, log) : out.appendDb(data);
}

bool HttpRequestItem::isSecretName(const XString& name) {
    for (auto word : {"password", "passwd", "secret", "token", "signature", "assertion"})
        if (name.getUtf8Sb().containsNoCase(word)) return true;
    for (auto word : {"key", "api_key", "apikey", "code"})
        if (name.equalsIgnoreCaseUsAscii(word)) return true;
    return false;
}

void HttpRequestData::genUrlEncodedParams(TextView charset, StringBuffer& out) const {
    StringBuffer text;
    for (auto& item : items) {
        if (item.name.isEmpty()) continue;
        StringBuffer name, value;
        appendInCharset(item.name, charset, name);
        appendInCharset(item.data.text(), charset, value);
        if (!text.isEmpty()) text.appendChar('&');
        appendFormName(name.view(), text);
        if (!value.isEmpty() || !item.noEquals) text.appendChar('=');
        ContentCoding::urlEncodeRfc3986Comma(value.getString(), value.getSize(), text);
    }
    out.takeSb(text);
}

void HttpRequestData::genNameValueParams(TextView charset, StringBuffer& out) const {
    StringBuffer text;
    for (auto& item : items) {
        if (item.name.isEmpty()) continue;
        if (!text.isEmpty()) text.appendChar('&');
        appendInCharset(item.name, charset, text);
        text.appendChar('=');
        appendInCharset(item.data.text(), charset, text);
    }
    out.takeSb(text);
}

void HttpRequestData::copyToParamSet(_qvParamSet& out) const {
    for (auto& item : items) out.addParam(item.name, item.data.text(), true);
}

_qvHttpRequest::_qvHttpRequest() : charset("utf-8") { header.m_control.m_httpMode = true; }

void _qvHttpRequest::setRequestVerb(TextView verb) {
    m_verb.setString(verb);
    m_verb.trim();
    if (m_verb.isEmpty()) m_verb.setString("GET");
}

void _qvHttpRequest::setPath(TextView path) {
    m_path.setString(path);
    m_path.trim();
    if (m_path.beginsWith("\\")) m_path.replaceChar('\\', '/');
    if (!m_path.beginsWith("/")) m_path.prepend("/");
}

void _qvHttpRequest::setFromUrl(TextView text, bool clearItems, LogBase& log) {
    UrlObject url;
    StringBuffer trimmed(text);
    trimmed.trim();
    QuarvelUrl::crackUrl(trimmed, url, &log);
    if (clearItems) data.items.clear();
    m_path.takeSb(url.path);
    if (url.query.isEmpty()) return;
    ExtPtrArraySb pieces;
    url.query.split(pieces, '&', true, true);
    for (auto& piece : pieces) {
        HttpRequestItem item;
        item.strUtf8 = true;
        const size_t equals = piece->view().find('=');
        item.noEquals = equals == std::string_view::npos;
        StringBuffer name(piece->view().substr(0, equals));
        ContentCoding::urlDecodeSb(name);
        item.name.setFromUtf8(name);
        if (!item.noEquals) ContentCoding::urlDecodeToDb(piece->view().substr(equals + 1), item.data);
        data.items.push_back(std::move(item));
    }
}

void _qvHttpRequest::setHeaderField(TextView fieldName, TextView value, bool allowEmpty, LogBase& log) {
    StringBuffer name(fieldName);
    name.trim();
    if (name.equalsNoCase("Host")) {
        host.setString(value);
    } else if (name.equalsNoCase("Content-Type")) {
        contentType.setString(value);
    } else if (!name.equalsNoCase("Content-Length")) {
        header.replaceOrAddMimeField(name, value.isNone() ? "" : value, {.allowEmpty = allowEmpty}, log);
    }
}

bool _qvHttpRequest::getHeaderField(TextView name, StringBuffer& out) const {
    out.clear();
    const std::string_view wanted = name;
    if (equalIgnoringCase(wanted, "Host")) return out.append(host) && !host.isEmpty();
    if (equalIgnoringCase(wanted, "Content-Type")) return out.append(contentType) && !contentType.isEmpty();
    return header.getMimeFieldUtf8(name, out);
}

bool _qvHttpRequest::hasHeaderField(TextView name) const {
    StringBuffer value;
    return getHeaderField(name, value);
}

void _qvHttpRequest::setEntireHeader(TextView text, LogBase& log) {
    header.loadMimeHeaderText(text, nullptr, 0, "", log);
    for (auto name : {"Host", "Content-Type", "Content-Length"}) {
        StringBuffer value;
        if (!header.getMimeFieldUtf8(name, value)) continue;
        setHeaderField(name, value, true, log);
        header.removeMimeField(name, true);
    }
}

void _qvHttpRequest::removeDigestAuthorization() {
    StringBuffer value;
    if (!getHeaderField("Authorization", value)) return;
    value.trim();
    if (value.beginsWithNoCase("Digest")) header.removeMimeField("Authorization", true);
}

void _qvHttpRequest::addParam(TextView name, TextView value) {
    HttpRequestItem item;
    item.name.setFromUtf8(cleanedName(name));
    item.data.appendStr(value);
    item.strUtf8 = true;
    data.items.push_back(std::move(item));
}

void _qvHttpRequest::removeParam(TextView name) {
    const StringBuffer cleaned = cleanedName(name);
    auto item =
        std::find_if(data.items.begin(), data.items.end(), [&](auto& item) { return item.name.equalsUtf8(cleaned); });
    if (item != data.items.end()) data.items.erase(item);
}

const HttpRequestItem* _qvHttpRequest::getParam(TextView name) const {
    for (auto& item : data.items)
        if (item.name.equalsIgnoreCaseUtf8(name)) return &item;
    return nullptr;
}

void _qvHttpRequest::addBytesForUpload(TextView name, TextView fileName, std::span<const uint8_t> bytes,
                                       TextView type) {
    HttpRequestItem item;
    item.name.setFromUtf8(name);
    item.fileName.setFromUtf8(fileName);
    item.data.append(bytes);
    item.contentType.setString(type);
    item.contentType.trim();
    data.items.push_back(std::move(item));
}

void _qvHttpRequest::addFileForUpload(TextView name, const XString& path, TextView type, LogBase& log) {
    log.LogData("name", name);
    log.LogDataX("localFilePath", path);
    addBytesForUpload(name, path, {}, type);
    data.items.back().stream = true;
}

bool _qvHttpRequest::addStringForUpload(TextView name, TextView fileName, const XString& text, TextView textCharset,
                                        TextView type, LogBase& log) {
    _qvCharset named;
    DataBuffer bytes;
    if (!named.setByName(textCharset)) {
        log.LogData("charset", textCharset);
        return fail(log, "Unrecognized charset");
    }
    if (!ClsBase::prepInputString(named, text, bytes, false, false, log)) return false;
    addBytesForUpload(name, fileName, bytes.bytes(), type);
    return true;
}

bool _qvHttpRequest::addSubHeader(int index, TextView name, TextView value, bool allowEmpty, LogBase& log) {
    if (index < 0 || index > 1000 || name.isNone()) return false;
    if (size_t(index) >= data.items.size()) return fail(log, "No HTTP request part at the specified index.");
    data.items[size_t(index)].partHeader.replaceOrAddMimeField(name, value.isNone() ? "" : value,
                                                               {.allowEmpty = allowEmpty}, log);
    return true;
}

void _qvHttpRequest::setBodyBytes(std::span<const uint8_t> bytes) {
    DataBuffer copy(bytes);
    data.body.takeDb(copy);
}

bool _qvHttpRequest::buildBinaryRequest(TextView verb, const UrlObject& url, const XString& path,
                                        std::span<const uint8_t> bytes, TextView type, const BodyOptions& options,
                                        LogBase& log) {
    LogContextExitor context(log, "buildBinaryRequest");
    setRequestVerb(verb);
    contentType.setString(type);
    StringBuffer target;
    url.getPathWithQuery(target);
    setPath(target);
    data.bodyFile = path;
    if (!path.isEmpty()) {
        data.body.clear();
        return true;
    }
    if (options.md5) addMd5(bytes, header, log);
    if (!options.gzip || bytes.empty()) {
        data.body.borrowData(bytes);
        return true;
    }
    DataBuffer plain, compressed;
    plain.borrowData(bytes);
    if (!gzipDbToDb(plain, compressed, 6, nullptr, log)) return fail(log, "Gzip of HTTP body failed.");
    data.body.takeDb(compressed);
    header.replaceMimeFieldUtf8("Content-Encoding", "gzip", log);
    return true;
}

bool _qvHttpRequest::buildTextRequest(TextView verb, const UrlObject& url, const XString& text, TextView textCharset,
                                      TextView type, const BodyOptions& options, LogBase& log) {
    LogContextExitor context(log, "buildTextRequest");
    charset.setString(textCharset);
    DataBuffer bytes;
    if (!ClsBase::convertToBytesByCharsetName(textCharset, text, bytes, true, log)) return false;
    if (!buildBinaryRequest(verb, url, XString(), std::as_const(bytes).bytes(), type, options, log)) return false;
    if (data.body.isBorrowed()) data.body.takeDb(bytes);
    return true;
}

std::unique_ptr<_qvHttpRequest> _qvHttpRequest::lend() const {
    auto copy = std::make_unique<_qvHttpRequest>();
    for (auto text :
         {&_qvHttpRequest::httpVersion, &_qvHttpRequest::boundary, &_qvHttpRequest::charset,
          &_qvHttpRequest::contentType, &_qvHttpRequest::host, &_qvHttpRequest::m_verb, &_qvHttpRequest::m_path})
        copy.get()->*text = this->*text;
    copy->sendCharset = sendCharset;
    copy->contentTypeForced = contentTypeForced;
    copy->header = header;
    copy->data.bodyFile = data.bodyFile;
    copy->data.fileOffset = data.fileOffset;
    copy->data.fileChunkSize = data.fileChunkSize;
    copy->data.body.borrowData(data.body.bytes());
    copy->data.bodyLender = data.bodyLender;
    for (auto& item : data.items) {
        HttpRequestItem lent;
        lent.name = item.name;
        lent.data.borrowData(item.data.bytes());
        lent.lender = item.lender;
        lent.fileName = item.fileName;
        lent.stream = item.stream;
        lent.contentType = item.contentType;
        lent.partHeader = item.partHeader;
        lent.strUtf8 = item.strUtf8;
        lent.noEquals = item.noEquals;
        copy->data.items.push_back(std::move(lent));
    }
    return copy;
}

std::unique_ptr<_qvHttpRequest> _qvHttpRequest::copy() const {
    auto copy = lend();
    const auto settle = [](DataBuffer& bytes, HttpBytesLender& lender) {
        if (lender && lender->getData() == std::as_const(bytes).getData()) return;
        lender.reset();
        bytes.store().makeOwned();
    };
    settle(copy->data.body, copy->data.bodyLender);
    for (auto& item : copy->data.items) settle(item.data, item.lender);
    return copy;
}

void _qvHttpRequest::shareBytes() {
    const auto share = [](DataBuffer& bytes, HttpBytesLender& lender) {
        constexpr size_t worthSharing = 1000;
        if (bytes.isBorrowed() || bytes.getSize() < worthSharing) return;
        lender = std::make_shared<const DataBuffer>(std::move(bytes));
        bytes.borrowData(lender->bytes());
    };
    share(data.body, data.bodyLender);
    for (auto& item : data.items) share(item.data, item.lender);
}

uint64_t _qvHttpRequest::approximateSize(LogBase& log) const {
    const auto sizeOfFile = [&](const XString& path) {
        bool known = false;
        const uint64_t size = FileSys::fileSize64(path, known, log);
        return known ? size : 0;
    };
    uint64_t size = header.estimateSize() + data.body.getSize();
    if (data.body.isEmpty() && !data.bodyFile.isEmpty()) size += sizeOfFile(data.bodyFile);
    for (auto& item : data.items) size += item.stream ? sizeOfFile(item.fileName) : item.data.getSize();
    return size;
}

void _qvHttpRequest::httpRequest(LogBase& log) const {
    LogContextExitor context(log, "httpRequest");
    log.LogDataSb("httpVersion", httpVersion);
    log.LogDataSb("verb", m_verb);
    log.LogData("path", QuarvelUrl::forLog(m_path));
    log.LogDataSb("contentType", contentType);
    log.LogDataSb("charset", charset);
    log.LogDataBool("sendCharset", sendCharset);
    StringBuffer lines;
    header.getMimeHeader(lines, nullptr, codepage::utf8, false, log);
    logHttpHeader("mimeHeader", lines, log);
    LogContextExitor params(log, "requestParams");
    for (auto& item : data.items) {
        LogContextExitor each(log, "requestItem");
        log.LogDataX("name", item.name);
        if (!item.contentType.isEmpty()) log.LogDataSb("contentType", item.contentType);
        if (!item.fileName.isEmpty()) log.LogDataX("fileOnDisk", item.fileName);
        if (HttpRequestItem::isSecretName(item.name)) continue;
        const bool isText = item.strUtf8 || item.contentType.beginsWith("text");
        if (isText && item.data.getSize() < 1024)
            log.LogData("value", item.data.text());
        else
            log.LogDataInt64("numValueBytes", int64_t(item.data.getSize()));
    }
}

void _qvHttpRequest::toXml(ClsXml& element, LogBase& log) const {
    const auto text = [](ClsXml& parent, TextView tag, TextView value) {
        DataBuffer bytes;
        bytes.borrowData(value.data(), value.size());
        parent.newChildQpUtf8(tag, bytes);
    };
    element.newChildBase64Utf8("altBody", data.body);
    text(element, "path", m_path);
    element.newChildBoolUtf8("sendCharset", sendCharset);
    text(element, "charset", charset);
    text(element, "contentType", contentType);
    text(element, "verb", m_verb);
    text(element, "httpVersion", httpVersion);
    auto items = element.newChildUtf8("reqData", "");
    for (auto& item : data.items) {
        auto child = items->newChildUtf8("item", "");
        text(*child, "name", item.name);
        text(*child, "filename", item.fileName);
        text(*child, "contentType", item.contentType);
        child->newChildBase64Utf8("data", item.data);
        child->newChildBoolUtf8("strUtf8", item.strUtf8);
        child->newChildBoolUtf8("stream", item.stream);
    }
    StringBuffer lines;
    header.getMimeHeader(lines, nullptr, codepage::utf8, false, log);
    text(element, "mimeHeader", lines);
}

void _qvHttpRequest::loadFromXml(ClsXml& element, LogBase& log) {
    const auto text = [](ClsXml& parent, TextView tag, auto& out) {
        DataBuffer bytes;
        if (parent.getChildQpUtf8(tag, bytes)) out = std::remove_cvref_t<decltype(out)>(TextView(bytes.text()));
    };
    const auto binary = [](ClsXml& parent, TextView tag, DataBuffer& out) {
        DataBuffer bytes;
        if (parent.getChildBase64Utf8(tag, bytes)) out.takeDb(bytes);
    };
    binary(element, "altBody", data.body);
    text(element, "path", m_path);
    element.getChildBoolUtf8("sendCharset", sendCharset);
    text(element, "charset", charset);
    text(element, "contentType", contentType);
    text(element, "verb", m_verb);
    text(element, "httpVersion", httpVersion);
    if (auto items = element.findChildUtf8("reqData"))
        for (int i = 0; i < items->get_NumChildren(); ++i) {
            auto child = items->getChildUtf8(i);
            HttpRequestItem item;
            text(*child, "name", item.name);
            text(*child, "filename", item.fileName);
            text(*child, "contentType", item.contentType);
            binary(*child, "data", item.data);
            child->getChildBoolUtf8("strUtf8", item.strUtf8);
            child->getChildBoolUtf8("stream", item.stream);
            data.items.push_back(std::move(item));
        }
    StringBuffer lines;
    text(element, "mimeHeader", lines);
    if (!lines.isEmpty()) setEntireHeader(lines, log);
}

}  // namespace quarvel
