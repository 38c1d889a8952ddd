#include "xml/xmp/api/Xmp.h"

#include <algorithm>

#include "xml/api/XmlWork.h"
#include "core/Ascii.h"
#include "core/MethodFrame.h"

namespace quarvel {

// Methods lock this object first, and then the document's handle.
template <class Work>
auto ClsXmp::inDocument(ClsXml& xml, Work work) {
    return xml.onElement([&](TreeNode& node) { return work(*node.getTreeRoot()); });
}

Ref<ClsXml> ClsXmp::rootOf(ClsXml& xml) {
    return inDocument(xml, [&](TreeNode& root) { return xml.handleOn(&root); });
}

// The image and its packets

int ClsXmp::get_NumEmbedded() {
    CritSecExitor lock(*this);
    return m_container.numItems();
}

bool ClsXmp::LoadAppFile(const XString& path) {
    MethodFrame frame(*this, "LoadAppFile");
    frame.log().LogDataX("path", path);
    return frame.finish(m_container.xmpLoadFile(path, frame.log()));
}

bool ClsXmp::LoadFromBuffer(const DataBuffer& image, const XString& fileType) {
    MethodFrame frame(*this, "LoadFromBuffer");
    return frame.finish(m_container.loadFromBuffer(image, fileType, frame.log()));
}

bool ClsXmp::SaveAppFile(const XString& path) {
    MethodFrame frame(*this, "SaveAppFile");
    frame.log().LogDataX("path", path);
    return frame.finish(m_container.xmpWriteFileAndClose(path, frame.log()));
}

bool ClsXmp::SaveToBuffer(DataBuffer& out) {
    MethodFrame frame(*this, "SaveToBuffer");
    return frame.finish(m_container.writeToBuffer(out, frame.log()));
}

bool ClsXmp::Append(ClsXml& xml) {
    MethodFrame frame(*this, "Append");
    m_container.appendItem(rootOf(xml));
    return frame.finish(true);
}

Ref<ClsXml> ClsXmp::GetEmbedded(int index) {
    MethodFrame frame(*this, "GetEmbedded");
    frame.log().LogDataLong("index", index);
    ClsXml* xml = m_container.getXmlAt(index, frame.log());
    frame.finish(xml);
    return xml ? rootOf(*xml) : nullptr;
}

Ref<ClsXml> ClsXmp::NewXmp() {
    MethodFrame frame(*this, "NewXmp", MethodFrame::brief);
    Ref<ClsXml> xml = ClsXml::createNewCls();
    bool loaded = xml->loadXmlSb(
        "<?xml version=\"1.0\" encoding=\"utf-8\" ?><x:xmpmeta xmlns:x=\"adobe:ns:meta/\">"
        "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"></rdf:RDF></x:xmpmeta>",
        true, frame.log());
    return loaded ? std::move(xml) : nullptr;
}

bool ClsXmp::RemoveAllEmbedded() {
    MethodFrame frame(*this, "RemoveAllEmbedded", MethodFrame::brief);
    m_container.markAllRemoved();
    return true;
}

bool ClsXmp::RemoveEmbedded(int index) {
    MethodFrame frame(*this, "RemoveEmbedded", MethodFrame::brief);
    return m_container.markRemoved(index, frame.log());
}

// Namespaces

static std::string plainPrefix(TextView text) {
    StringBuffer prefix(text);
    prefix.trim();
    prefix.replaceFirstOccurrence("xmlns:", "", false);
    return std::string(prefix.view());
}

std::string ClsXmp::namespaceUri(TextView text) const {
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
    std::string prefix = plainPrefix(text);
    for (auto& [name, uri] : known)
        if (equalIgnoringCase(name, prefix)) return std::string(uri);
    for (auto& [name, uri] : m_mappings)
        if (name == prefix) return uri;
    return {};
}

void ClsXmp::AddNsMapping(const XString& text, const XString& uri) {
    MethodFrame frame(*this, "AddNsMapping", MethodFrame::brief);
    frame.log().LogDataX("ns", text);
    frame.log().LogDataX("uri", uri);
    std::string prefix = plainPrefix(text);
    std::erase_if(m_mappings, [&](auto& mapping) { return mapping.first == prefix; });
    m_mappings.emplace_back(std::move(prefix), uri.view());
}

void ClsXmp::RemoveNsMapping(const XString& prefix) {
    MethodFrame frame(*this, "RemoveNsMapping", MethodFrame::brief);
    frame.log().LogDataX("ns", prefix);
    auto found = std::find_if(m_mappings.begin(), m_mappings.end(), [&](auto& m) { return m.first == prefix.view(); });
    bool isThere = found != m_mappings.end();
    frame.log().LogDataLong("idx", isThere ? found - m_mappings.begin() : -1);
    if (isThere) m_mappings.erase(found);
}

// Descriptions

static constexpr TextView unknownPrefix = "No namespace is known for this prefix. AddNsMapping tells it.";

static std::string declarationFor(TextView name) {
    std::string_view text = name;
    return "xmlns:" + std::string(text.substr(0, text.find(':')));
}

static TreeNode* none(LogBase& log, TextView message) {
    log.LogError(message);
    return nullptr;
}

// The description that declares the prefix of a property's name.
static TreeNode* findDescrip(TreeNode& root, TextView name, LogBase& log) {
    LogContextExitor context(log, "findDescrip");
    TreeNode* rdf = root.getFirstChild();
    if (!rdf) return none(log, "Did not find rdf:RDF");
    TreeNode* description = rdf->getFirstChild();
    if (!description) return none(log, "Did not find rdf:Description");
    std::string declaration = declarationFor(name);
    if (log.isVerbose()) log.LogData("checkingForAttribute", declaration);
    for (; description; description = description->getNextSibling()) {
        if (log.isVerbose()) log.LogData("checkingNode", description->getTag());
        if (description->hasAttribute(declaration)) return description;
    }
    return none(log, "Failed to find matching attribute");
}

TreeNode* ClsXmp::findOrAddDescrip(TreeNode& root, TextView name, LogBase& log) const {
    {
        LogNull quiet;
        if (TreeNode* found = findDescrip(root, name, quiet)) return found;
    }
    LogContextExitor context(log, "addDescrip");
    TreeNode* rdf = root.getFirstChild();
    if (!rdf) return none(log, "Failed to find 1st child (1a)");
    std::string declaration = declarationFor(name), uri = namespaceUri(declaration);
    if (uri.empty()) log.LogInfo(unknownPrefix);
    TreeNode* added = TreeNode::newElement(*rdf, "rdf:Description");
    added->addAttribute("rdf:about", "");
    added->addAttribute(declaration, uri);
    return added;
}

// Simple properties

bool ClsXmp::addSimple(ClsXml& xml, TextView name, TextView value, LogBase& log) const {
    log.LogData("propName", name);
    log.LogData("propVal", value);
    return inDocument(xml, [&](TreeNode& root) {
        TreeNode* description = findOrAddDescrip(root, name, log);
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
    });
}

bool ClsXmp::AddSimpleStr(ClsXml& xml, const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddSimpleStr");
    return frame.finish(addSimple(xml, name, value, frame.log()));
}

bool ClsXmp::AddSimpleInt(ClsXml& xml, const XString& name, int value) {
    MethodFrame frame(*this, "AddSimpleInt");
    return frame.finish(addSimple(xml, name, std::to_string(value), frame.log()));
}

bool ClsXmp::getSimple(ClsXml& xml, TextView name, StringBuffer& out, LogBase& log) {
    log.LogData("propName", name);
    return inDocument(xml, [&](TreeNode& root) {
        TreeNode* description = findDescrip(root, name, log);
        if (!description) return false;
        if (TreeNode* property = description->getChildWithTag(name)) {
            property->copyDecodedContent(out);
            return true;
        }
        if (description->getAttributeValue(name, out)) return true;
        log.LogError("No prop name or attribute exists.");
        return false;
    });
}

bool ClsXmp::GetSimpleStr(ClsXml& xml, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetSimpleStr");
    StringBuffer value;
    return frame.finish(getSimple(xml, name, value, frame.log()) && out.takeUtf8Sb(value));
}

int ClsXmp::GetSimpleInt(ClsXml& xml, const XString& name) {
    MethodFrame frame(*this, "GetSimpleInt");
    StringBuffer value;
    bool found = frame.finish(getSimple(xml, name, value, frame.log()));
    put_LastMethodSuccess(found);
    return found ? value.intValue() : -1;
}

// Whether a description has properties written as its attributes.
static bool hasPropertyAttributes(const TreeNode& description) {
    StringBuffer name;
    for (int i = 0; i < description.getNumAttributes(); ++i) {
        description.getAttributeNameAt(i, name);
        if (!name.beginsWith("xmlns") && !name.beginsWith("xml:") && !name.beginsWith("rdf:")) return true;
    }
    return false;
}

bool ClsXmp::remove(TextView method, ClsXml& xml, TextView name) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    frame.log().LogData("propName", name);
    return inDocument(xml, [&](TreeNode& root) {
        TreeNode* description = findOrAddDescrip(root, name, frame.log());
        if (!description) return false;
        if (TreeNode* property = description->getChildWithTag(name)) {
            property->removeFromParent();
            if (!description->getFirstChild() && !hasPropertyAttributes(*description)) description->removeFromParent();
        } else
            description->removeAttribute(name);
        return true;
    });
}

