#include "http/api/HttpResponse.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "http/engine/HttpAnswerText.h"
#include "io/DateParser.h"
#include "io/FileSys.h"
#include "text/CharsetChoice.h"
#include "text/CharsetNames.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

// The bytes that each character of a text takes at least, and their order.
struct CharacterForm {
    size_t width = 1;
    bool bigEndian = false;
};

CharacterForm formOf(const HttpResponseHeader& header, const DataBuffer& body) {
    StringBuffer name;
    _qvCharset charset;
    int codePage = header.getCharset(name) && charset.setByName(name) ? charset.getCodePage() : 0;
    // Where no charset or no byte order is named, the bytes may tell.
    if (codePage == 0 || codePage == codepage::utf16) codePage = std::max(codePage, body.detectObviousCodePage());
    switch (codePage) {
        case codepage::utf16:
            return {2, false};
        case codepage::utf16BE:
            return {2, true};
        case codepage::utf32:
            return {4, false};
        case codepage::utf32BE:
            return {4, true};
        default:
            return {};
    }
}

// Makes every line end CRLF, or every CRLF a LF.
void setLineEnds(std::span<const uint8_t> text, CharacterForm form, bool crlf, DataBuffer& out) {
    const size_t width = form.width;
    const auto is = [&](size_t at, uint8_t wanted) {
        if (at + width > text.size()) return false;
        for (size_t i = 0; i < width; ++i)
            if (text[at + i] != (i == (form.bigEndian ? width - 1 : 0) ? wanted : 0)) return false;
        return true;
    };
    const auto put = [&](uint8_t character) {
        uint8_t bytes[4] = {};
        bytes[form.bigEndian ? width - 1 : 0] = character;
        out.append(bytes, width);
    };
    out.ensureBuffer(text.size() + text.size() / 32);
    size_t kept = 0;
    for (size_t at = 0; at < text.size(); at += width) {
        const bool isCr = is(at, '\r'), isPair = isCr && is(at + width, '\n');
        if (!isPair && (!crlf || (!isCr && !is(at, '\n')))) continue;
        out.append(text.subspan(kept, at - kept));
        if (crlf) put('\r');
        put('\n');
        if (isPair) at += width;
        kept = at + width;
    }
    if (kept < text.size()) out.append(text.subspan(kept));
}

}  // namespace

void ClsHttpResponse::setDomainFromUrl(TextView url, LogBase& log) {
    UrlObject parts;
    if (parts.urlObject_loadUrl(url, log)) setDomain(parts.host);
}

// The body

void ClsHttpResponse::appendBodyUtf8(StringBuffer& out, LogBase& log) const {
    DataBuffer copy(m_body);
    StringBuffer text;
    convertResponseBodyToUtf8(m_result.response, copy, text, log);
    out.isEmpty() ? out.takeSb(text) : void(out.append(text));
}

void ClsHttpResponse::get_BodyQP(XString& out) const { m_body.encodeDB("quoted-printable", out.getUtf8SbRw()); }

void ClsHttpResponse::get_BodyStr(XString& out) { appendBodyUtf8(out.getUtf8SbRw(), log()); }

bool ClsHttpResponse::GetBodyBd(ClsBinData& out) {
    MethodFrame frame(*this, "GetBodyBd");
    return frame.finish(out.LoadBinary(m_body));
}

bool ClsHttpResponse::GetBodySb(ClsStringBuilder& out) {
    MethodFrame frame(*this, "GetBodySb");
    StringBuffer body;
    XString text;
    appendBodyUtf8(body, frame.log());
    text.takeUtf8Sb(body);
    return frame.finish(out.append(text));
}

bool ClsHttpResponse::SaveBodyBinary(const XString& path) {
    MethodFrame frame(*this, "SaveBodyBinary");
    return frame.finish(FileSys::writeFileDb(path, m_body, frame.log()));
}

bool ClsHttpResponse::SaveBodyText(bool crlf, const XString& path) {
    MethodFrame frame(*this, "SaveBodyText");
    const CharacterForm form = formOf(m_result.response, m_body);
    auto text = m_body.bytes();
    while (form.width == 1 && !text.empty() && text.back() == 0) text = text.first(text.size() - 1);
    DataBuffer lines;
    setLineEnds(text, form, crlf, lines);
    return frame.finish(FileSys::writeFileDb(path, lines, frame.log()));
}

// The header

void ClsHttpResponse::get_Charset(XString& out) const {
    StringBuffer charset;
    m_result.response.getCharset(charset);
    out.setFromUtf8(charset.isEmpty() ? TextView("us-ascii") : TextView(charset));
}

void ClsHttpResponse::get_DateStr(XString& out) const {
    StringBuffer text;
    QuarvelSysTime time;
    LogNull log;
    m_result.response.getField("Date", text);
    if (text.isEmpty())
        time.getCurrentGmt();
    else
        _qvDateParser::parseRfc822Date(text, time, log);
    _qvDateParser::repairSysTime(time);
    time.getRfc822StringX(out);
}

