#include "mail/mime/MimeWriter.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"

namespace quarvel {

namespace {

constexpr char preamble[] = "This is a multi-part message in MIME format.\r\n\r\n";

bool is7bit(const DataBuffer& data) { return asciiRun(data.text()) == data.getSize(); }

// Which bodies are UTF-8 here, and written in their charset.
bool isWrittenInCharset(const MimeMessage2& part) {
    return part.getCodePage() != 0 && part.getCodePage() != codepage::utf8 && part.isInCharset();
}

bool isTextual(const MimeMessage2& part) {
    return part.isText() || part.getContentType().equals("message/rfc822") ||
           part.getContentType().equals("application/xml") || part.getContentType().equals("application/json");
}

// False when the charset lacks a character. Bytes that are no text are left as they are.
bool convertText(const MimeMessage2& part, DataBuffer& out) {
    std::string_view text = part.getBodyDb().text();
    StringBuffer name;
    part.getHeaderFieldParam("Content-Type", "charset", name);
    // Nothing else tells which half of a character comes first.
    if (part.getCodePage() == codepage::utf16 && name.equalsNoCase("utf-16")) out.appendStr("\xFF\xFE");
    if (EncodingConvert::convertWithoutLoss(part.getCodePage(), text, out)) return true;
    out.clear();
    if (isValidUtf8Text(text)) return false;
    out.appendStr(text);
    return true;
}

size_t estimateSize(const MimeMessage2& part) {
    size_t size = part.header().estimateSize() + part.getRawMimeDb().getSize() + part.getBodyDb().getSize() + 200;
    if (part.getTransferEncoding().equalsNoCase("base64")) size += part.getBodyDb().getSize() * 3 / 8;
    for (int i = 0; i < part.getNumParts(); ++i) size += estimateSize(*part.getPart(i));
    return size;
}

}  // namespace

MimeWriter::Body::Body(const MimeMessage2& part, const Settings& settings, LogBase& log) {
    if (part.getNumParts() > 0 || part.isMultipart()) return;
    if ((sent = part.getSentBytes())) {
        if (part.getTransferEncoding().equalsNoCase("base64")) encoding = base64;
        if (part.getTransferEncoding().equalsNoCase("quoted-printable")) encoding = quotedPrintable;
        needsBase64 = settings.forString && encoding == none && !isValidUtf8Text(sent->text());
        if (needsBase64) encoding = base64;
        return;
    }
    choose(part, settings, log);
    if (!settings.isMailText || !settings.isMailText(part) || MimeMessage2::isWide(part.getCodePage())) return;
    const DataBuffer& written = isConverted ? converted : part.getBodyDb();
    StringBuffer text;
    if (written.hasBareLineEnding()) {
        text.append(written.text());
        text.toCRLF();
    }
    if (part.getContentType().equals("text/html") && isConverted) {
        StringBuffer declared;
        _qvHtmlHelp::getCharset(written.text(), declared);
        if (!declared.isEmpty() && !declared.equalsNoCase(part.getCharsetName())) {
            if (text.isEmpty()) text.append(written.text());
            _qvHtmlHelp::removeCharsetMeta(text, log);
            _qvHtmlHelp::addCharsetMetaTag(text, part.getCharsetName(), log);
        }
    }
    if (text.isEmpty()) return;
    converted.takeSb(text);
    isConverted = true;
}

void MimeWriter::Body::choose(const MimeMessage2& part, const Settings& settings, LogBase& log) {
    const bool forString = settings.forString;
    const DataBuffer& body = part.getBodyDb();
    if (part.getTransferEncoding().equalsNoCase("base64")) encoding = base64;
    if (part.getTransferEncoding().equalsNoCase("quoted-printable")) encoding = quotedPrintable;
    bool isAscii = (encoding != base64 || isWrittenInCharset(part)) && is7bit(body);
    if (forString && encoding == none) {
        needsBase64 = !isAscii && (!isTextual(part) || !isValidUtf8Text(body.text()));
        if (needsBase64) encoding = base64;
        // The text stays Unicode, and the header tells what it would be in bytes.
        if (!needsBase64 && (isAscii || !isWrittenInCharset(part))) return;
    }
    // ASCII is the same in most charsets, but not in all.
    if (!isWrittenInCharset(part) || (isAscii && part.getCodePage() == codepage::latin1)) return;
    if (log.isVerbose()) log.LogInfo("Converting text from stored utf-8 to target code page.");
    lacksCharacters = !convertText(part, converted);
    isConverted = !lacksCharacters && (!forString || encoding != none);
}

void MimeWriter::header(const MimeMessage2& part, const Body& how, bool isFirst, StringBuffer& out) {
    if (!how.lacksCharacters && !how.needsBase64) {
        writeFields(part.header(), part.getCodePage(), isFirst, out);
        return;
    }
    MimeHeader header(part.header());
    if (how.lacksCharacters) {
        StringBuffer value;
        _qvCharset utf8;
        utf8.setByCodePage(codepage::utf8);
        part.getContentTypeValue(utf8, value);
        header.replaceMimeFieldUtf8("Content-Type", value, m_log);
    }
    if (how.needsBase64) header.replaceMimeFieldUtf8("Content-Transfer-Encoding", "base64", m_log);
    writeFields(header, how.lacksCharacters ? codepage::utf8 : part.getCodePage(), isFirst, out);
}

void MimeWriter::writeFields(const MimeHeader& header, int codePage, bool isFirst, StringBuffer& out) {
    const bool contentOnly = isFirst && m_settings.contentFieldsOnly;
    if (m_settings.fieldCodePage != 0) codePage = m_settings.fieldCodePage;
    header.getMimeHeader(out, m_settings.skippedPrefix, codePage, contentOnly, m_log);
    if (!m_settings.forString || out.isValidUtf8()) return;
    // Some fields are never encoded, and some were never text.
    out.weakClear();
    header.getMimeHeader(out, m_settings.skippedPrefix, codepage::utf8, contentOnly, m_log);
    out.ansiToUtf8();
}

bool MimeWriter::message(const MimeMessage2& part, bool skipHeader) {
    this->part(part, skipHeader, true);
    return flush();
}

bool MimeWriter::header(const MimeMessage2& part) {
    header(part, Body(part, m_settings, m_log), true, m_text);
    return flush();
}

bool MimeWriter::body(const MimeMessage2& part) {
    body(part, Body(part, m_settings, m_log));
    return flush();
}

void MimeWriter::part(const MimeMessage2& part, bool skipHeader, bool isFirst) {
    Body how(part, m_settings, m_log);
    if (!skipHeader) {
        StringBuffer fields;
        header(part, how, isFirst, fields);
        // Among others, a part without fields begins with the empty line.
        m_text.append2(fields, fields.isEmpty() && part.getParent() ? "\r\n" : "\r\n\r\n");
    }
    if (isFirst && m_settings.withPreamble && part.getUseMmDescription() && part.getNumParts() > 0)
        m_text.append(preamble);
    body(part, how);
}

bool MimeWriter::flush() {
    m_good = m_good && m_out.writeSb(m_text, m_io, m_log);
    m_text.weakClear();
    return m_good;
}

constexpr size_t pieceSize = 65'536;

void MimeWriter::large(std::string_view bytes) {
    if (bytes.size() < pieceSize) {
        m_text.append(bytes);
        if (m_text.getSize() >= pieceSize) flush();
    } else if (flush()) {
        m_good = m_out.writeString(bytes, m_io, m_log);
    }
}

void MimeWriter::base64(std::span<const uint8_t> bytes) {
    constexpr size_t lines = 57 * 4096;  // whole ones
    for (; bytes.size() > lines && m_good; bytes = bytes.subspan(lines)) {
        ContentCoding().encodeBase64(bytes.data(), lines, m_text);
        flush();
    }
    ContentCoding().encodeBase64(bytes.data(), bytes.size(), m_text);
}

void MimeWriter::body(const MimeMessage2& part, const Body& how) {
    if (part.getNumParts() == 0) {
        const DataBuffer& bytes = how.sent ? *how.sent : how.isConverted ? how.converted : part.getBodyDb();
        if (how.encoding == Body::base64)
            base64(bytes.bytes());
        else if (how.encoding == Body::quotedPrintable)
            ContentCoding().encodeQuotedPrintable(bytes.getData(), bytes.getSize(), m_text);
        else if (part.isMultipart())
            appendKept(bytes.text(), part);
        else
            large(bytes.text());
        return;
    }
    for (int i = 0; i < part.getNumParts() && m_good; ++i) {
        const MimeMessage2& inner = *part.getPart(i);
        m_text.append3("--", part.getBoundary(), "\r\n");
        if (i == 0 && part.getContentType().equals("multipart/signed") && inner.hasValidRawMime())
            appendKept(inner.getRawMimeDb().text(), inner);
        else
            this->part(inner, false, false);
        m_text.appendCrlf();
        if (m_text.getSize() >= pieceSize) flush();
    }
    m_text.append3("--", part.getBoundary(), "--\r\n");
}

// Bytes that are kept as they came. A string has no place for them unless they are text.
void MimeWriter::appendKept(std::string_view bytes, const MimeMessage2& part) {
    if (!m_settings.forString || isValidUtf8Text(bytes)) {
        large(bytes);
        return;
    }
    StringBuffer charset;
    int codePage = part.getCharsetOf8bitText(charset) ? charsetNameToCodePageStr(charset) : legacyCodePage();
    DataBuffer utf8;
    EncodingConvert().EncConvert(codePage == codepage::utf8 ? legacyCodePage() : codePage, codepage::utf8, bytes.data(),
                                 bytes.size(), utf8, m_log);
    large(utf8.text());
}

// The operations of a part that write it

namespace {

// An output at the end of a text.
class IntoText final : public _qvOutput {
public:
    explicit IntoText(StringBuffer& text) : m_text(text) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase&) override {
        m_text.append(std::string_view(static_cast<const char*>(bytes), count));
        return true;
    }

private:
    StringBuffer& m_text;
};

}  // namespace