// Arrays

bool ClsXmp::AddArray(ClsXml& xml, const XString& arrayType, const XString& name, ClsStringArray& values) {
    MethodFrame frame(*this, "AddArray");
    frame.log().LogDataX("arrayType", arrayType);
    frame.log().LogDataX("propName", name);
    std::string_view type = arrayType.view();
    if (equalIgnoringCase(type.substr(0, 4), "rdf:")) type.remove_prefix(4);
    TextView tag = equalIgnoringCase(type, "bag") ? "rdf:Bag" : equalIgnoringCase(type, "seq") ? "rdf:Seq" : "rdf:Alt";
    std::vector<std::string> items;
    {
        CritSecExitor lock(values);
        for (int i = 0; i < values.get_Count(); ++i) items.emplace_back(values.sbAt(i)->view());
    }
    return frame.finish(inDocument(xml, [&](TreeNode& root) {
        TreeNode* description = findOrAddDescrip(root, name, frame.log());
        if (!description) return false;
        if (TreeNode* old = description->getChildWithTag(name)) old->removeFromParent();
        TreeNode* array = TreeNode::newElement(*TreeNode::newElement(*description, name), tag);
        for (const std::string& item : items) TreeNode::newChild(*array, "rdf:li", item);
        return true;
    }));
}

