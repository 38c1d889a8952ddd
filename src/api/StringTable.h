#pragma once

#include "core/ClsBase.h"
#include "core/TextBlock.h"

namespace quarvel {

class ClsStringBuilder;
class _qvHashMap;

// A long list of strings, held compactly. An index outside reads as an empty string.
class ClsStringTable final : public ClsBase {
public:
    bool toString(XString& out) override;
    size_t getHeapSize() const override { return m_table.getHeapSize(); }
    // For other classes.
    _qvStringTable& table() { return m_table; }
    bool appendStr(TextView text) { return m_table.appendStr(true, text); }
    bool appendHashMapKeys(const _qvHashMap& map, LogBase& log);

    int get_Count() const { return m_table.getCount(); }

    bool Append(const XString& text) { return appendStr(text); }
    bool AppendFromFile(int maxLineLength, const XString& charset, const XString& path);
    bool AppendFromSb(ClsStringBuilder& text);
    void Clear() { m_table.clear(); }
    int FindSubstring(int startIndex, const XString& text, bool caseSensitive);
    bool GetStrings(int startIndex, int count, bool crlf, XString& out);
    int64_t IntAt(int index) const;
    bool SaveToFile(const XString& charset, bool crlf, const XString& path);
    bool Sort(bool ascending, bool caseSensitive);
    bool SplitAndAppend(const XString& text, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped);
    void StringAt(int index, XString& out) const;

private:
    _qvStringTable m_table;
};

}  // namespace quarvel
