// Quoted-printable text of mail bodies.

#include <utility>

#include "core/Ascii.h"
#include "io/Output.h"
#include "text/ContentCoding.h"

namespace quarvel {

bool ContentCoding::encodeQuotedPrintable(const void* bytes, size_t count, StringBuffer& out) const {
    auto at = static_cast<const uint8_t*>(bytes);
    const size_t maxColumn = m_lineLength - 1;
    size_t column = 0;
    bool hidesNext = false;
    auto lineEndAt = [&](size_t i) { return i + 1 < count && at[i] == '\r' && at[i + 1] == '\n'; };
    auto softBreak = [&] {
        out.append("=\r\n");
        column = 0;
    };
    out.ensureExtraCapacity(count + count / 16);
    for (size_t i = 0; i < count; ++i) {
        uint8_t c = at[i];
        if (lineEndAt(i)) {
            out.appendCrlf();
            column = 0;
            ++i;
            continue;
        }
        const bool isHidden = std::exchange(hidesNext, false);
        bool plain =
            (c >= 0x21 && c <= 0x7E && c != '=') || ((c == ' ' || c == '\t') && i + 1 < count && !lineEndAt(i + 1));
        // Mail servers treat a full stop, and "From ", at the start of a line as their own, and two hyphens may look
        // like the end of a part.
        auto startsWith = [&](std::string_view text) {
            return std::string_view(reinterpret_cast<const char*>(at) + i, count - i).starts_with(text);
        };
        if (column == 0 && (c == '.' || (c == 'F' && startsWith("From ")) || (c == '-' && startsWith("--"))))
            plain = false;
        if (plain && !isHidden) {
            out.appendChar(c);
            ++column;
        } else {
            if (column + 2 >= maxColumn) softBreak();
            out.appendChar3('=', uint8_t(upperHexDigits[c >> 4]), uint8_t(upperHexDigits[c & 15]));
            column += 3;
            // Readers take "=FFFFFF" for the beginning of one byte.
            hidesNext = c == 0xFF &&
                        std::string_view(reinterpret_cast<const char*>(at) + i + 1, count - i - 1).starts_with("FFFF");
        }
        if (column >= maxColumn && !lineEndAt(i + 1)) softBreak();
    }
    return true;
}

bool ContentCoding::encodeQuotedPrintableToOutput(const void* bytes, size_t count, _qvOutput& out,
                                                  ProgressMonitor* monitor, LogBase& log) const {
    StringBuffer text;
    encodeQuotedPrintable(bytes, count, text);
    return out.writeSb(text, monitor, log);
}

bool ContentCoding::decodeQuotedPrintable(TextView text, DataBuffer& out, bool keepLineEnds) {
    std::string_view all = text;
    if (all.empty()) return false;
    out.ensureBuffer(out.getSize() + all.size());
    for (size_t from = 0; from < all.size();) {
        size_t end = all.find('\n', from);
        bool ended = end != std::string_view::npos;
        std::string_view whole = all.substr(from, ended ? end - from : std::string_view::npos), line = whole;
        from += whole.size() + ended;
        // Blanks at the end of a line came on the way, unless there is nothing else.
        line = line.substr(0, line.find_last_not_of(" \t\r") + 1);
        if (line.empty()) line = whole.substr(0, whole.find_last_not_of('\r') + 1);

        bool soft = false;
        for (size_t i = 0; i < line.size(); ++i) {
            auto c = uint8_t(line[i]);
            if (c != '=') {
                out.appendChar(c);
                continue;
            }
            if (i + 1 == line.size()) {
                soft = true;
                break;
            }
            // Some encoders wrote bytes with their sign: "=FFFFFFE9".
            size_t digits = line.substr(i + 1).starts_with("FFFFFF") && i + 8 < line.size() ? i + 7 : i + 1;
            int high = digits + 1 < line.size() ? hexValue(uint8_t(line[digits])) : -1;
            int low = high >= 0 ? hexValue(uint8_t(line[digits + 1])) : -1;
            if (low >= 0) {
                out.appendChar(uint8_t(high << 4 | low));
                i = digits + 1;
            } else {
                out.appendChar('=');
            }
        }
        if (ended && !soft) out.appendStr(keepLineEnds && !whole.ends_with('\r') ? "\n" : "\r\n");
    }
    return true;
}

}  // namespace quarvel
