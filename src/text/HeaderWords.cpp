// Words of mail headers that carry other characters than ASCII (RFC 2047), and parameters that do (RFC 2231).

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "text/CharsetChoice.h"
#include "text/ContentCoding.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

// Between words a line may end.
bool isGap(std::string_view text) { return text.find_first_not_of(" \t\r\n") == npos; }
bool isBlankText(std::string_view text) { return text.find_first_not_of(" \t") == npos; }

// Some programs leave characters in a word as they are. The header was read as UTF-8, and the word has its own charset.
std::string escapeCharacters(std::string_view encoded, std::string_view charset) {
    const int codePage = charsetNameToCodePageStr(charset);
    DataBuffer bytes;
    // With an unknown name, or text that the code page can't hold, the bytes are escaped as they
    // stand. In iso-8859-1 the bytes C3 A9 become E9 and then "=E9"; in utf-8 they become
    // "=C3=A9".
    bool isConverted = codePage != 0 && codePage != codepage::utf8 && isValidUtf8Text(encoded) &&
                       EncodingConvert::convertWithoutLoss(codePage, encoded, bytes);
    std::string escaped;
    // qDecode drops bare bytes from 80 to 9F, so those beyond ASCII go to it as hexadecimal
    // digits, which it takes whole.
    for (char c : isConverted ? bytes.text() : encoded) {
        if (uint8_t(c) < 0x80)
            escaped += c;
        else
            (escaped += '=') += {upperHexDigits[uint8_t(c) >> 4], upperHexDigits[uint8_t(c) & 15]};
    }
    return escaped;
}

// Gives each text and each word of a header value: text(part), word(charset, bytes). Blanks between words are
// none. A "=?" that begins no word is text.
template <class Text, class Word>
void readWords(std::string_view all, Text text, Word word) {
    // What lies before "done" has been dealt with; "at" runs ahead of it over each "=?" that
    // begins no word, so that this one stays in the next piece of text.
    size_t done = 0;
    bool afterWord = false;
    for (size_t at = 0; (at = all.find("=?", at)) != npos;) {
        size_t charsetEnd = all.find('?', at + 2);
        size_t payload = charsetEnd == npos ? npos : charsetEnd + 3;
        // The check of payload against the size comes before the second "?" is read, which may lie
        // behind the end. A word must name a charset.
        bool isWord = payload != npos && charsetEnd > at + 2 && payload <= all.size() && all[charsetEnd + 2] == '?';
        size_t end = isWord ? all.find("?=", payload) : npos;
        if (end == npos) {
            if (isWord) break;  // no later one ends either
            at += 2;
            continue;
        }
        std::string_view gap = all.substr(done, at - done);
        // A gap of blanks and line ends is left out, in front of the first word too.
        if (!isGap(gap)) text(gap);
        std::string_view charset = all.substr(at + 2, charsetEnd - at - 2),
                         encoded = all.substr(payload, end - payload);
        charset = charset.substr(0, charset.find('*'));  // a language may follow it
        DataBuffer bytes;
        // The bit 20 makes "B" and "b" the same. Any other letter is read as Q.
        if ((all[charsetEnd + 1] | 0x20) == 'b')
            ContentCoding::decodeBase64ToDb(encoded, bytes);
        else if (asciiRun(encoded) != encoded.size())
            ContentCoding::qDecode(escapeCharacters(encoded, charset), bytes);
        else
            ContentCoding::qDecode(encoded, bytes);
        word(charset, bytes);
        at = done = end + 2;
        afterWord = true;
    }
    std::string_view rest = all.substr(done);
    // Without a word the whole value is text, even when it is blank. Behind a word, blanks at the
    // end are dropped.
    if (!afterWord || !isGap(rest)) text(rest);
}

