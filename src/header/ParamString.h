#pragma once

#include <string>
#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

// A header value whose quoted strings are put aside, so that ";" and "=" part what is left. In the marked text
// "<[[0]]>" stands for the first of them.
class ParamString {
public:
    // With handleEscapes, \" is a double quote inside a string; other backslashes stay. Text beyond 100 million
    // bytes is not taken.
    void setString(TextView text, bool handleEscapes);
    const char* getString() const { return m_marked.getString(); }
    std::string_view view() const { return m_marked.view(); }
    const StringBuffer* getParam(int index) const;  // null outside
    // A part of the marked text as it was, without quotes. Behind a string that it begins with nothing counts.
    std::string original(std::string_view part) const;
    // Appends text for a place between double quotes, from which setString reads it back. Line ends go, and
    // backslashes where they would take away the meaning of a quote.
    static void appendEscaped(std::string_view text, StringBuffer& out);

private:
    StringBuffer m_marked;
    std::vector<StringBuffer> m_strings;
};

}  // namespace quarvel
