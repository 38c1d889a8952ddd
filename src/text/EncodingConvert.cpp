/*
 * Converts text between code pages. EncConvert is the main entry: it settles the special cases,
 * takes the ISO-2022 charsets and UTF-7 through a middle encoding, and leaves the rest to convert.
 * convert picks a reader for the source, write picks a writer for the target, and run moves the
 * characters from one to the other, with Errors deciding what stands for those that fail. Output
 * is appended, and m_hadErrors tells afterwards whether anything went wrong, even where the result
 * is true. The functions that take charset names or write byte-order marks are built on the same
 * path.
 */
#include "text/EncodingConvert.h"

#include <algorithm>

#include "text/Gb18030.h"
#include "text/Gsm.h"
#include "text/Iso2022.h"
#include "text/Runs.h"
#include "text/Utf7.h"

namespace quarvel {

using namespace charset;

// A binary search, so codePages has to stay sorted by number. Returns nullptr for a number without
// a table, which callers use as the test for an unknown code page.
const CodePage* findCodePage(int number) {
    auto end = codePages + codePageCount;
    auto at =
        std::lower_bound(codePages, end, number, [](const CodePage& page, int wanted) { return page.number < wanted; });
    return at != end && at->number == number ? at : nullptr;
}

namespace {

bool isJapanese2022(int codePage) { return codePage >= 50220 && codePage <= 50222; }
constexpr int korean2022 = 50225, eucKorean = 51949, macArabic = 10004;

// Gives the two numbers in use for each byte order of UTF-32 one form, so that the switches and
// comparisons after it need to know only one.
int normalized(int codePage) {
    return codePage == 65005 ? codepage::utf32 : codePage == 65006 ? codepage::utf32BE : codePage;
}

// Takes a byte-order mark off, which also says the true byte order.
int skipMark(int codePage, std::span<const uint8_t>& bytes) {
    // Moves the caller's span past the mark, but only when the whole mark is there.
    auto begins = [&](std::initializer_list<uint8_t> mark) {
        if (bytes.size() < mark.size() || !std::equal(mark.begin(), mark.end(), bytes.begin())) return false;
        bytes = bytes.subspan(mark.size());
        return true;
    };
    if (codePage == codepage::utf8) begins({0xEF, 0xBB, 0xBF});
    // The mark wins over the label: bytes labelled utf16 that begin with FE FF are read as
    // utf16BE. As only marks of the labelled family are tried, FF FE 00 00 isn't taken for a
    // UTF-16 mark when the label says UTF-32.
    if (codePage == codepage::utf16 || codePage == codepage::utf16BE) {
        if (begins({0xFE, 0xFF})) return codepage::utf16BE;
        if (begins({0xFF, 0xFE})) return codepage::utf16;
    }
    if (codePage == codepage::utf32 || codePage == codepage::utf32BE) {
        if (begins({0, 0, 0xFE, 0xFF})) return codepage::utf32BE;
        if (begins({0xFF, 0xFE, 0, 0})) return codepage::utf32;
    }
    return codePage;
}

// Arabic text of old Macintosh files keeps digits and punctuation in the order in which they are seen.
void unscrambleMacArabic(std::span<uint8_t> bytes) {
    // The bytes that take part in the reversal. They have to be told apart before plain maps them,
    // since most of them then become ordinary ASCII bytes.
    auto flagged = [](uint8_t b) {
        return b == 0x81 || b == 0x8C || b == 0x93 || b == 0x98 || b == 0x9B || (b >= 0xA0 && b <= 0xA4) ||
               (b >= 0xA6 && b <= 0xAB) || (b >= 0xAD && b <= 0xBA) || (b >= 0xBC && b <= 0xBE) || b == 0xC0 ||
               (b >= 0xDB && b <= 0xDF) || (b >= 0xFB && b <= 0xFD);
    };
    // Maps the second copies of ASCII characters to ASCII by taking off the high bit: B1 becomes
    // 31, the digit 1. Flagged bytes outside these ranges, such as 8C, stay as they are.
    auto plain = [](uint8_t b) -> uint8_t {
        if (b == 0x81) return 0xA0;
        bool punctuation = b >= 0xA0 && b <= 0xBE && b != 0xA5 && b != 0xAC && b != 0xBB;
        return punctuation || (b >= 0xDB && b <= 0xDF) || (b >= 0xFB && b <= 0xFD) ? b - 0x80 : b;
    };
    for (size_t i = 0; i < bytes.size();) {
        size_t end = i;
        while (end < bytes.size() && flagged(bytes[end])) ++end;
        // Turns each unbroken run of flagged bytes around: B3 B2 B1 becomes B1 B2 B3, which plain
        // then makes 123.
        std::reverse(bytes.begin() + ptrdiff_t(i), bytes.begin() + ptrdiff_t(end));
        // Where no run begins, end equals i, and the step of one keeps the loop moving.
        i = std::max(end, i + 1);
    }
    std::transform(bytes.begin(), bytes.end(), bytes.begin(), plain);
}

}  // namespace

// What to write instead of what cannot be converted.
class EncodingConvert::Errors {
public:
    // The source number is the one found after the byte-order mark was read, so convertElsewhere
    // reads the bytes in their true order.
    Errors(EncodingConvert& converter, int from, int to, LogBase& log)
        : m_converter(converter), m_from(from), m_to(to), m_log(log) {}

