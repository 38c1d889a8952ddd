/*
 * Guesses the code page of raw header bytes, and chooses one that can carry a text in encoded
 * words. findHeaderCodePage goes from strong evidence to weak and stops at the first answer:
 * encoded words, pure ASCII, the caller's code page, valid UTF-8, charset names in the texts, the
 * caller's clue, and last the bytes themselves. Guess does the searching and tries most candidates
 * by converting the header. For writing, codePageOfWords asks holdsText and falls back to
 * windows-1252 or UTF-8.
 */
#include "header/HeaderCodePage.h"

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

size_t findEncodedWordMark(std::string_view text) {
    for (size_t at = 0; (at = text.find('?', at)) != npos; ++at) {
        // Too little is left for a mark of three characters, and a later "?" would have even less.
        if (at + 2 >= text.size()) break;
        // 0x20 turns "Q" and "B" into small letters, so one comparison serves both cases.
        char kind = char(text[at + 1] | 0x20);
        if (text[at + 2] == '?' && (kind == 'q' || kind == 'b')) return at;
    }
    return npos;
}

// Several ways to find the code page of one header; 0 means that a way found none. It holds views,
// so both texts must outlive it.
class Guess {
public:
    Guess(std::string_view header, std::string_view wholeText, LogBase& log)
        : m_header(header), m_text(wholeText), m_log(log) {}

    int fromEncodedWord() {
        size_t start = m_header.find("=?"), end = start == npos ? npos : m_header.find('?', start + 2);
        if (end == npos) {
            m_log.LogInfo(start == npos ? "Did not find =? for Q-encoding" : "Did not find ?Q? for Q-encoding");
            return 0;
        }
        // In "=?utf-8?B?" the start is 0 and the end 7, which leaves the five characters "utf-8".
        std::string_view name = m_header.substr(start + 2, end - start - 2);
        // A language may follow the charset after "*", as in "iso-8859-1*en". Without one, npos
        // keeps the whole name.
        int codePage = charsetNameToCodePageStr(name.substr(0, name.find('*')));
        // Numbers below are encodings of bytes, such as "hex".
        constexpr int leastCodePage = 100, ebcdic = 37;
        if (codePage < leastCodePage && codePage != ebcdic) codePage = 0;
        if (m_log.isVerbose()) m_log.LogDataLong("DetectedCodePageQ", codePage);
        return codePage;
    }

    // "iso-8859-2" somewhere in the header or in the text that follows it. What is named must fit.
    int fromNames() {
        // Only the first series named in the header is tried. If its code page can't convert the
        // header, the search goes on in the whole text.
        if (char digit = digitAfter(m_header, "windows-125"); digit >= '0' && digit <= '8') {
            note("Detecting windows-125* code page.");
            // "windows-1252" gives the digit 2 and so 1252.
            if (int found = ifConverts(1250 + digit - '0')) return found;
        } else if (digit = digitAfter(m_header, "iso-8859-"); digit >= '1' && digit <= '8') {
            note("Detecting iso-8859-* code page.");
            const char second = digit == '1' ? digitAfter(m_header, "iso-8859-1") : 0;  // iso-8859-15
            // "iso-8859-15" gives 1, then 5, and so 28605. If that doesn't fit, the next step
            // still tries 28591.
            if (second >= '3' && second <= '5')
                if (int found = ifConverts(28600 + second - '0')) return found;
            if (int found = ifConverts(28590 + digit - '0')) return found;
        } else if (int found = fromKoi8(m_header)) {
            return found;
        }

        constexpr std::pair<std::string_view, int> eastern[] = {
            {"GB2312", 936}, {"shift_jis", 932}, {"Windows-31J", 932}, {"ks_c_5601-1987", 949}, {"windows-874", 874},
            {"big5", 950},   {"gbk", 936},       {"euc-kr", 51949},    {"euc-jp", 51932}};
        // The order of the table decides, not the order in the text: the first name present whose
        // code page converts the header wins.
        for (auto [name, codePage] : eastern)
            if (contains(m_text, name))
                if (int found = ifConverts(codePage)) return found;
        if (int found = fromSeries("iso-8859-", '2', '9', 28590)) return found;
        if (int found = fromSeries("windows-125", '0', '7', 1250)) return found;
        return fromKoi8(m_text);
    }

