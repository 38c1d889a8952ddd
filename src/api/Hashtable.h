#pragma once

#include "core/ClsBase.h"
#include "core/HashMap.h"

namespace quarvel {

class ClsStringBuilder;
class ClsStringTable;

// A dictionary of strings.
class ClsHashtable final : public ClsBase {
public:
    size_t getHeapSize() const override { return m_map.getHeapSize(); }
    // For other classes, which lock the object while they use it.
    _qvHashMap& map() { return m_map; }
    bool addStr(TextView key, TextView value);
    bool lookupStr(TextView key, StringBuffer& out) const;

    bool AddFromXmlSb(ClsStringBuilder& xml);
    bool AddInt(const XString& key, int64_t value);
    bool AddQueryParams(const XString& query);
    bool AddStr(const XString& key, const XString& value) { return addStr(key, value); }
    void Clear();
    bool ClearWithNewCapacity(int capacity);
    bool Contains(const XString& key) const;
    bool ContainsIntKey(int64_t key) const;
    bool GetKeys(ClsStringTable& out);
    int64_t LookupInt(const XString& key) const;
    bool LookupStr(const XString& key, XString& out) const;
    bool Remove(const XString& key);
    bool ToXmlSb(ClsStringBuilder& out);

private:
    _qvHashMap m_map;
    bool m_used = false;  // until something is stored, there are no keys to list
};

}  // namespace quarvel
