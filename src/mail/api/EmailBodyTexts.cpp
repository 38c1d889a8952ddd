// The texts of a mail: its body, alternatives, and parts of a type.

#include "api/BinData.h"
#include "core/Ascii.h"
#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "header/HeaderCodePage.h"
#include "mail/api/Email.h"
#include "mail/email/EmailParts.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"

namespace quarvel {

namespace {

// As strings have it
void appendText(MimeMessage2& part, StringBuffer& out) {
    DataBuffer body;
    if (!getBodyData(part, body)) return;
    body.replaceChar(0, ' ');
    StringBuffer text;
    text.takeDataBuffer(body);
    text.toCRLF();
    out.appendSb(text);
}

MimeMessage2* findHtml(MimeMessage2& root) {
    return root.getContentType().equals("text/html") ? &root : findAlternative(root, "text/html");
}

bool hasTag(std::string_view text, std::string_view opening) {
    for (size_t at = 0; (at = findIgnoringCase(text, opening, at)) != std::string_view::npos;) {
        at += opening.size();
        if (at < text.size() && (text[at] == '>' || isBlank(uint8_t(text[at])))) return true;
    }
    return false;
}

// What the charset lacks becomes a reference.
void convertHtml(StringBuffer& html, int codePage, DataBuffer& out, LogBase& log) {
    EncodingConvert converter;
    converter.setErrorAction(EncodingConvert::writeReference);
    converter.EncConvert(codepage::utf8, codePage, html.getString(), html.getSize(), out, log);
}

}  // namespace

// The body

bool ClsEmail::getHtmlBodyText(StringBuffer& out, LogBase& log) {
    MimeMessage2* html = findHtml(m_mail->root());
    if (!html) {
        log.LogInfo("No HTML alternative.");
        return false;
    }
    if (html == &m_mail->root()) log.LogInfo("This is an HTML-only email.  It is not multipart/alternative.");
    appendText(*html, out);
    return true;
}

bool ClsEmail::getTextBody(TextView mediaType, StringBuffer& out, LogBase& log) {
    MimeMessage2& root = m_mail->root();
    auto take = [&](MimeMessage2& part, int rule) {
        appendText(part, out);
        log.LogInfo("Found text body (" + std::to_string(rule) + ")");
        return true;
    };
    auto isWanted = [&](const MimeMessage2& part) {
        return part.getContentType().isEmpty() || part.getContentType().equalsNoCase(mediaType);
    };
    MimeMessage2* first = root.getPart(0);
    if (isEnclosure(root, Enclosure::report)) {
        log.LogInfo("This is a multipart/report email.");
        if (first) return take(*first, 1);
        log.LogInfo("No sub-part found.");
    } else if (!isEnclosure(root, Enclosure::alternative)) {
        log.LogDataSb("contentType", root.getContentType());
        if (isWanted(root)) return take(root, 2);
    }
    const bool isMixed = isEnclosure(root, Enclosure::mixed) && first;
    if (isMixed) {
        const int start = hasFilesAlone(root) ? 0 : firstUnattached(root);
        first = root.getPart(start);
        log.LogDataSb("contentType2", first->getContentType());
        if (isWanted(*first)) {
            const bool isPlain = first->getContentType().equals("text/plain");
            take(*first, 3);
            // Some mail programs cut a text in two around a picture.
            for (int i = start + 1; isPlain && i < root.getNumParts(); ++i) {
                MimeMessage2& part = *root.getPart(i);
                if (!part.getContentType().equalsNoCase(mediaType) || isEmailAttachment(part, true, log)) continue;
                out.appendCrlf();
                appendText(part, out);
            }
            return true;
        }
    }
    if (MimeMessage2* text = findAlternative(root, mediaType)) return take(*text, 4);
    if (isMixed && isEnclosure(*first, Enclosure::report) && first->getNumParts() > 0) {
        log.LogInfo("This is a multipart/report email..");
        return take(*first->getPart(0), 5);
    }
    log.LogInfo("Did not find alternative based on content-type");
    log.LogData("ContentType", mediaType);
    return false;
}

bool ClsEmail::setTextBody(const DataBuffer& bytes, TextView charset, TextView mediaType, LogBase& log) {
    LogContextExitor context(log, "setMbTextBody");
    log.LogData("incomingCharset", charset);
    const int codePage = charsetNameToCodePageStr(charset);
    DataBuffer utf8;
    if (codePage != 0 && codePage != codepage::utf8)
        EncodingConvert().EncConvert(codePage, codepage::utf8, bytes.getData(), bytes.getSize(), utf8, log);
    else if (isValidUtf8Text(bytes.text()))
        utf8.appendDb(bytes);
    if (utf8.isEmpty() && !bytes.isEmpty()) return fail(log, "Failed to convert to internal utf-8 representation.");
    return getEmail2().setBody(utf8, true, mediaType, log) != nullptr;
}

bool ClsEmail::setTextBody(const XString& text, TextView mediaType, LogBase& log) {
    DataBuffer utf8;
    utf8.appendStr(text);
    return setTextBody(utf8, "utf-8", mediaType, log);
}

// True for HTML.
bool ClsEmail::getBody(StringBuffer& out, LogBase& log) {
    if (getHtmlBodyText(out, log)) return true;
    if (!getTextBody("text/plain", out, log) || out.isEmpty()) appendText(m_mail->root(), out);
    return false;
}

void ClsEmail::get_Body(XString& out) {
    MethodFrame frame(*this, "Body", MethodFrame::brief);
    StringBuffer text;
    getBody(text, frame.log());
    out.takeUtf8Sb(text);
}

void ClsEmail::setBody(const XString& text, bool isHtml, LogBase& log) {
    MimeMessage2& root = getEmail2().root();
    const StringBuffer micalg = root.contentTypeFields().m_micalg, type = root.getContentType();
    if (isHtml || hasTag(text.view(), "<html") || hasTag(text.view(), "<body"))
        setTextBody(text, "text/html", log);
    else
        setTextBody(text, type.beginsWith("text/") ? TextView(type) : TextView("text/plain"), log);
    if (!micalg.isEmpty()) root.setMicalg(micalg, log);
}

void ClsEmail::put_Body(const XString& text) {
    MethodFrame frame(*this, "Body", MethodFrame::brief);
    setBody(text, false, frame.log());
}

// To a plain text that got its last lines here, without a look at all of it. False where that would not do.
bool ClsEmail::appendLines(const StringBuffer& lines) {
    const int codePage = m_mail->common.charset.getCodePage();
    if (!m_isAppendedTo || !m_mail->root().getContentType().equals("text/plain") || lines.containsChar('<') ||
        lines.view().find('\0') != std::string_view::npos ||
        !(codePage == codepage::utf8 || (Email2::keepsAscii(codePage) && holdsText(codePage, lines))))
        return false;
    MimeMessage2& part = m_mail->root();
    if (!part.getBodyDb().text().ends_with('\n')) return false;
    part.getBodyDb().appendStr(lines);
    if (!mayFlow(lines.view())) part.setFormatFlowed(false, log());
    m_isMeasured = false;
    return true;
}

void ClsEmail::AppendToBody(const XString& text) {
    MethodFrame frame(*this, "AppendToBody", MethodFrame::brief);
    StringBuffer lines(text);
    lines.toCRLF();
    if (appendLines(lines)) return;
    StringBuffer body;
    const bool isHtml = !hasFilesAlone(m_mail->root()) && getBody(body, frame.log());
    body.append(lines);
    setBody(XString(body), isHtml, frame.log());
    m_isAppendedTo = lines.view().find('\0') == std::string_view::npos;
}

void ClsEmail::SetTextBody(const XString& text, const XString& contentType) {
    MethodFrame frame(*this, "SetTextBody");
    frame.log().LogDataX("contentType", contentType);
    StringBuffer type(contentType);
    type.chopAtFirstChar(';');
    type.trim();
    if (type.isEmpty()) {
        frame.log().LogInfo("Using default text/plain content-type.");
        type = "text/plain";
    }
    setTextBody(text, type, frame.log());
}

void ClsEmail::SetHtmlBody(const XString& html) {
    MethodFrame frame(*this, "SetHtmlBody");
    if (hasTextBody(m_mail->root(), "text/plain")) getEmail2().moveMtMixedPlainTextToAlt(frame.log());
    setTextBody(html, "text/html", frame.log());
}

bool ClsEmail::SetMbHtmlBody(const XString& charset, const DataBuffer& bytes) {
    MethodFrame frame(*this, "SetMbHtmlBody");
    return frame.finish(setTextBody(bytes, charset, "text/html", frame.log()));
}

bool ClsEmail::SetMbPlainTextBody(const XString& charset, const DataBuffer& bytes) {
    MethodFrame frame(*this, "SetMbPlainTextBody");
    return frame.finish(setTextBody(bytes, charset, "text/plain", frame.log()));
}

bool ClsEmail::SetBinaryBody(const DataBuffer& data, const XString& contentType, const XString& disposition,
                             const XString& filename) {
    MethodFrame frame(*this, "SetBinaryBody");
    DataBuffer body(data);
    MimeMessage2* part = getEmail2().setBody(body, false, contentType, frame.log());
    if (part && !disposition.isEmpty()) part->setDisposition(disposition, filename, frame.log());
    return frame.finish(part != nullptr);
}

void ClsEmail::SetEdifactBody(const XString& message, const XString& name, const XString& filename,
                              const XString& charsetName) {
    MethodFrame frame(*this, "SetEdifactBody");
    LogBase& log = frame.log();
    DataBuffer bytes;
    toCharset(message, charsetName, bytes);
    _qvCharset charset;
    charset.setByName(charsetName);
    MimeMessage2& root = getEmail2().root();
    root.removeAllParts();
    root.clearCharset(log);
    root.setNewContentType({.type = "application/EDIFACT", .name = name}, log);
    root.setFileCharset(charset, log);
    root.setTransferEncoding("base64", log);
    root.setDisposition("attachment", filename, log);
    root.getBodyDb().takeDb(bytes);
}

bool ClsEmail::GetHtmlBody(XString& out) {
    MethodFrame frame(*this, "GetHtmlBody");
    StringBuffer html;
    return frame.finish(getHtmlBodyText(html, frame.log()) && out.takeUtf8Sb(html));
}

bool ClsEmail::GetPlainTextBody(XString& out) {
    MethodFrame frame(*this, "GetPlainTextBody");
    StringBuffer text;
    return frame.finish(getTextBody("text/plain", text, frame.log()) && out.takeUtf8Sb(text));
}

bool ClsEmail::HasHtmlBody() {
    MethodFrame frame(*this, "HasHtmlBody", MethodFrame::brief);
    const bool has = findHtml(m_mail->root()) != nullptr;
    frame.log().LogDataBool("hasHtmlBody", has);
    return has;
}

bool ClsEmail::HasPlainTextBody() {
    MethodFrame frame(*this, "HasPlainTextBody", MethodFrame::brief);
    MimeMessage2& root = m_mail->root();
    const bool isReport = isEnclosure(root, Enclosure::report) && root.getNumParts() > 0;
    const bool has = isReport || getAlternativeIndex(root, "text/plain") >= 0;
    frame.log().LogDataBool("hasPlainTextBody", has);
    return has;
}

bool ClsEmail::GetMbHtmlBody(const XString& charset, DataBuffer& out) {
    MethodFrame frame(*this, "GetMbHtmlBody");
    LogBase& log = frame.log();
    StringBuffer html, declared, name(charset);
    if (!getHtmlBodyText(html, log)) return frame.finish(false);
    name.trim();
    name.toLowerCase();
    int codePage = charsetNameToCodePageStr(name);
    if (codePage == 0) {
        name = "utf-8";
        codePage = codepage::utf8;
    }
    _qvHtmlHelp::getCharset(html, declared);
    if (!declared.equalsNoCase(name)) {
        _qvHtmlHelp::removeCharsetMeta(html, log);
        _qvHtmlHelp::addCharsetMetaTag(html, name, log);
    }
    convertHtml(html, codePage, out, log);
    return frame.finish(true);
}

bool ClsEmail::getMbPlainTextBody(TextView charset, DataBuffer& out, LogBase& log) {
    StringBuffer text;
    if (!getPlainTextBody(m_mail->root(), text, log)) return fail(log, "No plain-text body found. (2)");
    text.replaceChar(0, ' ');
    toCharset(XString(text), charset, out);
    return true;
}

bool ClsEmail::GetMbPlainTextBody(const XString& charset, DataBuffer& out) {
    MethodFrame frame(*this, "GetMbPlainTextBody");
    return frame.finish(getMbPlainTextBody(charset, out, frame.log()));
}

// Alternatives

int ClsEmail::get_NumAlternatives() {
    CritSecExitor lock(*this);
    return int(carried().alternatives.size());
}

bool ClsEmail::AddPlainTextAlternativeBody(const XString& text) {
    MethodFrame frame(*this, "AddPlainTextAlternativeBody");
    DataBuffer utf8;
    utf8.appendStr(text);
    return frame.finish(getEmail2().addAlternativeBody(utf8, true, "text/plain", frame.log()) != nullptr);
}

bool ClsEmail::AddHtmlAlternativeBody(const XString& html) {
    MethodFrame frame(*this, "AddHtmlAlternativeBody");
    if (hasTextBody(m_mail->root(), "text/plain")) getEmail2().moveMtMixedPlainTextToAlt(frame.log());
    DataBuffer utf8;
    utf8.appendStr(html);
    return frame.finish(getEmail2().addAlternativeBody(utf8, true, "text/html", frame.log()) != nullptr);
}

bool ClsEmail::AddiCalendarAlternativeBody(const XString& body, const XString& method) {
    MethodFrame frame(*this, "AddiCalendarAlternativeBody");
    DataBuffer utf8;
    utf8.appendStr(body);
    getEmail2().chooseCharsetIfNecessary(body, frame.log());
    auto part = createCalendarPart(utf8, method, m_mail->common.charset, frame.log());
    return frame.finish(m_mail->addAlternativePart(std::move(part), "text/calendar", frame.log()));
}

void ClsEmail::RemoveHtmlAlternative() {
    MethodFrame frame(*this, "RemoveHtmlAlternative");
    getEmail2().removeAlternative("text/html", frame.log());
}

void ClsEmail::RemovePlainTextAlternative() {
    MethodFrame frame(*this, "RemovePlainTextAlternative");
    getEmail2().removeAlternative("text/plain", frame.log());
}

MimeMessage2* ClsEmail::alternativeAt(int index, LogBase& log) {
    if (MimeMessage2* part = elementAt(carried().alternatives, index)) return part;
    log.LogError("Alternative does not exist");
    log.LogDataLong("index", index);
    return nullptr;
}

bool ClsEmail::GetAlternativeBody(int index, XString& out) {
    MethodFrame frame(*this, "GetAlternativeBody");
    StringBuffer text;
    MimeMessage2* part = alternativeAt(index, frame.log());
    if (part) appendText(*part, text);
    return frame.finish(part && out.takeUtf8Sb(text));
}

bool ClsEmail::GetAlternativeBodyBd(int index, ClsBinData& out) {
    MethodFrame frame(*this, "GetAlternativeBodyBd");
    MimeMessage2* part = alternativeAt(index, frame.log());
    DataBuffer body;
    if (part) part->getBodyCopy(body);
    if (part) out.replace(body);
    return frame.finish(part != nullptr);
}

bool ClsEmail::GetAlternativeBodyByContentType(const XString& contentType, XString& out) {
    MethodFrame frame(*this, "GetAlternativeBodyByContentType");
    StringBuffer text;
    return frame.finish(getTextBody(contentType, text, frame.log()) && out.takeUtf8Sb(text));
}

bool ClsEmail::GetAlternativeContentType(int index, XString& out) {
    MethodFrame frame(*this, "GetAlternativeContentType");
    const MimeMessage2* part = alternativeAt(index, frame.log());
    return frame.finish(part && out.setFromSbUtf8(part->getContentType()));
}

bool ClsEmail::GetAltHeaderField(int index, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetAltHeaderField");
    StringBuffer field(name), value;
    field.trim();
    if (field.isEmpty()) return frame.finish(fail(frame.log(), "Field name is missing"));
    const MimeMessage2* part = alternativeAt(index, frame.log());
    if (!part) return frame.finish(false);
    if (part->getHeaderField(field, value, frame.log())) return frame.finish(out.takeUtf8Sb(value));
    frame.log().LogError("Header field does not exist");
    frame.log().LogDataSb("fieldName", field);
    return frame.finish(false);
}

// Parts of a type, wherever they are

std::vector<MimeMessage2*> ClsEmail::partsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments) {
    StringBuffer type(contentType);
    type.trim();
    return findPartsOfType(m_mail->root(),
                           {.mediaType = type, .inlineOnly = inlineOnly, .noAttachments = excludeAttachments});
}