void MimeMessage2::getMimeTextSb(StringBuffer& out, bool skipHeader, LogBase& log) const {
    LogContextExitor context(log, "getMimeTextDb");
    out.ensureExtraCapacity(estimateSize(*this));
    IntoText text(out);
    MimeWriter(text, {}, nullptr, log).message(*this, skipHeader);
}

void MimeMessage2::getMimeTextDb(DataBuffer& out, bool skipHeader, LogBase& log) const {
    LogContextExitor context(log, "getMimeTextDb");
    out.ensureBuffer(out.getSize() + estimateSize(*this));
    OutputDataBuffer bytes(out);
    MimeWriter(bytes, {}, nullptr, log).message(*this, skipHeader);
}

void MimeMessage2::getMimeUnicode(StringBuffer& out, bool skipHeader, LogBase& log) const {
    out.ensureExtraCapacity(estimateSize(*this));
    IntoText text(out);
    MimeWriter(text, {.forString = true}, nullptr, log).message(*this, skipHeader);
}

void MimeMessage2::getHeaderText(StringBuffer& out, LogBase& log) const {
    IntoText text(out);
    MimeWriter(text, {}, nullptr, log).header(*this);
}

void MimeMessage2::assembleBody(StringBuffer& out, LogBase& log) const {
    IntoText text(out);
    MimeWriter(text, {.withPreamble = false}, nullptr, log).body(*this);
}