Ref<ClsStringArray> ClsXmp::GetArray(ClsXml& xml, const XString& name) {
    MethodFrame frame(*this, "GetArray");
    frame.log().LogDataX("propName", name);
    Ref<ClsStringArray> values = makeRef<ClsStringArray>();
    bool found = inDocument(xml, [&](TreeNode& root) {
        TreeNode* description = findOrAddDescrip(root, name, frame.log());
        if (!description) return false;
        TreeNode* property = description->getChildWithTag(name);
        if (!property) return none(frame.log(), "Array not found.") != nullptr;
        TreeNode* array = property->getFirstChild();
        if (!array) return none(frame.log(), "Array not found (2).") != nullptr;
        for (TreeNode* item = array->getFirstChild(); item; item = item->getNextSibling()) {
            StringBuffer value;
            item->copyDecodedContent(value);
            values->appendUtf8(value);
        }
        return true;
    });
    return frame.finish(found) ? std::move(values) : nullptr;
}

Ref<ClsXml> ClsXmp::GetProperty(ClsXml& xml, const XString& name) {
    MethodFrame frame(*this, "GetProperty");
    frame.log().LogDataX("propName", name);
    Ref<ClsXml> found = inDocument(xml, [&](TreeNode& root) -> Ref<ClsXml> {
        TreeNode* description = findDescrip(root, name, frame.log());
        if (!description) return nullptr;
        TreeNode* property = description->getChildWithTag(name);
        if (!property) none(frame.log(), "Failed to find XML child with prop name.");
        return xml.handleOn(property);
    });
    frame.finish(bool(found));
    return found;
}

