#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/TextHash.h"

namespace quarvel {

// Where the elements stand that have an Id, in a document of which many are canonicalized one by one. XmlCanon fills it
// on its first way through the document, and so finds the same elements as it would each time.
class XmlElementIndex {
public:
    // The element alone, in the tags that are around it: all that its canonical form depends on. False where only the
    // whole document tells: before it was read to its end, with a DTD, and for an Id that no element has, or several.
    bool excerpt(std::string_view document, std::string_view id, std::string& out) const;
    bool isComplete() const { return m_isComplete; }

    void clear() { *this = {}; }
    void begin(size_t start, size_t tagEnd);
    void addId(std::string_view id);  // of the element that began last
    void end(size_t end);
    void complete() { m_isComplete = true; }

private:
    static constexpr size_t none = size_t(-1), several = size_t(-2);
    struct Element {
        size_t start, tagEnd, end;
        size_t around;
        bool isNeeded;  // it has an Id, or one in it has
    };
    std::vector<Element> m_elements;
    size_t m_open = none;  // the innermost
    std::unordered_map<std::string, size_t, TextHash> m_byId;
    bool m_isComplete = false;
};

}  // namespace quarvel