    // For input that the reader can't make a character of. There is no code point to name, so a
    // reference shows the hex digits of the bytes themselves. widenByte writes a single byte as a
    // little-endian 16-bit unit, 41 as 41 00, and leaves longer sequences out.
    template <class Writer>
    void undecodable(Bytes bytes, const Writer& writer, DataBuffer& out) {
        m_converter.m_hadErrors = true;
        if (m_converter.m_errorAction == widenByte && bytes.size() == 1) {
            out.appendTwoBytes(bytes[0], 0);
        } else if (m_converter.m_errorAction == writeReference) {
            StringBuffer digits;
            digits.appendHexBytes(bytes.data(), bytes.size(), false);
            reference(digits, writer, out);
        } else {
            other(bytes, out);
        }
    }
    // For a character that was read well but that the target lacks. A reference names its code
    // point, so a missing U+2013 is written as &#x2013; and can still be understood by an HTML or
    // XML reader.
    template <class Writer>
    void missing(char32_t c, Bytes bytes, const Writer& writer, DataBuffer& out) {
        m_converter.m_hadErrors = true;
        if (m_converter.m_errorAction == writeReference) {
            StringBuffer digits;
            digits.appendHex(c, false, 0);
            reference(digits, writer, out);
        } else {
            other(bytes, out);
        }
    }

private:
    template <class Writer>
    static void reference(const StringBuffer& digits, const Writer& writer, DataBuffer& out) {
        StringBuffer text("&#x");
        text.append2(digits, ";");
        // Each character goes through the writer, because the reference has to be in the target
        // encoding too: in UTF-16 it takes two bytes for each character.
        for (char c : text.view()) {
            uint8_t* to = out.getAppendPtr(Writer::maxBytes);
            uint8_t* from = to;
            writer.put(uint8_t(c), to);
            out.addToSize(size_t(to - from));
        }
    }
    void other(Bytes bytes, DataBuffer& out) {
        // An action that has no case here writes nothing, so the character is simply left out.
        switch (m_converter.m_errorAction) {
            case writeErrorBytes:
                out.appendDb(m_converter.m_errorBytes);
                break;
            case keepBytes:
                out.append(bytes);
                break;
            case convertElsewhere: {
                // A new converter has its own settings and error flag, so the failed bytes aren't
                // handled by this converter's error action again. Without another code page set,
                // it tries the same target.
                EncodingConvert elsewhere;
                int to = m_converter.m_altToCodePage ? m_converter.m_altToCodePage : m_to;
                elsewhere.EncConvert(m_from, to, bytes.data(), bytes.size(), out, m_log);
            }
        }
    }

