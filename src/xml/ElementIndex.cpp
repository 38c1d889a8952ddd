/*
 * Records where elements with an Id stand and builds a small document from one of them and the
 * tags around it. Calls of begin and end must nest as the elements do, and addId belongs between
 * them. end passes the mark of a needed element outwards, so the tags around it are kept.
 */
#include "xml/ElementIndex.h"

namespace quarvel {

void XmlElementIndex::begin(size_t start, size_t tagEnd) {
    m_elements.push_back({start, tagEnd, none, m_open, false});
    m_open = m_elements.size() - 1;
}

void XmlElementIndex::addId(std::string_view id) {
    const auto [known, isNew] = m_byId.try_emplace(std::string(id), m_open);
    // The same Id twice on one element does no harm; on two elements it makes the Id unusable.
    if (!isNew && known->second != m_open) known->second = several;
    m_elements[m_open].isNeeded = true;
}

void XmlElementIndex::end(size_t end) {
    const size_t around = m_elements[m_open].around;
    m_elements[m_open].end = end;
    if (!m_elements[m_open].isNeeded)
        m_elements.pop_back();  // all in it went before
    else if (around != none)
        m_elements[around].isNeeded = true;
    m_open = around;
}

bool XmlElementIndex::excerpt(std::string_view document, std::string_view id, std::string& out) const {
    const auto found = m_isComplete ? m_byId.find(std::string(id)) : m_byId.end();
    if (found == m_byId.end() || found->second == several) return false;
    std::vector<std::string_view> tags;
    const Element& element = m_elements[found->second];
    for (size_t at = element.around; at != none; at = m_elements[at].around)
        tags.push_back(document.substr(m_elements[at].start, m_elements[at].tagEnd - m_elements[at].start));
    out.clear();
    for (size_t i = tags.size(); i-- > 0;) out += tags[i];
    out += document.substr(element.start, element.end - element.start);
    // tags starts with the innermost, so the end tags come in the right order. "<a:b c='d'>" gives
    // "a:b".
    for (const std::string_view tag : tags)
        out.append("</").append(tag.substr(1, tag.find_first_of(" \t\r\n>") - 1)).append(">");
    return true;
}

}  // namespace quarvel
