#include "xml/TreeNode.h"

#include <algorithm>
#include <atomic>

#include "core/Ascii.h"
#include "core/Wildcard.h"
#include "xml/LevelWalk.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

uint32_t nextSerial() {
    static std::atomic<uint32_t> last{0};
    return ++last;
}

}  // namespace

TreeInfo::TreeInfo(TreeNode& root) : serial(nextSerial()), m_root(&root) {}

TreeInfo::~TreeInfo() {
    if (m_root) TreeNode::freeTree(m_root);
}

void TreeInfo::forgetPlaces() {
    m_lastSearch.reset();
    forgetTags();
}

// When the last ones go, so does the document. One that never had any belongs to someone else.
void TreeInfo::giveUpReferences(int count) {
    if (count == 0) return;
    m_refCount -= count;
    if (m_refCount == 0) delete this;
}

// Documents

std::unique_ptr<TreeInfo> TreeNode::createRoot(TextView tag) {
    std::unique_ptr<TreeInfo> document(new TreeInfo(*new TreeNode));
    document->m_root->m_document = document.get();
    document->m_root->setTag(tag);
    return document;
}

std::unique_ptr<TreeInfo> TreeNode::createRootWithContent(TextView tag, TextView content) {
    auto document = createRoot(tag);
    document->root().setContent(content);
    return document;
}

bool TreeNode::getDeclared(TextView name, StringBuffer& out) const {
    std::string_view value;
    bool found = m_document->declaration.find(name, value);
    out.setString(value);
    return found;
}

void TreeNode::setDeclared(TextView name, TextView value) {
    ensureVersion();
    m_document->declaration.removeAttribute(name);
    if (!value.isNone()) m_document->declaration.addAttribute(name, value);
}

void TreeNode::ensureVersion() {
    std::string_view version;
    if (!m_document->declaration.find("version", version)) m_document->declaration.addAttribute("version", "1.0");
}

void TreeNode::setEncodingIfAbsent(TextView charset) {
    std::string_view declared;
    if (!m_document->declaration.find("encoding", declared)) setEncoding(charset);
}

void TreeNode::addStyleSheet(TextView text) {
    StringBuffer entry(text);
    entry.trim();
    m_document->styleSheets.emplace_back(entry.view());
}

int TreeNode::removeStyleSheets(TextView name, TextView value) {
    std::string pattern;
    if (name.view() != "*") pattern = name;
    if (value.view() != "*")
        pattern.append("=\"").append(value.view()).append("\"");
    else if (!pattern.empty())
        pattern += '=';
    return int(
        std::erase_if(m_document->styleSheets, [&](const std::string& entry) { return entry.find(pattern) != npos; }));
}

// Links between elements

int TreeNode::indexInParent() const {
    if (!m_parent) return 0;
    const ChildList& all = *m_parent->m_children;
    // Its old slot, or the one beside a neighbour's, unless many have come or gone in between.
    for (uint32_t slot :
         {uint32_t(m_slot), m_previous ? m_previous->m_slot + 1u : 0u, m_next ? m_next->m_slot - 1u : 0u})
        if (all.isAt(slot, this)) return int(all.indexOfSlot(m_slot = slot));
    uint32_t below = m_slot, above = m_slot;
    for (;;) {
        if (all.isAt(--below, this)) return int(all.indexOfSlot(m_slot = below));
        if (all.isAt(++above, this)) return int(all.indexOfSlot(m_slot = above));
    }
}

TreeNode* TreeNode::getChild(int index) const {
    if (index < 0 || index >= getNumChildren()) return nullptr;
    TreeNode* child = (*m_children)[size_t(index)];
    child->m_slot = m_children->slotOf(size_t(index));
    return child;
}

bool TreeNode::isAncestorOf(const TreeNode& other) const {
    const TreeNode* node = other.m_parent;
    while (node && node != this) node = node->m_parent;
    return node;
}

TreeNode* TreeNode::following(const TreeNode& top) const {
    if (m_children) return m_children->front();
    return followingOutside(top);
}

