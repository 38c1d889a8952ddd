// Writes header fields so that lines stay short and other characters than ASCII pass every mail system.

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "header/EmailAddress.h"
#include "header/HeaderCodePage.h"
#include "header/MimeField.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view blanks = " \t\r\n";

bool is7bit(std::string_view text) { return asciiRun(text) == text.size(); }

// ";" and "=" between parameters; quotes hide them, and a backslash the next character.
size_t findOutsideQuotes(std::string_view text, std::string_view delimiters) {
    // A backslash counts inside quotes alone; outside it is a character like others.
    bool quoted = false;
    for (size_t i = 0; i < text.size(); ++i) {
        if (quoted && text[i] == '\\')
            ++i;
        else if (text[i] == '"')
            quoted = !quoted;
        else if (!quoted && delimiters.find(text[i]) != npos)
            return i;
    }
    return npos;
}

// Of a string that begins with a quote; the end where there is none.
size_t closingQuote(std::string_view text) {
    // Starts behind the opening quote. A backslash at the end would carry the offset too far,
    // hence the limit. A result equal to the size means that no closing quote was found.
    size_t at = 1;
    while (at < text.size() && text[at] != '"') at += text[at] == '\\' ? 2 : 1;
    return std::min(at, text.size());
}

// The second set also has the apostrophe, the hyphen and the dot: filename=a.txt gets quotes,
// filename*=utf-8''a.txt gets none.
bool needsQuotes(std::string_view name, std::string_view value) {
    // Quotes would end the meaning of "utf-8''%C3%BC" (RFC 2231, 7).
    if (name.ends_with('*')) return value.find_first_of(" \t\"\\;=/(),:<>@[]?") != npos;
    return value.find_first_of(" \t'\"\\;=-/().,:<>@[]?") != npos;
}

}  // namespace

// Writes one field. write settles the charset first, then writeByKind picks text, parameters or
// addresses. Parameters are cut up and their parts go through writeText, which makes encoded words
// or hands the data to appendFolded. The class keeps references to field, control and log, so it
// must not outlive them.
class FieldWriter {
public:
    FieldWriter(const MimeField& field, const MimeControl& control, LogBase& log)
        : m_field(field), m_control(control), m_log(log) {}

    // The field's line begins at an offset of the output.
    void write(int codePage, StringBuffer& out, size_t start) {
        std::string_view value = m_field.m_value.view();
        if (m_field.m_isUrl) return appendUrl(value, out);
        // Must come before chooseCharset, which reads m_is7bit.
        m_is7bit = is7bit(value);
        // A code page of 0 stands for UTF-8 here, while the comparisons below still see the 0 and
        // so lead to writeByKind.
        chooseCharset(codePage ? codePage : codepage::utf8, value);
        constexpr size_t longestAsIs = 900;
        // Such a value goes out unfolded up to 900 bytes. A longer one takes the last branch,
        // where it can be folded.
        if (m_is7bit && codePage >= 50220 && codePage <= 50225 && value.size() <= longestAsIs) {
            verbose("Appending iso2022 7bit value.");
            out.append(value);
        } else if (m_is7bit && codePage == codepage::ascii) {
            verbose("Appending 7bit value. (us-ascii)");
            appendFolded(value, {out, start});
        } else {
            // chooseCharset has put UTF-8 in place of us-ascii, which cannot hold this value.
            if (codePage == codepage::ascii) verbose("Appending 8bit utf-8 value. (us-ascii email)");
            writeByKind(value, {out, start});
        }
    }

private:
    // The length counts from the start of the field, so the name and what was already written take
    // up room on the line.
    struct Line {
        StringBuffer& out;
        size_t start;
        size_t length() const { return out.getSize() - start; }
    };

    void writeByKind(std::string_view value, Line line) {
        LogContextExitor context(m_log, "emitMfData");
        if (m_field.m_fieldKind == MimeField::attributes) {
            verbose("Attribute List");
            LogContextExitor inner(m_log, "emitMfAttributes");
            writeAttributes(value, line);
        } else if (m_field.m_fieldKind == MimeField::text) {
            verbose("Unstructured Text");
            writeText(value, line);
        } else {
            verbose("Address List");
            bool asList = isWrittenAsList(value);
            verbose(asList                    ? "Emitting MF Address List..."
                    : value.find('@') != npos ? "Emitting MF Text..."
                                              : "Emitting MF Text....");
            if (asList)
                writeAddresses(line.out);
            else
                writeText(value, line);
        }
    }

