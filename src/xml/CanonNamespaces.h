#pragma once

#include <deque>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/TextHash.h"
#include "xml/Scan.h"

namespace quarvel {

// The namespaces in scope while a document is walked, and those that the output already has in scope: a declaration is
// written where the two differ. Each look-up takes the same time, however deep the elements are nested.
class CanonNamespaces {
public:
    struct Prefix {
        std::string_view name;
        std::vector<std::string_view> declared;
        std::vector<std::string_view> written;
        size_t declaredBy = 0;  // the element that declared it last

        std::string_view uri() const { return declared.empty() ? std::string_view() : declared.back(); }
        bool mustBeWritten() const { return uri() != (written.empty() ? std::string_view() : written.back()); }
    };

    CanonNamespaces();
    Prefix& find(std::string_view name);
    template <class Visit>
    void forEach(Visit visit) {
        for (Prefix& prefix : m_prefixes) visit(prefix);
    }

    void enterElement() {
        m_elements.push_back(m_changes.size());
        ++m_element;
    }
    void leaveElement();
    // The views must last until the element is left. False for a prefix that the element has declared already.
    bool declare(Prefix& prefix, std::string_view uri);
    void markWritten(Prefix& prefix);

private:
    struct Change {
        Prefix* prefix;
        bool written;
    };
    std::deque<Prefix> m_prefixes;  // the first one is that of the default namespace
    std::unordered_map<std::string_view, Prefix*, TextHash> m_byName;
    std::vector<Change> m_changes;
    size_t m_element = 0;            // the number of the one entered last
    std::vector<size_t> m_elements;  // where the changes of each open element begin
};

}  // namespace quarvel
