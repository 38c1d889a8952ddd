// Writes mails: as MIME and as XML.

#include <charconv>
#include <utility>

#include "core/LogBase.h"
#include "core/Unicode.h"
#include "header/Boundary.h"
#include "header/HeaderCodePage.h"
#include "mail/email/Email2.h"
#include "text/ContentCoding.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

bool is7bit(std::string_view text) { return asciiRun(text) == text.size(); }

// Texts that people read. Files stay as they are, whatever is in them.
bool isMailText(const MimeMessage2& part) {
    // A text without a type counts too. One NUL character or one invalid UTF-8 sequence makes the
    // part a file, which settleText must not give a charset. The silent log takes what the
    // attachment test reports, because this is only a question.
    LogNull quiet;
    return (part.isText() || part.getContentType().isEmpty()) && part.getNumParts() == 0 &&
           !isEmailAttachment(part, false, quiet) && !part.getSentBytes() &&
           part.getBodyDb().text().find('\0') == std::string_view::npos && isValidUtf8Text(part.getBodyDb().text());
}

bool isEncodedAlready(const MimeMessage2& part) {
    return part.getTransferEncoding().equalsNoCase("base64") ||
           part.getTransferEncoding().equalsNoCase("quoted-printable");
}

}  // namespace

// Gives each text the charset of the mail, and each part an encoding that brings it through every mail system.
class Email2::Settling {
public:
    // Both arguments are kept as references, so the charset and the log must outlive the object.
    Settling(const _qvCharset& charset, LogBase& log) : m_charset(charset), m_log(log) {}

    void settle(MimeMessage2& part) {
        // What somebody signed stays as it came, as long as it is his.
        if (part.hasValidRawMime()) return;
        // The stored source no longer matches the part, so it is dropped before the part is
        // settled anew.
        part.getRawMimeDb().clearWithDeallocate();
        // The children come first: settleEnclosure searches them for the boundary, and the answer
        // depends on their final encodings and boundaries.
        for (int i = 0; i < part.getNumParts(); ++i) settle(*part.getPart(i));
        if (part.isMultipart() || part.getNumParts() > 0)
            settleEnclosure(part);
        else if (isMailText(part))
            settleText(part);
        else
            settleFile(part);
    }

private:
    // An encoding of its own would make its parts unreadable (RFC 2045, 6.4).
    void settleEnclosure(MimeMessage2& part) {
        // Only base64 and quoted-printable are taken off in general, since they would cover the
        // delimiters. An alternative loses the field whatever it says.
        if (isEncodedAlready(part) || isEnclosure(part, Enclosure::alternative))
            part.removeHeaderField("Content-Transfer-Encoding", true);
        // A stranger chose the boundary of his mail, and may have hidden it in a text or an attached message.
        if (part.getBoundary().isEmpty() || !standsIn(part, "--" + std::string(part.getBoundary().view()))) return;
        StringBuffer boundary;
        generateMimeBoundary(boundary);
        part.setBoundary(boundary, m_log);
    }

    // Tells whether a line of the enclosure's content could be taken for its delimiter. Parts with
    // valid source are searched in that source, which includes their own children. For the others
    // the inner boundary, the body and then the children are searched.
    static bool standsIn(const MimeMessage2& enclosure, const std::string& delimiter) {
        auto contains = [&](std::string_view text) { return text.find(delimiter) != text.npos; };
        for (int i = 0; i < enclosure.getNumParts(); ++i) {
            const MimeMessage2& part = *enclosure.getPart(i);
            if (part.hasValidRawMime()
                    ? contains(part.getRawMimeDb().text())
                    : contains("--" + std::string(part.getBoundary().view())) ||
                          (!part.getTransferEncoding().equalsNoCase("base64") && contains(part.getBodyDb().text())) ||
                          standsIn(part, delimiter))
                return true;
        }
        return false;
    }