void ClsHttpResponse::get_Header(XString& out) const {
    LogNull log;
    StringBuffer text;
    m_result.response.getHeaderText(text, codepage::utf8, log);
    text.toCRLF();
    if (!text.endsWith("\r\n")) text.appendCrlf();
    out.takeUtf8Sb(text);
}

void ClsHttpResponse::get_FullMime(XString& out) {
    get_Header(out);
    out.appendUtf8("\r\n");
    StringBuffer text;
    appendBodyUtf8(text, log());
    out.appendUtf8(text);
}

bool ClsHttpResponse::GetHeaderField(const XString& name, XString& out) {
    MethodFrame frame(*this, "GetHeaderField", MethodFrame::brief);
    return m_result.response.getField(name, out.getUtf8SbRw());
}

bool ClsHttpResponse::GetHeaderFieldAttr(const XString& name, const XString& attribute, XString& out) {
    MethodFrame frame(*this, "GetHeaderFieldAttr", MethodFrame::brief);
    return m_result.response.getSubField(name, attribute, out.getUtf8SbRw());
}

bool ClsHttpResponse::GetHeaderName(int index, XString& out) {
    MethodFrame frame(*this, "GetHeaderName", MethodFrame::brief);
    return m_result.response.fields.getFieldNameByIndex(index, out.getUtf8SbRw());
}

bool ClsHttpResponse::GetHeaderValue(int index, XString& out) {
    MethodFrame frame(*this, "GetHeaderValue", MethodFrame::brief);
    return m_result.response.fields.getFieldValueByIndex(index, out.getUtf8SbRw());
}

bool ClsHttpResponse::UrlEncParamValue(const XString& encodedParams, const XString& wanted, XString& out) {
    MethodFrame frame(*this, "UrlEncParamValue", MethodFrame::brief);
    std::string_view rest = encodedParams.view();
    for (;;) {
        const size_t end = std::min(rest.find('&'), rest.size());
        const auto piece = rest.substr(0, end);
        const size_t equals = std::min(piece.find('='), piece.size());
        StringBuffer name(piece.substr(0, equals));
        ContentCoding::urlDecodeSb(name);
        if (wanted.equalsUtf8(name)) {
            StringBuffer value(piece.substr(std::min(equals + 1, piece.size())));
            ContentCoding::urlDecodeSb(value);
            out.setFromUtf8(value);
            return true;
        }
        if (end == rest.size()) return false;
        rest.remove_prefix(end + 1);
    }
}

// Cookies

const std::vector<_qvCookie>& ClsHttpResponse::checkFetchCookies(LogBase& log) {
    std::call_once(m_cookiesGathered, [&] {
        LogContextExitor context(log, "checkFetchCookies");
        StringBuffer domain, defaultDomain;
        QuarvelUrl::getBaseDomain(m_domain, domain);
        if (!domain.isEmpty()) defaultDomain.append2(".", domain);
        const MimeHeader& fields = m_result.response.fields;
        for (int i = 0; i < fields.getNumFields(); ++i) {
            const MimeField& field = *fields.getFieldAt(i);
            const bool isSecond = field.nameEquals("Set-Cookie2");
            if (!isSecond && !field.nameEquals("Set-Cookie")) continue;
            _qvCookie cookie;
            cookie.loadCookieFromMimeField(field, isSecond ? 1 : 0, log);
            if (cookie.domain.isEmpty()) cookie.domain = defaultDomain;
            if (!cookie.domain.isEmpty()) m_cookies.push_back(std::move(cookie));
        }
    });
    return m_cookies;
}

int ClsHttpResponse::get_NumCookies() {
    LogNull log;
    return int(checkFetchCookies(log).size());
}

bool ClsHttpResponse::cookieText(int index, StringBuffer _qvCookie::*field, XString& out, LogBase& log) {
    auto& cookies = checkFetchCookies(log);
    if (index < 0 || size_t(index) >= cookies.size()) return false;
    return out.setFromUtf8(cookies[size_t(index)].*field);
}

bool ClsHttpResponse::GetCookieDomain(int index, XString& out) {
    MethodFrame frame(*this, "GetCookieDomain", MethodFrame::brief);
    return cookieText(index, &_qvCookie::domain, out, frame.log());
}

bool ClsHttpResponse::GetCookieExpiresStr(int index, XString& out) {
    MethodFrame frame(*this, "GetCookieExpiresStr", MethodFrame::brief);
    return cookieText(index, &_qvCookie::expire, out, frame.log());
}

bool ClsHttpResponse::GetCookieName(int index, XString& out) {
    MethodFrame frame(*this, "GetCookieName", MethodFrame::brief);
    return cookieText(index, &_qvCookie::name, out, frame.log()) && !out.isEmpty();
}

bool ClsHttpResponse::GetCookiePath(int index, XString& out) {
    MethodFrame frame(*this, "GetCookiePath", MethodFrame::brief);
    return cookieText(index, &_qvCookie::path, out, frame.log());
}

bool ClsHttpResponse::GetCookieValue(int index, XString& out) {
    MethodFrame frame(*this, "GetCookieValue", MethodFrame::brief);
    return cookieText(index, &_qvCookie::value, out, frame.log()) && !out.isEmpty();
}

}  // namespace quarvel
