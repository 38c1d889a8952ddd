#include "mail/mime/MimeWriter.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"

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

MimeWriter::Body::Body(const MimeMessage2& part, Form form, LogBase& log) {
    if (part.getNumParts() > 0 || part.isMultipart()) return;
    const DataBuffer& body = part.getBodyDb();
    if (part.getTransferEncoding().equalsNoCase("base64")) encoding = base64;
    if (part.getTransferEncoding().equalsNoCase("quoted-printable")) encoding = quotedPrintable;
    bool isAscii = (encoding != base64 || isWrittenInCharset(part)) && is7bit(body);
    if (form == forString && encoding == none) {
        needsBase64 = !isAscii && (!isTextual(part) || !isValidUtf8Text(body.text()));
        if (needsBase64) encoding = base64;
        // The text stays Unicode, and the header tells what it would be in bytes.
        if (!needsBase64 && (isAscii || !isWrittenInCharset(part))) return;
    }
    // ASCII is the same in most charsets, but not in all.
    if (!isWrittenInCharset(part) || (isAscii && part.getCodePage() == codepage::latin1)) return;
    if (log.isVerbose()) log.LogInfo("Converting text from stored utf-8 to target code page.");
    lacksCharacters = !convertText(part, converted);
    isConverted = !lacksCharacters && (form == forBytes || encoding != none);
}

void MimeWriter::header(const MimeMessage2& part, const Body& how, StringBuffer& out) {
    if (!how.lacksCharacters && !how.needsBase64) {
        writeFields(part.header(), part.getCodePage(), out);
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
    writeFields(header, how.lacksCharacters ? codepage::utf8 : part.getCodePage(), out);
}

void MimeWriter::writeFields(const MimeHeader& header, int codePage, StringBuffer& out) {
    header.getMimeHeader(out, nullptr, codePage, false, m_log);
    if (m_form == forBytes || out.isValidUtf8()) return;
    // Some fields are never encoded, and some were never text.
    out.weakClear();
    header.getMimeHeader(out, nullptr, codepage::utf8, false, m_log);
    out.ansiToUtf8();
}

void MimeWriter::part(const MimeMessage2& part, bool skipHeader, bool withPreamble) {
    Body how(part, m_form, m_log);
    if (!skipHeader) {
        StringBuffer fields;
        header(part, how, fields);
        // Among others, a part without fields begins with the empty line.
        m_out.append2(fields, fields.isEmpty() && part.getParent() ? "\r\n" : "\r\n\r\n");
    }
    if (withPreamble && part.getUseMmDescription() && part.getNumParts() > 0) m_out.append(preamble);
    body(part, how);
}

void MimeWriter::body(const MimeMessage2& part, const Body& how) {
    if (part.getNumParts() == 0) {
        const DataBuffer& bytes = how.isConverted ? how.converted : part.getBodyDb();
        if (how.encoding == Body::base64)
            ContentCoding().encodeBase64(bytes.getData(), bytes.getSize(), m_out);
        else if (how.encoding == Body::quotedPrintable)
            ContentCoding().encodeQuotedPrintable(bytes.getData(), bytes.getSize(), m_out);
        else if (part.isMultipart())
            appendKept(bytes.text(), part);
        else
            m_out.append(bytes.text());
        return;
    }
    for (int i = 0; i < part.getNumParts(); ++i) {
        const MimeMessage2& inner = *part.getPart(i);
        m_out.append3("--", part.getBoundary(), "\r\n");
        if (i == 0 && part.getContentType().equals("multipart/signed") && !inner.getRawMimeDb().isEmpty())
            appendKept(inner.getRawMimeDb().text(), inner);
        else
            this->part(inner, false, false);
        m_out.appendCrlf();
    }
    m_out.append3("--", part.getBoundary(), "--\r\n");
}

// Bytes that are kept as they came. A string has no place for them unless they are text.
void MimeWriter::appendKept(std::string_view bytes, const MimeMessage2& part) {
    if (m_form == forBytes || isValidUtf8Text(bytes)) {
        m_out.append(bytes);
        return;
    }
    StringBuffer charset;
    int codePage = part.getCharsetOf8bitText(charset) ? charsetNameToCodePageStr(charset) : legacyCodePage();
    DataBuffer utf8;
    EncodingConvert().EncConvert(codePage == codepage::utf8 ? legacyCodePage() : codePage, codepage::utf8, bytes.data(),
                                 bytes.size(), utf8, m_log);
    m_out.append(utf8.text());
}

// The operations of a part that write it

void MimeMessage2::getMimeTextSb(StringBuffer& out, bool skipHeader, LogBase& log) const {
    LogContextExitor context(log, "getMimeTextDb");
    out.ensureExtraCapacity(estimateSize(*this));
    MimeWriter(out, MimeWriter::forBytes, log).part(*this, skipHeader, true);
}

void MimeMessage2::getMimeTextDb(DataBuffer& out, bool skipHeader, LogBase& log) const {
    StringBuffer text;
    getMimeTextSb(text, skipHeader, log);
    if (out.isEmpty())
        out.takeSb(text);
    else
        out.appendStr(text);
}

void MimeMessage2::getMimeUnicode(StringBuffer& out, bool skipHeader, LogBase& log) const {
    out.ensureExtraCapacity(estimateSize(*this));
    MimeWriter(out, MimeWriter::forString, log).part(*this, skipHeader, true);
}

void MimeMessage2::getHeaderText(StringBuffer& out, LogBase& log) const {
    StringBuffer fields;
    MimeWriter(fields, MimeWriter::forBytes, log).header(*this);
    out.append(fields);
}

void MimeMessage2::assembleBody(StringBuffer& out, LogBase& log) const {
    MimeWriter(out, MimeWriter::forBytes, log).body(*this);
}

void MimeMessage2::getMimeBodyEncoded2(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getMimeBodyEncoded2", log.isVerbose());
    MimeWriter(out, MimeWriter::forBytes, log).body(*this);
}

void MimeMessage2::getFileContent(DataBuffer& out) const {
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
    if (!m_parts.empty()) return;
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
