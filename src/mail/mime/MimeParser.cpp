// Reads messages: those that keep to the standard, and the many that don't.

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "mail/mime/MimeMessage2.h"
#include "text/HtmlHelp.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view utf8Mark = "\xEF\xBB\xBF";

// A line end at an offset, or 0. Some gateways write CR LF as CR CR LF.
size_t lineEndAt(std::string_view text, size_t at, bool loneCr) {
    std::string_view rest = text.substr(at, 4);
    if (rest.starts_with('\n')) return 1;
    if (!rest.starts_with('\r')) return 0;
    size_t lf = rest.find_first_not_of('\r');
    return lf != npos && rest[lf] == '\n' ? lf + 1 : loneCr;
}

// Every line end becomes CR LF.
void mendLineEnds(std::string_view text, StringBuffer& out) {
    out.ensureExtraCapacity(text.size() + text.size() / 16);
    for (size_t at = 0; at < text.size();) {
        size_t end = std::min(text.find_first_of("\r\n", at), text.size());
        out.append(text.substr(at, end - at));
        if (end < text.size()) out.appendCrlf();
        at = end + std::max<size_t>(lineEndAt(text, end, true), 1);
    }
}

bool hasBareEmptyLine(std::string_view text) {
    if (text.find("\n\n") != npos) return true;
    for (size_t at = 0; (at = text.find("\r\r", at)) != npos; ++at)
        if (text.substr(at + 2, 1) != "\n") return true;
    return false;
}

// Where the header ends and the body begins.
struct HeaderEnd {
    size_t header = npos;
    size_t body = npos;
    bool isOdd = false;  // some line end was not CR LF

    bool isFound() const { return header != npos; }
};

HeaderEnd findEmptyLine(std::string_view mime, bool loneCr) {
    HeaderEnd end;
    for (size_t at = 0; (at = mime.find_first_of("\r\n", at)) != npos;) {
        size_t first = lineEndAt(mime, at, loneCr), next = at + first, second = lineEndAt(mime, next, loneCr);
        end.isOdd |= first != 2;
        if (first > 0 && second > 0) {
            end.header = at;
            end.body = next + second;
            return end;
        }
        at = first > 0 ? next : at + 1;
    }
    return end;
}

bool isField(std::string_view line) {
    constexpr std::string_view mailboxLine = "From ";
    size_t end = std::min(line.find_first_of(": \t"), line.size()), colon = line.find_first_not_of(" \t", end);
    return line.starts_with(mailboxLine) || (end > 0 && colon != npos && line[colon] == ':');
}

// Behind the last field and its lines. What follows there is text, of which somebody lost the empty line in front.
size_t endOfFields(std::string_view header) {
    size_t end = 0;
    bool inField = false;
    for (size_t at = 0; at < header.size();) {
        size_t next = header.find_first_not_of("\r\n", header.find_first_of("\r\n", at));
        next = std::min(next, header.size());
        if (!isBlank(uint8_t(header[at]))) inField = isField(header.substr(at, next - at));
        if (inField) end = next;
        at = next;
    }
    return end;
}

// The lines between which the parts stand.
class Delimiter {
public:
    explicit Delimiter(const StringBuffer& boundary) : m_text("--" + std::string(boundary.view())) {}

    struct Place {
        size_t at = npos, end = npos;
        bool isLast = false;

        bool isFound() const { return at != npos; }
    };
    Place find(std::string_view body, size_t from) const {
        for (size_t at = from; (at = body.find(m_text, at)) != npos; ++at) {
            size_t end = at + m_text.size();
            // A longer boundary may end like this one, or begin like it.
            if (at > 0 && body[at - 1] == '-') continue;
            if (body.substr(end, 2) == "--") return {at, end + 2, true};
            end = std::min(body.find_first_not_of(" \t", end), body.size());
            size_t lineEnd = lineEndAt(body, end, true);
            if (lineEnd > 0 || end == body.size()) return {at, end + lineEnd, false};
        }
        return {};
    }
    Place findFirst(std::string_view body, size_t from) const {
        Place place = find(body, from);
        while (place.isFound() && place.isLast) place = find(body, place.end);
        return place;
    }

private:
    std::string m_text;
};

}  // namespace

class MimeParser {
public:
    MimeParser(bool allowBareLineEnds, bool isUtf8, LogBase& log)
        : m_allowBareLineEnds(allowBareLineEnds), m_isUtf8(isUtf8), m_log(log) {}

