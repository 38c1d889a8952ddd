#include "json/api/JsonArray.h"

#include <algorithm>

#include "api/DateTime.h"
#include "api/StringBuilder.h"
#include "core/Wildcard.h"
#include "io/FileSys.h"
#include "json/api/JsonObject.h"

namespace quarvel {

// The array stands in an object, which is its document's root.
bool ClsJsonArray::loadText(DataBuffer& text, LogBase& log) {
    JsonNode array(JsonNode::Kind::array);
    if (text.getSize() < 200 && !text.containsChar('['))
        log.LogInfo("Attention: The contents of the JSON should be passed to this method, NOT the file path.");
    const JsonFound found = parseJsonArray(text, array, &log);
    if (found == JsonFound::nothing) {
        log.LogError("Unable to get array at index 0.");
        return false;
    }
    array.setName(JsonText::copy("array"));
    auto document = makeRef<_qvJsonDoc>();
    attach(document, document->root().insert(-1, std::move(array)));
    return found == JsonFound::whole;
}

void ClsJsonArray::ensureArray() {
    if (!wasNeverAttached()) return;
    DataBuffer empty;
    empty.appendStr("[]");
    LogNull none;
    loadText(empty, none);
}

bool ClsJsonArray::add(int index, JsonNode value) {
    ensureArray();
    Access array(*this);
    if (!array) return false;
    array->insert(index, std::move(value));
    return true;
}

bool ClsJsonArray::AddArrayAt(int index) {
    MethodFrame frame(*this, "AddArrayAt", MethodFrame::brief);
    if (add(index, JsonNode(JsonNode::Kind::array))) return true;
    frame.log().LogError("Cannot lock JSON value.");
    return false;
}

bool ClsJsonArray::AddBoolAt(int index, bool value) {
    MethodFrame frame(*this, "AddBoolAt", MethodFrame::brief);
    return add(index, jsonBool(value));
}

bool ClsJsonArray::AddIntAt(int index, int64_t value) {
    MethodFrame frame(*this, "AddIntAt", MethodFrame::brief);
    return add(index, jsonWord(std::to_string(value)));
}

bool ClsJsonArray::AddNullAt(int index) {
    MethodFrame frame(*this, "AddNullAt", MethodFrame::brief);
    return add(index, jsonWord("null"));
}

bool ClsJsonArray::AddNumberAt(int index, const XString& number) {
    MethodFrame frame(*this, "AddNumberAt", MethodFrame::brief);
    JsonNode value;
    return readJsonNumber(number, value, frame.log()) && add(index, std::move(value));
}

bool ClsJsonArray::AddObjectAt(int index) {
    MethodFrame frame(*this, "AddObjectAt", MethodFrame::brief);
    return add(index, JsonNode(JsonNode::Kind::object));
}

bool ClsJsonArray::AddObjectCopyAt(int index, ClsJsonObject& object) {
    CritSecPairExitor locks(*this, object);
    MethodFrame frame(*this, "AddObjectCopyAt", MethodFrame::brief);
    JsonNode copied(JsonNode::Kind::object);
    if (object.copyTo(copied) && add(index, std::move(copied))) return true;
    frame.log().LogError("Failed to add object at the given index.");
    return false;
}

bool ClsJsonArray::AddStringAt(int index, const XString& value) {
    MethodFrame frame(*this, "AddStringAt", MethodFrame::brief);
    return add(index, jsonString(value));
}

bool ClsJsonArray::AppendArrayItems(ClsJsonArray& array) {
    CritSecPairExitor locks(*this, array);
    MethodFrame frame(*this, "AppendArrayItems", MethodFrame::brief);
    ensureArray();
    JsonNode copied(JsonNode::Kind::array);
    if (!array.copyTo(copied)) return false;
    Access own(*this);
    if (!own) return false;
    for (JsonNode& element : copied.children()) own->insert(-1, std::move(element));
    return true;
}

Ref<ClsJsonArray> ClsJsonArray::ArrayAt(int index) {
    MethodFrame frame(*this, "ArrayAt", MethodFrame::brief);
    Access array(*this);
    JsonNode* element = array ? array->childAt(index) : nullptr;
    if (!element || !element->isArray()) return {};
    auto handle = makeRef<ClsJsonArray>();
    handle->attach(m_document, *element);
    return handle;
}

Ref<ClsJsonObject> ClsJsonArray::ObjectAt(int index) {
    MethodFrame frame(*this, "ObjectAt", MethodFrame::brief);
    Access array(*this);
    JsonNode* element = array ? array->childAt(index) : nullptr;
    if (!element || !element->isObject()) return {};
    auto handle = makeRef<ClsJsonObject>();
    handle->attach(m_document, *element);
    return handle;
}

bool ClsJsonArray::DateAt(int index, ClsDateTime& date) {
    CritSecPairExitor locks(*this, date);
    MethodFrame frame(*this, "DateAt", MethodFrame::brief);
    StringBuffer text;
    return textAt(index, text) && date.setFromDateText(text);
}

bool ClsJsonArray::DtAt(int index, bool local, ClsDtObj& date) {
    CritSecPairExitor locks(*this, date);
    MethodFrame frame(*this, "DtAt", MethodFrame::brief);
    StringBuffer text;
    QuarvelSysTime time;
    if (!textAt(index, text) || !time.setFromDateText(text)) return false;
    ClsDateTime::sysTimeToDtObj(time, local, date);
    return true;
}

int ClsJsonArray::TypeAt(int index) {
    MethodFrame frame(*this, "TypeAt", MethodFrame::brief);
    Access array(*this);
    JsonNode* element = array ? array->childAt(index) : nullptr;
    return element ? element->typeCode() : -1;
}

void ClsJsonArray::Clear() {
    MethodFrame frame(*this, "Clear", MethodFrame::brief);
    Access array(*this);
    if (array) array->clearChildren();
}

int ClsJsonArray::FindObject(const XString& name, const XString& value, bool caseSensitive) {
    MethodFrame frame(*this, "FindObject", MethodFrame::brief);
    Access array(*this);
    if (!array) return -1;
    StringBuffer text;
    for (int i = 0, n = array->size(); i < n; ++i) {
        JsonNode* element = array->childAt(i);
        if (!element->isObject()) continue;
        auto& members = element->children();
        auto member = std::find_if(members.begin(), members.end(), [&](const JsonNode& each) {
            text.clear();
            each.appendNameDecoded(text);
            return text.view() == name.view();
        });
        text.clear();
        if (member != members.end() && member->appendText(text) && text.matchesWildcard(value, caseSensitive)) return i;
    }
    return -1;
}

int ClsJsonArray::FindString(const XString& value, bool caseSensitive) {
    MethodFrame frame(*this, "FindString", MethodFrame::brief);
    Access array(*this);
    StringBuffer text;
    for (int i = 0, n = array ? array->size() : 0; i < n; ++i) {
        text.clear();
        if (array->childAt(i)->appendText(text) && text.matchesWildcard(value, caseSensitive)) return i;
    }
    return -1;
}

bool ClsJsonArray::set(int index, JsonNode value) {
    ensureArray();
    Access array(*this);
    JsonNode* element = array ? array->childAt(index) : nullptr;
    if (!element || element->isObject()) return false;
    element->setValue(std::move(value));
    return true;
}

bool ClsJsonArray::SetNumberAt(int index, const XString& number) {
    MethodFrame frame(*this, "SetNumberAt", MethodFrame::brief);
    JsonNode value;
    return readJsonNumber(number, value, frame.log()) && set(index, std::move(value));
}

bool ClsJsonArray::emitToSb(StringBuffer& out) {
    CritSecExitor lock(*this);
    ensureArray();
    Access array(*this);
    return array && emitJson(*array.node(), {.compact = m_emitCompact, .crlf = m_emitCrlf}, out);
}

bool ClsJsonArray::Emit(XString& out) {
    MethodFrame frame(*this, "Emit", MethodFrame::brief);
    StringBuffer text;
    return emitToSb(text) && out.takeUtf8Sb(text);
}

bool ClsJsonArray::EmitSb(ClsStringBuilder& out) {
    MethodFrame frame(*this, "EmitSb", MethodFrame::brief);
    XString text;
    return emitToSb(text.getUtf8SbRw()) && out.append(text);
}

bool ClsJsonArray::Load(const XString& json) {
    MethodFrame frame(*this, "Load", MethodFrame::brief);
    DataBuffer text;
    LogNull none;
    if (json.getSizeUtf8() < 512 && json.view().find('[') == std::string_view::npos && !json.isEmpty() &&
        FileSys::getFileType(json, none) == FileSys::file) {
        frame.log().LogDataX("loadedFile", json);
        return readFile(json, text, frame.log()) && loadText(text, frame.log());
    }
    text.appendStr(json);
    return loadText(text, frame.log());
}

bool ClsJsonArray::LoadSb(ClsStringBuilder& json) {
    MethodFrame frame(*this, "LoadSb", MethodFrame::brief);
    DataBuffer text;
    json.read([&](const XString& content) { return text.appendStr(content); });
    return loadText(text, frame.log());
}

}  // namespace quarvel