void MimeMessage2::getMimeBodyEncoded2(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getMimeBodyEncoded2", log.isVerbose());
    IntoText text(out);
    MimeWriter(text, {}, nullptr, log).body(*this);
}

void MimeMessage2::getFileContent(DataBuffer& out) const {
    if (const DataBuffer* sent = getSentBytes()) return (void)out.appendDb(*sent);
    DataBuffer converted;
    bool isConverted = isText() && isWrittenInCharset(*this) && convertText(*this, converted);
    out.appendDb(isConverted ? converted : m_body);
}

void MimeMessage2::getMimeBody8Bit(DataBuffer& out, int codePage, LogBase& log) const {
    LogContextExitor context(log, "getMimeBody8Bit", log.isVerbose());
    if (log.isVerbose()) log.LogDataLong("codePage", codePage);
    if (codePage == 0 || codePage == codepage::utf8)
        out.appendDb(m_body);
    else
        EncodingConvert().EncConvert(codepage::utf8, codePage, m_body.getData(), m_body.getSize(), out, log);
}

bool MimeMessage2::getCharsetOf8bitText(StringBuffer& out) const {
    bool isEncoded = m_transferEncoding.equalsNoCase("base64") || m_transferEncoding.equalsNoCase("quoted-printable");
    if (isTextual(*this) && !isEncoded && getCodePage() != 0 && !is7bit(m_body))
        return (out.setString(getCharsetName()), true);
    return std::any_of(m_parts.begin(), m_parts.end(),
                       [&](const Part& part) { return part->getCharsetOf8bitText(out); });
}

void MimeMessage2::convert8Bit(LogBase& log) {
    for (Part& part : m_parts) part->convert8Bit(log);
    // An attached message takes no encoding but its own (RFC 2046, 5.2.1).
    if (!m_parts.empty() || getContentType().equals("message/rfc822")) return;
    bool isAscii = is7bit(m_body);
    bool isUnnamed =
        m_transferEncoding.isEmpty() && (!isAscii || isAttachment() || m_disposition.equalsNoCase("form-data"));
    if (!isUnnamed && !m_transferEncoding.equalsNoCase("8bit") && !m_transferEncoding.equalsNoCase("binary")) return;
    bool isReadable = isAscii || isText() || m_filename.endsWithNoCase(".txt") || m_filename.endsWithNoCase(".xml") ||
                      m_filename.containsNoCase(".htm");
    setTransferEncoding(isReadable ? "quoted-printable" : "base64", log);
}

void MimeMessage2::getStructure(bool asXml, StringBuffer& out) const {
    struct Writer {
        bool asXml;
        StringBuffer& out;

        void write(const MimeMessage2& part, size_t indent) {
            std::string name(part.getContentType().view());
            if (asXml) {
                for (char& c : name)
                    if (!isAlnum(uint8_t(c)) && c != '.' && c != '_') c = c == '/' || c == '-' ? '-' : '_';
                if (name.empty() || !isLetter(uint8_t(name[0]))) name.insert(0, 1, '_');
            }
            out.appendCharN(' ', indent);
            if (!asXml)
                out.append2(name, "\r\n");
            else
                out.append3("<", name, part.getNumParts() > 0 ? ">\r\n" : " />\r\n");
            for (int i = 0; i < part.getNumParts(); ++i) write(*part.getPart(i), indent + 4);
            if (!asXml || part.getNumParts() == 0) return;
            out.appendCharN(' ', indent);
            out.append3("</", name, ">\r\n");
        }
    };
    Writer{asXml, out}.write(*this, 0);
}

}  // namespace quarvel
