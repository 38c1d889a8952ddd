// Xml: from one element to another.

#include "api/StringBuilder.h"
#include "xml/api/XmlWork.h"

namespace quarvel {

bool ClsXml::quarvelPath(TextView path, StringBuffer& out, LogBase& log) {
    out.clear();
    return onElement([&](TreeNode& from) {
        LogContextExitor context(log, "quarvelPath", log.isVerbose());
        StringBuffer command;
        TreeNode* node = XmlPath(m_indexes, log).findBeforeLast(from, path, command);
        if (!node) return false;
        switch (command.charAt(0)) {
            case 0:
                return true;
            case '*':
                if (log.isVerbose()) log.LogInfo("Return content.");
                return (node->copyDecodedContent(out), true);
            case '(': {
                std::string_view name = command.view().substr(1);
                name = name.substr(0, name.find(')'));
                if (log.isVerbose()) log.LogData("ReturnAttribute", name);
                if (node->getAttributeValue(name, out)) return true;
                if (log.isVerbose()) log.LogError("Attribute not found"), log.LogData("attrName", name);
                return false;
            }
            case '$':
                if (log.isVerbose()) log.LogInfo("Navigate.");
                return moveTo(node);
            default:
                if (log.isVerbose()) log.LogError("Invalid return command in Quarvel XML path.");
                return false;
        }
    });
}

bool ClsXml::QuarvelPath(const XString& path, XString& out) {
    MethodFrame frame(*this, "QuarvelPath", MethodFrame::brief);
    StringBuffer result;
    return quarvelPath(path, result, frame.log()) && out.takeUtf8Sb(result);
}

TreeNode* ClsXml::findChildByTagPath(TreeNode& from, TextView tagPath, LogBase& log) const {
    if (tagPath.view().find_first_of("|[") == std::string_view::npos) return from.getChildWithTag(tagPath);
    return XmlPath(m_indexes, log).find(from, tagPath);
}

TreeNode* ClsXml::findChildQuietly(TreeNode& from, TextView tagPath) const {
    LogNull none;
    return findChildByTagPath(from, trimmed(tagPath), none);
}

ClsXml::TagPlace ClsXml::splitTagPath(TreeNode& from, TextView tagPath) const {
    LogNull none;
    std::string_view path = tagPath;
    if (!path.empty() && isBlank(path.back())) path = trimmed(path);
    if (path.ends_with(']')) return {findChildByTagPath(from, path, none), {}, true};
    size_t bar = path.rfind('|');
    if (bar == std::string_view::npos) return {&from, path, false};
    return {findChildByTagPath(from, path.substr(0, bar), none), path.substr(bar + 1), false};
}

// Each member is there twice: one gives another handle, the other moves this one.

Ref<ClsXml> ClsXml::FirstChild() { return handleFrom("FirstChild", &TreeNode::getFirstChild); }
bool ClsXml::FirstChild2() { return moveFrom("FirstChild2", &TreeNode::getFirstChild); }
Ref<ClsXml> ClsXml::LastChild() { return handleFrom("LastChild", &TreeNode::getLastChild); }
bool ClsXml::LastChild2() { return moveFrom("LastChild2", &TreeNode::getLastChild); }
Ref<ClsXml> ClsXml::NextSibling() { return handleFrom("NextSibling", &TreeNode::getNextSibling); }
bool ClsXml::NextSibling2() { return moveFrom("NextSibling2", &TreeNode::getNextSibling); }
Ref<ClsXml> ClsXml::PreviousSibling() { return handleFrom("PreviousSibling", &TreeNode::getPrevSibling); }
bool ClsXml::PreviousSibling2() { return moveFrom("PreviousSibling2", &TreeNode::getPrevSibling); }
Ref<ClsXml> ClsXml::GetParent() { return handleFrom("GetParent", &TreeNode::getParent); }
bool ClsXml::GetParent2() { return moveFrom("GetParent2", &TreeNode::getParent); }
Ref<ClsXml> ClsXml::GetRoot() { return handleFrom("GetRoot", &TreeNode::getTreeRoot); }
void ClsXml::GetRoot2() { moveFrom("GetRoot2", &TreeNode::getTreeRoot); }

Ref<ClsXml> ClsXml::GetSelf() {
    return handleFrom("GetSelf", [](TreeNode& node) { return &node; });
}

Ref<ClsXml> ClsXml::getChildUtf8(int index) {
    return onElement([&](TreeNode& node) { return handleOn(node.getChild(index)); });
}
Ref<ClsXml> ClsXml::GetChild(int index) {
    return handleFrom("GetChild", [&](TreeNode& node) { return node.getChild(index); });
}
bool ClsXml::moveToChild(int index) {
    return onElement([&](TreeNode& node) { return moveTo(node.getChild(index)); });
}
bool ClsXml::GetChild2(int index) {
    return moveFrom("GetChild2", [&](TreeNode& node) { return node.getChild(index); });
}
bool ClsXml::moveToParent() {
    return onElement([&](TreeNode& node) { return moveTo(node.getParent()); });
}

Ref<ClsXml> ClsXml::findChildUtf8(TextView tagPath) {
    return onElement([&](TreeNode& node) { return handleOn(findChildQuietly(node, tagPath)); });
}
Ref<ClsXml> ClsXml::GetChildWithTag(const XString& tagPath) {
    return handleFrom("GetChildWithTag", [&](TreeNode& node) { return findChildQuietly(node, tagPath); });
}
Ref<ClsXml> ClsXml::FindChild(const XString& tagPath) {
    return handleFrom("FindChild", [&](TreeNode& node) { return findChildQuietly(node, tagPath); });
}
bool ClsXml::moveToChildByTagPath(TextView tagPath) {
    return onElement([&](TreeNode& node) { return moveTo(findChildQuietly(node, tagPath)); });
}
bool ClsXml::FindChild2(const XString& tagPath) {
    return moveFrom("FindChild2", [&](TreeNode& node) { return findChildQuietly(node, tagPath); });
}

Ref<ClsXml> ClsXml::getNthChildWithTagUtf8(TextView tagPath, int index) {
    return onElement([&](TreeNode& node) {
        TagPlace place = splitTagPath(node, tagPath);
        return handleOn(place.hasTag() ? place.node->getNthChildWithTag(place.tag, index) : place.node);
    });
}
Ref<ClsXml> ClsXml::GetNthChildWithTag(const XString& tagPath, int index) {
    MethodFrame frame(*this, "GetNthChildWithTag", MethodFrame::brief);
    return getNthChildWithTagUtf8(tagPath, index);
}
bool ClsXml::GetNthChildWithTag2(const XString& tag, int index) {
    return moveFrom("GetNthChildWithTag2", [&](TreeNode& node) { return node.getNthChildWithTag(tag, index); });
}

Ref<ClsXml> ClsXml::GetChildExact(const XString& tag, const XString& content) {
    return handleFrom("GetChildExact",
                      [&](TreeNode& node) { return node.getNthChildWithTagAndContent(tag, content, 0); });
}
Ref<ClsXml> ClsXml::GetChildWithContent(const XString& content) {
    return handleFrom("GetChildWithContent", [&](TreeNode& node) { return node.getNthChildWithContent(content, 0); });
}

Ref<ClsXml> ClsXml::getChildWithAttrUtf8(TextView tagPath, TextView name, TextView value) {
    return onElement([&](TreeNode& node) -> Ref<ClsXml> {
        TagPlace place = splitTagPath(node, tagPath);
        if (place.hasTag()) return handleOn(place.node->getChildWithTagAndAttr(place.tag, name, value));
        return place.node && place.node->hasAttrWithValue(name, value) ? handleOn(place.node) : nullptr;
    });
}
Ref<ClsXml> ClsXml::GetChildWithAttr(const XString& tagPath, const XString& name, const XString& value) {
    MethodFrame frame(*this, "GetChildWithAttr", MethodFrame::brief);
    return getChildWithAttrUtf8(tagPath, name, value);
}

Ref<ClsXml> ClsXml::FindNextRecord(const XString& tagPath, const XString& contentPattern) {
    return handleFrom("FindNextRecord", [&](TreeNode& node) -> TreeNode* {
        TagPlace place = splitTagPath(node, tagPath);
        return place.hasTag() ? place.node->findSiblingWithChildContent(place.tag, contentPattern) : nullptr;
    });
}

// The state holds an index for each level that the walk is in, and behind them that of the child to visit next.
bool ClsXml::NextInTraversal2(ClsStringBuilder& state) {
    MethodFrame frame(*this, "NextInTraversal2", MethodFrame::brief);
    XString place = state.copy();
    const bool found = onElement([&](TreeNode& start) {
        StringBuffer& text = place.getUtf8SbRw();
        if (text.isEmpty()) {
            if (!start.getFirstChild()) return false;
            text.setString("0|0");
            return moveTo(start.getFirstChild());
        }
        for (TreeNode* node = &start;;) {
            size_t bar = text.view().rfind('|');
            size_t last = bar == std::string_view::npos ? 0 : bar + 1;
            if (TreeNode* child = node->getChild(StringBuffer(text.view().substr(last)).intValue())) {
                text.append("|0");
                return moveTo(child);
            }
            text.truncateTo(last == 0 ? 0 : bar);
            if (text.isEmpty()) {
                moveTo(node);
                return false;
            }
            bar = text.view().rfind('|');
            last = bar == std::string_view::npos ? 0 : bar + 1;
            int next = StringBuffer(text.view().substr(last)).intValue() + 1;
            text.truncateTo(last);
            text.appendInt(next);
            TreeNode* parent = node->getParent();
            if (!parent) {
                moveTo(node);
                frame.log().LogInfo("cannot move up from root.");
                return false;
            }
            node = parent;
        }
    });
    state.replace(place);
    return found;
}

}  // namespace quarvel