    // Chooses the charset first and the encoding after it, because the encoding depends on the
    // code page that the part ends up with.
    void settleText(MimeMessage2& part) {
        const std::string_view text = std::as_const(part).getBodyDb().text();
        const bool isAscii = is7bit(text);
        // Nobody could tell what it is, so that it is still as it came.
        if (!isAscii && !isValidUtf8Text(text)) return settleFile(part);
        // Without a charset for the mail, code page 0, the part keeps its own. ASCII text can take
        // the charset of the mail directly, while other text may need a different one for its
        // characters.
        if (m_charset.getCodePage() != 0) part.setCharset(isAscii ? m_charset : charsetFor(text), m_log);
        const int chosen = part.getCodePage();
        // Text beyond ASCII cannot stay without a charset or under us-ascii, so it is named utf-8.
        if (!isAscii && (chosen == 0 || chosen == codepage::ascii)) part.setCharsetName("utf-8", m_log);
        // An encoding that is already suitable is kept. Wide charsets go on, because they are to
        // be in base64 even if the part says quoted-printable.
        if (isEncodedAlready(part) && !MimeMessage2::isWide(part.getCodePage())) return;
        // Asked again, because the charset may just have been changed to utf-8.
        const int codePage = part.getCodePage();
        // The cases go from strict to mild. A charset that does not keep ASCII needs base64 even
        // for plain letters. After that, text beyond ASCII gets one of the two encodings. ASCII
        // text is encoded only for a long line or a "binary" label, and otherwise keeps what it
        // has.
        if (codePage != 0 && !keepsAscii(codePage))
            part.setTransferEncoding("base64", m_log);
        else if (!isAscii)
            part.setTransferEncoding(isReadable(codePage) ? "quoted-printable" : "base64", m_log);
        else if (MimeMessage2::hasLongLine(text) || part.getTransferEncoding().equalsNoCase("binary"))
            part.setTransferEncoding("quoted-printable", m_log);
    }

    // That of the mail, or one that has the characters which it lacks
    _qvCharset charsetFor(std::string_view text) const {
        const int codePage = codePageOfWords(m_charset.getCodePage(), text);
        if (codePage == m_charset.getCodePage()) return m_charset;
        _qvCharset fit;
        fit.setByCodePage(codePage);
        return fit;
    }

    // In quoted-printable, among letters that stay as they are
    static bool isReadable(int codePage) {
        // Both ranges include their ends. Code pages 936 and 50220 lie inside and lead to base64,
        // while 1252 and 65001 lie outside and lead to quoted-printable.
        return !(codePage >= 932 && codePage <= 950) && !(codePage >= 50220 && codePage <= 54936);
    }

    void settleFile(MimeMessage2& part) {
        // An attached message has encodings of its own.
        if (isEncodedAlready(part) || part.getContentType().beginsWith("message/")) return;
        // Where sent bytes are held, they are judged in place of the body.
        const DataBuffer* const sent = part.getSentBytes();
        const DataBuffer& body = sent ? *sent : std::as_const(part).getBodyDb();
        const std::string_view bytes = body.text();
        // Bytes may go out unencoded only if they are 7-bit, have no lone CR or LF, no NUL and no
        // overlong line. A mail system could change or refuse each of these.
        bool isSafe = is7bit(bytes) && !body.hasBareLineEnding() && bytes.find('\0') == bytes.npos &&
                      !MimeMessage2::hasLongLine(bytes);
        if (!isSafe || part.getTransferEncoding().equalsNoCase("binary")) part.setTransferEncoding("base64", m_log);
    }

    const _qvCharset& m_charset;
    LogBase& m_log;
};

// Changes the parts of the mail itself, not a copy. The methods below that write MIME or XML call
// it first, so that the writer finds encodings which fit the contents.
void Email2::prepareTransferEncodings(LogBase& log) {
    LogContextExitor context(log, "prepareTransferEncodings", log.isVerbose());
    Settling(common.charset, log).settle(root());
}

void Email2::setTextTransferEncoding(TextView encoding, LogBase& log) {
    // A local struct, because the function has to call itself for the children. The encoding is
    // only set here; a later prepareTransferEncodings may still replace it where it does not fit.
    struct Setter {
        TextView encoding;
        LogBase& log;
        void set(MimeMessage2& part) {
            if (part.isText() || part.getContentType().contains("edifact")) part.setTransferEncoding(encoding, log);
            for (int i = 0; i < part.getNumParts(); ++i) set(*part.getPart(i));
        }
    };
    Setter{encoding, log}.set(root());
}

MimeWriter::Settings Email2::writerSettings(TextView skippedPrefix) const {
    return {.skippedPrefix = skippedPrefix, .fieldCodePage = common.charset.getCodePage(), .isMailText = isMailText};
}

bool Email2::assembleMimeBody(_qvOutput& out, TextView skippedPrefix, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "assembleMimeBody");
    prepareTransferEncodings(log);
    return MimeWriter(out, writerSettings(skippedPrefix), io, log).message(root(), false);
}

void Email2::getMimeDb(DataBuffer& out, TextView skippedPrefix, LogBase& log) {
    // Reserves room for what is there already plus the estimate, since the MIME is appended. The
    // estimate only saves reallocations and need not be exact.
    out.ensureBuffer(out.getSize() + estimateMimeSize());
    OutputDataBuffer bytes(out);
    assembleMimeBody(bytes, skippedPrefix, nullptr, log);
}

