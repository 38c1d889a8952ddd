#include "core/ParseEngine.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Numbers.h"

namespace quarvel {

namespace {
constexpr size_t npos = std::string_view::npos;
}

void ParseEngine::setString(TextView text) {
    m_text.setString(text);
    m_cursor = 0;
}

bool ParseEngine::captureUnsignedInt(int& out) {
    out = 0;
    std::string_view digits = rest();
    digits = digits.substr(0, digits.find_first_not_of("0123456789"));
    if (digits.empty()) return false;
    out = parseDecimalInt(digits);
    moveBy(digits.size());
    return true;
}

size_t ParseEngine::captureToNextAnyChar(TextView set, StringBuffer& out) {
    if (set.empty()) return 0;
    size_t start = m_cursor;
    capture(rest().find_first_of(set.view()), out);
    return m_cursor - start;
}

void ParseEngine::captureToNextUnescapedAnyChar(TextView set, StringBuffer& out) {
    if (set.empty()) return;
    std::string_view text = rest();
    size_t at = text.find_first_of(set.view());
    while (at != npos && at > 0 && text[at - 1] == '\\') at = text.find_first_of(set.view(), at + 1);
    capture(at, out);
}

void ParseEngine::captureToNextCharEscaped(uint8_t c, StringBuffer& out) {
    std::string_view text = rest();
    size_t at = 0;
    while (at < text.size() && uint8_t(text[at]) != c) at += text[at] == '\\' ? 2 : 1;
    capture(at, out);
}

void ParseEngine::captureToNextUnquotedChar(uint8_t c, StringBuffer& out) {
    std::string_view text = rest();
    char quote = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (quote) {
            if (text[i] == quote) quote = 0;
        } else if (uint8_t(text[i]) == c) {
            return capture(i, out);
        } else if (text[i] == '"' || text[i] == '\'') {
            quote = text[i];
        }
    }
    captureToNextChar(c, out);
}

void ParseEngine::captureToNextUnquotedCharJis(uint8_t c, StringBuffer& out) {
    std::string_view text = rest();
    char quote = 0;
    bool doubleByte = false, closed = false;
    for (size_t i = 0; i < text.size(); ++i) {
        if (!quote && uint8_t(text[i]) == c) return capture(i, out);
        bool justClosed = std::exchange(closed, false);
        if (text[i] == '\x1B') {
            if (text.substr(i + 1, 2) == "$B") doubleByte = true;
            if (text.substr(i + 1, 2) == "(B") doubleByte = false;
        } else if (!doubleByte && quote) {
            closed = text[i] == quote;
            if (closed) quote = 0;
        } else if (!doubleByte && !justClosed && (text[i] == '"' || text[i] == '\'')) {
            quote = text[i];
        }
    }
    captureToNextChar(c, out);
}

bool ParseEngine::captureBalanced(uint8_t open, uint8_t close, int depth, StringBuffer& out) {
    std::string_view text = rest();
    size_t i = 0;
    for (; i < text.size() && depth > 0; ++i) {
        if (uint8_t(text[i]) == close)
            --depth;
        else if (uint8_t(text[i]) == open)
            ++depth;
    }
    capture(i, out);
    return depth <= 0;
}

void ParseEngine::skipChars(TextView set) { moveBy(rest().find_first_not_of(set.view())); }

void ParseEngine::skipChars4(char a, char b, char c, char d) {
    const char set[] = {a, b, c, d};
    skipChars({set, 4});
}

bool ParseEngine::seekCharBeforeStop(uint8_t stop, uint8_t target) {
    const char both[] = {char(target), char(stop)};
    moveBy(rest().find_first_of(std::string_view(both, 2)));
    return atEnd() || m_text.charAt(m_cursor) != target;
}

bool ParseEngine::seekPast(TextView text) {
    size_t at = rest().find(text.view());
    if (at == npos) return false;
    moveBy(at + text.size());
    return true;
}

bool ParseEngine::seekToNoCase(TextView text) {
    size_t at = findIgnoringCase(rest(), text);
    if (at == npos) return false;
    moveBy(at);
    return true;
}

bool ParseEngine::seekPastNoCase(TextView text) {
    if (!seekToNoCase(text)) return false;
    moveBy(text.size());
    return true;
}

bool ParseEngine::seekAndCopyNoCase(TextView text, StringBuffer& out) {
    size_t at = findIgnoringCase(rest(), text);
    if (at == npos) return false;
    capture(at + text.size(), out);
    return true;
}

}  // namespace quarvel