TreeNode* TreeNode::followingOutside(const TreeNode& top) const {
    for (const TreeNode* node = this; node != &top; node = node->m_parent)
        if (node->m_next) return node->m_next;
    return nullptr;
}

void TreeNode::link(size_t index, TreeNode& node) {
    if (!m_children) m_children = std::make_unique<ChildList>();
    m_children->insert(index, &node);
    node.m_slot = m_children->slotOf(index);
    node.m_parent = this;
    node.m_previous = index > 0 ? (*m_children)[index - 1] : nullptr;
    node.m_next = index + 1 < m_children->size() ? (*m_children)[index + 1] : nullptr;
    if (node.m_previous) node.m_previous->m_next = &node;
    if (node.m_next) node.m_next->m_previous = &node;
    if (node.m_next) return m_document->forgetPlaces();
    m_document->m_lastSearch.reset();
    auto& last = m_document->m_lastCount;
    if (last.parent == this) last.count += node.tagMatches(last.tag);
    auto& first = m_document->m_firstTags;
    if (first.parent == this && !first.children.empty()) first.children.emplace(node.getTag(), &node);
}

void TreeNode::unlink() {
    auto index = size_t(indexInParent());
    // Whoever removes one after the other finds the next one at once.
    if (m_previous) m_previous->m_slot = m_parent->m_children->slotOf(index - 1);
    if (m_next) m_next->m_slot = m_parent->m_children->slotOf(index + 1);
    m_parent->m_children->erase(index);
    if (m_parent->m_children->empty()) m_parent->m_children.reset();
    if (m_previous) m_previous->m_next = m_next;
    if (m_next) m_next->m_previous = m_previous;
    m_parent = m_next = m_previous = nullptr;
    m_document->forgetPlaces();
}

void TreeNode::relinkSiblings() {
    TreeNode* previous = nullptr;
    for (size_t i = 0; i < size_t(getNumChildren()); ++i) {
        TreeNode* child = (*m_children)[i];
        child->m_slot = m_children->slotOf(i);
        child->m_previous = previous;
        child->m_next = nullptr;
        if (previous) previous->m_next = child;
        previous = child;
    }
    m_document->forgetPlaces();
}

void TreeNode::freeTree(TreeNode* top) {
    auto innermost = [](TreeNode* node) {
        while (node->m_children) node = node->m_children->front();
        return node;
    };
    top->m_next = nullptr;
    for (TreeNode* node = innermost(top);;) {
        TreeNode* next = node == top ? nullptr : node->m_next ? innermost(node->m_next) : node->m_parent;
        delete node;
        if (!next) return;
        node = next;
    }
}

// References

int TreeNode::subtreeRefCount() const {
    int count = 0;
    for (const TreeNode* node = this; node; node = node->following(*this)) count += node->m_refCount;
    return count;
}

// Gives the references that come with it.
int TreeNode::giveSubtreeTo(TreeInfo& document) {
    int count = 0;
    for (TreeNode* node = this; node; node = node->following(*this)) {
        node->m_document = &document;
        count += node->m_refCount;
    }
    document.m_refCount += count;
    return count;
}

// Frees this element, which stands alone now, or makes it a document of its own. Gives the references that the old one
// lost.
int TreeNode::release() {
    int count = subtreeRefCount();
    if (count == 0)
        freeTree(this);
    else
        giveSubtreeTo(*new TreeInfo(*this));
    return count;
}

// New elements

TreeNode* TreeNode::newNodeAt(size_t index, TextView tag, TextView content) {
    auto* node = new TreeNode;
    node->m_document = m_document;
    try {
        node->setTag(tag);
        node->setContent(content);
        link(index, *node);
    } catch (...) {
        delete node;
        throw;
    }
    return node;
}

TreeNode* TreeNode::newElement(TreeNode& parent, TextView tag) {
    return parent.newNodeAt(size_t(parent.getNumChildren()), tag, nullptr);
}

