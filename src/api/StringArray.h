#pragma once

#include "core/ClsBase.h"
#include "core/HashMap.h"
#include "core/HeapTally.h"
#include "core/PtrArray.h"

namespace quarvel {

// A list of strings that can be kept trimmed, with one kind of line end, and without repetitions. Other classes
// fill and return it too.
class ClsStringArray final : public ClsBase {
public:
    bool toString(XString& out) override { return SaveToText(out); }
    size_t getHeapSize() const override {
        return sampledHeapSize(size_t(m_strings.getSize()),
                               [&](size_t i) { return heapSizeOf(*m_strings.sbAt(int(i))); });
    }

    // For other classes.
    bool appendUtf8(TextView text);
    bool appendBytes(const void* bytes, size_t count) { return appendUtf8({static_cast<const char*>(bytes), count}); }
    void appendSbOwned(std::unique_ptr<StringBuffer> text);  // as it stands; from then on nothing is tidied
    bool appendLinesFromSb(TextView text);
    const char* getStringUtf8(int index) const;
    StringBuffer* sbAt(int index) const;
    void serializeLines(StringBuffer& out);

    int get_Count() const;
    int get_Length() const { return get_Count(); }
    bool get_Crlf() const { return m_crlf; }
    void put_Crlf(bool crlf);
    bool get_Trim() const { return m_trim; }
    void put_Trim(bool trim);
    bool get_Unique() const { return m_unique; }
    void put_Unique(bool unique) { m_unique = unique; }

    bool Append(const XString& text);
    bool AppendSerialized(const XString& encoded);
    bool Clear();
    bool Contains(const XString& text);
    int Find(const XString& text, int firstIndex);
    int FindFirstMatch(const XString& pattern, int firstIndex);
    bool GetString(int index, XString& out);
    int GetStringLen(int index);
    bool InsertAt(int index, const XString& text);
    bool LastString(XString& out);
    bool LoadFromFile(const XString& path);
    bool LoadFromFile2(const XString& path, const XString& charset);
    bool LoadFromText(const XString& text);
    bool Pop(XString& out);
    bool Prepend(const XString& text) { return InsertAt(0, text); }
    bool Remove(const XString& text);
    bool RemoveAt(int index);
    bool ReplaceAt(int index, const XString& text);
    bool SaveNthToFile(int index, const XString& path);
    bool SaveToFile(const XString& path);
    bool SaveToFile2(const XString& path, const XString& charset);
    bool SaveToText(XString& out);
    bool Serialize(XString& out);
    void Sort(bool ascending);
    void SplitAndAppend(const XString& text, const XString& boundary);
    void Subtract(ClsStringArray& other);
    void Union(ClsStringArray& other);

private:
    // How often each text is held.
    class HeldTexts : TextMap<uint32_t> {
    public:
        bool has(TextView text) const { return find(text); }
        void add(TextView text) {
            const uint32_t* count = find(text);
            insert(text, count ? *count + 1 : 1);
        }
        void drop(TextView text) {
            const uint32_t* count = find(text);
            if (count && *count > 1)
                insert(text, *count - 1);
            else
                removeKey(text);
        }
        using TextMap::removeAll;
        using TextMap::removeKey;
    };

    bool insert(TextView text, int index);  // -1: at the end
    void tidy(StringBuffer& text) const;
    void tidyAll();
    bool isHeld(TextView text);
    TextView lineEnd() const { return m_crlf ? "\r\n" : "\n"; }

    ExtPtrArraySb m_strings;
    HeldTexts m_held;  // while it is up to date
    bool m_heldIsValid = true;
    bool m_raw = false;
    std::atomic<bool> m_unique{false}, m_trim{false}, m_crlf{true};
};

}  // namespace quarvel
