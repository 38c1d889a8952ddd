#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/DataBuffer.h"
#include "core/Ref.h"
#include "core/StringBuffer.h"
#include "pdf/PdfKind.h"

namespace quarvel {

class _qvPdf;
class _qvPdfIndirectObj;

// One entry: the bytes of both as they are written. A key has its slash, a name is not decoded, and no white space
// stands around a value.
struct _qvPdfDictEntry {
    std::string key;
    std::string value;
};

// The dictionary of an object: entries in their order. A key that comes twice is written twice, and read as the first.
//
// Getters that are given the document follow a reference to a value. They are false when there is no such entry, which
// is not logged, and when its value is of another kind, which is. Where they append, they append what they got.
class _qvPdfDict {
public:
    // Appends the entries of a text that begins with "<<" at the position, which moves behind ">>".
    bool parseDictionary(std::string_view text, size_t& at, LogBase& log);
    // In its shortest form: "<</Type/Page/Parent 3 0 R/Count 2>>".
    bool dictWriteToDb(DataBuffer& out, LogBase& log) const;
    void logDictEntries(TextView tag, LogBase& log) const;

    const std::vector<_qvPdfDictEntry>& entries() const { return m_entries; }
    size_t heapSize() const { return m_entries.size() * sizeof(_qvPdfDictEntry); }  // of short entries
    const _qvPdfDictEntry* findEntry(TextView key) const;
    bool hasKey(TextView key) const { return findEntry(key) != nullptr; }
    // Whether the text begins with the whole value, so that /Obj is found in "/ObjStm".
    bool entryEquals(TextView key, TextView text) const;
    PdfKind getEntryType(TextView key) const;  // none without the entry

    // Values as they are written
    bool getDictRawData(TextView key, DataBuffer& out, LogBase& log) const;
    bool getDictRawText(TextView key, StringBuffer& out, LogBase& log) const;
    // The bytes of a string that stands here itself.
    bool getDictString(TextView key, DataBuffer& out, LogBase& log) const;
    // The reference itself.
    bool getDictRefNumbers(TextView key, PdfRef& out, LogBase& log) const;

    // Values, also behind a reference
    bool getDictUInt(_qvPdf& pdf, TextView key, uint32_t& out, LogBase& log) const;  // 0 for a negative one
    bool getDictInt(_qvPdf& pdf, TextView key, int32_t& out, LogBase& log) const;
    bool getDictBool(_qvPdf& pdf, TextView key, bool& out, LogBase& log) const;
    bool getDictName(_qvPdf& pdf, TextView key, StringBuffer& out, LogBase& log) const;
    bool getSubDictionary(_qvPdf& pdf, TextView key, _qvPdfDict& out, LogBase& log) const;
    bool getDictArrayOfRefs(_qvPdf& pdf, TextView key, std::vector<PdfRef>& out, LogBase& log) const;
    // The object that the value refers to; or a new one, with a number of its own, that has the value.
    Ref<_qvPdfIndirectObj> getKeyObj(_qvPdf& pdf, TextView key, LogBase& log) const;
    Ref<_qvPdfIndirectObj> getEntryObjectAt(size_t index, _qvPdf& pdf, bool followReferences, LogBase& log) const;
    // Only what the value refers to.
    Ref<_qvPdfIndirectObj> dict_getDictIndirectObjRef(_qvPdf& pdf, TextView key, LogBase& log) const;

    // Values that must stand here themselves
    bool getDictArrayIntValues(TextView key, std::vector<int64_t>& out, LogBase& log) const;
    // At most this many numbers.
    bool getDictArrayFloatValues(TextView key, size_t most, std::vector<double>& out, LogBase& log) const;

    void appendEntry(TextView key, TextView value);
    void addEntryIfAbsent(TextView key, TextView value);
    // These replace the first entry with the key, or append one.
    void setEntryText(TextView key, TextView value);
    void setEntryUInt(TextView key, uint32_t value);
    bool addOrUpdateSubDict(TextView key, const _qvPdfDict& value, LogBase& log);
    void removeEntry(TextView key);
    void clear() { m_entries.clear(); }

private:
    // A value of up to 40 characters; a number that it refers to takes its place.
    bool getDictEntryText(_qvPdf& pdf, TextView key, StringBuffer& out, LogBase& log) const;

    std::vector<_qvPdfDictEntry> m_entries;
};

}  // namespace quarvel
