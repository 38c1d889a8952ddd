#include "api/StringTable.h"

#include "api/StringBuilder.h"
#include "core/HashMap.h"
#include "core/MethodFrame.h"

namespace quarvel {

bool ClsStringTable::toString(XString& out) {
    out.clear();
    return m_table.toSb(out.getUtf8SbRw(), true);
}

bool ClsStringTable::appendHashMapKeys(const _qvHashMap& map, LogBase& log) {
    LogContextExitor context(log, "appendHashMapKeys");
    map.keysToStringTable(m_table);
    return true;
}

bool ClsStringTable::AppendFromFile(int maxLineLength, const XString& charset, const XString& path) {
    MethodFrame frame(*this, "AppendFromFile", MethodFrame::brief);
    return m_table.appendFromFile(maxLineLength > 0 ? size_t(maxLineLength) : 0, charset, path, frame.log());
}

bool ClsStringTable::AppendFromSb(ClsStringBuilder& text) {
    MethodFrame frame(*this, "AppendFromSb", MethodFrame::brief);
    return text.read([&](const XString& lines) { return m_table.appendLines(lines); });
}

int ClsStringTable::FindSubstring(int startIndex, const XString& text, bool caseSensitive) {
    MethodFrame frame(*this, "FindSubstring", MethodFrame::brief);
    return m_table.findSubstring(startIndex, text, caseSensitive);
}

bool ClsStringTable::GetStrings(int startIndex, int count, bool crlf, XString& out) {
    MethodFrame frame(*this, "GetStrings");
    return m_table.getStrings(out.getUtf8SbRw(), startIndex, count, crlf);
}

int64_t ClsStringTable::IntAt(int index) const {
    StringBuffer text;
    m_table.getStringSb(index, text);
    return text.int64Value();
}

bool ClsStringTable::SaveToFile(const XString& charset, bool crlf, const XString& path) {
    MethodFrame frame(*this, "SaveToFile", MethodFrame::brief);
    return m_table.saveStToFile(charset, crlf, path, frame.log());
}

bool ClsStringTable::Sort(bool ascending, bool caseSensitive) {
    MethodFrame frame(*this, "Sort", MethodFrame::brief);
    m_table.sort(ascending, caseSensitive);
    return true;
}

// A delimiter is one ASCII character; without one the whole text is an entry.
bool ClsStringTable::SplitAndAppend(const XString& text, const XString& delimiter, bool exceptDoubleQuoted,
                                    bool exceptEscaped) {
    MethodFrame frame(*this, "SplitAndAppend", MethodFrame::brief);
    uint8_t first = delimiter.getUtf8Sb().charAt(0);
    return m_table.splitAndAppend(text, first < 0x80 ? first : 0, exceptDoubleQuoted, exceptEscaped);
}

void ClsStringTable::StringAt(int index, XString& out) const { m_table.getStringSb(index, out.getUtf8SbRw()); }

}  // namespace quarvel