TreeNode* TreeNode::newChild(TreeNode& parent, TextView tag, TextView content) {
    std::string_view name = tag;
    auto index = size_t(parent.getNumChildren());
    if (size_t comma = name.find(','); comma != npos) {
        std::string_view sibling = name.substr(0, comma);
        name.remove_prefix(comma + 1);
        TreeNode* before = sibling == "*" ? nullptr : parent.getChildWithTag(sibling);
        if (before)
            index = size_t(before->indexInParent()) + 1;
        else if (sibling == "*")
            index = 0;
    }
    return parent.newNodeAt(index, name, content);
}

TreeNode* TreeNode::newChildAt(TreeNode& parent, int index, TextView tag, TextView content) {
    return parent.newNodeAt(size_t(std::clamp(index, 0, parent.getNumChildren())), tag, content);
}

TreeNode* TreeNode::insertChildOrdered(TextView tag, TextView content) {
    StringBuffer stored(content);
    stored.encodeXmlSpecial3();
    TreeNode* child = getFirstChild();
    while (child && std::pair(child->getTag(), child->getContentPtr()) <= std::pair(tag.view(), stored.view()))
        child = child->m_next;
    return newNodeAt(size_t(child ? child->indexInParent() : getNumChildren()), tag, content);
}

TreeNode* TreeNode::getOrCreateChildWithAttr(TextView tag, TextView name, TextView value) {
    for (TreeNode* child = getFirstChild(); child; child = child->m_next)
        if (child->tagMatches(tag) && child->hasAttrWithValue(name, value)) return child;
    TreeNode* child = insertChildOrdered(tag, "");
    child->addAttribute(name, value);
    return child;
}

// Looking for children

template <class Matches>
TreeNode* TreeNode::nthChild(int n, Matches matches) const {
    for (TreeNode* child = n < 0 ? nullptr : getFirstChild(); child; child = child->m_next)
        if (matches(*child) && n-- == 0) return child;
    return nullptr;
}

TreeNode* TreeNode::firstChildWithTag(std::string_view tag) const {
    auto& first = m_document->m_firstTags;
    if (first.parent != this) {
        first.parent = this;
        first.numCompared = 0;
        first.children.clear();
    }
    if (!first.children.empty()) {
        auto found = first.children.find(tag);
        return found == first.children.end() ? nullptr : found->second;
    }
    TreeNode* child = getFirstChild();
    for (; child && child->getTag() != tag; child = child->m_next) ++first.numCompared;
    constexpr int fewChildren = 64;
    if (getNumChildren() > fewChildren && first.numCompared > 8 * size_t(getNumChildren()))
        for (TreeNode* each = getFirstChild(); each; each = each->m_next) first.children.emplace(each->getTag(), each);
    return child;
}

TreeNode* TreeNode::getNthChildWithTag(TextView tag, int n) const {
    if (n == 0 && !tag.view().starts_with("*:")) return firstChildWithTag(tag);
    if (n <= 0) return nthChild(n, [&](const TreeNode& child) { return child.tagMatches(tag); });
    auto& last = m_document->m_lastNth;
    const bool goesOn = last.parent == this && last.n <= n && last.tag == tag.view();
    int count = goesOn ? last.n : 0;
    TreeNode* found = nullptr;
    for (TreeNode* child = goesOn ? last.child : getFirstChild(); child && count <= n; child = child->m_next) {
        if (!child->tagMatches(tag)) continue;
        found = child;
        ++count;
    }
    if (!found) return nullptr;
    // Also where there are fewer: who builds a list asks for the one behind the last.
    last = {this, std::string(tag.view()), count - 1, found};
    return count > n ? found : nullptr;
}
TreeNode* TreeNode::getChildWithTagAndAttr(TextView tag, TextView name, TextView valuePattern) const {
    return nthChild(0, [&](const TreeNode& child) {
        return child.tagMatches(tag) && child.hasAttrMatching(name, true, valuePattern);
    });
}
TreeNode* TreeNode::getNthChildWithContent(TextView content, int n) const {
    return nthChild(n, [&](const TreeNode& child) { return child.contentEquals(content); });
}
TreeNode* TreeNode::getNthChildWithTagAndContent(TextView tag, TextView content, int n) const {
    return nthChild(n, [&](const TreeNode& child) { return child.tagEquals(tag) && child.contentEquals(content); });
}
int TreeNode::numChildrenHavingTag(TextView tag) const {
    auto& last = m_document->m_lastCount;
    if (last.parent == this && last.tag == tag.view()) return last.count;
    int count = 0;
    for (TreeNode* child = getFirstChild(); child; child = child->m_next) count += child->tagMatches(tag);
    last = {this, std::string(tag.view()), count};
    return count;
}