// Cuts UTF-8 text into pieces of so many bytes at most, never inside a character.
template <class Piece>
bool inPieces(std::string_view utf8, size_t maxBytes, Piece piece) {
    while (!utf8.empty()) {
        // With at most 4 bytes, 61 61 61 C3 A9 is cut after the third: the byte at 4 is the second
        // half of a character, so the size goes down to 3, where C3 begins one.
        size_t size = std::min(maxBytes, utf8.size());
        while (size < utf8.size() && size > 0 && (uint8_t(utf8[size]) & 0xC0) == 0x80) --size;
        // Only continuation bytes came before the limit, so this isn't valid UTF-8. Cutting at the
        // limit keeps the loop moving.
        if (size == 0) size = std::min(maxBytes, utf8.size());
        if (!piece(utf8.substr(0, size))) return false;
        utf8.remove_prefix(size);
    }
    return true;
}

}  // namespace

void ContentCoding::qEncode(const void* bytes, size_t count, StringBuffer& out) const {
    for (uint8_t c : std::span(static_cast<const uint8_t*>(bytes), count)) {
        // "=", "?" and "_" mean something inside a word and can't stand for themselves;
        // qAlsoEncoded adds to them. A blank is dealt with first and becomes "_" in any case.
        bool plain = c >= 0x21 && c <= 0x7E && c != '=' && c != '?' && c != '_' && qAlsoEncoded.find(char(c)) == npos;
        if (c == ' ')
            out.appendChar('_');
        else if (plain)
            out.appendChar(c);
        else
            out.appendChar3('=', uint8_t(upperHexDigits[c >> 4]), uint8_t(upperHexDigits[c & 15]));
    }
}

// Control characters, line ends, a bare "?" and the bytes 7F to 9F are dropped here; they come
// through only when written as "=" and two digits.
void ContentCoding::qDecode(TextView text, DataBuffer& out) {
    std::string_view all = text;
    for (size_t i = 0; i < all.size(); ++i) {
        auto c = uint8_t(all[i]);
        // Both digits must be there: "=C3" gives one byte, but the "=" of "=C" at the end or of
        // "=XY" is kept as a character, and reading goes on right behind it.
        int high = c == '=' && i + 2 < all.size() ? hexValue(uint8_t(all[i + 1])) : -1;
        int low = high >= 0 ? hexValue(uint8_t(all[i + 2])) : -1;
        if (low >= 0) {
            out.appendChar(uint8_t(high << 4 | low));
            i += 2;
        } else if (c == '_') {
            out.appendChar(' ');
        } else if ((c >= 0x20 && c <= 0x7E && c != '?') || c >= 0xA0) {
            out.appendChar(c);
        }
    }
}

bool ContentCoding::encodeRfc2047B(const void* bytes, size_t count, TextView charset, StringBuffer& out) const {
    // Nothing to encode is a success that writes nothing. encodeRfc2047BFolded puts "utf-8" in
    // place of a charset that is none before it calls this.
    if (count == 0 || charset.isNone()) return true;
    return out.append3("=?", charset, "?B?") && encodeBase64NoCrLf(bytes, count, out) && out.append("?=");
}

bool ContentCoding::encodeRfc2047Q(const void* bytes, size_t count, TextView charset, StringBuffer& out) const {
    if (count == 0) return true;
    out.append3("=?", charset.empty() ? TextView("utf-8") : charset, "?Q?");
    qEncode(bytes, count, out);
    return out.append("?=");
}

