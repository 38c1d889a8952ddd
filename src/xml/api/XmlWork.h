#pragma once

#include <functional>

#include "core/Ascii.h"
#include "xml/TreeNode.h"
#include "xml/api/Xml.h"

// How the members of ClsXml reach their element: for the sources of that class only.

namespace quarvel {

// Does something with the element while neither handle nor document can change under it.
template <class Work>
auto ClsXml::onElement(Work work) {
    CritSecExitor lock(*this);
    XmlHandle::Access element(m_element);
    return work(*element);
}

// The same in the frame of an API method.
template <class Work>
auto ClsXml::inMethod(TextView method, Work work) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    return onElement(work);
}

// The same with the element of another handle, which may be on the same one. Moves are when parts of the documents
// change places.
template <class Work>
auto ClsXml::onElements(ClsXml& other, Work work, bool moves) {
    CritSecPairExitor locks(*this, other);
    XmlHandle::PairAccess elements(m_element, other.m_element);
    if (moves) elements.unite();
    return work(elements.first, elements.second);
}

// A member that finds an element gives a handle on it, or moves this one there.
template <class Find>
Ref<ClsXml> ClsXml::handleFrom(TextView method, Find find) {
    return inMethod(method, [&](TreeNode& node) { return handleOn(std::invoke(find, node)); });
}
template <class Find>
bool ClsXml::moveFrom(TextView method, Find find) {
    return inMethod(method, [&](TreeNode& node) { return moveTo(std::invoke(find, node)); });
}

// A search that starts behind the element of another handle, if there is one.
template <class Search>
auto ClsXml::searchAfter(ClsXml* after, Search search) {
    if (after) return onElements(*after, [&](TreeNode& node, TreeNode& last) { return search(node, &last); });
    return onElement([&](TreeNode& node) { return search(node, nullptr); });
}

// Works on what a path leads to; without that, gives what is false or nothing.
template <class Work>
auto ClsXml::atPath(TextView tagPath, Work work) {
    return onElement([&](TreeNode& node) {
        LogNull none;
        TreeNode* found = XmlPath(m_indexes, none).find(node, tagPath);
        return found ? work(*found) : decltype(work(node))();
    });
}

inline std::string_view trimmed(TextView padded) {
    std::string_view text = padded;
    while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
    while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
    return text;
}

}  // namespace quarvel