    // Others compare it letter for letter with the links of a page.
    static void appendUrl(std::string_view value, StringBuffer& out) {
        // The bytes of "ü" in UTF-8, C3 BC, become %C3%BC. A percent sign is ASCII and is copied,
        // so escapes already present are not escaped twice.
        constexpr char digits[] = "0123456789ABCDEF";
        for (const char c : value) {
            if (uint8_t(c) < 0x80) {
                out.appendChar(uint8_t(c));
                continue;
            }
            const char escaped[] = {'%', digits[uint8_t(c) >> 4], digits[uint8_t(c) & 15]};
            out.append(std::string_view(escaped, sizeof escaped));
        }
    }

    void verbose(TextView message) {
        if (m_log.isVerbose()) m_log.LogInfo(message);
    }

    // Nobody expects words in charsets where ASCII is something else: EBCDIC, GSM, those with wide characters.
    static bool servesForWords(int codePage) {
        // The sample must come out byte for byte the same, which a charset that maps some of these
        // characters elsewhere fails.
        constexpr std::string_view sample = "Az09 @$[]{}~";
        DataBuffer bytes;
        return codePage != codepage::ascii && codePage != codepage::utf7 &&
               EncodingConvert::convertWithoutLoss(codePage, sample, bytes) && bytes.text() == sample;
    }

    // The charset in which the value is encoded: the header's, or UTF-8 where that cannot hold it.
    void chooseCharset(int codePage, std::string_view value) {
        m_codePage = codePage == codepage::utf8 || servesForWords(codePage) ? codePage : int(codepage::utf8);
        // Decided by the header's code page, not by the one chosen for the words: a UTF-8 header
        // with a value beyond ASCII uses B.
        m_useQ = codePage == codepage::utf8 ? m_is7bit : codePage != codepage::ascii && readsWellAsQ(codePage);
        if (m_is7bit) return;
        constexpr int latin2 = 28592;
        // Noted before the next line overwrites m_codePage.
        const bool isWestern = m_codePage == codepage::latin1 || m_codePage == codepage::windows1252;
        m_codePage = codePageOfWords(m_codePage, value);
        // A header in Latin-1 cannot hold "ř". Where UTF-8 would be taken for that, Latin-2 is
        // tried and used if it holds the whole value.
        if (isWestern && m_codePage == codepage::utf8 && holdsText(latin2, value)) m_codePage = latin2;
    }

    bool needsEncoding(std::string_view utf8) const { return m_field.m_allowEncoding && !is7bit(utf8); }

    // An address in an encoded word is none to anybody else, and one in a line that is too long may get lost.
    bool isWrittenAsList(std::string_view value) {
        // Without an "@" there is nothing to parse as an address, and a placeholder for
        // undisclosed recipients stays text.
        if (value.find('@') == npos || m_field.m_value.containsNoCase("undisclosed-recipients")) return false;
        // From is left out of the first case, so a plain one is written as it came unless it needs
        // encoding or cannot be folded.
        return (m_control.m_emailMode && !m_field.nameEquals("From")) || needsEncoding(value) ||
               (m_field.m_allowFolding && !canFold(value, 0));
    }

    void writeAddresses(StringBuffer& out) {
        LogContextExitor context(m_log, "emitMfAddressList");
        _qvEmailAddress::List list;
        // A comma in the name of a single address belongs to the name.
        auto single = _qvEmailAddress::createNewObject();
        std::string_view value = m_field.m_value.view();
        bool isSingle = std::count(value.begin(), value.end(), '@') == 1 && value.find('<') != npos;
        if (isSingle && m_field.nameEquals("From") && single->loadSingleEmailAddr(value, 0, m_log))
            list.appendObject(std::move(single));
        else
            _qvEmailAddress::parseEmailAddressList(value, list, 0, m_log);
        if (m_log.isVerbose()) {
            m_field.logField(m_log);
            m_log.LogDataLong("numAddrs", list.getSize());
        }
        _qvEmailAddress::emitAsMimeField(
            list, out, {.codePage = m_codePage, .encodeNames = m_field.m_allowEncoding, .useQ = m_useQ}, m_log);
    }

    void writeText(std::string_view utf8, Line line) {
        DataBuffer converted;
        // ASCII reads the same in the code pages that chooseCharset lets through, so it needs no
        // conversion. Where encoding is off, the converted bytes go out raw in the chosen code
        // page.
        bool convertible = !is7bit(utf8) && m_codePage != codepage::utf8 &&
                           EncodingConvert::convertWithoutLoss(m_codePage, utf8, converted);
        std::string_view data = convertible ? converted.text() : utf8;
        if (needsEncoding(utf8)) {
            // Words are folded in plain text alone; a break within a parameter or an address would
            // fall inside its quotes or syntax.
            appendWords(data, line.out, m_field.m_allowFolding && m_field.m_fieldKind == MimeField::text, m_useQ);
        } else {
            if (m_log.isVerbose()) {
                if (!data.empty() && m_field.m_allowEncoding) m_log.LogInfo("Not encoding because the data is 7bit.");
                m_log.LogInfo("Does not need encoding...");
                m_log.LogDataBool("m_allowFolding", m_field.m_allowFolding);
            }
            appendFolded(data, line);
        }
    }