// Structures

// Readers refuse a whole packet for one prefix that nothing declares.
void ClsXmp::declarePrefix(TreeNode& element, TextView name, LogBase& log) const {
    if (name.view().find(':') == std::string_view::npos) return;
    std::string declaration = declarationFor(name);
    for (TreeNode* at = &element; at; at = at->getParent())
        if (at->hasAttribute(declaration)) return;
    std::string uri = namespaceUri(declaration);
    if (uri.empty())
        log.LogInfo(unknownPrefix);
    else
        element.addAttribute(declaration, uri);
}

// Where a structure's fields are.
static TreeNode& fieldsOf(TreeNode& structure) {
    TreeNode* only = structure.getNumChildren() == 1 ? structure.getFirstChild() : nullptr;
    return only && only->tagEquals("rdf:Description") ? *only : structure;
}

static TreeNode* findStruct(TreeNode& root, TextView structName, TextView missing, LogBase& log) {
    log.LogData("structName", structName);
    TreeNode* description = findDescrip(root, structName, log);
    if (!description) return nullptr;
    TreeNode* structure = description->getChildWithTag(structName);
    return structure ? &fieldsOf(*structure) : none(log, missing);
}

bool ClsXmp::AddStructProp(ClsXml& xml, const XString& structName, const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddStructProp");
    frame.log().LogDataX("structName", structName);
    frame.log().LogDataX("propName", name);
    frame.log().LogDataX("propVal", value);
    return frame.finish(inDocument(xml, [&](TreeNode& root) {
        TreeNode* description = findOrAddDescrip(root, structName, frame.log());
        if (!description) return false;
        TreeNode* structure = description->getChildWithTag(structName);
        if (!structure) {
            structure = TreeNode::newElement(*description, structName);
            if (m_structInnerDescrip)
                TreeNode::newElement(*structure, "rdf:Description");
            else
                structure->addAttribute("rdf:parseType", "Resource");
        }
        TreeNode& fields = fieldsOf(*structure);
        declarePrefix(fields, name, frame.log());
        if (TreeNode* field = fields.getChildWithTag(name))
            field->setContent(value);
        else
            TreeNode::newChild(fields, name, value);
        return true;
    }));
}

Ref<ClsStringArray> ClsXmp::GetStructPropNames(ClsXml& xml, const XString& structName) {
    MethodFrame frame(*this, "GetStructPropNames");
    Ref<ClsStringArray> names = makeRef<ClsStringArray>();
    bool found = inDocument(xml, [&](TreeNode& root) {
        TreeNode* fields = findStruct(root, structName, "struct does not exist.", frame.log());
        for (TreeNode* field = fields ? fields->getFirstChild() : nullptr; field; field = field->getNextSibling())
            names->appendUtf8(field->getTag());
        return fields != nullptr;
    });
    return frame.finish(found) ? std::move(names) : nullptr;
}

bool ClsXmp::GetStructValue(ClsXml& xml, const XString& structName, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetStructValue");
    frame.log().LogDataX("propName", name);
    StringBuffer value;
    bool found = inDocument(xml, [&](TreeNode& root) {
        TreeNode* fields = findStruct(root, structName, "Struct does not exist.", frame.log());
        if (!fields) return false;
        TreeNode* field = fields->getChildWithTag(name);
        if (!field) return none(frame.log(), "Failed to get child content") != nullptr;
        field->copyDecodedContent(value);
        return true;
    });
    return frame.finish(found && out.takeUtf8Sb(value));
}

bool ClsXmp::RemoveStructProp(ClsXml& xml, const XString& structName, const XString& name) {
    MethodFrame frame(*this, "RemoveStructProp");
    frame.log().LogDataX("propName", name);
    return frame.finish(inDocument(xml, [&](TreeNode& root) {
        TreeNode* fields = findStruct(root, structName, "struct not found.", frame.log());
        if (!fields) return false;
        if (TreeNode* field = fields->getChildWithTag(name)) field->removeFromParent();
        return true;
    }));
}

}  // namespace quarvel
