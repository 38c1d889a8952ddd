#include "xml/XmlPath.h"

#include "core/Ascii.h"
#include "core/Format.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr TextView noSuchChild = "No child with this tag.";

}  // namespace

void XmlPath::logData(TextView tag, TextView value) {
    if (m_log.isVerbose()) m_log.LogData(tag, value);
}

TreeNode* XmlPath::foundOr(TreeNode* node, TextView message) {
    if (!node && m_log.isVerbose()) m_log.LogError(message);
    return node;
}

TreeNode* XmlPath::walk(TreeNode& from, std::string_view path, bool make, StringBuffer* lastStep) {
    LogContextExitor context(m_log, "navigatePath", m_log.isVerbose());
    logData("path", path);
    if (lastStep) lastStep->clear();

    TreeNode* node = &from;
    while (node && !path.empty()) {
        size_t end = path.find('|');
        std::string_view step = path.substr(0, end);
        if (end == npos && lastStep) {
            lastStep->setString(step);
            break;
        }
        path.remove_prefix(end == npos ? path.size() : end + 1);
        if (step.empty()) continue;
        logData("cmd", step);
        node = take(*node, step, make);
    }
    return node;
}

TreeNode* XmlPath::take(TreeNode& from, std::string_view step, bool make) {
    if (step == "..") return foundOr(from.getParent(), "no parent element.");
    if (step == "++") return foundOr(from.getNextSibling(), "no next sibling.");
    if (step == "--") return foundOr(from.getPrevSibling(), "no previous sibling.");
    if (step.starts_with("/T/"))
        return foundOr(from.searchTag(nullptr, step.substr(3)), "No descendent with this tag.");
    if (step.starts_with("/C/")) return searchContent(from, step.substr(3));
    if (step.starts_with("/A/")) return searchAttribute(from, step);
    if (step.find('[') != npos) return takeIndexed(from, step, make);
    if (step.find('{') != npos) return takeContent(from, step);
    if (isDigit(step[0])) return foundOr(from.getChild(StringBuffer(step).intValue()), noSuchChild);
    return takeNumber(from, step, 0, make);
}

TreeNode* XmlPath::searchContent(TreeNode& from, std::string_view tagAndPattern) {
    size_t comma = tagAndPattern.find(',');
    std::string_view tag = tagAndPattern.substr(0, comma);
    m_content.setString(comma == npos ? std::string_view() : tagAndPattern.substr(comma + 1));
    logData("tag", tag);
    logData("content", m_content);
    return foundOr(from.searchTagContent(nullptr, tag, m_content), "No descendent with this tag and content.");
}

TreeNode* XmlPath::searchAttribute(TreeNode& from, std::string_view step) {
    size_t first = step.find(','), second = first == npos ? npos : step.find(',', first + 1);
    if (second == npos) {
        m_log.LogData("InvalidCmd", step);
        return nullptr;
    }
    std::string_view tag = step.substr(3, first - 3), name = step.substr(first + 1, second - first - 1),
                     value = step.substr(second + 1);
    logData("tag", tag);
    logData("attrName", name);
    logData("attrValue", value);
    return foundOr(from.searchAttribute(nullptr, tag, name, true, value),
                   "No descendent with this tag and attribute + value.");
}

TreeNode* XmlPath::takeIndexed(TreeNode& from, std::string_view step, bool make) {
    size_t bracket = step.find('[');
    StringBuffer tag(step.substr(0, bracket));
    tag.trim();
    std::string_view word = step.substr(bracket + 1);
    int index = 0;
    bool append = false;
    switch (word.empty() ? 0 : word[0]) {
        case 'i':
        case 'I':
            index = m_indexes.i;
            break;
        case 'j':
        case 'J':
            index = m_indexes.j;
            break;
        case 'k':
        case 'K':
            index = m_indexes.k;
            break;
        case '*':
            append = true;
            break;
        default:
            if (scanString(TextView(word), "%d", index) != 1) return foundOr(nullptr, "Invalid array index.");
    }
    logData("cmdWithoutIndex", tag);
    if (m_log.isVerbose()) m_log.LogDataLong("idx", index);
    if (!make && (append || index >= from.getNumChildren())) return nullptr;
    if (tag.isEmpty()) return foundOr(from.getChild(index), noSuchChild);
    return takeNumber(from, tag.view(), index, make);
}

// The child of this tag and number, or one that is made, wherever that leaves it.
TreeNode* XmlPath::takeNumber(TreeNode& from, std::string_view tag, int index, bool make) {
    TreeNode* child = from.getNthChildWithTag(tag, index);
    if (child || !make) return foundOr(child, noSuchChild);
    StringBuffer cleaned;  // one that was made before is called so
    if (std::string_view stored = cleanXmlName(tag, cleaned); stored != tag && tag.find(',') == npos)
        if ((child = from.getNthChildWithTag(stored, index))) return child;
    return TreeNode::newChild(from, tag, "");
}

TreeNode* XmlPath::takeContent(TreeNode& from, std::string_view step) {
    size_t open = step.find('{'), close = step.find('}', open);
    if (close != npos) m_content.setString(step.substr(open + 1, close - open - 1));
    logData("cmdWithoutContent", step.substr(0, open));
    logData("cmdContent", m_content);
    return foundOr(from.getNthChildWithContent(m_content, 0), "No child with this content.");
}

}  // namespace quarvel
