#include "xml/xmp/api/Xmp.h"

#include "core/MethodFrame.h"
#include "xml/api/XmlWork.h"

namespace quarvel {

// Methods lock this object first, and then the document's handle.
template <class Work>
auto ClsXmp::inDocument(ClsXml& xml, Work work) {
    return xml.onElement([&](TreeNode& node) { return work(*node.getTreeRoot()); });
}

template <class Work>
auto ClsXmp::inProperties(ClsXml& xml, LogBase& log, Work work) {
    return inDocument(xml, [&](TreeNode& root) { return work(XmpProperties(root, m_namespaces, log)); });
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

void ClsXmp::AddNsMapping(const XString& prefix, const XString& uri) {
    MethodFrame frame(*this, "AddNsMapping", MethodFrame::brief);
    frame.log().LogDataX("ns", prefix);
    frame.log().LogDataX("uri", uri);
    m_namespaces.add(prefix, uri);
}

void ClsXmp::RemoveNsMapping(const XString& prefix) {
    MethodFrame frame(*this, "RemoveNsMapping", MethodFrame::brief);
    frame.log().LogDataX("ns", prefix);
    frame.log().LogDataLong("idx", m_namespaces.remove(prefix));
}

// Properties

bool ClsXmp::addSimple(ClsXml& xml, TextView name, TextView value, LogBase& log) {
    log.LogData("propName", name);
    log.LogData("propVal", value);
    return inProperties(xml, log, [&](XmpProperties properties) { return properties.addSimple(name, value); });
}

bool ClsXmp::AddSimpleStr(ClsXml& xml, const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddSimpleStr");
    return frame.finish(addSimple(xml, name, value, frame.log()));
}

bool ClsXmp::AddSimpleInt(ClsXml& xml, const XString& name, int64_t value) {
    MethodFrame frame(*this, "AddSimpleInt");
    return frame.finish(addSimple(xml, name, std::to_string(value), frame.log()));
}

bool ClsXmp::getSimple(ClsXml& xml, TextView name, StringBuffer& out, LogBase& log) {
    log.LogData("propName", name);
    return inProperties(xml, log, [&](XmpProperties properties) { return properties.getSimple(name, out); });
}

bool ClsXmp::GetSimpleStr(ClsXml& xml, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetSimpleStr");
    StringBuffer value;
    return frame.finish(getSimple(xml, name, value, frame.log()) && out.takeUtf8Sb(value));
}

int64_t ClsXmp::GetSimpleInt(ClsXml& xml, const XString& name) {
    MethodFrame frame(*this, "GetSimpleInt");
    StringBuffer value;
    bool found = frame.finish(getSimple(xml, name, value, frame.log()));
    put_LastMethodSuccess(found);
    return found ? value.int64Value() : -1;
}

bool ClsXmp::remove(TextView method, ClsXml& xml, TextView name) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    frame.log().LogData("propName", name);
    return inProperties(xml, frame.log(), [&](XmpProperties properties) { return properties.remove(name); });
}

Ref<ClsXml> ClsXmp::GetProperty(ClsXml& xml, const XString& name) {
    MethodFrame frame(*this, "GetProperty");
    frame.log().LogDataX("propName", name);
    Ref<ClsXml> found =
        inProperties(xml, frame.log(), [&](XmpProperties properties) { return xml.handleOn(properties.find(name)); });
    frame.finish(bool(found));
    return found;
}

static Ref<ClsStringArray> listOf(const std::vector<std::string>& texts) {
    Ref<ClsStringArray> list = makeRef<ClsStringArray>();
    for (const std::string& text : texts) list->appendUtf8(text);
    return list;
}

bool ClsXmp::AddArray(ClsXml& xml, const XString& arrayType, const XString& name, ClsStringArray& values) {
    MethodFrame frame(*this, "AddArray");
    frame.log().LogDataX("arrayType", arrayType);
    frame.log().LogDataX("propName", name);
    std::vector<std::string> items;
    {
        CritSecExitor lock(values);
        for (int i = 0; i < values.get_Count(); ++i) items.emplace_back(values.sbAt(i)->view());
    }
    return frame.finish(inProperties(
        xml, frame.log(), [&](XmpProperties properties) { return properties.addArray(arrayType, name, items); }));
}

Ref<ClsStringArray> ClsXmp::GetArray(ClsXml& xml, const XString& name) {
    MethodFrame frame(*this, "GetArray");
    frame.log().LogDataX("propName", name);
    std::vector<std::string> values;
    const bool found =
        inProperties(xml, frame.log(), [&](XmpProperties properties) { return properties.getArray(name, values); });
    return frame.finish(found) ? listOf(values) : nullptr;
}

bool ClsXmp::AddStructProp(ClsXml& xml, const XString& structName, const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddStructProp");
    frame.log().LogDataX("structName", structName);
    frame.log().LogDataX("propName", name);
    frame.log().LogDataX("propVal", value);
    return frame.finish(inProperties(xml, frame.log(), [&](XmpProperties properties) {
        return properties.addField(structName, name, value, m_structInnerDescrip);
    }));
}

Ref<ClsStringArray> ClsXmp::GetStructPropNames(ClsXml& xml, const XString& structName) {
    MethodFrame frame(*this, "GetStructPropNames");
    std::vector<std::string> names;
    const bool found = inProperties(
        xml, frame.log(), [&](XmpProperties properties) { return properties.getFieldNames(structName, names); });
    return frame.finish(found) ? listOf(names) : nullptr;
}

bool ClsXmp::GetStructValue(ClsXml& xml, const XString& structName, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetStructValue");
    frame.log().LogDataX("propName", name);
    StringBuffer value;
    const bool found = inProperties(
        xml, frame.log(), [&](XmpProperties properties) { return properties.getField(structName, name, value); });
    return frame.finish(found && out.takeUtf8Sb(value));
}

bool ClsXmp::RemoveStructProp(ClsXml& xml, const XString& structName, const XString& name) {
    MethodFrame frame(*this, "RemoveStructProp");
    frame.log().LogDataX("propName", name);
    return frame.finish(inProperties(
        xml, frame.log(), [&](XmpProperties properties) { return properties.removeField(structName, name); }));
}

}  // namespace quarvel