    void appendWords(std::string_view data, StringBuffer& out, bool fold, bool useQ) {
        StringBuffer charset;
        codePageToCharsetName(m_codePage, charset);
        ContentCoding coding;
        if (m_field.m_fieldKind != MimeField::text)
            coding.qAlsoEncoded = m_field.m_fieldKind == MimeField::addresses ? ContentCoding::addressSpecials
                                                                              : ContentCoding::quotedSpecials;
        if (useQ)
            coding.encodeRfc2047QFolded(data.data(), data.size(), fold, m_codePage, charset, out, m_log);
        else
            coding.encodeRfc2047BFolded(data.data(), data.size(), fold, m_codePage, charset, out, m_log);
    }

    // Gives the places where a line may break: the offsets of the blanks that begin the next one.
    template <class Break>
    size_t findBreaks(std::string_view data, size_t column, Break atBreak) const {
        // Behind a comma or semicolon a line may break once it is longer than 32, at any other
        // blank once it is longer than 68.
        constexpr size_t leastColumn = 32, usualColumn = 68;
        bool quoted = false, lineHasText = true;
        size_t longest = column;
        for (size_t i = 0; i < data.size(); ++i) {
            char c = data[i];
            if (c == '"') quoted = !quoted;
            // A break inside quotes would change the string, and one on a line without text would
            // leave a line of blanks. The test of the next character also keeps the access to
            // data[i + 1] within bounds.
            bool mayBreak = !quoted && lineHasText && column > leastColumn && i + 1 < data.size() && data[i + 1] != '>';
            bool afterItem = mayBreak && m_field.m_fieldKind != MimeField::text && (c == ';' || c == ',') &&
                             data[i + 1] == ' ' && i + 2 < data.size();
            if (afterItem || (mayBreak && c == ' ' && column > usualColumn)) {
                // Steps from the comma or semicolon to the blank behind it, so that atBreak gets
                // the offset of a blank in both cases.
                i += afterItem;
                atBreak(i);
                column = 0;
                lineHasText = false;
            } else {
                // A value of addresses may already hold breaks, and the count starts over at them.
                column = c == '\n' ? 0 : column + 1;
                lineHasText |= c != ' ' && c != '\t';
                longest = std::max(longest, column);
            }
        }
        return longest;
    }

    bool canFold(std::string_view data, size_t column) const {
        constexpr size_t longestLine = 900;
        // A trial run whose callback does nothing: it tells whether the longest line would stay
        // below 900, counting from the given column.
        return findBreaks(data, column, [](size_t) {}) < longestLine;
    }

    void appendFolded(std::string_view data, Line line) {
        constexpr size_t shortLine = 78;
        // With folding off the length does not matter. Otherwise name and value together may take
        // 78 bytes: a start of 9 and a value of 60 give 69 and stay on one line.
        if (!m_field.m_allowFolding || line.length() + data.size() <= shortLine) {
            line.out.append(data);
            return;
        }
        // Comes before the next test, because addresses inside encoded words could not be used.
        if (!canFold(data, line.length()) && m_field.m_fieldKind == MimeField::addresses && data.find('@') != npos)
            return writeAddresses(line.out);
        // Text without usable blanks is turned into B words, which can be split at will.
        // Authorization is exempt, as its readers expect the value itself, and is broken where it
        // can be.
        if (!canFold(data, line.length()) && !m_field.nameEquals("Authorization")) {
            appendWords(data, line.out, true, false);
            return;
        }
        size_t done = 0;
        findBreaks(data, line.length(), [&](size_t at) {
            // The blank at the break is dropped and the one that begins the new line takes its
            // place, so unfolding gives back the same text: "one two" becomes "one\r\n two".
            line.out.append2(data.substr(done, at - done), "\r\n ");
            done = at + 1;
        });
        line.out.append(data.substr(done));
    }

