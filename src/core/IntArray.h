#pragma once

#include <cstdint>
#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

// A growable array of integers. Reading outside gives 0.
class ExtIntArray {
public:
    bool reserve(int capacity) { return (capacity > 0 ? m_values.reserve(size_t(capacity)) : void(), true); }
    int getSize() const { return int(m_values.size()); }
    bool append(int value) { return (m_values.push_back(value), true); }
    // These fill up with zeros to the index.
    bool setAt(int index, int value);
    bool addAt(int index, int value) { return setAt(index, int(uint32_t(elementAt(index)) + uint32_t(value))); }
    int elementAt(int index) const { return has(index) ? m_values[size_t(index)] : 0; }
    int lastElement() const { return m_values.empty() ? 0 : m_values.back(); }
    int popLast();
    void removeAt(int index) {
        if (has(index)) m_values.erase(m_values.begin() + index);
    }
    void removeAllOf(int value) { std::erase(m_values, value); }
    int findValue(int value) const { return findValueFrom(value, 0); }  // -1 when absent
    int findValueFrom(int value, int start) const;
    void clear() { m_values.clear(); }
    bool copyFrom(const ExtIntArray& other) { return (m_values = other.m_values, true); }
    // Decimal numbers between delimiters; a part without digits is 0.
    void loadDelimited(TextView text, uint8_t delimiter);
    void toDelimited(StringBuffer& out, uint8_t delimiter) const;

    auto begin() const { return m_values.begin(); }
    auto end() const { return m_values.end(); }

private:
    bool has(int index) const { return index >= 0 && index < getSize(); }

    std::vector<int> m_values;
};

// An integer with a text.
struct IntStr {
    int value = 0;
    StringBuffer text;
};

}  // namespace quarvel