    void note(TextView message) {
        if (m_log.isVerbose()) m_log.LogInfo(message);
    }

    bool looksLikeUtf8() const {
        // The lead bytes C2 and C3 stand for U+0080 to U+00FF in UTF-8, where the western letters
        // are: "é" is C3 A9. One such pair is enough, for a header that isn't valid UTF-8 as a
        // whole.
        for (size_t i = 0; i + 1 < m_header.size(); ++i)
            if ((uint8_t(m_header[i]) & 0xFE) == 0xC2 && uint8_t(m_header[i + 1]) >= 0x80) return true;
        return false;
    }

    // Western text has letters among its other bytes, hardly ever signs.
    int fromBytes() {
        m_log.LogInfo("No code page detected yet, check to see if header is valid ANSI...");
        if (!ifConverts(legacyCodePage())) {
            m_log.LogInfo("Not ANSI, checking some common code pages...");
            int found = ifConverts(codepage::latin1);
            return found ? found : ifConverts(28592);
        }
        m_log.LogInfo("All of the bytes are valid ANSI chars.");
        size_t high = 0, improbable = 0;
        for (char each : m_header) {
            auto c = uint8_t(each);
            high += c >= 0x80;
            improbable += c == 0x81 || c == 0x83 || (c >= 0x85 && c <= 0x8C) || (c >= 0xA4 && c <= 0xA8) ||
                          (c >= 0xAA && c <= 0xAD) || (c >= 0xAF && c <= 0xBF);
        }
        m_log.LogDataInt64("num_8bit_chars", int64_t(high));
        m_log.LogDataInt64("num_improbable_ansi", int64_t(improbable));
        // The fewer high bytes there are, the less it takes: one improbable byte among up to 3,
        // three among up to 10, four among more. With 8 high bytes, 2 improbable ones still leave
        // the legacy code page.
        if ((high <= 3 && improbable >= 1) || (high <= 10 && improbable >= 3) || improbable >= 4) {
            m_log.LogInfo("Using utf-8 because of improbable ANSI bytes...");
            return codepage::utf8;
        }
        return legacyCodePage();
    }

private:
    static bool contains(std::string_view text, std::string_view name) { return findIgnoringCase(text, name) != npos; }
    static char digitAfter(std::string_view text, std::string_view name) {
        size_t at = findIgnoringCase(text, name);
        // 0 when the name is missing or ends the text. The character may be something other than a
        // digit, so callers check its range.
        return at != npos && at + name.size() < text.size() ? text[at + name.size()] : 0;
    }

    // Converts the header only to see whether it can be done; the result is thrown away. Returning
    // the code page itself lets callers test and use it in one step.
    int ifConverts(int codePage) {
        EncodingConvert convert;
        DataBuffer unused;
        SilentLog silent(m_log);
        bool fits = convert.EncConvert(codePage, codepage::utf8, m_header.data(), m_header.size(), unused, m_log) &&
                    !convert.hadErrors();
        return fits ? codePage : 0;
    }

    int fromKoi8(std::string_view text) {
        for (auto [name, codePage] : {std::pair("koi8-r", 20866), std::pair("koi8-u", 21866)})
            if (contains(text, name))
                if (int found = ifConverts(codePage)) return found;
        return 0;
    }

    int fromSeries(std::string_view name, char first, char last, int base) {
        if (!contains(m_text, name)) return 0;
        // Where the text names several, the lowest digit whose code page converts the header wins.
        for (char digit = first; digit <= last; ++digit)
            if (contains(m_text, std::string(name) + digit))
                if (int found = ifConverts(base + digit - '0')) return found;
        return 0;
    }

