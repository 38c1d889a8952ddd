#include "core/TextBlock.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/TextSort.h"

namespace quarvel {

void _qvStringTable::add(std::string_view text) {
    m_entries.push_back({m_text.getSize(), text.size()});
    m_text.append(text);
}

bool _qvStringTable::appendStr(bool allowEmpty, TextView text) {
    if (text.empty() && !allowEmpty) return false;
    CritSecExitor lock(m_lock);
    add(text);
    return true;
}

bool _qvStringTable::appendLines(TextView text) {
    CritSecExitor lock(m_lock);
    for (std::string_view rest = text; !rest.empty();) {
        size_t end = std::min(rest.find('\n'), rest.size());
        std::string_view line = rest.substr(0, end);
        rest.remove_prefix(std::min(end + 1, rest.size()));
        add(line.substr(0, line.find_last_not_of('\r') + 1));
    }
    return true;
}

bool _qvStringTable::splitAndAppend(TextView text, uint8_t delimiter, bool exceptDoubleQuoted, bool exceptEscaped) {
    if (text.isNone()) return true;
    CritSecExitor lock(m_lock);
    std::string_view whole = text;
    size_t start = 0;
    bool quoted = false;
    for (size_t i = 0; i < whole.size(); ++i) {
        if (whole[i] == '\\' && exceptEscaped) {
            ++i;
        } else if (whole[i] == '"' && exceptDoubleQuoted) {
            quoted = !quoted;
        } else if (uint8_t(whole[i]) == delimiter && !quoted) {
            add(whole.substr(start, i - start));
            start = i + 1;
        }
    }
    add(whole.substr(start));
    return true;
}

void _qvStringTable::clear() {
    CritSecExitor lock(m_lock);
    m_text.clear();
    m_entries.clear();
}

size_t _qvStringTable::getHeapSize() const {
    CritSecExitor lock(m_lock);
    return m_text.getSize() + m_entries.size() * sizeof(Entry);
}

int _qvStringTable::getCount() const {
    CritSecExitor lock(m_lock);
    return int(m_entries.size());
}

bool _qvStringTable::getStringSb(int index, StringBuffer& out) const {
    CritSecExitor lock(m_lock);
    return index >= 0 && size_t(index) < m_entries.size() && out.append(textOf(m_entries[size_t(index)]));
}

int _qvStringTable::findSubstring(int start, TextView text, bool caseSensitive) const {
    if (text.isNone()) return -1;
    CritSecExitor lock(m_lock);
    for (size_t i = size_t(std::max(start, 0)); i < m_entries.size(); ++i) {
        std::string_view entry = textOf(m_entries[i]);
        size_t at = caseSensitive ? entry.find(text.view()) : findIgnoringCase(entry, text);
        if (at != entry.npos) return int(i);
    }
    return -1;
}

bool _qvStringTable::toSb(StringBuffer& out, bool crlf) const {
    CritSecExitor lock(m_lock);
    return m_entries.empty() || getStrings(out, 0, 0, crlf);
}

bool _qvStringTable::getStrings(StringBuffer& out, int start, int count, bool crlf) const {
    CritSecExitor lock(m_lock);
    if (start < 0 || size_t(start) >= m_entries.size()) return false;
    size_t end = m_entries.size();
    if (count > 0) end = std::min(end, size_t(start) + size_t(count));
    for (size_t i = size_t(start); i < end; ++i) out.append2(textOf(m_entries[i]), crlf ? "\r\n" : "\n");
    return true;
}

void _qvStringTable::sort(bool ascending, bool caseSensitive) {
    CritSecExitor lock(m_lock);
    std::vector<std::string_view> texts;
    texts.reserve(m_entries.size());
    for (const Entry& entry : m_entries) texts.push_back(textOf(entry));
    std::vector<Entry> sorted;
    sorted.reserve(m_entries.size());
    for (size_t index : sortedOrder(texts, ascending, caseSensitive)) sorted.push_back(m_entries[index]);
    m_entries = std::move(sorted);
}

}  // namespace quarvel