namespace {

// Writes text as one word, or folded as several: word(bytes) writes one.
template <class Word>
bool foldWords(const void* bytes, size_t count, bool fold, int codePage, size_t maxPiece, StringBuffer& out,
               LogBase& log, Word word) {
    constexpr size_t shortEnough = 61;
    // Up to 60 bytes make a single word even when folding is asked for.
    if (!fold || count < shortEnough) return word(bytes, count);
    EncodingConvert convert;
    DataBuffer utf8;
    // Text that cannot be cut without loss stays whole.
    if (!convert.EncConvert(codePage, codepage::utf8, bytes, count, utf8, log) || convert.hadErrors())
        return word(bytes, count);
    bool first = true;
    // The cuts are made in UTF-8, where the start of a character can be told from its bytes, and
    // each piece is then converted back by itself. So every word can be decoded without its
    // neighbours. The limit counts UTF-8 bytes before encoding: 72 of them make 96 characters of
    // base64.
    return inPieces(utf8.text(), maxPiece, [&](std::string_view piece) {
        // A line end and a blank continue a header line, and readWords drops such a gap between
        // words again.
        if (!std::exchange(first, false)) out.append("\r\n ");
        DataBuffer encoded;
        convert.EncConvert(codepage::utf8, codePage, piece.data(), piece.size(), encoded, log);
        return word(encoded.getData(), encoded.getSize());
    });
}

}  // namespace

bool ContentCoding::encodeRfc2047BFolded(const void* bytes, size_t count, bool fold, int codePage, TextView charset,
                                         StringBuffer& out, LogBase& log) const {
    std::string_view text(static_cast<const char*>(bytes), count);
    // Code page and charset name are replaced together, as the name in the word must fit the bytes
    // behind it.
    if (codePage == 0 || charset.isNone()) {
        codePage = codepage::utf8;
        charset = "utf-8";
    }
    // These charsets write other characters in bytes below 80, behind an escape sequence, so a
    // test for high bytes alone would take such text for ASCII.
    bool iso2022 = codePage >= 50220 && codePage <= 50225;
    bool needsWord = std::any_of(text.begin(), text.end(), [&](char c) {
        return uint8_t(c) >= 0x80 || c == '\r' || c == '\n' || (iso2022 && (c == 0x1B || c == '[' || c == '$'));
    });
    constexpr size_t longestPlainText = 900;
    // Plain text goes out as it is up to 900 bytes; longer text becomes words, since only those
    // can be folded here. Empty text counts as blank.
    if (isBlankText(text) || (!needsWord && count <= longestPlainText)) return out.append(text);
    return foldWords(bytes, count, fold, codePage, 72, out, log,
                     [&](const void* piece, size_t size) { return encodeRfc2047B(piece, size, charset, out); });
}

bool ContentCoding::encodeRfc2047QFolded(const void* bytes, size_t count, bool fold, int codePage, TextView charset,
                                         StringBuffer& out, LogBase& log) const {
    if (codePage == 0 || charset.isNone()) {
        codePage = codepage::utf8;
        charset = "utf-8";
    }
    std::string_view text(static_cast<const char*>(bytes), count);
    // Unlike the B variant, plain ASCII becomes a word too; only blank text is left alone.
    if (isBlankText(text)) return out.append(text);
    return foldWords(bytes, count, fold, codePage, 50, out, log,
                     [&](const void* piece, size_t size) { return encodeRfc2047Q(piece, size, charset, out); });
}

bool ContentCoding::QB_DecodeToUtf8(StringBuffer& text, LogBase& log) {
    StringBuffer result;
    std::string charset;  // of the words so far: neighbours of one charset are converted together
    DataBuffer pending;
    // Converts what the words so far have given and appends it. The bytes are joined first because
    // a character may begin in one word and end in the next: "=C3" and "=A9" apart would be no
    // character in UTF-8.
    auto flush = [&] {
        if (pending.isEmpty()) return;
        DataBuffer utf8;
        EncodingConvert convert;
        if (equalIgnoringCase(charset, "utf-8")) {
            utf8.takeDb(pending);
        } else if (!isKnownCharset(charset)) {
            convert.convertFromAnsi(codepage::utf8, pending.getData(), pending.getSize(), utf8, log);
        } else if (!convert.convertFromCharsetName(charset, codepage::utf8, pending.getData(), pending.getSize(), utf8,
                                                   log)) {
            // A conversion that failed halfway has left something in utf8, and that is kept; the
            // raw bytes are taken only when nothing came out.
            if (utf8.isEmpty()) utf8.takeDb(pending);  // there is no converter for it
            log.LogError("Errors in decoding from the specified charset.");
            log.LogData("charset", charset);
        }
        result.append(utf8.text());
        pending.clear();
    };
    readWords(
        text.view(),
        [&](std::string_view part) {
            // The words before this text must be written first, or the order would change.
            flush();
            result.append(part);
        },
        [&](std::string_view wordCharset, DataBuffer& bytes) {
            // This comes before the new name is set, since flush converts by the name that is in
            // charset.
            if (!equalIgnoringCase(charset, wordCharset)) flush();
            charset = wordCharset;
            pending.appendDb(bytes);
        });
    flush();
    // The parts are views into text, so it is replaced only when the last of them has been used.
    text.takeSb(result);
    return true;
}

