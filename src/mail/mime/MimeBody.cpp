// How a part takes its body: decoded, and text as UTF-8.

#include <algorithm>

#include "core/Ascii.h"
#include "core/Crc32.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "mail/mime/MimeMessage2.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"
#include "text/Uuencode.h"

namespace quarvel {

namespace {

bool is7bit(const DataBuffer& data) { return asciiRun(data.text()) == data.getSize(); }

// Where ASCII stands for itself, and other bytes seldom make valid UTF-8.
bool isSingleByte(int codePage) {
    return (codePage >= 1250 && codePage <= 1258) || (codePage >= 28591 && codePage <= 28605);
}

// Some bytes are letters and quotes in code page 1252, and nothing of use in iso-8859-1.
int westernCodePage(const DataBuffer& data) {
    auto bytes = data.bytes();
    bool is1252 = std::any_of(bytes.begin(), bytes.end(), [](uint8_t c) { return c >= 0x82 && c <= 0x9F; });
    return is1252 ? codepage::windows1252 : codepage::latin1;
}

// What means nothing in its charset becomes U+FFFD, so that nothing goes unseen. Without a converter the bytes stay.
// With onlyWhole they stay, too, where anything means nothing.
void convertToUtf8(DataBuffer& body, int codePage, LogBase& log, bool onlyWhole = false) {
    if (!EncodingConvert::canConvert(codePage, codepage::utf8)) return;
    // ASCII may call itself something with two or four bytes for each character.
    if (MimeMessage2::isWide(codePage) && is7bit(body) && !body.containsChar(0)) return;
    EncodingConvert converter;
    converter.setErrorAction(EncodingConvert::writeErrorBytes);
    converter.setErrorBytes("\xEF\xBF\xBD", 3);
    DataBuffer converted;
    converter.EncConvert(codePage, codepage::utf8, body.getData(), body.getSize(), converted, log);
    if (!onlyWhole || !converter.hadErrors()) body.takeDb(converted);
}

// Text that calls itself ASCII and is not. Most of it comes from programs that didn't care.
void convertFromAscii(DataBuffer& body, LogBase& log) {
    if (!isValidUtf8Text(body.text())) convertToUtf8(body, westernCodePage(body), log);
}

}  // namespace

static uint64_t sumOf(const DataBuffer& text) {
    return uint64_t(text.getSize()) << 32 | crc32(0, text.getData(), text.getSize());
}

const DataBuffer* MimeMessage2::getSentBytes() const {
    return m_sentBytes && m_sentSum == sumOf(m_body) ? m_sentBytes.get() : nullptr;
}

// What has a name, or stands behind a text. Bodies that call themselves attachments are never converted.
bool MimeMessage2::mayBeFile() const {
    if (isAttachment() || !isInCharset()) return false;
    return !m_filename.isEmpty() || !getName().isEmpty() || getContentType().beginsWith("application/") ||
           (m_parent && !m_parent->isMultipartAlternative() && m_parent->getPart(0) != this);
}

void MimeMessage2::keepSentBytes() {
    const bool isRaw = getCodePage() == 0 || getCodePage() == codepage::utf8;
    if (m_sentBytes || m_body.isEmpty() || !isRaw) return;
    DataBuffer copy;
    Lender lender;
    copyShared(m_body, m_bodyLender, copy, lender);
    m_sentBytes = lender ? lender : std::make_shared<const DataBuffer>(std::move(copy));
}

// Whether a text in the part's charset has the same bytes here: without a look at what a converter would make of it.
bool MimeMessage2::isKeptRaw() const {
    const int codePage = getCodePage();
    return codePage == 0 || codePage == codepage::utf8 ||
           ((codePage == codepage::ascii || isSingleByte(codePage)) && is7bit(m_body));
}

void MimeMessage2::settleSentBytes(bool isFile, LogBase& log) {
    if (!isFile || (isKeptRaw() && m_sentBytes->text() == m_body.text())) return m_sentBytes.reset();
    if (std::exchange(m_isCharsetGuessed, false)) clearCharset(log);
    m_sentSum = sumOf(m_body);
}

bool MimeMessage2::isWide(int codePage) {
    return codePage == codepage::utf16 || codePage == codepage::utf16BE || codePage == codepage::utf32 ||
           codePage == codepage::utf32BE;
}

int MimeMessage2::storeText(int codePage, LogBase& log) {
    if (codePage == codepage::utf8) return 0;
    bool isUnnamed = codePage == 0, isAscii = codePage == codepage::ascii;
    if ((isUnnamed || isAscii || isSingleByte(codePage)) && is7bit(m_body)) return 0;
    if (isAscii) {
        convertFromAscii(m_body, log);
    } else if (isUnnamed) {
        if (isValidUtf8Text(m_body.text())) return 0;
        int guessed = westernCodePage(m_body);
        convertToUtf8(m_body, guessed, log);
        return guessed;
    } else {
        convertToUtf8(m_body, codePage, log, isSingleByte(codePage) && isValidUtf8Text(m_body.text()));
    }
    return 0;
}

int MimeMessage2::setBodyBytes(std::span<const uint8_t> bytes, const _qvCharset& charset, bool isText, LogBase& log) {
    DataBuffer body(bytes);  // they may be of this body
    m_body.takeDb(body);
    return isText ? storeText(charset.getCodePage(), log) : 0;
}

void MimeMessage2::setMimeBodyBase64(TextView text, const _qvCharset& charset, bool isText, LogBase& log) {
    m_body.clear();
    ContentCoding::decodeBase64ToDb(text, m_body);
    int codePage = charset.getCodePage();
    if (!isText || codePage == 0 || codePage == codepage::utf8) return;
    if (codePage == codepage::ascii)
        convertFromAscii(m_body, log);
    else
        convertToUtf8(m_body, codePage, log);
}

void MimeMessage2::setMimeBodyQP(TextView text, const _qvCharset& charset, bool isText, LogBase& log) {
    int codePage = charset.getCodePage();
    m_body.clear();
    if (log.isVerbose()) log.LogDataLong("cp", codePage);
    ContentCoding::decodeQuotedPrintable(text, m_body, !isText || isWide(codePage));
    if (!isText) {
        if (log.isVerbose()) log.LogInfo("Set quoted-printable non-text MIME body.");
        return;
    }
    // A byte-order mark knows better than a label.
    std::string_view body = m_body.text();
    if (body.starts_with("\xEF\xBB\xBF")) return;
    constexpr std::string_view utf32Mark("\x00\x00\xFE\xFF", 4);
    if (body.starts_with("\xFF\xFE") && codePage != codepage::utf32) {
        log.LogInfo("MIME body is UTF16LE.");
        codePage = codepage::utf16;
    } else if (body.starts_with("\xFE\xFF")) {
        log.LogInfo("MIME body is UTF16BE.");
        codePage = codepage::utf16BE;
    } else if (body.starts_with(utf32Mark)) {
        log.LogInfo("MIME body is UTF32BE.");
        codePage = codepage::utf32BE;
    }
    if (codePage == 0 || codePage == codepage::utf8) return;
    if (codePage == codepage::ascii) {
        convertFromAscii(m_body, log);
        return;
    }
    // Text that says it is UTF-8, and is, in spite of its label
    if (isSingleByte(codePage) && findIgnoringCase(body, "utf-8") != std::string_view::npos && !is7bit(m_body) &&
        isValidUtf8Text(body))
        return;
    if (codePage == codepage::latin1 && westernCodePage(m_body) != codePage) {
        if (log.isVerbose()) log.LogError("Has invalid iso-8859-1 bytes..");
        codePage = codepage::windows1252;
        if (getCodePage() == codepage::latin1) setCharsetName("windows-1252", log);
    }
    convertToUtf8(m_body, codePage, log);
}

int MimeMessage2::setMimeBodyByEncoding(TextView encoding, TextView body, const _qvCharset& charset, bool isText,
                                        bool isUtf8, LogBase& log) {
    LogContextExitor context(log, "setMimeBodyByEncoding");
    if (log.isVerbose()) {
        log.LogData("encoding", encoding);
        log.LogDataBool("isText", isText);
        log.LogDataBool("bIsUtf8", isUtf8);
        log.LogData("charset", charset.getName());
        log.LogDataInt64("dataLen", int64_t(body.size()));
    }
    if (equalIgnoringCase(encoding, "base64")) {
        setMimeBodyBase64(body, charset, isText, log);
        return 0;
    }
    if (equalIgnoringCase(encoding, "quoted-printable")) {
        setMimeBodyQP(body, charset, isText, log);
        return 0;
    }
    DataBuffer decoded;
    if (equalIgnoringCase(encoding, "uuencode") && Uu().uuDecode(body, true, decoded)) {
        setTransferEncoding("base64", log);
        return setBodyBytes(decoded.bytes(), charset, isText, log);
    }
    _qvCharset utf8;
    utf8.setByCodePage(codepage::utf8);
    if (equalIgnoringCase(encoding, "binary") && getContentType().equals("message/rfc822"))
        setTransferEncoding("8bit", log);
    decoded.appendStr(body);
    m_body.takeDb(decoded);
    return isText ? storeText(isUtf8 ? codepage::utf8 : charset.getCodePage(), log) : 0;
}

void MimeMessage2::setBodyEncoded(TextView encoding, TextView text, const _qvCharset& charset, bool isText,
                                  LogBase& log) {
    StringBuffer body(text);  // it may be of this body
    if (equalIgnoringCase(encoding, "base64"))
        setMimeBodyBase64(body, charset, isText, log);
    else if (equalIgnoringCase(encoding, "quoted-printable"))
        setMimeBodyQP(body, charset, isText, log);
    else
        setBodyFromText(body, charset, log);
}

void MimeMessage2::setBodyFromText(TextView text, const _qvCharset& charset, LogBase& log) {
    DataBuffer body;
    body.appendStr(text);
    m_body.takeDb(body);
    if (charset.getCodePage() != 0 && charset.getCodePage() != codepage::utf8)
        convertToUtf8(m_body, charset.getCodePage(), log);
}

void MimeMessage2::setBodyFromTypedText(TextView utf8, TextView mediaType, LogBase& log) {
    setBodyFromText(utf8, {}, log);
    changeContentType(mediaType);
    bool isAscii = is7bit(m_body);
    DataBuffer unused;
    if (getCodePage() == 0 ? !isAscii : !EncodingConvert::convertWithoutLoss(getCodePage(), m_body.text(), unused))
        m_charset.setByCodePage(codepage::utf8);
    rewriteContentTypeField(log);
    bool isPlain = m_transferEncoding.isEmpty() || m_transferEncoding.equalsNoCase("7bit");
    if (isWide(getCodePage()) && (isPlain || m_transferEncoding.equalsNoCase("8bit")))
        setTransferEncoding("base64", log);  // these have zero bytes
    else if (m_transferEncoding.isEmpty() || (isPlain && !isAscii))
        setTransferEncoding(isAscii ? "7bit" : "8bit", log);
    encodeLongLines(log);
}

bool MimeMessage2::hasLongLine(std::string_view text) {
    constexpr size_t tooLong = 998;  // RFC 5322, 2.1.1
    for (size_t at = 0, end; at < text.size(); at = end + 1) {
        end = std::min(text.find('\n', at), text.size());
        if (end - at >= tooLong) return true;
    }
    return false;
}

void MimeMessage2::encodeLongLines(LogBase& log) {
    bool isPlain = m_transferEncoding.isEmpty() || m_transferEncoding.equalsNoCase("7bit") ||
                   m_transferEncoding.equalsNoCase("8bit");
    bool isOwnText = (isText() || getContentType().isEmpty()) && !isAttachment() && !isWide(getCodePage());
    if (isPlain && isOwnText && hasLongLine(m_body.text())) setTransferEncoding("quoted-printable", log);
}

void MimeMessage2::decodeUuencodedBody(LogBase& log) {
    DataBuffer decoded;
    if (!m_transferEncoding.equalsNoCase("X-UUencode") || !Uu().uuDecode(m_body.text(), true, decoded)) return;
    m_body.takeDb(decoded);
    setTransferEncoding("base64", log);
}

void MimeMessage2::urlEncodeBody(TextView charsetName, LogBase&) {
    int codePage = charsetNameToCodePageStr(charsetName);
    DataBuffer converted;
    bool isConverted = codePage != 0 && codePage != codepage::utf8 &&
                       EncodingConvert::convertWithoutLoss(codePage, m_body.text(), converted);
    const DataBuffer& bytes = isConverted ? converted : m_body;
    StringBuffer encoded;
    ContentCoding::formEncode(bytes.getData(), bytes.getSize(), encoded);
    m_body.takeSb(encoded);
}

}  // namespace quarvel
