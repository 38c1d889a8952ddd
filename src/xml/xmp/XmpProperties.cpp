#include "xml/xmp/XmpProperties.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "xml/TreeNode.h"
#include "xml/xmp/XmpItem.h"

namespace quarvel {

// Namespaces

static std::string plainPrefix(TextView text) {
    StringBuffer prefix(text);
    prefix.trim();
    prefix.replaceFirstOccurrence("xmlns:", "", false);
    return std::string(prefix.view());
}

std::string XmpNamespaces::uriOf(TextView text) const {
    static constexpr std::pair<std::string_view, std::string_view> known[] = {
        {"dc", "http://purl.org/dc/elements/1.1/"},
        {"xmpPLUS", "http://ns.adobe.com/xap/1.0/PLUS/"},
        {"MicrosoftPhoto", "http://ns.microsoft.com/photo/1.0/"},
        {"Iptc4xmpCore", "http://iptc.org/std/Iptc4xmpCore/1.0/xmlns/"},
        {"exif", "http://ns.adobe.com/exif/1.0/"},
        {"pdf", "http://ns.adobe.com/pdf/1.3/"},
        {"photoshop", "http://ns.adobe.com/photoshop/1.0/"},
        {"tiff", "http://ns.adobe.com/tiff/1.0/"},
        {"xap", xmpNamespace},
        {"xmp", xmpNamespace},
        {"stRef", "http://ns.adobe.com/xap/1.0/sType/ResourceRef#"},
        {"xapMM", "http://ns.adobe.com/xap/1.0/mm/"},
        {"xmpMM", "http://ns.adobe.com/xap/1.0/mm/"},
        {"xapRights", "http://ns.adobe.com/xap/1.0/rights/"},
        {"xmpRights", "http://ns.adobe.com/xap/1.0/rights/"},
        {"xmpBJ", "http://ns.adobe.com/xap/1.0/bj/"},
        {"xmpTPg", "http://ns.adobe.com/xap/1.0/t/pg/"},
        {"xmpDM", "http://ns.adobe.com/xmp/1.0/DynamicMedia/"},
        {"crs", "http://ns.adobe.com/camera-raw-settings/1.0/"},
        {"aux", "http://ns.adobe.com/exif/1.0/aux/"},
    };
    const std::string prefix = plainPrefix(text);
    for (auto& [name, uri] : known)
        if (equalIgnoringCase(name, prefix)) return std::string(uri);
    for (auto& [name, uri] : m_added)
        if (name == prefix) return uri;
    return {};
}

void XmpNamespaces::add(TextView text, TextView uri) {
    std::string prefix = plainPrefix(text);
    std::erase_if(m_added, [&](auto& mapping) { return mapping.first == prefix; });
    m_added.emplace_back(std::move(prefix), uri.view());
}

int XmpNamespaces::remove(TextView prefix) {
    auto found = std::find_if(m_added.begin(), m_added.end(), [&](auto& m) { return m.first == prefix.view(); });
    if (found == m_added.end()) return -1;
    const int index = int(found - m_added.begin());
    m_added.erase(found);
    return index;
}

// Descriptions

static constexpr TextView unknownPrefix = "No namespace is known for this prefix. AddNsMapping tells it.";

static std::string declarationFor(TextView name) {
    std::string_view text = name;
    return "xmlns:" + std::string(text.substr(0, text.find(':')));
}

// The properties of a description, or the fields of a structure, that are written as its attributes.
static std::vector<std::string> propertyAttributes(const TreeNode& element) {
    std::vector<std::string> names;
    AttributeSet::Pair pair;
    for (size_t position = 0; element.attributes() && element.attributes()->next(position, pair);)
        if (!pair.name.starts_with("xmlns") && !pair.name.starts_with("xml:") && !pair.name.starts_with("rdf:"))
            names.emplace_back(pair.name);
    return names;
}

TreeNode* XmpProperties::none(TextView message) {
    m_log.LogError(message);
    return nullptr;
}

// The description that has a property, or else one that declares the prefix of its name.
TreeNode* XmpProperties::findDescrip(TextView name, LogBase& log) {
    LogContextExitor context(log, "findDescrip");
    auto none = [&](TextView message) { return (log.LogError(message), nullptr); };
    TreeNode* rdf = m_root.getFirstChild();
    if (!rdf) return none("Did not find rdf:RDF");
    TreeNode* description = rdf->getFirstChild();
    if (!description) return none("Did not find rdf:Description");
    // Some writers declare all prefixes further up.
    for (TreeNode* at = description; at; at = at->getNextSibling())
        if (at->hasAttribute(name) || at->getChildWithTag(name)) return at;
    std::string declaration = declarationFor(name);
    if (log.isVerbose()) log.LogData("checkingForAttribute", declaration);
    for (; description; description = description->getNextSibling()) {
        if (log.isVerbose()) log.LogData("checkingNode", description->getTag());
        if (description->hasAttribute(declaration)) return description;
    }
    return none("Failed to find matching attribute");
}

TreeNode* XmpProperties::findOrAddDescrip(TextView name) {
    LogNull quiet;
    if (TreeNode* found = findDescrip(name, quiet)) return found;
    LogContextExitor context(m_log, "addDescrip");
    TreeNode* rdf = m_root.getFirstChild();
    if (!rdf) return none("Failed to find 1st child (1a)");
    std::string declaration = declarationFor(name), uri = m_namespaces.uriOf(declaration);
    if (uri.empty()) m_log.LogInfo(unknownPrefix);
    TreeNode* added = TreeNode::newElement(*rdf, "rdf:Description");
    added->addAttribute("rdf:about", "");
    added->addAttribute(declaration, uri);
    return added;
}

TreeNode* XmpProperties::find(TextView name) {
    TreeNode* description = findDescrip(name, m_log);
    if (!description) return nullptr;
    TreeNode* property = description->getChildWithTag(name);
    return property ? property : none("Failed to find XML child with prop name.");
}

// Simple properties

bool XmpProperties::addSimple(TextView name, TextView value) {
    TreeNode* description = findOrAddDescrip(name);
    if (!description) return false;
    if (description->hasAttribute(name)) {
        description->updateAttribute(name, value);
        return true;
    }
    TreeNode* property = description->getChildWithTag(name);
    if (!property) return TreeNode::newChild(*description, name, value) != nullptr;
    for (TextView array : {"rdf:Bag", "rdf:Alt", "rdf:Seq"})
        if (TreeNode* items = property->getChildWithTag(array))
            return TreeNode::newChild(*items, "rdf:li", value) != nullptr;
    property->setContent(value);
    return true;
}

bool XmpProperties::getSimple(TextView name, StringBuffer& out) {
    TreeNode* description = findDescrip(name, m_log);
    if (!description) return false;
    if (TreeNode* property = description->getChildWithTag(name)) {
        property->copyDecodedContent(out);
        return true;
    }
    return description->getAttributeValue(name, out) || fail(m_log, "No prop name or attribute exists.");
}

bool XmpProperties::remove(TextView name) {
    TreeNode* description = findOrAddDescrip(name);
    if (!description) return false;
    if (TreeNode* property = description->getChildWithTag(name)) {
        property->removeFromParent();
        if (!description->getFirstChild() && propertyAttributes(*description).empty()) description->removeFromParent();
    } else {
        description->removeAttribute(name);
    }
    return true;
}

// Arrays

bool XmpProperties::addArray(TextView arrayType, TextView name, const std::vector<std::string>& values) {
    std::string_view type = arrayType;
    if (equalIgnoringCase(type.substr(0, 4), "rdf:")) type.remove_prefix(4);
    TextView tag = equalIgnoringCase(type, "bag") ? "rdf:Bag" : equalIgnoringCase(type, "seq") ? "rdf:Seq" : "rdf:Alt";
    TreeNode* description = findOrAddDescrip(name);
    if (!description) return false;
    description->removeAttribute(name);
    if (TreeNode* old = description->getChildWithTag(name)) old->removeFromParent();
    TreeNode* array = TreeNode::newElement(*TreeNode::newElement(*description, name), tag);
    for (const std::string& value : values) TreeNode::newChild(*array, "rdf:li", value);
    return true;
}

bool XmpProperties::getArray(TextView name, std::vector<std::string>& values) {
    TreeNode* description = findOrAddDescrip(name);
    if (!description) return false;
    TreeNode* property = description->getChildWithTag(name);
    if (!property) return fail(m_log, "Array not found.");
    TreeNode* array = property->getFirstChild();
    if (!array) return fail(m_log, "Array not found (2).");
    for (TreeNode* item = array->getFirstChild(); item; item = item->getNextSibling()) {
        StringBuffer value;
        item->copyDecodedContent(value);
        values.emplace_back(value.view());
    }
    return true;
}

// Structures

// Readers refuse a whole packet for one prefix that nothing declares.
void XmpProperties::declarePrefix(TreeNode& element, TextView name) {
    if (name.view().find(':') == std::string_view::npos) return;
    std::string declaration = declarationFor(name);
    for (TreeNode* at = &element; at; at = at->getParent())
        if (at->hasAttribute(declaration)) return;
    std::string uri = m_namespaces.uriOf(declaration);
    if (uri.empty())
        m_log.LogInfo(unknownPrefix);
    else
        element.addAttribute(declaration, uri);
}

// Where a structure's fields are.
static TreeNode& fieldsOf(TreeNode& structure) {
    TreeNode* only = structure.getNumChildren() == 1 ? structure.getFirstChild() : nullptr;
    return only && only->tagEquals("rdf:Description") ? *only : structure;
}

TreeNode* XmpProperties::findStruct(TextView structName, TextView missing) {
    m_log.LogData("structName", structName);
    TreeNode* description = findDescrip(structName, m_log);
    if (!description) return nullptr;
    TreeNode* structure = description->getChildWithTag(structName);
    return structure ? &fieldsOf(*structure) : none(missing);
}

bool XmpProperties::addField(TextView structName, TextView name, TextView value, bool innerDescription) {
    TreeNode* description = findOrAddDescrip(structName);
    if (!description) return false;
    TreeNode* structure = description->getChildWithTag(structName);
    if (!structure) {
        structure = TreeNode::newElement(*description, structName);
        if (innerDescription)
            TreeNode::newElement(*structure, "rdf:Description");
        else
            structure->addAttribute("rdf:parseType", "Resource");
    }
    TreeNode& fields = fieldsOf(*structure);
    declarePrefix(fields, name);
    if (TreeNode* field = fields.getChildWithTag(name)) {
        field->setContent(value);
        return true;
    }
    // An element with fields as attributes may have no others: readers would refuse the packet.
    const bool isPlain = !fields.tagEquals("rdf:Description") && !fields.hasAttribute("rdf:parseType");
    if (fields.hasAttribute(name) || (isPlain && !propertyAttributes(fields).empty())) {
        fields.updateAttribute(name, value);
        return true;
    }
    if (isPlain && !fields.getFirstChild()) fields.addAttribute("rdf:parseType", "Resource");
    TreeNode::newChild(fields, name, value);
    return true;
}

bool XmpProperties::getFieldNames(TextView structName, std::vector<std::string>& names) {
    TreeNode* fields = findStruct(structName, "struct does not exist.");
    if (!fields) return false;
    names = propertyAttributes(*fields);
    for (TreeNode* field = fields->getFirstChild(); field; field = field->getNextSibling())
        names.emplace_back(field->getTag());
    return true;
}

bool XmpProperties::getField(TextView structName, TextView name, StringBuffer& out) {
    TreeNode* fields = findStruct(structName, "Struct does not exist.");
    if (!fields) return false;
    if (TreeNode* field = fields->getChildWithTag(name)) {
        field->copyDecodedContent(out);
        return true;
    }
    return fields->getAttributeValue(name, out) || fail(m_log, "Failed to get child content");
}

bool XmpProperties::removeField(TextView structName, TextView name) {
    TreeNode* fields = findStruct(structName, "struct not found.");
    if (!fields) return false;
    if (TreeNode* field = fields->getChildWithTag(name))
        field->removeFromParent();
    else
        fields->removeAttribute(name);
    return true;
}

}  // namespace quarvel
