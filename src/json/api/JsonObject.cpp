#include "json/api/JsonObject.h"

#include <algorithm>

#include "api/BinData.h"
#include "api/Hashtable.h"
#include "api/StringBuilder.h"
#include "api/StringTable.h"
#include "io/FileSys.h"
#include "json/api/JsonArray.h"

namespace quarvel {

void ClsJsonObject::newDocument() {
    auto document = makeRef<_qvJsonDoc>();
    attach(document, document->root());
}

void ClsJsonObject::checkCreateDoc() {
    if (wasNeverAttached()) newDocument();
}

// Loading and emitting

// Other handles on this object see its new content. One whose object was removed starts a document of its own, and
// leaves alone what others still use.
bool ClsJsonObject::loadWhole(DataBuffer& text, LogBase& log) {
    CritSecExitor lock(*this);
    if (!isAttached()) newDocument();
    Access object(*this);
    return parseJson(text, *object.node(), m_lowerCaseNames, &log) != JsonFound::cut;
}

bool ClsJsonObject::loadJsonDb(DataBuffer& text, LogBase&) {
    LogNull quiet;
    loadWhole(text, quiet);
    return true;
}

bool ClsJsonObject::loadJson(TextView text, LogBase& log) {
    DataBuffer data;
    data.appendStr(text);
    return loadJsonDb(data, log);
}

void ClsJsonObject::clearJson() {
    LogNull none;
    loadJson("{}", none);
}

bool ClsJsonObject::Load(const XString& json) {
    if (json.getSizeUtf8() < 512 && json.view().find('{') == std::string_view::npos && !json.isEmpty()) {
        LogNull none;
        if (FileSys::getFileType(json, none) == FileSys::file) return LoadFile(json);
    }
    MethodFrame frame(*this, "Load", MethodFrame::brief);
    DataBuffer text;
    text.appendStr(json);
    return frame.finish(loadWhole(text, frame.log()));
}

bool ClsJsonObject::LoadBd(ClsBinData& json) {
    MethodFrame frame(*this, "LoadBd", MethodFrame::brief);
    DataBuffer text = json.copy();
    return frame.finish(loadWhole(text, frame.log()));
}

bool ClsJsonObject::LoadFile(const XString& path) {
    MethodFrame frame(*this, "LoadFile", MethodFrame::brief);
    DataBuffer text;
    if (readFile(path, text, frame.log())) return frame.finish(loadWhole(text, frame.log()));
    clearJson();
    return false;
}

bool ClsJsonObject::LoadSb(ClsStringBuilder& json) {
    MethodFrame frame(*this, "LoadSb", MethodFrame::brief);
    DataBuffer text;
    json.read([&](const XString& content) { return text.appendStr(content); });
    return frame.finish(loadWhole(text, frame.log()));
}

void ClsJsonObject::Clear() {
    MethodFrame frame(*this, "Clear", MethodFrame::brief);
    clearJson();
}

bool ClsJsonObject::emitToSb(StringBuffer& out, LogBase& log) {
    CritSecExitor lock(*this);
    checkCreateDoc();
    Access object(*this);
    if (object) return emitJson(*object.node(), {.compact = m_emitCompact, .crlf = m_emitCrLf}, out);
    log.LogError("Internal Error: Failed to lock JSON object.");
    return false;
}

bool ClsJsonObject::emitWithSubs(StringBuffer& out, const _qvHashMap& values, bool omitEmpty, LogBase& log) {
    CritSecExitor lock(*this);
    checkCreateDoc();
    Access object(*this);
    const _qvJsonEmitParams params{
        .compact = m_emitCompact, .crlf = m_emitCrLf, .omitEmpty = omitEmpty, .vars = &values};
    if (object) return emitJson(*object.node(), params, out);
    log.LogError("Internal Error: Failed to lock JSON object.");
    return false;
}

bool ClsJsonObject::emitBase64Url(StringBuffer& out, LogBase& log) {
    StringBuffer text;
    DataBuffer bytes;
    return emitToSb(text, log) && bytes.appendSb(text) && bytes.encodeDB("base64url", out);
}

bool ClsJsonObject::Emit(XString& out) {
    MethodFrame frame(*this, "Emit", MethodFrame::brief);
    StringBuffer text;
    return frame.finish(emitToSb(text, frame.log()) && out.takeUtf8Sb(text));
}

bool ClsJsonObject::EmitBd(ClsBinData& out) {
    MethodFrame frame(*this, "EmitBd", MethodFrame::brief);
    StringBuffer text;
    return frame.finish(emitToSb(text, frame.log()) &&
                        out.change([&](DataBuffer& bytes) { return bytes.appendSb(text); }));
}

bool ClsJsonObject::EmitSb(ClsStringBuilder& out) {
    MethodFrame frame(*this, "EmitSb", MethodFrame::brief);
    XString text;
    return frame.finish(emitToSb(text.getUtf8SbRw(), frame.log()) && out.append(text));
}

bool ClsJsonObject::EmitWithSubs(ClsHashtable& values, bool omitEmpty, XString& out) {
    CritSecPairExitor locks(*this, values);
    MethodFrame frame(*this, "EmitWithSubs", MethodFrame::brief);
    StringBuffer text;
    return emitWithSubs(text, values.map(), omitEmpty, frame.log()) && out.takeUtf8Sb(text);
}

bool ClsJsonObject::WriteFile(const XString& path) {
    MethodFrame frame(*this, "WriteFile", MethodFrame::brief);
    StringBuffer text;
    return emitToSb(text, frame.log()) && text.saveToFile(path, &frame.log());
}

// Other handles

Ref<ClsJsonObject> ClsJsonObject::handleOn(JsonNode* node) const {
    if (!node || !node->isObject()) return {};
    auto handle = makeRef<ClsJsonObject>();
    handle->attach(m_document, *node);
    return handle;
}

Ref<ClsJsonArray> ClsJsonObject::arrayHandleOn(JsonNode* node) const {
    if (!node || !node->isArray()) return {};
    auto handle = makeRef<ClsJsonArray>();
    handle->attach(m_document, *node);
    handle->put_EmitCompact(m_emitCompact);
    handle->put_EmitCrlf(m_emitCrLf);
    return handle;
}

Ref<ClsJsonObject> ClsJsonObject::objectAt(int index) {
    CritSecExitor lock(*this);
    Access object(*this);
    return object ? handleOn(object->childAt(index < 0 ? object->size() - 1 : index)) : Ref<ClsJsonObject>();
}

Ref<ClsJsonArray> ClsJsonObject::arrayAt(int index) {
    CritSecExitor lock(*this);
    Access object(*this);
    return object ? arrayHandleOn(object->childAt(index < 0 ? object->size() - 1 : index)) : Ref<ClsJsonArray>();
}

Ref<ClsJsonObject> ClsJsonObject::ObjectAt(int index) {
    MethodFrame frame(*this, "ObjectAt", MethodFrame::brief);
    return objectAt(index);
}

Ref<ClsJsonArray> ClsJsonObject::ArrayAt(int index) {
    MethodFrame frame(*this, "ArrayAt", MethodFrame::brief);
    return arrayAt(index);
}

Ref<ClsJsonObject> ClsJsonObject::Clone() {
    MethodFrame frame(*this, "Clone", MethodFrame::brief);
    StringBuffer text;
    if (!emitToSb(text, frame.log())) return {};
    DataBuffer data;
    data.takeSb(text);
    auto copied = makeRef<ClsJsonObject>();
    copied->loadJsonDb(data, frame.log());
    return copied;
}

Ref<ClsJsonObject> ClsJsonObject::GetDocRoot() {
    MethodFrame frame(*this, "GetDocRoot", MethodFrame::brief);
    Access object(*this);
    return object ? handleOn(&object.document().root()) : Ref<ClsJsonObject>();
}

Ref<ClsJsonObject> ClsJsonObject::FindObjectWithMember(const XString& name) {
    MethodFrame frame(*this, "FindObjectWithMember", MethodFrame::brief);
    checkCreateDoc();
    Access object(*this);
    return object ? handleOn(object->findObjectWithMember(rawJsonName(name))) : Ref<ClsJsonObject>();
}

// Members by index or name

bool ClsJsonObject::add(int index, TextView name, JsonNode value) {
    checkCreateDoc();
    Access object(*this);
    if (!object) return false;
    value.setName(JsonText::copy(rawJsonName(name)));
    object->insert(index, std::move(value));
    return true;
}

bool ClsJsonObject::addEmptyObject(int index, TextView name, LogBase& log) {
    if (add(index, name, JsonNode(JsonNode::Kind::object))) return true;
    log.LogError("Failed to lock JSON object.");
    return false;
}

bool ClsJsonObject::addCopy(int index, TextView name, const _clsJsonMixin& source, JsonNode::Kind kind) {
    JsonNode copied(kind);
    return source.copyTo(copied) && add(index, name, std::move(copied));
}

bool ClsJsonObject::AddArrayAt(int index, const XString& name) {
    MethodFrame frame(*this, "AddArrayAt", MethodFrame::brief);
    return add(index, name, JsonNode(JsonNode::Kind::array));
}

bool ClsJsonObject::AddArrayCopyAt(int index, const XString& name, ClsJsonArray& array) {
    CritSecPairExitor locks(*this, array);
    MethodFrame frame(*this, "AddArrayCopyAt", MethodFrame::brief);
    return addCopy(index, name, array, JsonNode::Kind::array);
}

bool ClsJsonObject::AddBoolAt(int index, const XString& name, bool value) {
    MethodFrame frame(*this, "AddBoolAt", MethodFrame::brief);
    return add(index, name, jsonBool(value));
}

bool ClsJsonObject::AddIntAt(int index, const XString& name, int64_t value) {
    MethodFrame frame(*this, "AddIntAt", MethodFrame::brief);
    return add(index, name, jsonWord(std::to_string(value)));
}

bool ClsJsonObject::AddNullAt(int index, const XString& name) {
    MethodFrame frame(*this, "AddNullAt", MethodFrame::brief);
    return add(index, name, jsonWord("null"));
}

bool ClsJsonObject::AddNumberAt(int index, const XString& name, const XString& number) {
    MethodFrame frame(*this, "AddNumberAt", MethodFrame::brief);
    JsonNode value;
    return readJsonNumber(number, value, frame.log()) && add(index, name, std::move(value));
}

bool ClsJsonObject::AddObjectAt(int index, const XString& name) {
    MethodFrame frame(*this, "AddObjectAt", MethodFrame::brief);
    return addEmptyObject(index, name, frame.log());
}

bool ClsJsonObject::AddObjectCopyAt(int index, const XString& name, ClsJsonObject& object) {
    CritSecPairExitor locks(*this, object);
    MethodFrame frame(*this, "AddObjectCopyAt", MethodFrame::brief);
    return addCopy(index, name, object, JsonNode::Kind::object);
}

bool ClsJsonObject::AddStringAt(int index, const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddStringAt", MethodFrame::brief);
    return add(index, name, jsonString(value));
}

Ref<ClsJsonArray> ClsJsonObject::appendArrayUtf8(TextView name) {
    CritSecExitor lock(*this);
    return add(-1, name, JsonNode(JsonNode::Kind::array)) ? arrayAt(-1) : Ref<ClsJsonArray>();
}

Ref<ClsJsonArray> ClsJsonObject::AppendArray(const XString& name) {
    MethodFrame frame(*this, "AppendArray", MethodFrame::brief);
    return appendArrayUtf8(name);
}

bool ClsJsonObject::AppendArrayCopy(const XString& name, ClsJsonArray& array) {
    CritSecPairExitor locks(*this, array);
    MethodFrame frame(*this, "AppendArrayCopy", MethodFrame::brief);
    return addCopy(-1, name, array, JsonNode::Kind::array);
}

bool ClsJsonObject::AppendBool(const XString& name, bool value) {
    MethodFrame frame(*this, "AppendBool", MethodFrame::brief);
    return add(-1, name, jsonBool(value));
}

bool ClsJsonObject::AppendInt(const XString& name, int64_t value) {
    MethodFrame frame(*this, "AppendInt", MethodFrame::brief);
    return add(-1, name, jsonWord(std::to_string(value)));
}

Ref<ClsJsonObject> ClsJsonObject::AppendObject(const XString& name) {
    MethodFrame frame(*this, "AppendObject", MethodFrame::brief);
    return addEmptyObject(-1, name, frame.log()) ? objectAt(-1) : Ref<ClsJsonObject>();
}

bool ClsJsonObject::AppendObjectCopy(const XString& name, ClsJsonObject& object) {
    CritSecPairExitor locks(*this, object);
    MethodFrame frame(*this, "AppendObjectCopy", MethodFrame::brief);
    return addCopy(-1, name, object, JsonNode::Kind::object);
}

bool ClsJsonObject::AppendString(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AppendString", MethodFrame::brief);
    return add(-1, name, jsonString(value));
}

bool ClsJsonObject::AppendStringArray(const XString& name, ClsStringTable& values) {
    CritSecPairExitor locks(*this, values);
    MethodFrame frame(*this, "AppendStringArray", MethodFrame::brief);
    JsonNode array(JsonNode::Kind::array);
    StringBuffer text;
    for (int i = 0, n = values.get_Count(); i < n; ++i) {
        text.clear();
        values.table().getStringSb(i, text);
        array.insert(-1, jsonString(text));
    }
    return add(-1, name, std::move(array));
}

bool ClsJsonObject::copyObjectMembers(ClsJsonObject& source) {
    CritSecPairExitor locks(*this, source);
    checkCreateDoc();
    JsonNode copied(JsonNode::Kind::object);
    if (!source.copyTo(copied)) return false;
    Access object(*this);
    if (!object) return false;
    for (JsonNode& member : copied.children()) object->insert(-1, std::move(member));
    return true;
}

bool ClsJsonObject::NameAt(int index, XString& out) {
    MethodFrame frame(*this, "NameAt", MethodFrame::brief);
    Access object(*this);
    JsonNode* member = object ? object->childAt(index) : nullptr;
    if (!member) return false;
    StringBuffer name;
    member->appendNameDecoded(name);
    return out.takeUtf8Sb(name);
}

int ClsJsonObject::TypeAt(int index) {
    MethodFrame frame(*this, "TypeAt", MethodFrame::brief);
    Access object(*this);
    if (!object) return 0;
    JsonNode* member = object->childAt(index);
    return member ? member->typeCode() : -1;
}

int ClsJsonObject::indexOfMember(TextView name) const {
    CritSecExitor lock(*this);
    Access object(*this);
    return object ? object->indexOfGiven(name) : -1;
}

int ClsJsonObject::IndexOf(const XString& name) {
    MethodFrame frame(*this, "IndexOf", MethodFrame::brief);
    return indexOfMember(name);
}

bool ClsJsonObject::deleteMember(TextView name) {
    CritSecExitor lock(*this);
    Access object(*this);
    return object && object->removeAt(object->indexOfGiven(name));
}

bool ClsJsonObject::Delete(const XString& name) {
    MethodFrame frame(*this, "Delete", MethodFrame::brief);
    return deleteMember(name);
}

bool ClsJsonObject::MoveMember(int fromIndex, int toIndex) {
    MethodFrame frame(*this, "MoveMember", MethodFrame::brief);
    Access object(*this);
    if (!object || !object->childAt(fromIndex)) return false;
    if (toIndex < 0) toIndex = object->size() - 1;
    if (!object->childAt(toIndex)) return false;
    auto from = object->children().begin() + fromIndex, to = object->children().begin() + toIndex;
    if (from < to)
        std::rotate(from, from + 1, to + 1);
    else
        std::rotate(to, from, from + 1);
    return true;
}

bool ClsJsonObject::rename(int index, TextView newName) {
    Access object(*this);
    JsonNode* member = object ? object->childAt(index) : nullptr;
    if (!member) return false;
    object->forgetNames();
    member->setName(JsonText::copy(rawJsonName(newName)));
    return true;
}

bool ClsJsonObject::Rename(const XString& oldName, const XString& newName) {
    MethodFrame frame(*this, "Rename", MethodFrame::brief);
    return rename(indexOfMember(oldName), newName);
}

bool ClsJsonObject::RenameAt(int index, const XString& newName) {
    MethodFrame frame(*this, "RenameAt", MethodFrame::brief);
    return rename(index, newName);
}

bool ClsJsonObject::set(int index, JsonNode value) {
    checkCreateDoc();
    Access object(*this);
    JsonNode* member = object ? object->childAt(index) : nullptr;
    if (!member) return false;
    member->setValue(std::move(value));
    return true;
}

bool ClsJsonObject::SetNumberAt(int index, const XString& number) {
    MethodFrame frame(*this, "SetNumberAt", MethodFrame::brief);
    std::string text(number.view());
    std::replace(text.begin(), text.end(), ',', '.');
    JsonNode value;
    return readJsonNumber(text, value, frame.log()) && set(index, std::move(value));
}

}  // namespace quarvel