    std::string_view m_header, m_text;
    LogBase& m_log;
};

}  // namespace

bool hasEncodedWordMark(std::string_view text) { return findEncodedWordMark(text) != npos; }

int findHeaderCodePage(std::string_view header, std::string_view wholeText, int knownCodePage, TextView charsetClue,
                       LogBase& log) {
    Guess guess(header, wholeText, log);
    if (hasEncodedWordMark(header)) {
        guess.note("Header contains Q/B-encodings.");
        // Final even when it is 0: the other clues aren't asked.
        return guess.fromEncodedWord();
    }
    if (asciiRun(header) == header.size()) {
        guess.note("Header is entirely 7-bit with no Q or B encodings");
        return 0;
    }
    guess.note("Header contains 8bit chars");
    // The caller's code page is taken without a test against the header, and comes before the
    // check for UTF-8.
    int found = knownCodePage;
    if (found == 0 && isValidUtf8Text(header)) {
        guess.note("bValidUtf8");
        found = codepage::utf8;
    }
    if (found == 0) found = guess.fromNames();
    if (found != 0) {
        if (log.isVerbose()) log.LogDataLong("DetectedCodePage", found);
        return found;
    }
    // Unlike the names found in the texts, the clue isn't tried on the header.
    if (!charsetClue.empty()) found = charsetNameToCodePageStr(charsetClue);
    if (found != 0) {
        if (log.isVerbose()) log.LogData("usingCharsetClue", charsetClue);
        return found;
    }
    if (!guess.looksLikeUtf8()) return guess.fromBytes();
    guess.note("Probably utf-8");
    return codepage::utf8;
}

// Whether converted bytes use places outside the charset whose name the code page goes by. Only
// the ISO 8859 range, 932, 936 and 949 are looked at; others pass.
static bool hasAdditions(int codePage, const DataBuffer& text) {
    const bool isIso8859 = codePage >= codepage::latin1 && codePage <= 28605;
    const bool isShiftJis = codePage == 932, isPaired = codePage == 936 || codePage == 949;
    if (!isIso8859 && !isShiftJis && !isPaired) return false;
    for (size_t i = 0; i < text.getSize(); ++i) {
        const uint8_t lead = text.byteAt(i);
        if (lead < 0x80) continue;
        // ISO 8859 has control codes from 80 to 9F, no characters.
        if (isIso8859 && lead < 0xA0) return true;
        // Both bytes of a pair must be A1 or above. The increment also steps over the second byte,
        // which would otherwise be read as a lead.
        if (isPaired && (lead < 0xA1 || text.byteAt(++i) < 0xA1)) return true;
        if (isShiftJis && (lead == 0x87 || lead >= 0xED)) return true;
        // A1 to DF are katakana of a single byte. Other leads have a second byte, which must be
        // skipped because it can look like a lead.
        if (isShiftJis && (lead < 0xA1 || lead > 0xDF)) ++i;
    }
    return false;
}

bool holdsText(int codePage, TextView utf8) {
    DataBuffer converted;
    // Both tests are needed: a character that 936 has under the lead byte 81 converts without
    // loss, and only hasAdditions turns it down.
    return EncodingConvert::convertWithoutLoss(codePage, utf8, converted) && !hasAdditions(codePage, converted);
}

int codePageOfWords(int wanted, TextView utf8) {
    if (wanted == codepage::utf8 || holdsText(wanted, utf8)) return wanted;
    // Curly quotes are missing from Latin-1 but present in windows-1252, so such a text goes there
    // rather than to UTF-8.
    const bool isWindows = wanted == codepage::latin1 && holdsText(codepage::windows1252, utf8);
    return isWindows ? codepage::windows1252 : codepage::utf8;
}

}  // namespace quarvel
