#pragma once

#include "json/JsonPath.h"
#include "json/api/JsonItems.h"

namespace quarvel {

class ClsBinData;
class ClsDateTime;
class ClsDtObj;
class ClsHashtable;
class ClsJsonArray;
class ClsStringBuilder;
class ClsStringTable;
class _qvHashMap;

// A handle on a JSON object, and the way in which the rest of the library reads and builds JSON. A new one is {}.
//
// Members are reached by index, by name, or by path (JsonPath.h), in front of which PathPrefix is put. The operations
// in small letters are for other classes: they take no prefix, clear no log, and never open a file.
class ClsJsonObject final : public ClsJsonItems {
public:
    bool toString(XString& out) override { return Emit(out); }

    // For other classes
    bool loadJsonDb(DataBuffer& text, LogBase& log);  // takes the text over, also one that is cut off
    bool loadJson(TextView text, LogBase& log);
    void clearJson();
    bool emitToSb(StringBuffer& out, LogBase& log);
    bool emitWithSubs(StringBuffer& out, const _qvHashMap& values, bool omitEmpty, LogBase& log);
    bool emitBase64Url(StringBuffer& out, LogBase& log);
    bool copyObjectMembers(ClsJsonObject& source);
    bool deleteMember(TextView name);
    Ref<ClsJsonArray> appendArrayUtf8(TextView name);
    Ref<ClsJsonObject> objectAt(int index);
    Ref<ClsJsonArray> arrayAt(int index);
    int indexOfMember(TextView name) const;
    bool memberValueText(int index, StringBuffer& out) const { return textAt(index, out); }
    bool hasMember(TextView path, LogBase& log) const;
    bool boolOf(TextView path, LogBase& log) const;
    int intOf(TextView path, LogBase& log) const;
    Ref<ClsJsonObject> objectOf(TextView path, LogBase& log);
    int sizeOfArray(TextView path, LogBase& log) const;
    bool appendStringOf(TextView path, StringBuffer& out, LogBase& log) const;
    bool getStringOf(TextView path, StringBuffer& out, LogBase& log) const;
    bool stringOfPrefixed(TextView path, StringBuffer& out, LogBase& log) const;
    bool updateString(TextView path, TextView value, LogBase& log);  // these four with prefix
    bool updateNumber(TextView path, TextView number, LogBase& log);
    bool updateInt(TextView path, int64_t value, LogBase& log);
    bool updateBool(TextView path, bool value, LogBase& log);
    void setPathPrefix(TextView prefix);

    void get_DelimiterChar(XString& out) const;
    void put_DelimiterChar(const XString& delimiter);
    bool get_EmitCompact() const { return m_emitCompact; }
    void put_EmitCompact(bool compact) { m_emitCompact = compact; }
    bool get_EmitCrLf() const { return m_emitCrLf; }
    void put_EmitCrLf(bool crlf) { m_emitCrLf = crlf; }
    int get_I() const { return m_path.i; }
    void put_I(int i) { m_path.i = i; }
    int get_J() const { return m_path.j; }
    void put_J(int j) { m_path.j = j; }
    int get_K() const { return m_path.k; }
    void put_K(int k) { m_path.k = k; }
    bool get_LowerCaseNames() const { return m_lowerCaseNames; }
    void put_LowerCaseNames(bool lower) { m_lowerCaseNames = lower; }
    void get_PathPrefix(XString& out) const { out.setFromUtf8(m_pathPrefix); }
    void put_PathPrefix(const XString& prefix) { setPathPrefix(prefix); }

    // Loading and emitting
    bool Load(const XString& json);
    bool LoadBd(ClsBinData& json);
    bool LoadFile(const XString& path);
    bool LoadPredefined(const XString& name);
    bool LoadSb(ClsStringBuilder& json);
    void Clear();
    bool Emit(XString& out);
    bool EmitBd(ClsBinData& out);
    bool EmitSb(ClsStringBuilder& out);
    bool EmitWithSubs(ClsHashtable& values, bool omitEmpty, XString& out);
    bool Predefine(const XString& name);
    bool WriteFile(const XString& path);

    // Other handles
    Ref<ClsJsonArray> ArrayAt(int index);
    Ref<ClsJsonArray> ArrayOf(const XString& path);
    Ref<ClsJsonObject> Clone();
    Ref<ClsJsonObject> FindObjectWithMember(const XString& name);
    Ref<ClsJsonObject> FindRecord(const XString& arrayPath, const XString& pathInRecord, const XString& value,
                                  bool caseSensitive);
    Ref<ClsJsonObject> GetDocRoot();
    Ref<ClsJsonObject> ObjectAt(int index);
    Ref<ClsJsonObject> ObjectOf(const XString& path);