    bool parse(MimeMessage2& part, std::string_view mime, int depth, bool inDigest = false) {
        LogContextExitor context(m_log, "loadMimeComplete");
        part.clear();
        HeaderEnd end = findEndOfHeader(mime, depth);
        endBeforeText(mime, end);
        if (!loadHeader(part, mime, end)) return false;
        if (inDigest && part.getContentType().isEmpty()) part.changeContentType("message/rfc822");  // RFC 2046, 5.1.5
        if (!end.isFound() || end.body == mime.size()) return true;

        std::string_view body = mime.substr(end.body);
        StringBuffer mended;
        if (mendsLineEnds(part, mime, end)) {
            m_log.LogInfo("Converting all line endings to CRLF.");
            mendLineEnds(body, mended);
            body = mended.view();
        }
        LogContextExitor bodyContext(m_log, "parseMimeBody");
        if (!part.isMultipart())
            parseLeaf(part, body);
        else if (part.getBoundary().isEmpty() || depth == MimeMessage2::maxDepth || !parseMultipart(part, body, depth))
            part.m_body.appendStr(body);
        return true;
    }

private:
    static constexpr size_t longestHeader = 20'000'000;

    HeaderEnd findEndOfHeader(std::string_view mime, int depth) {
        LogContextExitor context(m_log, "findEndOfHeader2");
        if (size_t first = lineEndAt(mime, 0, true); mime.starts_with("\r\n") || (depth > 0 && first > 0)) {
            m_log.LogInfo("MIME is missing initial header because it begins with CRLF");
            size_t second = depth == 0 ? lineEndAt(mime, first, true) : 0;
            return {0, first + second, first != 2};
        }
        HeaderEnd end = findEmptyLine(mime, m_allowBareLineEnds);
        if (!end.isFound() && !m_allowBareLineEnds) end = findEmptyLine(mime, true);
        if (end.isFound() && mime.substr(end.header).starts_with("\n\n"))
            m_log.LogInfo("Double CRLF not found, but found double-LF");
        return end;
    }

    // A header that is none, or has no body behind it, may hold the text.
    void endBeforeText(std::string_view mime, HeaderEnd& end) {
        const std::string_view header = mime.substr(0, end.header);
        const bool hasBody = end.isFound() && mime.find_first_not_of(" \t\r\n", end.body) != npos;
        if ((hasBody && isField(header)) || header.size() > longestHeader) return;
        const size_t text = endOfFields(header);
        if ((hasBody && text > 0) || header.find_first_not_of(" \t\r\n", text) == npos) return;
        m_log.LogInfo("The header ends without an empty line.");
        end.header = end.body = text;
    }

    bool loadHeader(MimeMessage2& part, std::string_view mime, const HeaderEnd& end) {
        std::string_view header = mime.substr(0, end.header), marker;
        if (end.isFound()) {
            if (m_log.isVerbose()) m_log.LogInfo("Found end-of-header.");
            marker = mime.substr(end.header, end.body - end.header);
        } else {
            m_log.LogInfo("End-of-header not found.");
            m_log.LogInfo("Assuming the entire MIME message is a header with no body.");
        }
        m_linesLeft -= std::count(header.begin(), header.end(), '\n') + std::count(header.begin(), header.end(), '\r');
        if (header.size() > longestHeader || m_linesLeft < 0)
            return fail(m_log, "Header larger than 20MB?  This cannot be MIME...");
        if (header.empty()) return true;
        // What follows the header may tell its charset.
        constexpr size_t clueSize = 100'000;
        part.m_header.loadMimeHeaderText(mime.substr(0, header.size() + marker.size() + clueSize), marker,
                                         m_isUtf8 ? codepage::utf8 : 0, m_charsetClue, m_log);
        part.refreshCachedFields(m_log);
        return true;
    }

    // Text from programs has any line ends. In bytes they are left alone while there is another way to read them, and
    // binary data always.
    bool mendsLineEnds(const MimeMessage2& part, std::string_view mime, const HeaderEnd& end) const {
        bool isBinary = !part.isMultipart() && part.m_transferEncoding.equalsNoCase("binary");
        bool wanted =
            m_allowBareLineEnds ? end.isOdd || hasBareEmptyLine(mime) : end.isOdd && mime.find("\r\n\r\n") == npos;
        return wanted && !isBinary && mime.find('\0', end.body) == npos;
    }