    EncodingConvert& m_converter;
    int m_from, m_to;
    LogBase& m_log;
};

// Keeps at most 100 bytes. A count of zero or less leaves no error bytes, and writeErrorBytes then
// drops what can't be converted.
void EncodingConvert::setErrorBytes(const void* bytes, int count) {
    m_errorBytes.clear();
    if (count > 0) m_errorBytes.append(bytes, size_t(std::min(count, 100)));
}

// The result is false only when the target lacked a character, whatever was written in its place.
// Unreadable input sets m_hadErrors but doesn't change the result.
template <class Reader, class Writer>
bool EncodingConvert::run(Reader in, Writer writer, Errors& errors, DataBuffer& out) {
    constexpr size_t piece = 16384;
    bool complete = true;
    const Runs<Reader, Writer> runs(in, writer);
    const uint8_t* nextRun = in.at;
    while (in.left()) {
        // No character takes more bytes than Writer::maxBytes for each byte it came from.
        const uint8_t* pieceEnd = in.at + std::min(piece, in.left());
        uint8_t *to, *from;
        // Reserves space for the worst case of the rest of the piece, so that the writer can store
        // through a bare pointer without checking it for each character. The bytes don't belong to
        // out until store adds them to its size.
        auto makeRoom = [&] { from = to = out.getAppendPtr(size_t(pieceEnd - in.at) * Writer::maxBytes + 64); };
        auto store = [&] { out.addToSize(size_t(to - from)); };
        makeRoom();
        while (in.at < pieceEnd) {
            // Long stretches are handed to runs in one go, and the loop below handles single
            // characters. If a try takes fewer than 32 bytes, say 5, the next one waits until 32
            // bytes further on or the end of the piece; after a longer run it may come at once.
            if (in.at >= nextRun && pieceEnd - in.at >= 32) {
                const uint8_t* before = in.at;
                runs.take(in, pieceEnd, to);
                // Where nothing runs, trying again at each character would only cost time.
                if (in.at - before < 32) nextRun = in.at + std::min<ptrdiff_t>(32, pieceEnd - in.at);
                if (in.at >= pieceEnd) break;
            }
            const uint8_t* start = in.at;
            char32_t c;
            bool readable = in.next(c);
            if (readable && writer.put(c, to)) continue;
            // What has been written must count in out before Errors appends to it, or the
            // replacement would land in the wrong place. Appending can also move the buffer, so to
            // and from are stale until makeRoom sets them again.
            store();
            from = to;
            if (readable) {
                errors.missing(c, {start, in.at}, writer, out);
                complete = false;
            } else {
                errors.undecodable({start, in.at}, writer, out);
            }
            if (in.at < pieceEnd) makeRoom();
        }
        // After an error at the very end of a piece the pointers are equal, so nothing is added
        // twice.
        if (to != from) store();
    }
    return complete;
}

// The second half of the choice: the reader type is already fixed, and each target picks a writer,
// so that run is compiled for each pair. A target without a table gives false and writes nothing.
template <class Reader>
bool EncodingConvert::write(Reader reader, int to, Errors& errors, DataBuffer& out) {
    constexpr auto little = std::endian::little, big = std::endian::big;
    switch (to) {
        case codepage::utf8:
            return run(reader, Utf8Writer(), errors, out);
        case codepage::utf16:
            return run(reader, Utf16Writer<little>(), errors, out);
        case codepage::utf16BE:
            return run(reader, Utf16Writer<big>(), errors, out);
        case codepage::utf32:
            return run(reader, Utf32Writer<little>(), errors, out);
        case codepage::utf32BE:
            return run(reader, Utf32Writer<big>(), errors, out);
        case codepage::gsm:
            return run(reader, GsmWriter(), errors, out);
    }
    const CodePage* page = findCodePage(to);
    if (to == gb18030) return run(reader, Gb18030Writer{{page, true, false}}, errors, out);
    return page && run(reader, PageWriter{page, page->asciiIdentity, to == 28596 || to == 1256}, errors, out);
}

// Doesn't reset m_hadErrors, so callers have to do that first. An end that holds only part of a
// UTF-16 or UTF-32 unit makes the result false, but the whole units before it are still written.
bool EncodingConvert::convert(int from, int to, Bytes bytes, DataBuffer& out, LogBase& log) {
    constexpr auto little = std::endian::little, big = std::endian::big;
    // In a later part of a longer text, bytes that look like a mark are content and have to stay.
    from = m_continues ? normalized(from) : skipMark(normalized(from), bytes);
    to = normalized(to);
    if (bytes.empty()) return true;
    // Compared after the mark has been read, so text labelled utf16 that turns out to be utf16BE
    // is still converted when utf16 is wanted.
    if (from == to) return out.append(bytes);
    Errors errors(*this, from, to, log);
    Cursor cursor{bytes.data(), bytes.data() + bytes.size()};
    size_t unit = from == codepage::utf16 || from == codepage::utf16BE   ? 2
                  : from == codepage::utf32 || from == codepage::utf32BE ? 4
                                                                         : 1;
    // Seven bytes of UTF-16 give three units and leave one byte, which the reader must not see.
    size_t ragged = bytes.size() % unit;  // half a character at the end
    cursor.end -= ragged;
    bool converted;
    switch (from) {
        case codepage::utf8:
            converted = write(Utf8Reader{cursor}, to, errors, out);
            break;
        case codepage::utf16:
            converted = write(Utf16Reader<little>{cursor}, to, errors, out);
            break;
        case codepage::utf16BE:
            converted = write(Utf16Reader<big>{cursor}, to, errors, out);
            break;
        case codepage::utf32:
            converted = write(Utf32Reader<little>{cursor}, to, errors, out);
            break;
        case codepage::utf32BE:
            converted = write(Utf32Reader<big>{cursor}, to, errors, out);
            break;
        case codepage::gsm:
            converted = write(GsmReader{cursor}, to, errors, out);
            break;
        default: {
            const CodePage* page = findCodePage(from);
            if (from == gb18030)
                converted = write(Gb18030Reader{{cursor, page, true}}, to, errors, out);
            else
                converted = page && write(PageReader{cursor, page, page->asciiIdentity}, to, errors, out);
        }
    }
    if (ragged) m_hadErrors = true;
    // From UTF-8 to UTF-32 unreadable input makes the whole call fail, while for other pairs it
    // only sets the flag.
    bool strict = from == codepage::utf8 && (to == codepage::utf32 || to == codepage::utf32BE);
    return converted && !ragged && !(strict && m_hadErrors);
}

// The listed encodings are handled by code and need no table, so findCodePage alone can't answer
// for them. Zero or equal numbers count as convertible, because EncConvert copies the bytes then.
bool EncodingConvert::canConvert(int from, int to) {
    auto isCharset = [](int codePage) {
        constexpr int computed[] = {codepage::utf8,  codepage::utf16,   codepage::utf16BE,
                                    codepage::utf32, codepage::utf32BE, codepage::utf7,
                                    codepage::gsm,   macArabic,         korean2022};
        return isJapanese2022(codePage) || findCodePage(codePage) ||
               std::find(std::begin(computed), std::end(computed), normalized(codePage)) != std::end(computed);
    };
    return from == 0 || to == 0 || from == to || (isCharset(from) && isCharset(to));
}

// The order of the cases matters. Zero or equal code pages copy the bytes untouched, a byte-order
// mark included, before the numbers are checked. Sources with a middle encoding call this method
// again, which resets m_hadErrors, so errors of the first step have to be set after that call.
// Targets with a middle encoding use convert directly and keep its flag.
bool EncodingConvert::EncConvert(int from, int to, const void* data, size_t count, DataBuffer& out, LogBase& log) {
    m_hadErrors = false;
    if (!data || count == 0) return true;
    Bytes bytes(static_cast<const uint8_t*>(data), count);
    // PDF documents are no text, whatever their label says.
    if (!m_continues && count > 6 && std::memcmp(data, "%PDF-1", 6) == 0) return out.append(bytes);
    LogContextExitor context(log, "EncConvert", log.isVerbose());
    if (log.isVerbose()) {
        log.LogDataLong("fromCodePage", from);
        log.LogDataLong("toCodePage", to);
    }
    if (from == 0 || to == 0 || from == to) return out.append(bytes);
    // Only a rough sieve: a higher number that stands for nothing gets through and fails later,
    // when no table is found.
    auto isCharset = [](int codePage) { return codePage == 37 || codePage >= 100; };
    if (!isCharset(from) || !isCharset(to)) return false;

    DataBuffer arabic, middle;
    // The input can't be changed in place, so the reordering works on a copy. bytes then points
    // into arabic, which has to live until the end of the method.
    if (from == macArabic) {
        arabic.append(bytes);
        unscrambleMacArabic(arabic.bytesRw());
        bytes = arabic.bytes();
    }
    // Bytes from 80 up show that the text isn't ASCII. The true encoding is guessed instead, and
    // the call is marked as having errors even if the guess converts well.
    if (from == codepage::ascii && !std::all_of(bytes.begin(), bytes.end(), [](uint8_t b) { return b < 0x80; })) {
        bool converted = convertFromAnsi(to, data, count, out, log);
        m_hadErrors = true;
        return converted;
    }
    if (isJapanese2022(from)) {
        if (log.isVerbose()) log.LogInfo("Converting from iso-2022-*");
        Japanese::iso2022ToShiftJis(bytes, middle);
        return EncConvert(codepage::shiftJis, to, middle.getData(), middle.getSize(), out, log);
    }
    if (from == korean2022) {
        Korean::iso2022KrToEucKr(bytes, middle);
        return EncConvert(codepage::korean, to, middle.getData(), middle.getSize(), out, log);
    }
    if (from == codepage::utf7) {
        DataBuffer utf7(bytes);
        bool wellFormed = utf7ToUtf16(utf7, middle);
        bool converted = EncConvert(codepage::utf16, to, middle.getData(), middle.getSize(), out, log);
        if (!wellFormed) m_hadErrors = true;
        return converted;
    }

    if (isJapanese2022(to)) {
        // The result is passed on after the second step, so what could be converted is written
        // even when characters were missing.
        bool converted = convert(from, codepage::shiftJis, bytes, middle, log);
        Japanese::shiftJisToIso2022(middle.bytes(), out);
        return converted;
    }
    if (to == korean2022) {
        // Code page 949 has more characters, which this charset lacks.
        bool converted = convert(from, eucKorean, bytes, middle, log);
        Korean::eucKrToIso2022Kr(middle.bytes(), m_continues, out);
        return converted;
    }
    // Unlike the two cases above, nothing is written when the first step fails.
    if (to == codepage::utf7) return convert(from, codepage::utf16, bytes, middle, log) && utf16ToUtf7(middle, out);
    return convert(from, to, bytes, out, log);
}

// Writes the mark of the target first, for UTF-8 and UTF-16 only. With equal code pages EncConvert
// would copy a mark in the input behind the new one, so convert is called, which removes it. It
// also follows that mark: FE FF 00 41 from utf16 to utf16 becomes FF FE 41 00. Empty input gives
// the mark alone.
bool EncodingConvert::EncConvertWithBom(int from, int to, const void* bytes, size_t count, DataBuffer& out,
                                        LogBase& log) {
    if (to == 0) to = from;
    if (to == codepage::utf8) out.append("\xEF\xBB\xBF", 3);
    if (to == codepage::utf16) out.append("\xFF\xFE", 2);
    if (to == codepage::utf16BE) out.append("\xFE\xFF", 2);
    if (from == to && bytes && count) {
        // A mark that is there already is taken off first.
        m_hadErrors = false;
        return convert(from, to, {static_cast<const uint8_t*>(bytes), count}, out, log);
    }
    return EncConvert(from, to, bytes, count, out, log);
}

// Valid UTF-8 is taken as such, plain ASCII included, and anything else as the legacy code page.
// Text in a legacy encoding with accented letters is seldom valid UTF-8 by chance.
bool EncodingConvert::convertFromAnsi(int to, const void* bytes, size_t count, DataBuffer& out, LogBase& log) {
    bool isUtf8 = isValidUtf8Text({static_cast<const char*>(bytes), bytes ? count : 0});
    return EncConvert(isUtf8 ? codepage::utf8 : legacyCodePage(), to, bytes, count, out, log);
}

bool EncodingConvert::convertToAnsi(int from, const void* bytes, size_t count, DataBuffer& out, LogBase& log) {
    return EncConvert(from, codepage::ansi, bytes, count, out, log);
}

// An unknown source charset is logged and read as UTF-8, so the call goes on and the result tells
// only how that conversion went.
bool EncodingConvert::convertFromCharsetName(TextView fromCharset, int to, const void* bytes, size_t count,
                                             DataBuffer& out, LogBase& log) {
    int from = charsetNameToCodePageStr(fromCharset);
    if (from == 0) {
        log.LogError("Unrecognized fromCharset");
        log.LogData("charsetName", fromCharset);
        from = codepage::utf8;
    }
    return EncConvert(from, to, bytes, count, out, log);
}

// An unknown target charset becomes UTF-8 without a message in the log.
bool EncodingConvert::convertToCharsetName(int from, TextView toCharset, const void* bytes, size_t count,
                                           DataBuffer& out, LogBase& log) {
    int to = charsetNameToCodePageStr(toCharset);
    return EncConvert(from, to ? to : codepage::utf8, bytes, count, out, log);
}

bool EncodingConvert::convertToCharsetSbWithBom(int from, const StringBuffer& toCharset, const void* bytes,
                                                size_t count, DataBuffer& out, LogBase& log) {
    int to = charsetNameToCodePageStr(toCharset);
    return EncConvertWithBom(from, to ? to : codepage::utf8, bytes, count, out, log);
}

// Tells whether the table would write some character as a code that reads back as another one.
// Characters without a code don't count, nor do unreadable bytes, ASCII, characters above FFFF,
// which the 16-bit tables can't hold, and those that latinDigit changes.
bool EncodingConvert::needsLookAlikes(int to, TextView utf8) {
    if (isJapanese2022(to)) to = codepage::shiftJis;
    const CodePage* page = findCodePage(to == korean2022 ? eucKorean : to);
    if (!page || !page->hasPairs) return false;  // only those of East Asia have them
    Utf8Reader reader{Cursor{reinterpret_cast<const uint8_t*>(utf8.data()),
                             reinterpret_cast<const uint8_t*>(utf8.data()) + utf8.size()}};
    while (reader.left()) {
        char32_t c;
        if (!reader.next(c) || c < 0x80 || c > 0xFFFF || PageWriter::latinDigit(c) != c) continue;
        const uint16_t code = page->encode(uint16_t(c));
        if (code == 0 || page->decode(code) == c) continue;
        constexpr char32_t noBreakSpace = 0xA0, yen = 0xA5, won = 0x20A9;  // the last two are 5C
        // These three are let pass although they read back differently.
        if (c != noBreakSpace && c != yen && c != won) return true;
    }
    return false;
}

// Converts there and back with default settings and accepts the result only if it equals the input
// byte for byte. hadErrors has to be asked between the two calls, since the second resets it. out
// is touched only on success.
bool EncodingConvert::convertWithoutLoss(int toCodePage, TextView utf8, DataBuffer& out) {
    LogNull log;
    EncodingConvert convert;
    DataBuffer there, back;
    if (!convert.EncConvert(codepage::utf8, toCodePage, utf8.data(), utf8.size(), there, log) || convert.hadErrors() ||
        !convert.EncConvert(toCodePage, codepage::utf8, there.getData(), there.getSize(), back, log) ||
        back.text() != utf8.view())
        return false;
    return out.appendDb(there);
}

}  // namespace quarvel