void Email2::getMimeText(StringBuffer& out, TextView skippedPrefix, LogBase& log) {
    DataBuffer bytes;
    LogContextExitor context(log, "assembleMimeBody");
    prepareTransferEncodings(log);
    MimeWriter::Settings settings = writerSettings(skippedPrefix);
    // The one setting that differs from getMimeDb. The output is gathered as bytes first and
    // appended to the string in one piece.
    settings.forString = true;
    OutputDataBuffer text(bytes);
    MimeWriter(text, settings, nullptr, log).message(root(), false);
    out.append(bytes.text());
}

bool Email2::getXml(bool withDeclaration, StringBuffer& out, LogBase& log) {
    auto xml = ClsXml::createNewCls();
    xml->setTagUtf8("mime_message");
    xml->put_EmitXmlDecl(withDeclaration);
    return getEmailXml(*xml, log) && xml->emitXmlSb(false, out, log);
}

bool Email2::getEmailXml(ClsXml& element, LogBase& log) {
    LogContextExitor context(log, "getEmailXml");
    prepareTransferEncodings(log);
    return root().getMimeXml(element, log, &recipients(bcc));
}

// Sizes

size_t Email2::estimateMimeSize() const {
    struct Estimate {
        static size_t of(const MimeMessage2& part) {
            constexpr size_t around = 4;  // blank lines, delimiters
            size_t size = part.getBodyDb().getSize();
            // Base64 makes 4 characters of 3 bytes, and line breaks come on top. Adding 3/8 covers
            // both: 8000 bytes count as 11000, where 4/3 alone would give about 10667.
            if (part.getTransferEncoding().equalsNoCase("base64")) size += size * 3 / 8;
            size += part.header().estimateSize() + around;
            const size_t boundary = part.getBoundary().getSize();
            for (int i = 0; i < part.getNumParts(); ++i) size += of(*part.getPart(i)) + boundary + around;
            // The closing delimiter has two more hyphens than the others, hence the 2.
            return part.getNumParts() > 0 ? size + boundary + around + 2 : size;
        }
    };
    // Only the header was fetched, and the server told the size.
    StringBuffer isHeader, size;
    if (getHeaderField("QVZ-HeaderOnly", isHeader) && !isHeader.isEmpty() && getHeaderField("QVZ-Size", size)) {
        // from_chars leaves told at 0 if the field does not begin with a digit or the number is
        // too large. It stops at the first other character, so "120 bytes" gives 120.
        size_t told = 0;
        std::from_chars(size.view().data(), size.view().data() + size.getSize(), told);
        return told;
    }
    return Estimate::of(root());
}

size_t Email2::estimateSignedSize() const {
    struct Sum {
        static size_t of(const MimeMessage2& part) {
            // A flat guess for each header field, which saves measuring them.
            constexpr size_t perField = 60;
            size_t size = part.getBodyDb().getSize() + size_t(part.getNumHeaderFields()) * perField;
            for (int i = 0; i < part.getNumParts(); ++i) size += of(*part.getPart(i));
            return size;
        }
    };
    constexpr size_t signature = 2000;
    size_t size = Sum::of(root()) + (common.sendSigned ? signature : 0);
    // Encryption is reckoned as a quarter more. Parts of 8000 with a signature of 2000 make 10000,
    // and encrypted 12500.
    return common.sendEncrypted ? size * 100 / 80 : size;
}

// Encoded words

static void appendWord(std::string_view bytes, TextView charset, bool asQ, StringBuffer& out) {
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    // A byte order mark is no part of the word and would show up inside the header. It is removed
    // before the test for empty, so that a mark alone writes nothing.
    if (StringBuffer(charset).equalsNoCase("utf-8") && bytes.starts_with(mark)) bytes.remove_prefix(mark.size());
    if (bytes.empty()) return;
    if (asQ)
        ContentCoding().encodeRfc2047Q(bytes.data(), bytes.size(), charset.empty() ? TextView("utf-8") : charset, out);
    else
        ContentCoding().encodeRfc2047B(bytes.data(), bytes.size(), charset, out);
}

void Email2::bEncodeWord(std::string_view bytes, TextView charset, StringBuffer& out) {
    appendWord(bytes, charset, false, out);
}
void Email2::qEncodeWord(std::string_view bytes, TextView charset, StringBuffer& out) {
    appendWord(bytes, charset, true, out);
}

}  // namespace quarvel