    // Members by index or name. An index that is not there adds at the end.
    bool AddArrayAt(int index, const XString& name);
    bool AddArrayCopyAt(int index, const XString& name, ClsJsonArray& array);
    bool AddBoolAt(int index, const XString& name, bool value);
    bool AddIntAt(int index, const XString& name, int64_t value);
    bool AddNullAt(int index, const XString& name);
    bool AddNumberAt(int index, const XString& name, const XString& number);
    bool AddObjectAt(int index, const XString& name);
    bool AddObjectCopyAt(int index, const XString& name, ClsJsonObject& object);
    bool AddStringAt(int index, const XString& name, const XString& value);
    Ref<ClsJsonArray> AppendArray(const XString& name);
    bool AppendArrayCopy(const XString& name, ClsJsonArray& array);
    bool AppendBool(const XString& name, bool value);
    bool AppendInt(const XString& name, int64_t value);
    Ref<ClsJsonObject> AppendObject(const XString& name);
    bool AppendObjectCopy(const XString& name, ClsJsonObject& object);
    bool AppendString(const XString& name, const XString& value);
    bool AppendStringArray(const XString& name, ClsStringTable& values);
    bool Delete(const XString& name);
    int IndexOf(const XString& name);
    bool MoveMember(int fromIndex, int toIndex);
    bool NameAt(int index, XString& out);
    bool Rename(const XString& oldName, const XString& newName);
    bool RenameAt(int index, const XString& newName);
    bool SetNumberAt(int index, const XString& number);
    int TypeAt(int index);

    // Values by path
    bool BoolOf(const XString& path);
    bool BytesOf(const XString& path, const XString& encoding, ClsBinData& out);
    bool DateOf(const XString& path, ClsDateTime& date);
    int DeleteRecords(const XString& arrayPath, const XString& pathInRecord, const XString& value, bool caseSensitive);
    bool DtOf(const XString& path, bool local, ClsDtObj& date);
    bool FindRecordString(const XString& arrayPath, const XString& pathInRecord, const XString& value,
                          bool caseSensitive, const XString& resultPath, XString& out);
    bool HasMember(const XString& path);
    int64_t IntOf(const XString& path);
    bool IsNullOf(const XString& path);
    int JsonTypeOf(const XString& path);
    bool SetBoolOf(const XString& path, bool value) { return UpdateBool(path, value); }
    bool SetIntOf(const XString& path, int64_t value) { return UpdateInt(path, value); }
    bool SetNullOf(const XString& path) { return UpdateNull(path); }
    bool SetNumberOf(const XString& path, const XString& number) { return UpdateNumber(path, number); }
    bool SetStringOf(const XString& path, const XString& value) { return UpdateString(path, value); }
    int SizeOfArray(const XString& path);
    bool StringOf(const XString& path, XString& out);
    bool StringOfSb(const XString& path, ClsStringBuilder& out);
    bool UpdateBd(const XString& path, const XString& encoding, ClsBinData& value);
    bool UpdateBool(const XString& path, bool value);
    bool UpdateInt(const XString& path, int64_t value);
    bool UpdateNewArray(const XString& path);
    bool UpdateNewObject(const XString& path);
    bool UpdateNull(const XString& path);
    bool UpdateNumber(const XString& path, const XString& number);
    bool UpdateSb(const XString& path, ClsStringBuilder& value);
    bool UpdateString(const XString& path, const XString& value);

    // Keeping a copy of a Firebase database by its events
    bool FirebaseApplyEvent(const XString& name, const XString& data);
    bool FirebasePatch(const XString& path, const XString& jsonData);
    bool FirebasePut(const XString& path, const XString& value);

private:
    bool loadWhole(DataBuffer& text, LogBase& log);
    void newDocument();
    void checkCreateDoc();
    std::string prefixed(TextView path) const;
    JsonNode* find(const Access& access, TextView path, LogBase& log) const;
    bool setValueAtPath(TextView path, JsonNode value, LogBase& log);
    bool add(int index, TextView name, JsonNode value);
    bool addEmptyObject(int index, TextView name, LogBase& log);
    bool addCopy(int index, TextView name, const _clsJsonMixin& source, JsonNode::Kind kind);
    bool rename(int index, TextView newName);
    bool set(int index, JsonNode value) override;
    Ref<ClsJsonObject> handleOn(JsonNode* node) const;
    Ref<ClsJsonArray> arrayHandleOn(JsonNode* node) const;
    JsonNode* makeAt(const Access& access, TextView path, JsonPathEnd end, LogBase& log);
    JsonNode* findArray(const Access& access, TextView path, LogBase& log) const;
    bool textIn(JsonNode& object, TextView path, StringBuffer& out, LogBase& log) const;
    bool firebasePut(TextView path, TextView data, JsonType type, LogBase& log);
    bool firebasePatch(TextView path, TextView data, LogBase& log);

    JsonPathSettings m_path;
    StringBuffer m_pathPrefix;
    bool m_lowerCaseNames = false;
    bool m_emitCompact = true;
    bool m_emitCrLf = true;
};

}  // namespace quarvel
