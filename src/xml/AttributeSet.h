#pragma once

#include <set>

#include "core/StringBuffer.h"
#include "xml/NodeText.h"

namespace quarvel {

class TextWriter;

// The names of the entities that a document type declares. They are read when the first one is asked for.
class EntityNames {
public:
    explicit EntityNames(std::string_view doctype) : m_unread(doctype) {}
    bool contains(std::string_view name);

private:
    std::string_view m_unread;
    std::set<std::string_view> m_names;
};

// Names with values, in order. A name may be there twice; the first one is found.
class AttributeSet {
public:
    // A pair of views, which last until the set changes.
    struct Pair {
        std::string_view name, value;
    };

    bool uniqueNames = false;     // a new attribute takes the place of others of its name
    bool lowercaseNames = false;  // names are stored in small letters

    // An attribute without a name is none.
    void addAttribute(TextView name, TextView value);
    bool removeAttribute(TextView name);  // every one of that name
    void clear() { m_text.clear(); }

    // Passes over the attributes in order: for (Pair pair; next(position, pair);)
    bool next(size_t& position, Pair& out) const;
    bool find(TextView name, std::string_view& value) const;
    int getNumAttributes() const;
    // A name may begin with "*:", for any prefix or none; "*" in the pattern stands for any text.
    bool hasAttrMatching(TextView name, bool caseSensitive, TextView valuePattern) const;
    // References to these entities stay references.
    void emitAttributes(TextWriter& out, EntityNames* entities = nullptr) const;

private:
    // One after the other: the sizes of name and value, in four bytes each, and their text.
    NodeText m_text;
};

// The name without what names of elements and attributes can't have. The buffer is for one that has such.
std::string_view cleanXmlName(TextView name, StringBuffer& buffer);

}  // namespace quarvel