// Tag and content

void TreeNode::setTag(TextView tag) {
    StringBuffer cleaned;
    std::string_view name = cleanXmlName(tag, cleaned);
    while (name.starts_with('!')) name.remove_prefix(1);  // else it would be no element's tag
    storeTag(name);
}

// Every change of a tag goes through here: a remembered child may not have it any more.
void TreeNode::storeTag(std::string_view tag) {
    m_tag.assign(tag);
    if (m_parent) m_document->forgetTags();
}

void TreeNode::fixTagStart() {
    std::string_view tag = getTag();
    if (tag.empty() || !((tag[0] >= '0' && tag[0] <= '9') || tag[0] == '.' || tag[0] == '-')) return;
    std::string fixed("A");
    storeTag(fixed.append(tag));
}

bool TreeNode::tagMatches(TextView tag, bool caseSensitive) const {
    auto same = [&](std::string_view a, std::string_view b) {
        return caseSensitive ? a == b : equalIgnoringCase(a, b);
    };
    std::string_view wanted = tag, own = getTag();
    if (!wanted.starts_with("*:")) return same(own, wanted);
    wanted.remove_prefix(2);
    return same(own, wanted) || same(own.substr(own.find(':') + 1), wanted);
}

int64_t TreeNode::getContentInt() const {
    StringBuffer content;
    copyDecodedContent(content);
    return content.int64Value();
}

void TreeNode::setContent(TextView text) {
    m_content.clear();
    appendContent(text);
}

// XML has no place for a NUL: a reader would stop there.
static std::string_view withoutNul(std::string_view text, std::string& buffer) {
    if (text.find('\0') == npos) return text;
    buffer = text;
    std::erase(buffer, '\0');
    return buffer;
}

void TreeNode::appendContent(TextView text) {
    std::string buffer;
    text = withoutNul(text, buffer);
    if (m_cdata || text.view().find_first_of("&<>") == npos) return m_content.append(text);
    StringBuffer escaped;
    escaped.appendXmlEscaped(text);
    m_content.append(escaped.view());
}

void TreeNode::takeContent(StringBuffer& out) {
    out.append(getContentPtr());
    m_content.wipe();
}

void TreeNode::copyContentFrom(const TreeNode& other) {
    if (this == &other) return;
    m_cdata = other.m_cdata;
    m_content.assign(other.getContentPtr());
}

void TreeNode::setCdata(bool cdata) {
    if (m_cdata == cdata) return;
    StringBuffer text;
    copyDecodedContent(text);
    m_cdata = cdata;
    setContent(text);
}

static bool isBase64(std::string_view text) {
    while (!text.empty() && (isBlank(text.back()) || text.back() == '=')) text.remove_suffix(1);
    return std::all_of(text.begin(), text.end(), [](char c) {
        return isBlank(c) || (c >= '0' && c <= '9') ||
               (asciiLower(uint8_t(c)) >= 'a' && asciiLower(uint8_t(c)) <= 'z') || c == '+' || c == '/';
    });
}

bool TreeNode::contentIsBase64() const { return hasContent() && compareContent(isBase64); }

template <class Compare>
bool TreeNode::compareContent(Compare compare) const {
    if (m_cdata || getContentPtr().find('&') == npos) return compare(getContentPtr());
    StringBuffer text;
    copyDecodedContent(text);
    return compare(text.view());
}

bool TreeNode::contentEquals(TextView text, bool caseSensitive) const {
    return compareContent([&](std::string_view content) {
        return caseSensitive ? content == text.view() : equalIgnoringCase(content, text);
    });
}