// Gives the length of the words that text begins with, the gaps between them included but not the
// blanks behind the last: "=?utf-8?Q?a?= =?utf-8?Q?b?= c" gives 13 + 1 + 13 = 27. It is 0 when no
// word stands at the start.
size_t ContentCoding::encodedWordsAtStart(std::string_view text) {
    size_t length = 0;
    for (size_t at = 0; text.substr(at, 2) == "=?";) {
        size_t kind = text.find('?', at + 2);
        if (kind == npos || kind + 2 >= text.size() || text[kind + 2] != '?') break;
        size_t end = text.find("?=", kind + 3);
        if (end == npos) break;
        length = end + 2;
        // Where only blanks follow, the search gives npos, and substr throws for a place behind
        // the end.
        at = std::min(text.find_first_not_of(" \t\r\n", length), text.size());
    }
    return length;
}

// The charsets are ignored: bytes of different words stand side by side as they were, unconverted.
bool ContentCoding::decodeEncodedWordsRaw(TextView text, DataBuffer& out) {
    readWords(
        text, [&](std::string_view part) { out.appendStr(part); },
        [&](std::string_view, DataBuffer& bytes) { out.appendDb(bytes); });
    return true;
}

bool ContentCoding::decodeStarEncoded(TextView value, TextView defaultCharset, StringBuffer& out, StringBuffer& charset,
                                      LogBase& log) {
    LogContextExitor context(log, "decodeStarEncoded");
    charset.weakClear();
    std::string_view text = value;
    // The form is charset'language'text. From "iso-8859-1'fr'caf%E9" come the charset, and
    // "caf%E9" as the text; the language is skipped. Without two quotes all of it is text, and
    // charset stays empty even though the default is used.
    size_t first = text.find('\''), second = first == npos ? npos : text.find('\'', first + 1);
    if (second != npos) {
        charset.append(text.substr(0, first));
        charset.toLowerCase();
        text.remove_prefix(second + 1);
    }
    DataBuffer bytes, utf8;
    // Here a "+" is a plus sign.
    std::string escaped(text);
    // urlDecodeToDb would make it a blank. The replacement has no "+" in it, so the search moves
    // on.
    for (size_t at = 0; (at = escaped.find('+', at)) != npos;) escaped.replace(at, 1, "%2B");
    urlDecodeToDb(escaped, bytes);
    int codePage = charsetNameToCodePageStr(!charset.isEmpty()       ? TextView(charset)
                                            : defaultCharset.empty() ? "utf-8"
                                                                     : defaultCharset);
    // Bytes in an unknown charset are passed on as they are, like those in UTF-8.
    if (codePage == 0 || codePage == codepage::utf8) return out.append(bytes.text());
    bool converted =
        EncodingConvert().EncConvert(codePage, codepage::utf8, bytes.getData(), bytes.getSize(), utf8, log);
    // Without a converter for the charset the bytes stay.
    return out.append(!converted && utf8.isEmpty() ? bytes.text() : utf8.text());
}

}  // namespace quarvel
