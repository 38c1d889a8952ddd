// Sorts the children of an element.

#include <algorithm>

#include "core/Ascii.h"
#include "core/StringBuffer.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

struct ByText {
    bool ascending, caseInsensitive;
    bool operator()(std::string_view a, std::string_view b) const {
        int order = caseInsensitive ? compareIgnoringCase(a, b) : a.compare(b);
        return ascending ? order < 0 : order > 0;
    }
};
struct ByNumber {
    bool ascending;
    bool operator()(int64_t a, int64_t b) const { return ascending ? a < b : b < a; }
};

std::string_view attributeOf(const TreeNode& node, TextView name) {
    std::string_view value;
    if (node.attributes()) node.attributes()->find(name, value);
    return value;
}

}  // namespace

// The key of a child is read once. Children without one stay where they are, and the others are sorted around them.
template <class GetKey, class Before>
void TreeNode::sortChildren(GetKey getKey, Before before) {
    using Key = typename decltype(getKey(*this))::value_type;
    std::vector<std::pair<Key, TreeNode*>> keyed;
    std::vector<size_t> places;
    for (size_t i = 0; i < size_t(getNumChildren()); ++i) {
        TreeNode* child = (*m_children)[i];
        if (auto key = getKey(*child)) {
            keyed.emplace_back(*key, child);
            places.push_back(i);
        }
    }
    std::stable_sort(keyed.begin(), keyed.end(), [&](auto& a, auto& b) { return before(a.first, b.first); });
    for (size_t i = 0; i < keyed.size(); ++i) (*m_children)[places[i]] = keyed[i].second;
    relinkSiblings();
}

using Text = std::optional<std::string_view>;
using Number = std::optional<int64_t>;

void TreeNode::sortByTag(bool ascending, bool caseInsensitive) {
    sortChildren([](const TreeNode& child) { return Text(child.getTag()); }, ByText{ascending, caseInsensitive});
}
void TreeNode::sortByContent(bool ascending, bool caseInsensitive) {
    sortChildren([](const TreeNode& child) { return Text(child.getContentPtr()); }, ByText{ascending, caseInsensitive});
}
void TreeNode::sortByAttribute(TextView name, bool ascending, bool caseInsensitive) {
    sortChildren([&](const TreeNode& child) { return Text(attributeOf(child, name)); },
                 ByText{ascending, caseInsensitive});
}
// Stored programs rely on it that this one puts the largest first when it is told to ascend.
void TreeNode::sortByAttributeInt(TextView name, bool ascending) {
    sortChildren([&](const TreeNode& child) { return Number(StringBuffer(attributeOf(child, name)).int64Value()); },
                 ByNumber{!ascending});
}
void TreeNode::sortRecordsByContent(TextView childTag, bool ascending, bool caseInsensitive) {
    sortChildren(
        [&](const TreeNode& child) {
            TreeNode* record = child.getChildWithTag(childTag);
            return record ? Text(record->getContentPtr()) : Text();
        },
        ByText{ascending, caseInsensitive});
}
void TreeNode::sortRecordsByContentInt(TextView childTag, bool ascending) {
    sortChildren(
        [&](const TreeNode& child) {
            TreeNode* record = child.getChildWithTag(childTag);
            return record ? Number(record->getContentInt()) : Number();
        },
        ByNumber{ascending});
}
void TreeNode::sortRecordsByAttribute(TextView childTag, TextView name, bool ascending, bool caseInsensitive) {
    sortChildren(
        [&](const TreeNode& child) {
            TreeNode* record = child.getChildWithTag(childTag);
            return record ? Text(attributeOf(*record, name)) : Text();
        },
        ByText{ascending, caseInsensitive});
}

}  // namespace quarvel
