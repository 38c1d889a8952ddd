#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/TextHash.h"
#include "xml/Scan.h"

namespace quarvel {

// What the declarations in a document itself say about its attributes and entities. What stands outside the document
// is never read.
class _qvXmlDtd {
public:
    struct DefaultAttribute {
        std::string name;
        std::string value;  // as declared
    };

    // Reads the document type declaration at or behind a position, and gives the one behind it, or notFound.
    size_t loadDtd(std::string_view text, size_t at, LogBase& log);

    // Adds the attributes that the element has by default and its tag lacks. The views last as long as this object.
    bool getDefaultAttrs(XmlTag& tag, LogBase& log);
    // Whether blanks around and between the words of an attribute's value mean nothing.
    bool isTokenized(std::string_view element, std::string_view attribute) const;

    // An entity's text, which may hold markup and further references. Each entity that is entered is left again; in
    // between it can't be entered. Null, and the reason in the log, when there is none or it would grow too large.
    const std::string* enterEntity(std::string_view name, LogBase& log);
    void leaveEntity() { m_active.pop_back(); }

    // How much the declarations have given so far: what changes this number is not the document's own text.
    size_t grown() const { return m_grown; }

    // Appends the value that an attribute has, written like this in its tag.
    bool appendValue(std::string_view written, bool tokenized, std::string& out, LogBase& log);

private:
    template <class T>
    using Named = std::unordered_map<std::string, T, TextHash, std::equal_to<>>;
    struct Element {
        Named<bool> tokenized;  // of all declared attributes
        std::vector<DefaultAttribute> defaults;
    };
    class Reader;

    const std::string* enter(const Named<std::string>& entities, std::string_view name, LogBase& log);
    bool grow(size_t count, LogBase& log);
    bool appendWritten(std::string_view written, bool inEntity, std::string& out, LogBase& log);

    Named<Element> m_elements;
    Named<std::string> m_entities, m_parameterEntities;
    std::vector<std::string_view> m_active;
    size_t m_grown = 0;
};

// The character that a name like "#65" or "#x41" refers to, appended in UTF-8. False when there is no such character.
bool appendReferredCharacter(std::string_view name, std::string& out);
// The character of a predefined entity ("amp"), or 0.
char predefinedEntity(std::string_view name);

}  // namespace quarvel
