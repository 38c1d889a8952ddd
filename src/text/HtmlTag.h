#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <vector>

namespace quarvel {

class StringBuffer;

// A tag of an HTML text, taken apart as browsers do it, but for the quotes and backslashes that some programs leave
// around a value. What it gives are views of that text. An object serves one tag after the other.
//
//     HtmlTag tag;
//     for (size_t at = 0; (at = HtmlTag::find(html, at)) != html.npos;) {
//         size_t end = tag.read(html, at);
//         …
//     }
class HtmlTag {
public:
    struct Attribute {
        std::string_view name, value;
        bool hasValue;
    };

    // The next "<" that begins a tag, a comment or a declaration; before a blank, "=" or "," it is text.
    static size_t find(std::string_view html, size_t start);

    // Reads the tag at a "<". Gives where the text goes on behind it, or npos for one that doesn't end.
    size_t read(std::string_view html, size_t start);

    std::string_view name;  // as it is written
    bool isEnd = false;     // </name>
    bool isEmpty = false;   // <name/>
    std::vector<Attribute> attributes;

    bool is(std::string_view tagName) const;                  // in any letter case
    const Attribute* find(std::string_view attribute) const;  // the first of that name, in any letter case; or null
    // The value as text, trimmed and with its references decoded; empty without one.
    std::string value(std::string_view attribute) const;

    // Changes, for a tag that is written anew
    void set(std::string_view attribute, std::string_view text);  // escapes it
    void remove(std::string_view attribute);
    void write(StringBuffer& out) const;

private:
    std::deque<std::string> m_own;  // values that were set
};

}  // namespace quarvel