    // text/plain; charset=utf-8; name="=?utf-8?B?...?="
    void writeAttributes(std::string_view rest, Line line) {
        while (!rest.empty()) {
            // For "text/plain; charset=utf-8" the first round writes "text/plain" and the
            // semicolon, the second " charset", the equals sign and the value.
            size_t end = findOutsideQuotes(rest, ";=");
            if (end == npos) {
                writeText(rest, line);
                return;
            }
            std::string_view before = rest.substr(0, end);
            if (!before.empty()) writeText(before, line);
            line.out.appendChar(uint8_t(rest[end]));
            bool isValue = rest[end] == '=';
            rest.remove_prefix(end + 1);
            if (isValue) {
                // Runs to the next semicolon outside quotes, so a further "=" belongs to the
                // value.
                std::string_view value = rest.substr(0, findOutsideQuotes(rest, ";"));
                before.remove_prefix(std::min(before.find_first_not_of(" \t"), before.size()));
                if (m_log.isVerbose()) m_log.LogData("attrName", before);
                writeAttributeValue(before, value, line.out);
                rest.remove_prefix(value.size());
                if (rest.empty()) return;
                // What follows a value can be nothing but a semicolon, since the value ended there
                // or at the end of the text.
                line.out.appendChar(';');
                rest.remove_prefix(1);
            }
            // One blank stays between parameters.
            size_t next = std::min(rest.find_first_not_of(" \t"), rest.size());
            // Where no blank follows, none is added.
            if (next > 1) rest.remove_prefix(next - 1);
        }
    }

    void writeAttributeValue(std::string_view name, std::string_view value, StringBuffer& out) {
        size_t from = std::min(value.find_first_not_of(blanks), value.size());
        value = value.substr(from, value.find_last_not_of(blanks) + 1 - from);
        // Behind the closing quote there should be nothing. What there is stays, unless an encoded word would make it a
        // part of the string.
        if (value.starts_with('"') && closingQuote(value) + 1 < value.size()) {
            if (is7bit(value)) {
                out.append(value);
                return;
            }
            value = value.substr(0, closingQuote(value) + 1);
        }
        size_t all = value.size();
        // Counted before a quote is taken off. A last quote goes if the value began with one or if
        // the number of quotes is odd: abc" loses it, a"b" keeps both.
        const bool isBalanced = std::count(value.begin(), value.end(), '"') % 2 == 0, isQuoted = value.starts_with('"');
        if (isQuoted) value.remove_prefix(1);
        if (value.ends_with('"') && (isQuoted || !isBalanced)) value.remove_suffix(1);
        // A shorter value means that at least one quote was taken off.
        bool wasQuoted = value.size() != all;
        // An encoded word holds the text itself, without the backslashes that the quotes need.
        StringBuffer text, plain(value);
        if (needsEncoding(value)) plain.replaceAllOccurrences("\\\"", "\"");
        // Written into a buffer of its own, because whether quotes are needed depends on the
        // result: encoded words contain "=" and "?" and so get them.
        if (!value.empty()) writeText(plain.view(), {text, 0});
        // An empty value keeps its quotes if it had them: name="" stays, name= gets none. A
        // charset goes without quotes, as does a value such as "abc" that doesn't need them.
        if (text.isEmpty() ? !wasQuoted : equalIgnoringCase(name, "charset") || !needsQuotes(name, text.view())) {
            out.appendSb(text);
            return;
        }
        // Backslashes stay with what they stand before, and a quote without one gets it. One at the end would swallow
        // the closing quote.
        std::string_view inner = text.view();
        out.appendChar('"');
        // a"b is written as a\"b, and a\"b stays as it is, since the backslash takes the quote
        // along as a pair.
        for (size_t i = 0; i < inner.size(); ++i) {
            bool escapes = inner[i] == '\\';
            if (escapes && ++i == inner.size()) break;
            if (escapes || inner[i] == '"') out.appendChar('\\');
            out.appendChar(uint8_t(inner[i]));
        }
        out.appendChar('"');
    }

    const MimeField& m_field;
    const MimeControl& m_control;
    LogBase& m_log;
    // This and the next two fields are set for the value as a whole, before any part of it is
    // written, so all its words share one charset.
    int m_codePage = codepage::utf8;
    bool m_useQ = false;
    bool m_is7bit = true;
};

void MimeField::appendMfEncoded(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const {
    // Taken before the name is appended, so that the name counts toward the length of the first
    // line.
    size_t start = out.getSize();
    out.append2(m_mfName, ": ");
    FieldWriter(*this, control, log).write(codePage, out, start);
}

void MimeField::emitMfEncoded(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const {
    out.weakClear();
    appendMfEncoded(out, codePage, control, log);
}

void MimeField::emitMfEncodedValue(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const {
    // The output is not cleared, and what it already holds counts as part of the line, since the
    // line begins at offset 0.
    FieldWriter(*this, control, log).write(codePage, out, 0);
}

}  // namespace quarvel