bool TreeNode::contentMatches(TextView pattern, bool caseSensitive) const {
    return compareContent([&](std::string_view content) {
        return content.empty() ? pattern.empty() : matchesWildcard(content, pattern, caseSensitive);
    });
}

// Attributes

std::string_view TreeNode::attributeName(TextView given, StringBuffer& buffer) {
    std::string_view name = cleanXmlName(given, buffer);
    if (name.empty() || !((name[0] >= '0' && name[0] <= '9') || name[0] == '-' || name[0] == '.')) return name;
    if (name.data() != buffer.view().data()) buffer.setString(name);
    buffer.prepend("A");
    return buffer.view();
}

void TreeNode::addAttribute(TextView given, TextView value, bool uniqueNames, bool lowercaseNames) {
    StringBuffer cleaned;
    std::string buffer;
    const std::string_view name = attributeName(given, cleaned);
    if (name.empty()) return;
    if (!m_attributes) {
        m_attributes = std::make_unique<AttributeSet>();
        m_attributes->uniqueNames = uniqueNames;
        m_attributes->lowercaseNames = lowercaseNames;
    }
    m_document->m_lastAttribute.node = nullptr;
    m_attributes->addAttribute(name, withoutNul(value, buffer));
}

void TreeNode::updateAttribute(TextView name, TextView value) {
    std::string copied(value.view());
    StringBuffer cleaned;
    removeAttribute(attributeName(name, cleaned));
    addAttribute(name, copied);
}

bool TreeNode::getAttributeValue(TextView name, StringBuffer& out) const {
    std::string_view value;
    bool found = m_attributes && m_attributes->find(name, value);
    out.setString(value);
    return found;
}

TreeInfo::LastAttribute& TreeNode::lastAttribute() const {
    auto& last = m_document->m_lastAttribute;
    if (last.node != this) last = {this};
    return last;
}

int TreeNode::getNumAttributes() const {
    if (!m_attributes) return 0;
    int& count = lastAttribute().count;
    if (count == 0) count = m_attributes->getNumAttributes();
    return count;
}

bool TreeNode::getAttributeAt(int index, AttributeSet::Pair& out) const {
    if (!m_attributes || index < 0) return false;
    auto& last = lastAttribute();
    if (index < last.index) last = {this, last.count};
    for (size_t next = last.position; m_attributes->next(next, out); last.position = next, ++last.index)
        if (last.index == index) return true;
    return false;
}

bool TreeNode::getAttributeNameAt(int index, StringBuffer& out) const {
    AttributeSet::Pair pair;
    bool found = getAttributeAt(index, pair);
    out.setString(found ? pair.name : std::string_view());
    return found;
}

bool TreeNode::getAttributeValueAt(int index, StringBuffer& out) const {
    AttributeSet::Pair pair;
    bool found = getAttributeAt(index, pair);
    out.setString(found ? pair.value : std::string_view());
    return found;
}

bool TreeNode::hasAttribute(TextView name) const {
    std::string_view value;
    return m_attributes && m_attributes->find(name, value);
}

bool TreeNode::hasAttrWithValue(TextView name, TextView value) const {
    std::string_view own;
    return m_attributes && m_attributes->find(name, own) && own == value.view();
}

bool TreeNode::removeAttribute(TextView name) {
    m_document->m_lastAttribute.node = nullptr;
    return m_attributes && m_attributes->removeAttribute(name);
}

void TreeNode::copyAttributesFrom(const TreeNode& other) {
    if (this == &other) return;
    m_attributes.reset();
    AttributeSet::Pair pair;
    for (size_t position = 0; other.m_attributes && other.m_attributes->next(position, pair);)
        addAttribute(pair.name, pair.value);
}

// Removing

void TreeNode::removeFromParent() {
    if (!m_parent) return;
    TreeInfo& document = *m_document;
    unlink();
    document.giveUpReferences(release());
}

void TreeNode::removeChildAt(int index) {
    if (TreeNode* child = getChild(index)) child->removeFromParent();
}

