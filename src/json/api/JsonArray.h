#pragma once

#include "json/api/JsonItems.h"

namespace quarvel {

class ClsDateTime;
class ClsDtObj;
class ClsJsonObject;
class ClsStringBuilder;

// A handle on a JSON array. A new one becomes an empty array of its own when something is added.
class ClsJsonArray final : public ClsJsonItems {
public:
    bool toString(XString& out) override { return Emit(out); }

    bool get_EmitCompact() const { return m_emitCompact; }
    void put_EmitCompact(bool compact) { m_emitCompact = compact; }
    bool get_EmitCrlf() const { return m_emitCrlf; }
    void put_EmitCrlf(bool crlf) { m_emitCrlf = crlf; }

    // An index that is not there adds at the end.
    bool AddArrayAt(int index);
    bool AddBoolAt(int index, bool value);
    bool AddIntAt(int index, int64_t value);
    bool AddNullAt(int index);
    bool AddNumberAt(int index, const XString& number);
    bool AddObjectAt(int index);
    bool AddObjectCopyAt(int index, ClsJsonObject& object);
    bool AddStringAt(int index, const XString& value);
    bool AppendArrayItems(ClsJsonArray& array);
    Ref<ClsJsonArray> ArrayAt(int index);
    void Clear();
    bool DateAt(int index, ClsDateTime& date);
    bool DtAt(int index, bool local, ClsDtObj& date);
    bool Emit(XString& out);
    bool EmitSb(ClsStringBuilder& out);
    int FindObject(const XString& name, const XString& value, bool caseSensitive);
    int FindString(const XString& value, bool caseSensitive);
    bool Load(const XString& json);
    bool LoadSb(ClsStringBuilder& json);
    Ref<ClsJsonObject> ObjectAt(int index);
    bool SetNumberAt(int index, const XString& number);
    int TypeAt(int index);

    // For other classes
    bool loadText(DataBuffer& text, LogBase& log);  // takes the text over
    bool emitToSb(StringBuffer& out);

private:
    void ensureArray();
    bool add(int index, JsonNode value);
    bool set(int index, JsonNode value) override;

    bool m_emitCompact = true;
    bool m_emitCrlf = true;
};

}  // namespace quarvel
