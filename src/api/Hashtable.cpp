#include "api/Hashtable.h"

#include "api/StringBuilder.h"
#include "api/StringTable.h"
#include "core/MethodFrame.h"
#include "core/PtrArray.h"
#include "text/ContentCoding.h"

namespace quarvel {

bool ClsHashtable::addStr(TextView key, TextView value) {
    CritSecExitor lock(*this);
    m_used = true;
    return m_map.insertString(key, value);
}

bool ClsHashtable::lookupStr(TextView key, StringBuffer& out) const {
    CritSecExitor lock(*this);
    return m_map.lookupString(key, out);
}

bool ClsHashtable::AddFromXmlSb(ClsStringBuilder& xml) {
    MethodFrame frame(*this, "AddFromXmlSb", MethodFrame::brief);
    m_used = true;
    return m_map.loadFromXml(xml.copy(), frame.log());
}

bool ClsHashtable::AddInt(const XString& key, int64_t value) { return addStr(key, std::to_string(value)); }

bool ClsHashtable::AddQueryParams(const XString& query) {
    MethodFrame frame(*this, "AddQueryParams", MethodFrame::brief);
    m_used = true;
    ExtPtrArraySb parts;
    query.getUtf8Sb().split(parts, '&', true, true);
    for (auto& part : parts) {
        StringBuffer key, value;
        if (!part->splitAtFirstChar('=', key, value)) key.takeSb(*part);
        ContentCoding::urlDecodeSb(key);
        ContentCoding::urlDecodeSb(value);
        m_map.insertString(key, value);
    }
    return true;
}

void ClsHashtable::Clear() {
    CritSecExitor lock(*this);
    m_map.removeAll();
}

bool ClsHashtable::ClearWithNewCapacity(int capacity) {
    CritSecExitor lock(*this);
    m_map = _qvHashMap(capacity > 0 ? uint32_t(capacity) : 0);
    m_used = true;
    return true;
}

bool ClsHashtable::Contains(const XString& key) const {
    CritSecExitor lock(*this);
    return m_map.containsKey(key);
}

bool ClsHashtable::ContainsIntKey(int64_t key) const { return Contains(std::to_string(key).c_str()); }

bool ClsHashtable::GetKeys(ClsStringTable& out) {
    CritSecPairExitor lock(*this, out);
    MethodFrame frame(*this, "GetKeys", MethodFrame::brief);
    return m_used && out.appendHashMapKeys(m_map, frame.log());
}

int64_t ClsHashtable::LookupInt(const XString& key) const {
    StringBuffer value;
    return lookupStr(key, value) ? value.int64Value() : 0;
}

bool ClsHashtable::LookupStr(const XString& key, XString& out) const { return lookupStr(key, out.getUtf8SbRw()); }

bool ClsHashtable::Remove(const XString& key) {
    CritSecExitor lock(*this);
    return m_map.removeKey(key);
}

bool ClsHashtable::ToXmlSb(ClsStringBuilder& out) {
    CritSecExitor lock(*this);
    XString xml;
    m_used = true;
    m_map.toXml(xml);
    return out.append(xml);
}

}  // namespace quarvel