template <class Remove>
void TreeNode::removeChildrenIf(Remove remove) {
    if (!m_children) return;
    auto kept = std::stable_partition(m_children->begin(), m_children->end(),
                                      [&](const TreeNode* child) { return !remove(*child); });
    std::vector<TreeNode*> removed(kept, m_children->end());
    if (removed.empty()) return;
    m_children->truncate(size_t(kept - m_children->begin()));
    if (m_children->empty()) m_children.reset();
    relinkSiblings();
    TreeInfo& document = *m_document;
    int lost = 0;
    for (TreeNode* node : removed) {
        node->m_parent = node->m_next = node->m_previous = nullptr;
        lost += node->release();
    }
    document.giveUpReferences(lost);
}

void TreeNode::removeChildrenWithTag(TextView tag) {
    removeChildrenIf([&](const TreeNode& child) { return child.tagMatches(tag); });
}
void TreeNode::removeChildrenWithContent(TextView content) {
    removeChildrenIf([&](const TreeNode& child) { return child.contentEquals(content); });
}
void TreeNode::removeAllChildren() {
    removeChildrenIf([](const TreeNode&) { return true; });
}

int TreeNode::removeSubtreesWithTag(TextView tag) {
    int count = 0;
    for (TreeNode *node = this, *next; node; node = next) {
        bool removed = node->m_parent && node->tagEquals(tag);
        next = removed ? node->followingOutside(*this) : node->following(*this);
        if (!removed) continue;
        node->removeFromParent();
        ++count;
    }
    return count;
}

int TreeNode::removeAttributeInSubtree(TextView name) {
    int count = 0;
    for (TreeNode* node = this; node; node = node->following(*this)) count += node->removeAttribute(name);
    return count;
}

// Moving

bool TreeNode::insertTreeAt(int index, TreeNode& moved) {
    if (&moved == this || moved.isAncestorOf(*this)) return false;
    TreeInfo& from = *moved.m_document;
    if (moved.m_parent)
        moved.unlink();
    else
        from.m_root = nullptr;
    link(size_t(std::clamp(index, 0, getNumChildren())), moved);
    if (&from == m_document) return true;
    int count = moved.giveSubtreeTo(*m_document);
    if (from.m_root)
        from.giveUpReferences(count);
    else
        delete &from;
    return true;
}

void TreeNode::appendTreeAsChild(std::unique_ptr<TreeInfo> document) {
    insertTreeAt(getNumChildren(), document.release()->root());
}

void TreeNode::takeContentAndChildren(std::unique_ptr<TreeInfo> document) {
    TreeNode& root = document->root();
    std::swap(m_content, root.m_content);
    m_cdata = root.m_cdata;
    std::unique_ptr<ChildList> children = std::move(root.m_children);
    for (size_t i = 0; children && i < children->size(); ++i) {
        TreeNode* child = (*children)[i];
        link(size_t(getNumChildren()), *child);
        child->giveSubtreeTo(*m_document);
    }
}

void TreeNode::swapNodeData(TreeNode& other) {
    if (this == &other) return;
    std::swap(m_tag, other.m_tag);
    for (TreeInfo* document : {m_document, other.m_document}) document->forgetTags();
    std::swap(m_content, other.m_content);
    std::swap(m_attributes, other.m_attributes);
    bool cdata = m_cdata;
    m_cdata = other.m_cdata;
    other.m_cdata = cdata;
}

bool TreeNode::swapTrees(TreeNode& other) {
    if (this == &other) return true;
    if (isAncestorOf(other) || other.isAncestorOf(*this)) return false;
    swapNodeData(other);
    std::swap(m_children, other.m_children);
    for (auto [parent, from] : {std::pair(this, &other), std::pair(&other, this)}) {
        for (TreeNode* child = parent->getFirstChild(); child; child = child->m_next) {
            child->m_parent = parent;
            if (parent->m_document != from->m_document)
                from->m_document->m_refCount -= child->giveSubtreeTo(*parent->m_document);
        }
        parent->m_document->forgetPlaces();
    }
    return true;
}

}  // namespace quarvel
