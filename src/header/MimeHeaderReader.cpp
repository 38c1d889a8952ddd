// Reads header fields from text of any origin.

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "header/ContentType.h"
#include "header/HeaderCodePage.h"
#include "header/MimeHeader.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view emptyLine = "\r\n\r\n", utf8Mark = "\xEF\xBB\xBF";

// The header's part of a text. Where line ends must be changed first, the result lies in the buffer.
std::string_view cutHeader(std::string_view text, std::string_view marker, StringBuffer& converted, LogBase& log) {
    size_t end = text.find(marker);
    if (end != npos) {
        std::string_view header = text.substr(0, end);
        size_t line = header.find('\n');
        bool bareLineFeeds = line != npos && (line == 0 || header[line - 1] != '\r');
        if (log.isVerbose() && header.find("\r\n") == npos)
            log.LogInfo("No CRLF's found in header.  Converting line endings to CRLF.");
        // The marker may be the body's, while the header's lines end otherwise.
        return bareLineFeeds && marker == emptyLine ? header.substr(0, header.find("\n\n")) : header;
    }
    constexpr struct {
        std::string_view ending;
        TextView message;
    } others[] = {{"\n\r\n", "Found LFCRLF to terminate MIME header, but not CRLFCRLF."},
                  {"\r\n\r", "Found CRLFCR to terminate MIME header, but not CRLFCRLF."},
                  {"\n\n", "Found LFLF to terminate MIME header, but not CRLFCRLF."}};
    for (auto& other : others) {
        end = text.find(other.ending);
        if (end == npos) continue;
        log.LogInfo(other.message);
        return text.substr(0, std::min(end, text.find("\n\n")));
    }
    if (log.isVerbose()) log.LogInfo("No end-of-header double CRLF found.");
    if (marker == emptyLine) return text.substr(0, text.find("\r\r"));
    converted.setString(text);
    converted.toCRLF();
    return converted.view().substr(0, converted.view().find(marker));
}

// Text that was taken for UTF-8 and isn't quite: its stray bytes are characters of code page 1252.
void mendUtf8(std::string_view text, StringBuffer& out) {
    LogNull log;
    for (const char *at = text.data(), *end = at + text.size(); at < end;) {
        const char* start = at;
        bool isStray = nextUtf8(at, end) == 0xFFFD && at == start + 1;
        if (!isStray) {
            out.append(std::string_view(start, size_t(at - start)));
            continue;
        }
        DataBuffer character;
        EncodingConvert().EncConvert(legacyCodePage(), codepage::utf8, start, 1, character, log);
        out.append(character.text());
    }
}

// Text in these charsets, or in none that is known, isn't valid UTF-8 by chance. With pairs of bytes or in Thai it may.
bool isToldFromUtf8(int codePage) {
    return codePage == 0 || codePage == codepage::ascii || (codePage >= 1250 && codePage <= 1258) ||
           codePage == 20866 || codePage == 21866 || (codePage >= 28591 && codePage <= 28605) ||
           (codePage >= 50220 && codePage <= 50229);
}

void fieldToUtf8(std::string_view text, int codePage, StringBuffer& out, LogBase& log) {
    // The header's code page may be that of an encoded word in another field.
    if (codePage == codepage::utf8 || (isToldFromUtf8(codePage) && isValidUtf8Text(text))) {
        mendUtf8(text, out);
    } else if (text.find(utf8Mark) != npos) {
        if (log.isVerbose()) log.LogInfo("Detected utf-8 BOM in header field.");
        mendUtf8(text, out);
        out.replaceAllOccurrences(utf8Mark, "");
    } else {
        if (log.isVerbose()) log.LogInfo("Converting header field to utf-8 (1)");
        DataBuffer converted;
        EncodingConvert().EncConvert(codePage ? codePage : legacyCodePage(), codepage::utf8, text.data(), text.size(),
                                     converted, log);
        out.append(converted.text());
    }
}

// "From joe@example.com Tue Dec 1 ..." parts messages in a mailbox; "From : joe@example.com" is a field.
bool partsMessages(std::string_view line) {
    constexpr std::string_view start = "From ";
    return line.starts_with(start) &&
           !line.substr(std::min(line.find_first_not_of(" \t", start.size()), line.size())).starts_with(':');
}

