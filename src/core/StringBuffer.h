#pragma once

#include <cstring>

#include "core/ByteStore.h"
#include "core/TextView.h"

namespace quarvel {

class DataBuffer;
class ExtPtrArraySb;
class LogBase;
class XString;
class _qvHashMap;

// The mutable 8-bit text that the engines build: protocol lines, markup, paths, log values. It holds
// bytes, mostly UTF-8, may contain zero bytes, and always ends in one that does not count.
//
// Operations that grow it return true; memory that cannot be had throws std::bad_alloc, which ends the
// caller's method as a failure. A text argument may lie inside the buffer itself. "Ignoring case" means
// the letters A to Z, as does every change of case: the rest of the text is left alone.
class StringBuffer {
public:
    StringBuffer() = default;
    StringBuffer(TextView text) { append(text); }
    StringBuffer(const char* text) { append(text); }
    StringBuffer(const StringBuffer& other) { (setSecure(other.isSecure()), append(other)); }
    StringBuffer(StringBuffer&&) noexcept = default;
    StringBuffer& operator=(const StringBuffer& other) {
        if (other.isSecure()) setSecure(true);
        return (setStringSb(other), *this);
    }
    StringBuffer& operator=(StringBuffer&&) noexcept = default;

    // Content and size
    const char* getString() const { return m_store.data() ? reinterpret_cast<const char*>(m_store.data()) : ""; }
    size_t getSize() const { return m_store.size(); }
    bool isEmpty() const { return m_store.size() == 0; }
    std::string_view view() const { return {getString(), getSize()}; }
    operator TextView() const { return {getString(), getSize()}; }
    uint8_t charAt(size_t index) const { return index < getSize() ? m_store.data()[index] : 0; }
    const char* pCharAt(size_t index) const { return index <= getSize() ? getString() + index : nullptr; }
    uint8_t lastChar() const { return isEmpty() ? 0 : m_store.data()[getSize() - 1]; }
    char* dataRw() { return reinterpret_cast<char*>(m_store.makeRoom(0)) - getSize(); }

    // Memory
    bool ensureExtraCapacity(size_t count) { return (m_store.makeRoom(count), true); }
    void minimizeMemory() { m_store.shrink(); }
    void weakClear() { m_store.clear(); }
    void clear() { m_store.release(); }
    void secureClear();
    void setSecure(bool secure) { m_store.setSecure(secure); }
    bool isSecure() const { return m_store.isSecure(); }
    void shorten(size_t count) { truncateTo(getSize() - (count < getSize() ? count : getSize())); }
    void truncateTo(size_t size) {
        if (size < getSize()) m_store.setSize(size);
    }
    // Takes the other's memory and leaves it empty.
    void takeSb(StringBuffer& other);
    bool takeDataBuffer(DataBuffer& data);
    ByteStore& store() { return m_store; }

    // Appending
    bool append(TextView text) { return (m_store.append(text.data(), text.size()), true); }
    bool appendSb(const StringBuffer& other) { return append(other); }
    // Appends bytes and then drops the zero bytes that the text ends in.
    bool appendN(const void* bytes, size_t count);
    bool appendDataBuffer(const DataBuffer& data);
    bool appendChar(uint8_t c) { return (m_store.appendByte(c), true); }
    bool appendChar2(uint8_t a, uint8_t b) { return appendChar(a) && appendChar(b); }
    bool appendChar3(uint8_t a, uint8_t b, uint8_t c) { return appendChar2(a, b) && appendChar(c); }
    bool appendCharN(uint8_t c, size_t count);
    bool append2(TextView a, TextView b) { return append(a) && append(b); }
    bool append3(TextView a, TextView b, TextView c) { return append2(a, b) && append(c); }
    bool appendCrlf() { return append("\r\n"); }
    bool setString(TextView text);
    bool setStringSb(const StringBuffer& other) { return this == &other || setString(other); }

    // Comparing
    int compare(TextView text) const;
    int compareNoCase(TextView text) const;
    bool equals(TextView text) const { return view() == text.view(); }
    bool equalsSb(const StringBuffer& other) const { return equals(other); }
    bool equalsNoCase(TextView text) const;
    bool equalsNoCaseSb(const StringBuffer& other) const { return equalsNoCase(other); }
    bool beginsWith(TextView text) const { return !text.isNone() && view().starts_with(text.view()); }
    bool beginsWithNoCase(TextView text) const;
    bool endsWith(TextView text) const { return !text.isNone() && view().ends_with(text.view()); }
    bool endsWithNoCase(TextView text) const;

