#pragma once

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

// A cursor that moves forward through a text. Captures append what they pass over to their output and leave
// the cursor at the byte that stopped them, or at the end; no operation moves it beyond.
class ParseEngine {
public:
    ParseEngine() = default;
    explicit ParseEngine(const DataBuffer& data) { m_text.appendDataBuffer(data); }
    explicit ParseEngine(TextView text) { m_text.append(text); }

    // Replaces the text, which may be part of the old one, and starts over.
    void setString(TextView text);
    void setStringSb(const StringBuffer& text) { setString(text); }
    bool appendString(TextView text) { return !text.isNone() && m_text.append(text); }
    bool appendBytes(const void* bytes, size_t count) { return bytes && count && m_text.appendN(bytes, count); }

    bool atEnd() const { return m_cursor >= m_text.getSize(); }
    uint8_t nextChar() { return atEnd() ? 0 : m_text.charAt(m_cursor++); }
    size_t cursor() const { return m_cursor; }
    std::string_view rest() const { return m_text.view().substr(m_cursor); }

    bool captureUnsignedInt(int& out);
    void captureToNextChar(uint8_t c, StringBuffer& out) { capture(rest().find(char(c)), out); }
    // The count of bytes copied. No stop bytes at all copy nothing.
    size_t captureToNextAnyChar(TextView set, StringBuffer& out);
    void captureToNextOf2(char a, char b, StringBuffer& out) { captureToAny({a, b}, out); }
    void captureToNextOf4(char a, char b, char c, char d, StringBuffer& out) { captureToAny({a, b, c, d}, out); }
    void captureToNextOf5(char a, char b, char c, char d, char e, StringBuffer& out) {
        captureToAny({a, b, c, d, e}, out);
    }
    void captureToNextOf7(char a, char b, char c, char d, char e, char f, char g, StringBuffer& out) {
        captureToAny({a, b, c, d, e, f, g}, out);
    }
    // A stop byte directly after a backslash does not stop.
    void captureToNextUnescapedAnyChar(TextView set, StringBuffer& out);
    // A backslash makes the next byte ordinary, another backslash too.
    void captureToNextCharEscaped(uint8_t c, StringBuffer& out);
    // Single and double quotes hide the byte. When it stands only in quotes, they are taken for ordinary text.
    void captureToNextUnquotedChar(uint8_t c, StringBuffer& out);
    // The same for text with Japanese double-byte runs (ISO-2022-JP), in which quotes mean nothing.
    void captureToNextUnquotedCharJis(uint8_t c, StringBuffer& out);
    // Copies through the byte that closes what is open; false when the text ends before.
    bool captureBalanced(uint8_t open, uint8_t close, int depth, StringBuffer& out);

    void skipChars(TextView set);
    void skipChars4(char a, char b, char c, char d);
    void skipToChar(uint8_t c) { moveBy(rest().find(char(c))); }
    // Moves to the target; true when a stop byte or the end came first, and the cursor is there.
    bool seekCharBeforeStop(uint8_t stop, uint8_t target);
    // Without the text, these are false and the cursor stays.
    bool seekPast(TextView text);
    bool seekPastNoCase(TextView text);
    bool seekToNoCase(TextView text);
    bool seekAndCopyNoCase(TextView text, StringBuffer& out);

    void removeCharFromCursor(uint8_t c) { m_text.removeCharFrom(c, m_cursor); }

private:
    void moveBy(size_t count) { m_cursor += count < rest().size() ? count : rest().size(); }
    void capture(size_t count, StringBuffer& out) {
        out.append(rest().substr(0, count));
        moveBy(count);
    }
    void captureToAny(std::initializer_list<char> set, StringBuffer& out) {
        capture(rest().find_first_of(std::string_view(set.begin(), set.size())), out);
    }

    StringBuffer m_text;
    size_t m_cursor = 0;
};

}  // namespace quarvel
