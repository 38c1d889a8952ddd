#include <algorithm>

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/StringBuilder.h"
#include "core/HashMap.h"
#include "core/Wildcard.h"
#include "json/api/JsonArray.h"
#include "json/api/JsonObject.h"

// The members of JsonObject that take a path, the search for records, and predefined texts.

namespace quarvel {

void ClsJsonObject::get_DelimiterChar(XString& out) const {
    CritSecExitor lock(*this);
    out.setFromUtf8({&m_path.delimiter, 1});
}

void ClsJsonObject::put_DelimiterChar(const XString& delimiter) {
    StringBuffer text(delimiter);
    text.trim();
    CritSecExitor lock(*this);
    if (!text.isEmpty() && text.charAt(0) < 0x80) m_path.delimiter = text.view()[0];
}

void ClsJsonObject::setPathPrefix(TextView prefix) {
    CritSecExitor lock(*this);
    m_pathPrefix.setString(prefix);
    m_pathPrefix.trim();
}

std::string ClsJsonObject::prefixed(TextView path) const {
    std::string whole(m_pathPrefix.view());
    return whole.append(path);
}

JsonNode* ClsJsonObject::find(const Access& access, TextView path, LogBase& log) const {
    return access ? walkJsonPath(*access.node(), path, m_path, JsonPathEnd::find, log) : nullptr;
}

// Reading

bool ClsJsonObject::textIn(JsonNode& object, TextView path, StringBuffer& out, LogBase& log) const {
    JsonNode* found = walkJsonPath(object, path, m_path, JsonPathEnd::find, log);
    if (!found) return false;
    if (!found->isObject()) return found->appendText(out);
    log.LogError("Path did not end at a JSON value (3)");
    return false;
}

bool ClsJsonObject::appendStringOf(TextView path, StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(*this);
    Access object(*this);
    return object && textIn(*object.node(), path, out, log);
}

bool ClsJsonObject::getStringOf(TextView path, StringBuffer& out, LogBase& log) const {
    out.clear();
    return appendStringOf(path, out, log);
}

bool ClsJsonObject::stringOfPrefixed(TextView path, StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(*this);
    return getStringOf(prefixed(path), out, log);
}

bool ClsJsonObject::hasMember(TextView path, LogBase& log) const {
    CritSecExitor lock(*this);
    Access object(*this);
    return find(object, path, log);
}

bool ClsJsonObject::boolOf(TextView path, LogBase& log) const {
    StringBuffer text;
    return appendStringOf(path, text, log) && text.equalsNoCase("true");
}

int ClsJsonObject::intOf(TextView path, LogBase& log) const {
    StringBuffer text;
    return appendStringOf(path, text, log) ? text.intValue() : 0;
}

Ref<ClsJsonObject> ClsJsonObject::objectOf(TextView path, LogBase& log) {
    CritSecExitor lock(*this);
    LogContextExitor context(log, "objectOf");
    Access object(*this);
    JsonNode* found = find(object, path, log);
    if (found && !found->isObject()) log.LogError("Path did not end at a JSON object.");
    return handleOn(found);
}

int ClsJsonObject::sizeOfArray(TextView path, LogBase& log) const {
    CritSecExitor lock(*this);
    Access object(*this);
    JsonNode* found = find(object, path, log);
    if (found && found->isObject()) log.LogError("Path did not end at a JSON array.");
    return found && found->isArray() ? found->size() : -1;
}

bool ClsJsonObject::StringOf(const XString& path, XString& out) {
    MethodFrame frame(*this, "StringOf", MethodFrame::brief);
    StringBuffer text;
    return stringOfPrefixed(path, text, frame.log()) && out.takeUtf8Sb(text);
}

bool ClsJsonObject::StringOfSb(const XString& path, ClsStringBuilder& out) {
    MethodFrame frame(*this, "StringOfSb", MethodFrame::brief);
    StringBuffer text;
    return stringOfPrefixed(path, text, frame.log()) && out.append(XString(text));
}

int64_t ClsJsonObject::IntOf(const XString& path) {
    MethodFrame frame(*this, "IntOf", MethodFrame::brief);
    StringBuffer text;
    return appendStringOf(prefixed(path), text, frame.log()) ? text.int64Value() : 0;
}

bool ClsJsonObject::BoolOf(const XString& path) {
    MethodFrame frame(*this, "BoolOf", MethodFrame::brief);
    return boolOf(prefixed(path), frame.log());
}

bool ClsJsonObject::IsNullOf(const XString& path) {
    MethodFrame frame(*this, "IsNullOf", MethodFrame::brief);
    StringBuffer text;
    return stringOfPrefixed(path, text, frame.log()) && text.equalsNoCase("null");
}

bool ClsJsonObject::BytesOf(const XString& path, const XString& encoding, ClsBinData& out) {
    MethodFrame frame(*this, "BytesOf", MethodFrame::brief);
    StringBuffer text, name(encoding);
    name.trim();
    if (!stringOfPrefixed(path, text, frame.log())) return false;
    return out.change(
        [&](DataBuffer& bytes) { return name.isEmpty() ? bytes.appendSb(text) : bytes.appendEncoded(text, name); });
}

bool ClsJsonObject::DateOf(const XString& path, ClsDateTime& date) {
    CritSecPairExitor locks(*this, date);
    MethodFrame frame(*this, "DateOf", MethodFrame::brief);
    StringBuffer text;
    if (stringOfPrefixed(path, text, frame.log())) return date.setFromDateText(text);
    frame.log().LogError("Invalid path.");
    return false;
}

bool ClsJsonObject::DtOf(const XString& path, bool local, ClsDtObj& date) {
    CritSecPairExitor locks(*this, date);
    MethodFrame frame(*this, "DtOf", MethodFrame::brief);
    StringBuffer text;
    QuarvelSysTime time;
    if (!stringOfPrefixed(path, text, frame.log()) || !time.setFromDateText(text)) return false;
    ClsDateTime::sysTimeToDtObj(time, local, date);
    return true;
}

bool ClsJsonObject::HasMember(const XString& path) {
    MethodFrame frame(*this, "HasMember", MethodFrame::brief);
    return hasMember(prefixed(path), frame.log());
}

int ClsJsonObject::JsonTypeOf(const XString& path) {
    MethodFrame frame(*this, "JsonTypeOf", MethodFrame::brief);
    Access object(*this);
    if (!object) return 0;
    JsonNode* found = find(object, prefixed(path), frame.log());
    return found ? found->typeCode() : -1;
}

int ClsJsonObject::SizeOfArray(const XString& path) {
    MethodFrame frame(*this, "SizeOfArray", MethodFrame::brief);
    return sizeOfArray(prefixed(path), frame.log());
}

Ref<ClsJsonObject> ClsJsonObject::ObjectOf(const XString& path) {
    MethodFrame frame(*this, "ObjectOf", MethodFrame::brief);
    return objectOf(prefixed(path), frame.log());
}

Ref<ClsJsonArray> ClsJsonObject::ArrayOf(const XString& path) {
    MethodFrame frame(*this, "ArrayOf", MethodFrame::brief);
    Access object(*this);
    JsonNode* found = find(object, prefixed(path), frame.log());
    if (found && found->isObject()) frame.log().LogError("Path did not end at a JSON array.");
    auto array = arrayHandleOn(found);
    frame.finish(bool(array));
    return array;
}

// Writing

JsonNode* ClsJsonObject::makeAt(const Access& access, TextView path, JsonPathEnd end, LogBase& log) {
    if (access) return walkJsonPath(*access.node(), path, m_path, end, log);
    log.LogError("Unable to lock my JSON object.");
    return nullptr;
}

bool ClsJsonObject::setValueAtPath(TextView path, JsonNode value, LogBase& log) {
    checkCreateDoc();
    Access object(*this);
    JsonNode* found = makeAt(object, path, JsonPathEnd::makeString, log);
    if (!found) return false;
    if (found->isObject()) {
        log.LogError("Path did not end at a JSON value (1)");
        return false;
    }
    found->setValue(std::move(value));
    return true;
}

bool ClsJsonObject::updateString(TextView path, TextView value, LogBase& log) {
    CritSecExitor lock(*this);
    return setValueAtPath(prefixed(path), jsonString(value), log);
}

bool ClsJsonObject::updateNumber(TextView path, TextView number, LogBase& log) {
    CritSecExitor lock(*this);
    JsonNode value;
    return readJsonNumber(number, value, log) && setValueAtPath(prefixed(path), std::move(value), log);
}

bool ClsJsonObject::updateInt(TextView path, int64_t value, LogBase& log) {
    return updateNumber(path, std::to_string(value), log);
}

bool ClsJsonObject::updateBool(TextView path, bool value, LogBase& log) {
    CritSecExitor lock(*this);
    return setValueAtPath(prefixed(path), jsonBool(value), log);
}

bool ClsJsonObject::UpdateBd(const XString& path, const XString& encoding, ClsBinData& value) {
    MethodFrame frame(*this, "UpdateBd", MethodFrame::brief);
    StringBuffer text;
    return value.read([&](const DataBuffer& bytes) { return bytes.encodeDB(encoding, text); }) &&
           updateString(path, text, frame.log());
}

bool ClsJsonObject::UpdateBool(const XString& path, bool value) {
    MethodFrame frame(*this, "UpdateBool", MethodFrame::brief);
    return updateBool(path, value, frame.log());
}

bool ClsJsonObject::UpdateInt(const XString& path, int64_t value) {
    MethodFrame frame(*this, "UpdateInt", MethodFrame::brief);
    return updateInt(path, value, frame.log());
}

bool ClsJsonObject::UpdateNull(const XString& path) {
    MethodFrame frame(*this, "UpdateNull", MethodFrame::brief);
    return setValueAtPath(prefixed(path), jsonWord("null"), frame.log());
}

bool ClsJsonObject::UpdateNumber(const XString& path, const XString& number) {
    MethodFrame frame(*this, "UpdateNumber", MethodFrame::brief);
    std::string text(number.view());
    if (size_t comma = text.find(','); comma != std::string::npos) text[comma] = '.';
    return updateNumber(path, text, frame.log());
}

bool ClsJsonObject::UpdateSb(const XString& path, ClsStringBuilder& value) {
    MethodFrame frame(*this, "UpdateSb", MethodFrame::brief);
    return updateString(path, value.copy(), frame.log());
}

bool ClsJsonObject::UpdateString(const XString& path, const XString& value) {
    MethodFrame frame(*this, "UpdateString", MethodFrame::brief);
    return updateString(path, value, frame.log());
}

bool ClsJsonObject::UpdateNewArray(const XString& path) {
    MethodFrame frame(*this, "UpdateNewArray", MethodFrame::brief);
    checkCreateDoc();
    Access object(*this);
    JsonNode* found = makeAt(object, prefixed(path), JsonPathEnd::makeArray, frame.log());
    if (!found) return false;
    if (found->isObject()) {
        frame.log().LogError("Path did not end at a JSON value (4)");
        return false;
    }
    if (found->isArray())
        found->clearChildren();
    else
        found->setContainer(JsonNode::Kind::array);
    return true;
}

bool ClsJsonObject::UpdateNewObject(const XString& path) {
    MethodFrame frame(*this, "UpdateNewObject", MethodFrame::brief);
    checkCreateDoc();
    Access object(*this);
    JsonNode* found = makeAt(object, prefixed(path), JsonPathEnd::makeObject, frame.log());
    if (found && !found->isObject()) found->setContainer(JsonNode::Kind::object);
    return found;
}

// Records: the objects in an array

JsonNode* ClsJsonObject::findArray(const Access& access, TextView path, LogBase& log) const {
    LogContextExitor context(log, "navigateToArray");
    JsonNode* found = find(access, path, log);
    if (!found || found->isArray()) return found;
    log.LogError("Path did not end at a JSON array.");
    return nullptr;
}

namespace {

// Whether a record's text, which may be missing, matches.
class RecordPattern {
public:
    RecordPattern(const XString& value, bool caseSensitive) : m_value(value), m_caseSensitive(caseSensitive) {}
    template <class TextOf>
    bool matches(JsonNode& record, const TextOf& textOf) {
        m_text.clear();
        return record.isObject() && textOf(record, m_text) && m_text.matchesWildcard(m_value, m_caseSensitive);
    }

private:
    TextView m_value;
    bool m_caseSensitive;
    StringBuffer m_text;
};

template <class TextOf>
JsonNode* findRecord(JsonNode* array, RecordPattern pattern, const TextOf& textOf) {
    if (!array) return nullptr;
    auto& records = array->children();
    auto found =
        std::find_if(records.begin(), records.end(), [&](JsonNode& each) { return pattern.matches(each, textOf); });
    return found == records.end() ? nullptr : &*found;
}

}  // namespace

Ref<ClsJsonObject> ClsJsonObject::FindRecord(const XString& arrayPath, const XString& pathInRecord,
                                             const XString& value, bool caseSensitive) {
    MethodFrame frame(*this, "FindRecord", MethodFrame::brief);
    checkCreateDoc();
    Access object(*this);
    auto textOf = [&](JsonNode& record, StringBuffer& out) { return textIn(record, pathInRecord, out, frame.log()); };
    JsonNode* array = findArray(object, prefixed(arrayPath), frame.log());
    JsonNode* record = findRecord(array, {value, caseSensitive}, textOf);
    if (!record) frame.finish(false);
    return handleOn(record);
}

bool ClsJsonObject::FindRecordString(const XString& arrayPath, const XString& pathInRecord, const XString& value,
                                     bool caseSensitive, const XString& resultPath, XString& out) {
    MethodFrame frame(*this, "FindRecordString", MethodFrame::brief);
    checkCreateDoc();
    Access object(*this);
    auto textOf = [&](JsonNode& record, StringBuffer& found) {
        return textIn(record, pathInRecord, found, frame.log());
    };
    JsonNode* array = findArray(object, prefixed(arrayPath), frame.log());
    JsonNode* record = findRecord(array, {value, caseSensitive}, textOf);
    StringBuffer text;
    if (record && textIn(*record, resultPath, text, frame.log())) return out.takeUtf8Sb(text);
    return frame.finish(false);
}

int ClsJsonObject::DeleteRecords(const XString& arrayPath, const XString& pathInRecord, const XString& value,
                                 bool caseSensitive) {
    MethodFrame frame(*this, "DeleteRecords", MethodFrame::brief);
    checkCreateDoc();
    Access object(*this);
    JsonNode* array = findArray(object, prefixed(arrayPath), frame.log());
    auto textOf = [&](JsonNode& record, StringBuffer& out) { return textIn(record, pathInRecord, out, frame.log()); };
    RecordPattern pattern(value, caseSensitive);
    auto matches = [&](JsonNode& each) { return pattern.matches(each, textOf); };
    int deleted = array ? int(array->children().eraseIf(matches)) : 0;
    frame.finish(array);
    return deleted;
}

// Texts that the whole process shares, by name

namespace {

struct PredefinedTexts {
    QuarvelCritSec lock;
    _qvHashMap texts;
};

PredefinedTexts& predefinedTexts() {
    static auto& texts = *new PredefinedTexts;  // threads may still use it when the process ends
    return texts;
}

}  // namespace

bool ClsJsonObject::Predefine(const XString& name) {
    MethodFrame frame(*this, "Predefine", MethodFrame::brief);
    checkCreateDoc();
    Access object(*this);
    StringBuffer text;
    if (!object || !emitJson(*object.node(), {}, text)) return false;
    CritSecExitor lock(predefinedTexts().lock);
    return predefinedTexts().texts.insertString(name, text);
}

bool ClsJsonObject::LoadPredefined(const XString& name) {
    MethodFrame frame(*this, "LoadPredefined", MethodFrame::brief);
    StringBuffer text;
    {
        CritSecExitor lock(predefinedTexts().lock);
        if (!predefinedTexts().texts.lookupString(name, text)) return false;
    }
    return loadJson(text, frame.log());
}

}  // namespace quarvel