int ClsEmail::GetNumPartsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments) {
    MethodFrame frame(*this, "GetNumPartsOfType", MethodFrame::brief);
    return int(partsOfType(contentType, inlineOnly, excludeAttachments).size());
}

bool ClsEmail::GetNthBinaryPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                                      DataBuffer& out) {
    MethodFrame frame(*this, "GetNthBinaryPartOfType");
    const auto parts = partsOfType(contentType, inlineOnly, excludeAttachments);
    if (index < 0 || size_t(index) >= parts.size()) return frame.finish(false);
    parts[size_t(index)]->getBodyCopy(out);
    return frame.finish(true);
}

bool ClsEmail::GetNthTextPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                                    XString& out) {
    MethodFrame frame(*this, "GetNthTextPartOfType");
    const auto parts = partsOfType(contentType, inlineOnly, excludeAttachments);
    if (index < 0 || size_t(index) >= parts.size()) return frame.finish(false);
    const MimeMessage2& part = *parts[size_t(index)];
    // A text file is kept in its own bytes.
    const int codePage = part.fileCharset().getCodePage();
    const bool isUtf8 = codePage == 0 || codePage == codepage::utf8;
    return frame.finish(isUtf8 ? out.setFromUtf8(part.getBodyDb().text())
                               : out.setFromEncoded(codePage, part.getBodyDb(), &frame.log()));
}

// Charset

void ClsEmail::get_Charset(XString& out) {
    CritSecExitor lock(*this);
    out.setFromUtf8(m_mail->common.charset.getName());
}

void ClsEmail::put_Charset(const XString& name) {
    MethodFrame frame(*this, "put_Charset", MethodFrame::brief);
    _qvCharset& charset = getEmail2().common.charset;
    const int before = charset.getCodePage();
    charset.setByName(name);
    if (charset.getCodePage() != before) m_mail->syncHtmlBodyCharset(frame.log());
}

void ClsEmail::get_PreferredCharset(XString& out) {
    CritSecExitor lock(*this);
    out = m_mail->common.preferredCharset;
}

void ClsEmail::put_PreferredCharset(const XString& name) {
    CritSecExitor lock(*this);
    m_mail->common.preferredCharset = name;
}

}  // namespace quarvel