    // Searching
    bool contains(TextView text) const { return findSubstr(text) != nullptr; }
    bool containsNoCase(TextView text) const;
    bool containsChar(uint8_t c) const;
    bool containsAnyOf(TextView set) const;
    bool containsCharInRange(uint8_t low, uint8_t high) const;
    int64_t indexOf(TextView text) const;  // -1 when absent
    const char* findSubstr(TextView text) const;
    const char* findLastChar(uint8_t c) const;
    size_t countCharOccurrences(uint8_t c) const;
    bool matchesWildcard(TextView pattern, bool caseSensitive) const;
    bool getBetween(TextView start, TextView end, StringBuffer& out) const;
    void getBetweenMarkers(TextView start, TextView end, bool withMarkers, StringBuffer& out) const;
    // The value after "name=" up to the next ";".
    bool getParamValue(TextView name, StringBuffer& out) const;
    bool copyUntilSubstr(TextView text, size_t start, size_t& offset, StringBuffer& out) const;
    static bool isWordChar(uint8_t c);
    static bool isUrlWordChar(uint8_t c);
    static const char* findWholeWord(TextView text, TextView word, bool caseSensitive, bool urlMode);

    // What the text is made of
    bool is7bit(size_t window = 0) const;  // 0: all of it
    bool isWhitespaceOnly() const;
    bool isDecimalNumber(bool allowPoint) const;
    bool isHexDigits() const;
    bool isBase64Text() const;
    bool isValidUtf8() const;
    void countHighBytes(size_t& high, size_t& marked) const;

    // Inserting, removing and cutting
    bool prepend(TextView text) { return (m_store.insert(0, text.data(), text.size()), true); }
    bool insertSbAt(const StringBuffer& other, size_t at);
    bool prependZeroIfOddLength();
    void removeChunk(size_t index, size_t count);
    size_t removeCharOccurrences(uint8_t c);
    void removeCharFrom(uint8_t c, size_t start);
    void removeHighBytes();
    void keepDigitsAndSpaces();
    size_t removeControlChars();
    void removeWhitespace();
    void keepNameChars();
    void sanitizeFilePath();
    void removeBackslashEscapes();
    void foldHighBitAlnum();
    bool removeThroughSubstr(TextView text, bool alsoText);
    void removeUpToChar(uint8_t c, bool alsoChar);
    bool chopAtFirstChar(uint8_t c);
    bool chopAtLastChar(uint8_t c);
    bool chopAtSubstr(TextView text, bool keepText);
    bool popAfterLastChar(uint8_t c, StringBuffer& out);
    bool popAfterLastSubstr(TextView separator, bool cut, StringBuffer& out);
    bool popBeforeSubstr(TextView separator, bool remove, StringBuffer& out);

    // Replacing; counts are of replacements
    size_t replaceChar(uint8_t from, uint8_t to);
    void replaceCharUtf8(char32_t from, char32_t to);
    void replaceAnyOfFive(const char* set, uint8_t by);
    size_t replaceAllOccurrences(TextView from, TextView to);
    size_t replaceAllNoCase(TextView from, TextView to);
    size_t replaceAllWithChar(TextView from, uint8_t to);
    bool replaceFirstOccurrence(TextView find, TextView by, bool noCase);
    bool replaceLastOccurrence(TextView find, TextView by);
    bool replaceAfterLastSubstr(TextView marker, TextView by);
    bool replaceBetween(TextView start, TextView end, TextView by, bool withMarkers);
    size_t replaceInSections(TextView start, TextView end, TextView find, TextView by);
    size_t replaceAllWholeWords(TextView word, TextView by, bool urlMode);

    // Trimming, lines and case; counts are of bytes removed or breaks changed
    size_t trim();
    size_t trimRight();
    size_t trimSpacesTabs();
    size_t trimTrailingCRLFs();
    size_t collapseWhitespace();
    size_t toCRLF();
    size_t crlfToLf();
    void toLowerCase();
    void toUpperCase();
    void capitalizeWords();
    // For text in Latin-1 or code page 1252 alone.
    void toLowerLatin1();
    void toUpperLatin1();

    // Splitting into new texts, appended to the array; quotes: double quotes hide separators;
    // backslash: a backslash makes the next byte ordinary
    bool split(ExtPtrArraySb& out, uint8_t separator, bool quotes, bool backslash) const;
    bool splitAndTrim(ExtPtrArraySb& out, uint8_t separator, bool quotes, bool backslash) const;
    bool splitMax(ExtPtrArraySb& out, size_t maxEntries, uint8_t separator, bool quotes, bool backslash) const;
    bool splitOnAnyChar(ExtPtrArraySb& out, TextView separators, bool quotes, bool backslash) const;
    bool splitLines(ExtPtrArraySb& out, bool quotes, bool backslash) const;
    bool splitLinesAnyBreak(ExtPtrArraySb& out) const;
    bool splitOnSubstr(TextView separator, ExtPtrArraySb& out, size_t maxParts = 0) const;
    bool splitAtFirstChar(uint8_t c, StringBuffer& before, StringBuffer& after) const;
    bool splitNameValue(StringBuffer& name, StringBuffer& value, bool stripQuotes) const;
    bool tokenize(ExtPtrArraySb& out, TextView separators) const;
    size_t countFields(uint8_t separator, bool quotes, bool backslash) const;
    size_t countTokens(TextView separators) const;
    // Where a field of this text begins, from which later ones are found sooner.
    struct FieldPlace {
        size_t index = 0, offset = 0;
    };
    bool getNthField(size_t index, uint8_t separator, bool quotes, bool backslash, StringBuffer& out,
                     FieldPlace* last = nullptr) const;
    bool setNthField(size_t index, uint8_t separator, bool quotes, bool backslash, const StringBuffer& value);
    bool removeNthField(size_t index, uint8_t separator, bool quotes, bool backslash);
    size_t setFromFirstLine(TextView text, bool trimIt, bool lowerIt);
    size_t appendFirstToken(TextView text);
    size_t appendLeadingDigits(TextView text);

