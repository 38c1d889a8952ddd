#pragma once

#include <vector>

#include "core/Lock.h"
#include "core/StringBuffer.h"

namespace quarvel {

// A list of texts that costs no allocation for each: they lie back to back in one buffer. Single entries
// cannot be removed. Every operation takes the table's lock.
class _qvStringTable {
public:
    bool appendSb(bool allowEmpty, const StringBuffer& text) { return appendStr(allowEmpty, text); }
    // False for an empty text that is not allowed.
    bool appendStr(bool allowEmpty, TextView text);
    // Each line of the text, empty ones too, without its line end.
    bool appendLines(TextView text);
    // The parts between delimiters, empty ones too. Double quotes may hide delimiters, and so may a backslash;
    // both stay in the parts.
    bool splitAndAppend(TextView text, uint8_t delimiter, bool exceptDoubleQuoted, bool exceptEscaped);
    // The lines of a file; a line longer than the maximum gives several entries.
    bool appendFromFile(size_t maxLineLength, TextView charset, const XString& path, LogBase& log);
    void clear();
    size_t getHeapSize() const;

    int getCount() const;
    // Appends the entry to the output; false for a bad index.
    bool getStringSb(int index, StringBuffer& out) const;
    // The first entry from an index on that contains the text, or -1.
    int findSubstring(int start, TextView text, bool caseSensitive) const;
    // All entries, each with a line end.
    bool toSb(StringBuffer& out, bool crlf) const;
    // This many from an index on, 0 being all that follow; false when the index is outside.
    bool getStrings(StringBuffer& out, int start, int count, bool crlf) const;
    bool saveStToFile(TextView charset, bool crlf, const XString& path, LogBase& log) const;
    // Without regard to case, texts that differ in nothing else keep their order.
    void sort(bool ascending, bool caseSensitive);

private:
    struct Entry {
        size_t offset, size;
    };
    std::string_view textOf(const Entry& entry) const { return m_text.view().substr(entry.offset, entry.size); }
    void add(std::string_view text);

    QuarvelCritSec m_lock;
    StringBuffer m_text;
    std::vector<Entry> m_entries;
};

}  // namespace quarvel