    bool parseMultipart(MimeMessage2& part, std::string_view body, int depth) {
        Delimiter delimiter(part.getBoundary());
        auto place = delimiter.findFirst(body, 0);
        bool wasAnsi = false;
        if (!place.isFound()) place = findOtherSpelling(part, body, delimiter, wasAnsi);
        if (!place.isFound()) {
            m_log.LogInfo("No boundary found -- loading the body with all that follows.");
            return false;
        }
        if (m_log.isVerbose()) m_log.LogInfo("The boundary string was found, continuing to parse MIME...");
        // Where quotes are astray, the field must go on to say what was found.
        StringBuffer named;
        if (!part.getHeaderFieldParam("Content-Type", "boundary", named) || !named.equals(part.getBoundary()))
            part.rewriteContentTypeField(m_log);
        const bool isSigned = part.getContentType().equals("multipart/signed");
        while (place.isFound()) {
            auto next = delimiter.find(body, place.end);
            // Beyond this number, what is left stays one part.
            if (m_partsLeft == 0) next = {};
            addPart(part, textBetween(body, place.end, next.at), isSigned, depth);
            place = next.isFound() && next.isLast ? delimiter.findFirst(body, next.end) : next;
        }
        if (wasAnsi) {
            StringBuffer boundary(part.getBoundary());
            boundary.foldHighBitAlnum();
            part.setBoundary(boundary, m_log);
        }
        return true;
    }

    // The line end before a delimiter belongs to it.
    static std::string_view textBetween(std::string_view body, size_t from, size_t to) {
        std::string_view text = body.substr(from, to - from);
        if (to == npos) return text;
        if (text.ends_with("\r\n"))
            text.remove_suffix(2);
        else if (text.ends_with('\n') || text.ends_with('\r'))
            text.remove_suffix(1);
        return text;
    }

    void addPart(MimeMessage2& parent, std::string_view mime, bool isSigned, int depth) {
        // So little is a part only when it has no header, but a text.
        constexpr size_t leastSize = 5;
        if (mime.size() < leastSize && (lineEndAt(mime, 0, true) == 0 || mime.find_first_not_of("\r\n\t ") == npos))
            return;
        if (m_partsLeft > 0) --m_partsLeft;
        auto part = MimeMessage2::createNewObject();
        part->m_header.m_control.m_emailMode = parent.m_header.m_control.m_emailMode;
        const bool inDigest = parent.getContentType().equals("multipart/digest");
        const bool keepsBytes = isSigned && parent.getNumParts() == 0;
        const SignedText outer = m_signed;
        const bool wasBehindText =
            std::exchange(m_isBehindText, parent.getNumParts() > 0 && !parent.isMultipartAlternative());
        if (keepsBytes && !m_signed.contains(mime))
            m_signed = {mime, std::make_shared<const DataBuffer>(bytesOf(mime))};
        if (!parse(*part, mime, depth + 1, inDigest)) part->setBodyRaw(bytesOf(mime));
        if (keepsBytes) {
            part->m_rawMime.borrowData(
                m_signed.copy->bytes().subspan(size_t(mime.data() - m_signed.text.data()), mime.size()));
            part->m_rawLender = m_signed.copy;
        }
        m_signed = outer;
        m_isBehindText = wasBehindText;
        parent.addPart(std::move(part));
    }

    Delimiter::Place findOtherSpelling(MimeMessage2& part, std::string_view body, Delimiter& delimiter, bool& wasAnsi) {
        m_log.LogError("Still did not find boundary...");
        if (part.getBoundary().is7bit()) return {};
        m_log.LogInfo("Still looking for the boundary: Searching using ANSI instead...");
        wasAnsi = true;
        StringBuffer other(part.getBoundary());
        other.convertEncoding(codepage::utf8, legacyCodePage(), &m_log);
        delimiter = Delimiter(other);
        return delimiter.findFirst(body, 0);
    }

    bool isTextBody(MimeMessage2& part, std::string_view body) {
        const int codePage = part.getCodePage();
        if (m_charsetClue.isEmpty() && codePage != 0 && codePage != codepage::utf8 && codePage != codepage::ascii) {
            m_charsetClue.setString(part.getCharsetName());
            m_log.LogDataSb("charsetClue", m_charsetClue);
        }
        if (part.isAttachment()) {
            m_log.LogInfo("treating body as binary data because of attachment status.");
            return false;
        }
        if (!part.isInCharset()) {
            m_log.LogInfo("treating body as binary (non-character) data.");
            return false;
        }
        const bool isEncoded =
            part.m_transferEncoding.equalsNoCase("base64") || part.m_transferEncoding.equalsNoCase("quoted-printable");
        return isEncoded || MimeMessage2::isWide(codePage) || body.find('\0') == npos;
    }

