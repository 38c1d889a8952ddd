#pragma once

#include <cstdint>
#include <initializer_list>

#include "core/StringBuffer.h"

namespace quarvel {

// Short texts by a pattern. A specification is "%", a width, and s (text), d, u, b or w (decimal) or x or X
// (hexadecimal). The width is a maximum for every one of them, and with a "0" in front also a minimum for
// numbers: "%02d" of 7 is 07, and "%2d" of 123 is 12. There is no way to write a "%".
class FormatValue {
public:
    FormatValue(TextView text) : m_text(text) {}
    FormatValue(const char* text) : m_text(text) {}
    FormatValue(const StringBuffer& text) : m_text(text) {}
    template <class Number>
    requires std::is_integral_v<Number> FormatValue(Number number) : m_number(int64_t(number)), m_isNumber(true) {}

    // The value as the conversion character asks; false when it is none.
    bool write(char conversion, StringBuffer& out) const;
    bool isNumber() const { return m_isNumber; }

private:
    TextView m_text;
    int64_t m_number = 0;
    bool m_isNumber = false;
};

void formatValues(StringBuffer& out, TextView format, std::initializer_list<FormatValue> values);

template <class... Values>
void formatToSb(StringBuffer& out, TextView format, const Values&... values) {
    formatValues(out, format, {FormatValue(values)...});
}
// Cuts at the buffer's size and always closes with a zero byte.
template <class... Values>
void formatToBuf(char* out, size_t size, TextView format, const Values&... values) {
    if (!out || size == 0) return;
    StringBuffer text;
    formatToSb(text, format, values...);
    size_t count = text.getSize() < size ? text.getSize() : size - 1;
    std::memcpy(out, text.getString(), count);
    out[count] = 0;
}

// Reads a text by a pattern. White space in the pattern skips any in the text, "%" and a width and s, d, u, b, x
// or o store a value, any other byte must stand there. A text ends at white space, or is as long as the width.
class ScanTarget {
public:
    ScanTarget(StringBuffer& text) : m_text(&text) {}
    ScanTarget(int32_t& number) : m_number(&number), m_size(4) {}
    ScanTarget(uint32_t& number) : m_number(&number), m_size(4) {}
    ScanTarget(uint16_t& number) : m_number(&number), m_size(2) {}
    ScanTarget(uint8_t& number) : m_number(&number), m_size(1) {}

    StringBuffer* text() const { return m_text; }
    void store(uint32_t value) const {
        if (m_number) std::memcpy(m_number, &value, m_size);  // the low bytes come first
    }

private:
    StringBuffer* m_text = nullptr;
    void* m_number = nullptr;
    size_t m_size = 0;
};

// How many values were stored before something did not fit.
int scanValues(TextView text, TextView format, std::initializer_list<ScanTarget> targets);

template <class... Targets>
int scanString(TextView text, TextView format, Targets&... targets) {
    return scanValues(text, format, {ScanTarget(targets)...});
}

}  // namespace quarvel
