#include "pdf/PdfScan.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"

namespace quarvel {

namespace {

constexpr int maxNesting = 500;

bool isNumberByte(char c) { return isDigit(uint8_t(c)) || c == '+' || c == '-' || c == '.'; }

bool endsName(char c) {
    return isBlank(uint8_t(c)) || c == 0 || std::string_view("()<>[]{}/%").find(c) != std::string_view::npos;
}

// Behind the closing parenthesis.
bool scanLiteralString(std::string_view text, size_t& at) {
    int depth = 0;
    for (; at < text.size(); ++at) {
        const char c = text[at];
        if (c == '\\') {
            ++at;
        } else if (c == '(') {
            ++depth;
        } else if (c == ')' && --depth == 0) {
            ++at;
            return true;
        }
    }
    at = text.size();
    return false;
}

bool scanName(std::string_view text, size_t& at) {
    ++at;
    while (at < text.size() && !endsName(text[at])) ++at;
    return true;
}

bool scanWord(std::string_view text, size_t& at, std::string_view word) {
    if (!startsWithAt(text, at, word)) return false;
    at += word.size();
    return true;
}

bool scanObject(std::string_view text, size_t& at, int depth, std::string_view* lengthValue, LogBase& log);

bool scanArray(std::string_view text, size_t& at, int depth, LogBase& log) {
    at = skipWsAndComments(text, at + 1);
    while (at < text.size()) {
        if (text[at] == ']') {
            ++at;
            return true;
        }
        if (!scanObject(text, at, depth + 1, nullptr, log)) return logPdfParseError(log, 3457);
        at = skipWsAndComments(text, at);
    }
    return logPdfParseError(log, 3456);
}

bool scanDictionary(std::string_view text, size_t& at, int depth, std::string_view* lengthValue, LogBase& log) {
    at = skipWsAndComments(text, at + 2);
    bool isKey = true, isLength = false;
    while (at < text.size()) {
        if (startsWithAt(text, at, ">>")) {
            at += 2;
            return true;
        }
        const size_t start = at;
        if (!scanObject(text, at, depth + 1, nullptr, log)) return logPdfParseError(log, 3455);
        const std::string_view element = text.substr(start, at - start);
        if (isLength) {
            *lengthValue = element;
            lengthValue = nullptr;
        }
        isLength = isKey && lengthValue && element == "/Length";
        isKey = !isKey;
        at = skipWsAndComments(text, at);
    }
    return logPdfParseError(log, 3454);
}

bool scanObject(std::string_view text, size_t& at, int depth, std::string_view* lengthValue, LogBase& log) {
    if (depth > maxNesting) return false;
    switch (kindOfObject(text, at)) {
        case PdfKind::string:
            if (text[at] == '(') return scanLiteralString(text, at) || logPdfParseError(log, 3451);
            at = std::min(text.find('>', at), text.size());
            return at < text.size() ? (++at, true) : logPdfParseError(log, 3453);
        case PdfKind::name:
            return scanName(text, at);
        case PdfKind::array:
            return scanArray(text, at, depth, log);
        case PdfKind::dictionary:
            return scanDictionary(text, at, depth, lengthValue, log);
        case PdfKind::reference:
            at = text.find('R', at) + 1;
            return true;
        case PdfKind::number:
            while (at < text.size() && isNumberByte(text[at])) ++at;
            return true;
        case PdfKind::boolean:
            return scanWord(text, at, "true") || scanWord(text, at, "false") || logPdfParseError(log, 3459);
        case PdfKind::null:
            return scanWord(text, at, "null") || logPdfParseError(log, 3460);
        default:
            log.LogError("Unrecognized PDF object.");
            if (at < text.size()) {
                const std::string_view rest = text.substr(at, 10);
                log.LogDataQpStr("pdfDirectObjectData", rest.substr(0, rest.find('\0')));
            }
            return false;
    }
}

bool decodeHexString(std::string_view token, DataBuffer& out, LogBase& log) {
    const size_t end = token.find('>');
    if (end == std::string_view::npos) return logPdfParseError(log, 5103);
    out.ensureBuffer(out.getSize() + end / 2);
    int high = -1;
    for (char c : token.substr(1, end - 1)) {
        const int digit = hexValue(uint8_t(c));
        if (digit < 0) continue;
        if (high < 0) {
            high = digit;
        } else {
            out.appendChar(uint8_t(high << 4 | digit));
            high = -1;
        }
    }
    // A last digit without its partner counts as if a zero followed.
    if (high >= 0) out.appendChar(uint8_t(high << 4));
    return true;
}

}  // namespace

bool startsWithAt(std::string_view text, size_t at, std::string_view word) {
    return at < text.size() && text.substr(at).starts_with(word);
}

size_t skipWs(std::string_view text, size_t at) {
    while (at < text.size() && isBlank(text[at])) ++at;
    return at;
}

size_t skipDigits(std::string_view text, size_t at) {
    while (at < text.size() && isDigit(text[at])) ++at;
    return at;
}

size_t skipWsAndComments(std::string_view text, size_t at) {
    for (;;) {
        at = skipWs(text, at);
        if (at >= text.size() || text[at] != '%') return at;
        while (at < text.size() && text[at] != '\r' && text[at] != '\n') ++at;
    }
}

bool parseUIntToken(std::string_view text, size_t& at, uint32_t& out) {
    at = skipWs(text, at);
    if (at >= text.size() || !isDigit(text[at])) return false;
    uint64_t value = 0;
    for (; at < text.size() && isDigit(text[at]); ++at)
        value = std::min<uint64_t>(value * 10 + uint64_t(text[at] - '0'), UINT32_MAX);
    out = uint32_t(value);
    return true;
}

bool parseTwoUInts(std::string_view text, size_t& at, uint32_t& first, uint32_t& second) {
    if (!parseUIntToken(text, at, first)) return false;
    while (at < text.size() && (isBlank(text[at]) || text[at] == '.')) ++at;
    return parseUIntToken(text, at, second);
}

bool parseRef(std::string_view text, size_t& at, PdfRef& out) {
    uint32_t generation = 0;
    if (!parseTwoUInts(text, at, out.number, generation)) return false;
    out.generation = uint16_t(generation);
    return true;
}

bool isObjHeaderStart(std::string_view text, size_t at) {
    const size_t afterNumber = skipDigits(text, at), next = skipWsAndComments(text, afterNumber);
    return afterNumber > at && next > afterNumber && next < text.size() && isDigit(text[next]);
}

bool isReference(std::string_view text, size_t at) {
    const size_t afterNumber = skipDigits(text, at), generation = skipWs(text, afterNumber);
    const size_t afterGeneration = skipDigits(text, generation), r = skipWs(text, afterGeneration);
    return afterNumber > at && generation > afterNumber && afterGeneration > generation && r > afterGeneration &&
           r < text.size() && text[r] == 'R';
}

size_t findKeywordBackward(std::string_view text, std::string_view word) {
    for (size_t at = text.size(); at > 0;) {
        at = text.rfind(word, at - 1);
        if (at == std::string_view::npos) break;
        const size_t behind = at + word.size();
        if (at > 0 && isBlank(text[at - 1]) && behind < text.size() && isBlank(text[behind])) return at;
    }
    return std::string_view::npos;
}

PdfKind kindOfObject(std::string_view text, size_t at) {
    if (at >= text.size()) return PdfKind::none;
    switch (text[at]) {
        case '(':
            return PdfKind::string;
        case '<':
            return startsWithAt(text, at, "<<") ? PdfKind::dictionary : PdfKind::string;
        case '/':
            return PdfKind::name;
        case '[':
            return PdfKind::array;
        case 't':
        case 'f':
            return PdfKind::boolean;
        case 'n':
            return PdfKind::null;
        case '+':
        case '-':
        case '.':
            return PdfKind::number;
        default:
            if (!isDigit(text[at])) return PdfKind::none;
            return isReference(text, at) ? PdfKind::reference : PdfKind::number;
    }
}

bool scanDirectObject(std::string_view text, size_t& at, LogBase& log, std::string_view* lengthValue) {
    return scanObject(text, at, 0, lengthValue, log);
}

bool decodePdfString(std::string_view token, DataBuffer& out, LogBase& log) {
    if (token.starts_with('<')) return decodeHexString(token, out, log);
    if (!token.starts_with('(')) return logPdfParseError(log, 5100);
    int depth = 1;
    for (size_t at = 1; at < token.size(); ++at) {
        char c = token[at];
        if (c == '(') ++depth;
        if (c == ')' && --depth == 0) return true;
        if (c == '\\') {
            if (++at == token.size()) return false;
            c = token[at];
            constexpr std::string_view letters = "nrtbf", values = "\n\r\t\b\f";
            if (const size_t letter = letters.find(c); letter != std::string_view::npos) {
                c = values[letter];
            } else if (c >= '0' && c <= '7') {
                int value = c - '0';
                for (int digits = 1; digits < 3 && at + 1 < token.size(); ++digits) {
                    const char next = token[at + 1];
                    if (next < '0' || next > '7') break;
                    value = value * 8 + next - '0';
                    ++at;
                }
                c = char(value);
            } else if (c == '\r' || c == '\n') {
                // The text goes on in the next line.
                if (c == '\r' && startsWithAt(token, at + 1, "\n")) ++at;
                continue;
            }
        }
        out.appendChar(uint8_t(c));
    }
    return logPdfParseError(log, 5101);
}

void escapeLiteralString(std::string_view bytes, PdfEscapes escapes, StringBuffer& out) {
    constexpr std::string_view controls = "\n\r\b\f\t", letters = "nrbft";
    const bool strict = escapes == PdfEscapes::strict;
    for (const char c : bytes) {
        const size_t control = controls.find(c);
        if (control < 4 || (control == 4 && strict)) {
            out.appendChar2('\\', uint8_t(letters[control]));
        } else if (c == '\\' || c == '(' || c == ')') {
            out.appendChar2('\\', uint8_t(c));
        } else if (strict && (c < 32 || c > 126)) {
            const auto byte = uint8_t(c);
            out.appendChar2('\\', uint8_t('0' + (byte >> 6)));
            out.appendChar2(uint8_t('0' + (byte >> 3 & 7)), uint8_t('0' + (byte & 7)));
        } else {
            out.appendChar(uint8_t(c));
        }
    }
}

}  // namespace quarvel
