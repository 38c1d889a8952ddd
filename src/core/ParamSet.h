#pragma once

#include <vector>

#include "core/PtrArray.h"
#include "core/StringBuffer.h"

namespace quarvel {

// A name with a value. No value and an empty one are the same.
class StringPair {
public:
    StringPair() = default;
    StringPair(TextView key, TextView value) : m_key(key), m_value(value) {}

    const char* getKey() const { return m_key.getString(); }
    const char* getValue() const { return m_value.getString(); }
    StringBuffer& getKeySb() { return m_key; }
    StringBuffer& getValueSb() { return m_value; }
    const StringBuffer& getKeySb() const { return m_key; }
    const StringBuffer& getValueSb() const { return m_value; }

    // Replaces the output by the value of the first pair with this key, or empties it.
    static bool findPairValue(const ExtPtrArray<StringPair>& pairs, TextView key, StringBuffer& out);

private:
    StringBuffer m_key;
    StringBuffer m_value;
};

// Parameters by name, in the order in which they came. Outputs are appended to.
class _qvParamSet {
public:
    // Without duplicates, the parameters of that name go first.
    bool addParam(TextView name, TextView value, bool allowDuplicates);
    int getNumParams() const { return int(m_params.size()); }
    bool getParam(int index, StringBuffer& name, StringBuffer& value) const;
    int findParam(TextView name) const;  // -1 when absent
    bool getParamValue(TextView name, StringBuffer& out) const;
    // Removes the first of that name, or all.
    bool removeParam(TextView name, bool all);
    void clearAllParams() { m_params.clear(); }
    void copyFrom(const _qvParamSet& other) { m_params = other.m_params; }
    // Takes the parts of a URL's query, decoded.
    bool addQueryParams(TextView query, bool lowercaseNames);
    // Puts each value in place of its name wherever it stands in the text.
    void substituteAll(StringBuffer& text) const;
    void sortByName(bool ascending);

    auto begin() const { return m_params.begin(); }
    auto end() const { return m_params.end(); }

private:
    std::vector<StringPair> m_params;
};

}  // namespace quarvel
