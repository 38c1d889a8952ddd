/*
 * Keeps two stacks of URIs for each prefix, one of what the document declares and one of what the
 * output has. enterElement notes the length of the change list, declare and markWritten add to it,
 * and leaveElement undoes the changes behind that mark. Each enterElement therefore needs its own
 * leaveElement.
 */
#include "xml/CanonNamespaces.h"

namespace quarvel {

CanonNamespaces::CanonNamespaces() {
    m_prefixes.emplace_back();
    Prefix& xml = find("xml");  // in scope everywhere, and never declared
    xml.declared.push_back("http://www.w3.org/XML/1998/namespace");
    xml.written = xml.declared;
}

CanonNamespaces::Prefix& CanonNamespaces::find(std::string_view name) {
    if (name.empty()) return m_prefixes.front();
    Prefix*& known = m_byName[name];
    if (!known) {
        // A deque keeps its elements in place as it grows, so the pointers in the map and in the
        // changes stay valid.
        known = &m_prefixes.emplace_back();
        known->name = name;
    }
    return *known;
}

bool CanonNamespaces::declare(Prefix& prefix, std::string_view uri) {
    if (prefix.declaredBy == m_element) return false;
    prefix.declaredBy = m_element;
    prefix.declared.push_back(uri);
    m_changes.push_back({&prefix, false});
    return true;
}

void CanonNamespaces::markWritten(Prefix& prefix) {
    prefix.written.push_back(prefix.uri());
    m_changes.push_back({&prefix, true});
}

void CanonNamespaces::leaveElement() {
    for (; m_changes.size() > m_elements.back(); m_changes.pop_back()) {
        Change& change = m_changes.back();
        (change.written ? change.prefix->written : change.prefix->declared).pop_back();
    }
    m_elements.pop_back();
}

}  // namespace quarvel
