#pragma once

#include "core/ClsBase.h"
#include "core/TextPlaces.h"

namespace quarvel {

class ClsBinData;

// One text to build and edit. Positions and lengths count characters as JavaScript does.
class ClsStringBuilder final : public ClsBase {
public:
    bool toString(XString& out) override;
    size_t getHeapSize() const override { return m_content.getSizeUtf8(); }

    // For other classes' methods, by the same rule as those of ClsBinData.
    XString copy() const {
        CritSecExitor lock(*this);
        return m_content;
    }
    bool append(const XString& text) { return Append(text); }
    void replace(XString& text) {  // takes it over
        CritSecExitor lock(*this);
        edit().takeX(text);
    }
    template <class Read>
    auto read(Read read) const {
        CritSecExitor lock(*this);
        m_lengthBefore = int(m_places.lengthOf(m_content.view()));
        return read(m_content);
    }

    int64_t get_IntValue() const;
    void put_IntValue(int64_t value);
    bool get_IsBase64() const;
    int get_Length() const;

    bool Append(const XString& value);
    bool AppendBd(ClsBinData& data, const XString& charset, int64_t offset, int64_t numBytes);
    bool AppendEncoded(const DataBuffer& bytes, const XString& encoding);
    bool AppendInt(int64_t value);
    bool AppendInt64(int64_t value);
    bool AppendLine(const XString& value, bool crlf);
    bool AppendSb(ClsStringBuilder& other);
    void Clear();
    bool Contains(const XString& text, bool caseSensitive) const;
    bool ContainsWord(const XString& word, bool caseSensitive) const;
    bool ContentsEqual(const XString& text, bool caseSensitive) const;
    bool ContentsEqualSb(ClsStringBuilder& other, bool caseSensitive);
    bool Decode(const XString& encoding, const XString& charset);
    bool DecodeAndAppend(const XString& value, const XString& encoding, const XString& charset);
    bool Encode(const XString& encoding, const XString& charset);
    bool EndsWith(const XString& text, bool caseSensitive) const;
    bool EntityDecode();
    bool GetAfterBetween(const XString& searchAfter, const XString& beginMark, const XString& endMark,
                         XString& out) const;
    void GetAfterFinal(const XString& marker, bool remove, XString& out);
    bool GetAsString(XString& out) const;
    void GetBefore(const XString& marker, bool remove, XString& out);
    bool GetBetween(const XString& beginMark, const XString& endMark, XString& out) const;
    bool GetDecoded(const XString& encoding, DataBuffer& out);
    bool GetEncoded(const XString& encoding, const XString& charset, XString& out);
    bool GetNth(int index, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped, XString& out) const;
    void GetRange(int startIndex, int numChars, bool remove, XString& out);
    void LastNLines(int numLines, bool crlf, XString& out) const;
    bool LoadFile(const XString& path, const XString& charset);
    void Obfuscate();
    bool Prepend(const XString& text);
    bool PunyDecode();
    bool PunyEncode();
    bool RemoveAfterFinal(const XString& marker);
    bool RemoveBefore(const XString& marker);
    bool RemoveCharsAt(int startIndex, int numChars);
    int Replace(const XString& value, const XString& replacement);
    bool ReplaceAfterFinal(const XString& marker, const XString& replacement);
    bool ReplaceAllBetween(const XString& beginMark, const XString& endMark, const XString& replacement,
                           bool replaceMarks);
    int ReplaceBetween(const XString& beginMark, const XString& endMark, const XString& value,
                       const XString& replacement);
    bool ReplaceFirst(const XString& value, const XString& replacement);
    int ReplaceI(const XString& value, int64_t replacement);
    int ReplaceNoCase(const XString& value, const XString& replacement);
    int ReplaceWord(const XString& value, const XString& replacement);
    void SecureClear();
    bool SetNth(int index, const XString& value, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped);
    bool SetString(const XString& value);
    bool Shorten(int numChars);
    bool StartsWith(const XString& text, bool caseSensitive) const;
    bool ToCRLF();
    bool ToLF();
    bool ToLowercase();
    bool ToUppercase();
    bool Trim();
    bool TrimInsideSpaces();
    void Unobfuscate();
    bool WriteFile(const XString& path, const XString& charset, bool emitBom);
    bool WriteFileIfModified(const XString& path, const XString& charset, bool emitBom);

private:
    struct FieldRules {
        uint8_t delimiter;
        bool exceptDoubleQuoted, exceptEscaped;
        bool operator==(const FieldRules&) const = default;
    };

    // The content, to be changed from an offset on.
    XString& edit(size_t from = 0) {
        m_lastField = {};
        m_places.changedFrom(from);
        return m_content;
    }
    XString& editEnd() { return edit(m_content.getSizeUtf8()); }
    void cut(size_t from, size_t to);
    size_t placeOf(const XString& marker) const;
    size_t finalPlaceOf(const XString& marker) const;
    std::pair<size_t, size_t> rangeOf(int start, int count) const;

    XString m_content;
    TextPlaces m_places;
    mutable std::atomic<int> m_lengthBefore{0};  // when another object's method began to work on it
    // Fields are mostly read one after the other: the next is sought from the last one on.
    mutable StringBuffer::FieldPlace m_lastField;
    mutable FieldRules m_fieldRules{};
};

}  // namespace quarvel