    void parseLeaf(MimeMessage2& part, std::string_view body) {
        if (m_log.isVerbose()) {
            m_log.LogDataSb("contentType", part.getContentType());
            m_log.LogData("charset", part.getCharsetName());
        }
        const bool isText = isTextBody(part, body);
        // Other bytes stay as they are. The header goes on naming their charset.
        if (!isText) part.m_fileCharset = std::exchange(part.m_charset, {});
        if (m_log.isVerbose()) {
            m_log.LogDataBool("bIsAttachment", part.isAttachment());
            m_log.LogDataSb("encoding", part.m_transferEncoding);
            m_log.LogDataInt64("entireBodyLen", int64_t(body.size()));
        }
        const StringBuffer encoding(part.m_transferEncoding);  // the part may get another one
        auto store = [&] {
            return part.setMimeBodyByEncoding(encoding, body, part.m_charset, isText, m_isUtf8, m_log);
        };
        const bool lacksCharset = part.getCodePage() == 0;
        int guessed = store();
        if (isText && part.m_header.m_control.m_emailMode && (m_isBehindText || part.mayBeFile()))
            keepSentBytes(part, encoding, body);
        if (isText && lacksCharset && part.getContentType().equals("text/html") && takeCharsetFromMeta(part))
            store();
        else if (guessed != 0)
            nameCharset(part, guessed);

        size_t start = std::min(body.find_first_not_of(" \t\r\n"), body.size());
        if (equalIgnoringCase(body.substr(start, 8), "<x-html>")) part.setContentType("text/html", true, m_log);
    }

    void keepSentBytes(MimeMessage2& part, const StringBuffer& encoding, std::string_view body) {
        if (encoding.equalsNoCase("base64") && part.isKeptRaw()) return;
        MimeMessage2 file;
        LogNull quiet;
        file.setMimeBodyByEncoding(encoding, body, {}, false, false, quiet);
        if (!part.isKeptRaw() || file.m_body.text() != std::as_const(part).getBodyDb().text())
            part.m_sentBytes = std::make_shared<const DataBuffer>(std::move(file.m_body));
    }

    // So that the text is written as it came.
    void nameCharset(MimeMessage2& part, int codePage) {
        _qvCharset charset;
        charset.setByCodePage(codePage);
        part.setCharset(charset, m_log);
        part.m_isCharsetGuessed = true;
    }

    bool takeCharsetFromMeta(MimeMessage2& part) {
        m_log.LogInfo("No charset specified.  Trying to get HTML charset via META tag..");
        StringBuffer name;
        _qvHtmlHelp::getCharset(part.m_body.text(), name);
        if (name.isEmpty()) return false;
        m_log.LogDataSb("charsetFromMetaTag", name);
        constexpr size_t window = 1000;
        if ((name.equalsNoCase("unicode") || name.equalsNoCase("utf-16")) &&
            part.m_body.text().substr(0, window).find('\0') == npos) {
            m_log.LogInfo("Must not really be unicode HTML, no zero bytes found...");
            name.setString("windows-1252");
        }
        return part.setCharsetName(name, m_log);
    }

    static std::span<const uint8_t> bytesOf(std::string_view text) {
        return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
    }

    const bool m_allowBareLineEnds, m_isUtf8;
    LogBase& m_log;
    // What is signed is kept as it came, once: signed parts within it share the copy.
    struct SignedText {
        std::string_view text;
        MimeMessage2::Lender copy;

        bool contains(std::string_view part) const {
            return copy && part.data() >= text.data() && part.data() + part.size() <= text.data() + text.size();
        }
    };
    SignedText m_signed;
    bool m_isBehindText = false;  // what follows a text is often a file
    StringBuffer m_charsetClue;   // of the first part that names a charset
    // Parts and fields take much more memory than the few bytes that make one.
    int m_partsLeft = 200'000;
    ptrdiff_t m_linesLeft = 1'000'000;
};

bool MimeMessage2::loadMimeComplete(TextView mime, bool allowBareLineEnds, bool headerIsUtf8, LogBase& log) {
    std::string_view text = mime;
    if (text.starts_with(utf8Mark)) text.remove_prefix(utf8Mark.size());  // else it is part of the first field's name
    // A mailbox parts its messages by such lines.
    if (text.starts_with("From ")) {
        size_t end = text.find_first_of("\r\n"), next = text.find_first_not_of("\r\n", end);
        if (end != npos && next != npos) {
            log.LogInfo("Skipping MBOX leading From line...");
            text.remove_prefix(next);
        }
    }
    bool success = MimeParser(allowBareLineEnds, headerIsUtf8, log).parse(*this, text, 0);
    if (!success) clear();
    return success && !mime.isNone();
}

}  // namespace quarvel