// What goes on a field with a secret is one, too.
void logRawLine(std::string_view line, std::string_view field, LogBase& log) {
    constexpr TextView tag = "MimeHeader_rawLine";
    if (line[0] != ' ' && line[0] != '\t')
        MimeField::logLine(tag, line, log);
    else
        log.LogData(tag, MimeField::holdsSecret(field.substr(0, field.find(':'))) ? "***" : line);
}

}  // namespace

void MimeHeader::loadMimeHeaderText(TextView text, TextView endMarker, int knownCodePage,
                                    const StringBuffer& charsetClue, LogBase& log) {
    LogContextExitor context(log, "loadMimeHeaderText");
    clear();
    if (text.isNone()) return;
    if (log.isVerbose()) {
        log.LogDataLong("alreadyKnownCodePage", knownCodePage);
        log.LogDataSb("charsetClue", charsetClue);
    }
    StringBuffer converted;
    std::string_view header = cutHeader(text, endMarker.empty() ? emptyLine : endMarker.view(), converted, log);
    m_headerCodePage = findHeaderCodePage(header, text, knownCodePage, charsetClue, log);

    bool maybeIso2022 = m_headerCodePage == 50220 || m_headerCodePage == 0;
    DataBuffer fromIso2022;
    if (maybeIso2022 && (header.find("\x1B$B") != npos || header.find("\x1B(B") != npos)) {
        log.LogInfo("Detected raw iso-2022-jp in header.");
        EncodingConvert().EncConvert(50222, codepage::utf8, header.data(), header.size(), fromIso2022, log);
        header = fromIso2022.text();
        m_headerCodePage = codepage::utf8;
    }
    if (log.isVerbose()) log.LogDataLong("FinalCodePageDecision", m_headerCodePage);
    readFields(header, knownCodePage == codepage::utf8, log);
}

// Encoded words may be in another charset than the header.
void MimeHeader::readFields(std::string_view header, bool isKnownUtf8, LogBase& log) {
    const bool is7bit = asciiRun(header) == header.size(), verbose = log.isVerbose();
    const bool isUtf8 = isKnownUtf8 || m_headerCodePage == codepage::utf8;
    size_t contentType = npos;

    auto complete = [&](std::string_view line) {
        if (line.empty()) return;
        auto field = MimeField::createNewObject();
        StringBuffer utf8;
        bool needsCare = !is7bit && asciiRun(line) != line.size() && !(isUtf8 && isValidUtf8Text(line));
        if (needsCare) fieldToUtf8(line, m_headerCodePage, utf8, log);
        if (!field->mfSetContentsSb(needsCare ? utf8.view() : line, m_control, log)) return;
        if (verbose) field->logField(log);
        if (field->nameEquals("Content-Type")) {
            if (m_control.m_charset && m_control.m_contentType)
                m_control.m_contentType->parseValue(field->value(), *m_control.m_charset, log);
            // The last one counts, and an empty one removes it.
            bool isKnown = contentType != npos, isEmpty = field->value().isEmpty();
            if (isKnown && isEmpty) m_fields.erase(m_fields.begin() + ptrdiff_t(contentType));
            if (isKnown && !isEmpty) m_fields[contentType] = std::move(field);
            if (isEmpty) contentType = npos;
            if (isKnown || isEmpty) return;
            contentType = m_fields.size();
        }
        m_fields.push_back(std::move(field));
    };

    // The field is a line of the header, or in the buffer when it went over several.
    std::string_view field;
    std::string unfolded;
    bool isFolded = false;
    size_t nextCr = 0, nextLf = 0;
    auto nextOf = [&](char c, size_t& found, size_t from) {
        if (found != npos && found <= from) found = header.find(c, from);
        return found;
    };
    for (size_t at = 0; at < header.size();) {
        size_t end = std::min({nextOf('\r', nextCr, at), nextOf('\n', nextLf, at), header.size()});
        std::string_view line = header.substr(at, end - at);
        at = end + 1;
        if (line.empty() || partsMessages(line)) continue;
        if (verbose) logRawLine(line, field, log);
        if (line[0] != ' ' && line[0] != '\t') {
            complete(isFolded ? std::string_view(unfolded) : field);
            field = line;
            isFolded = false;
            continue;
        }
        if (!isFolded) unfolded = field;
        isFolded = true;
        unfolded += line;
    }
    complete(isFolded ? std::string_view(unfolded) : field);
}

}  // namespace quarvel