    // Numbers and hexadecimal
    bool appendInt(int value) { return appendInt64(value); }
    bool appendUInt32(uint32_t value) { return appendInt64(value); }
    bool appendInt64(int64_t value);
    bool appendUInt64(uint64_t value);
    bool appendNameEqualsInt(TextView name, int value);
    bool appendHex(uint32_t value, bool lowercase, int width);  // width 8, 4, 2, else as many as needed
    bool appendHexBytes(const void* bytes, size_t count, bool spaceBefore);
    bool appendHexDump(const void* bytes, size_t count);
    int intValue() const;
    uint32_t uintValue() const;
    int64_t int64Value() const;
    double doubleValue() const;
    static uint32_t parseHexUInt32(TextView text);
    static bool hexDecodeToDb(TextView text, DataBuffer& out);
    bool decodeHexToDb(DataBuffer& out) const { return hexDecodeToDb(*this, out); }

    // Markup and JSON escapes
    void decodeHtmlEntities();
    void decodeHtmlEntities1252();
    size_t replaceAllWith1252CharUtf8(TextView text, uint32_t byte);
    size_t decodeXmlEntitiesFrom(size_t start);
    size_t decodeLtGtAmp();
    void encodeHtmlEntities1252();
    void encodeXmlSpecialKeepEntities();
    bool encodeXmlSpecialFrom(size_t start);
    void encodeXmlSpecial3();
    void encodeXmlSpecial4();
    bool appendXmlEscaped(TextView text);
    bool appendXmlElement(TextView tag, TextView content, size_t count, const char* const names[],
                          const char* const values[]);
    bool appendQuotedAttribute(TextView name, TextView value);
    bool appendJsonMember(bool comma, TextView name, TextView value);
    bool jsonEscape();
    bool appendJsonEscaped(TextView text);
    static bool appendJsonUnescaped(TextView text, StringBuffer& out);

    // URL encodings; a "%" that is there stays
    bool percentEncodeUrl();
    bool percentEncodeQuery();
    bool percentEncodeRfc3986();
    bool percentEncodeUrlPath();
    bool percentEncodeFormQuery();
    bool percentEncodeFormValue();

    // Other encodings and charsets
    bool appendBase64(const void* bytes, size_t count);
    void base64UrlToStd();
    bool decodeBinary(TextView encoding, DataBuffer& out, LogBase& log) const;
    bool decodeMimeWordsIfPresent(LogBase& log);
    bool convertEncoding(int fromCodePage, int toCodePage, LogBase* log);
    void convertAnsiTo(int codePage);
    void convertToAnsi(int codePage);
    void utf8ToAnsi();
    void ansiToUtf8();

    // Texts that are not to be read at a glance; this hides, it does not protect
    void obfuscateBytes();
    void unobfuscateBytes();
    bool appendUnobfuscated(TextView text);
    bool containsUnobfuscated(TextView text) const;

    // "{$name}" becomes the name's value: escaped for JSON (22), percent-encoded (4) or as it is
    void substituteVars(const _qvHashMap& values, int encodingId);
    void protectIso2022Segments(ExtPtrArraySb& runs);
    void restoreIso2022Segments(const ExtPtrArraySb& runs);

    // Files and the system's texts
    bool loadFromFile(const XString& path, LogBase* log);
    bool saveToFile(TextView path, LogBase* log) const;
    void stripDirectory();
    void appendWindowsErrorText(uint32_t code);
    void appendLastWindowsError();

private:
    template <class Keep>
    size_t keepIf(size_t start, Keep keep) {
        char* at = dataRw();
        size_t size = getSize(), kept = start < size ? start : size;
        for (size_t i = kept; i < size; ++i)
            if (keep(uint8_t(at[i]))) at[kept++] = at[i];
        m_store.setSize(kept);
        return size - kept;
    }

    ByteStore m_store;
};

}  // namespace quarvel
