#pragma once

#include <string>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

class _qvCharset;
class _qvHashMap;

// The text value that API members and engines pass around. It holds UTF-8 and makes a UTF-16 form when
// one is asked for. Positions and lengths of "characters" count UTF-16 units, as JavaScript does.
// A UTF-8 byte-order mark at the start of a text that is set or appended is skipped.
class XString {
public:
    XString() = default;
    XString(TextView utf8) { appendUtf8(utf8); }
    XString(const char* utf8) { appendUtf8(utf8); }
    XString(const XString& other) { (setSecure(other.isSecure()), copyFromX(other)); }
    XString(XString&&) noexcept = default;
    XString& operator=(const XString& other) {
        if (other.isSecure()) setSecure(true);
        return (copyFromX(other), *this);
    }
    XString& operator=(XString&&) noexcept = default;
    ~XString() { changed(); }

    // Reading
    const char* getUtf8() const { return m_utf8.getString(); }
    const StringBuffer& getUtf8Sb() const { return m_utf8; }
    StringBuffer& getUtf8SbRw() { return (changed(), m_utf8); }
    std::string_view view() const { return m_utf8.view(); }
    operator TextView() const { return m_utf8; }
    size_t getSizeUtf8() const { return m_utf8.getSize(); }
    const char16_t* getUtf16() const { return wide().c_str(); }
    std::u16string_view getUtf16View() const { return wide(); }
    std::u32string getUtf32() const;
    size_t getNumChars() const;
    size_t getSizeUtf16() const { return getNumChars() * 2; }
    bool isEmpty() const { return m_utf8.isEmpty(); }
    bool is7bit() const { return m_utf8.is7bit(); }
    void getUtf16Db(bool withTerminator, DataBuffer& out) const;  // little-endian
    void getUtf16BEDb(bool withTerminator, DataBuffer& out) const;

    // Setting
    bool setFromUtf8(TextView text);
    bool setFromUtf8N(const void* text, size_t size) { return setFromUtf8({static_cast<const char*>(text), size}); }
    bool setFromSbUtf8(const StringBuffer& text) { return setFromUtf8(text); }
    bool takeUtf8Sb(StringBuffer& text);
    bool takeUtf8Db(DataBuffer& text);
    // Valid UTF-8 is taken as it is, anything else as code page 1252.
    bool setFromAnsi(TextView text);
    bool takeAnsiDb(DataBuffer& text);
    bool setFromUtf16(const char16_t* text);
    bool setFromUtf16N(const char16_t* text, size_t units);
    bool setFromEncoded(int codePage, const DataBuffer& data, LogBase* log);
    bool setFromEncodedByName(TextView charset, const DataBuffer& data, LogBase* log);
    bool takeFromEncodedDb(DataBuffer& data, TextView charset);
    void copyFromX(const XString& other);
    void takeX(XString& other);

    // Appending
    bool appendUtf8(TextView text);
    bool appendUtf8N(const void* text, size_t size) { return appendUtf8({static_cast<const char*>(text), size}); }
    bool appendSbUtf8(const StringBuffer& text) { return appendUtf8(text); }
    bool appendUsAscii(TextView text) { return getUtf8SbRw().append(text); }
    bool appendAnsi(TextView text);
    bool appendHexDump(const void* bytes, size_t count) { return getUtf8SbRw().appendHexDump(bytes, count); }
    bool appendHexBytes(const void* bytes, size_t count) { return getUtf8SbRw().appendHexBytes(bytes, count, false); }
    bool appendInt(int value) { return getUtf8SbRw().appendInt(value); }
    bool appendInt64(int64_t value) { return getUtf8SbRw().appendInt64(value); }
    bool appendUint32(uint32_t value) { return getUtf8SbRw().appendUInt32(value); }
    bool appendUtf16(const char16_t* text);
    bool appendUtf16N(const char16_t* text, size_t units);
    bool appendUtf32N(const char32_t* text, size_t units);
    bool appendX(const XString& other) { return getUtf8SbRw().append(other); }
    bool appendFromCharset(TextView text, TextView charset);
    // An unknown charset is taken as UTF-8; a log is told.
    bool appendFromCharsetDb(const DataBuffer& data, TextView charset, LogBase* log = nullptr);
    bool appendFromCharsetN(const void* bytes, size_t count, TextView charset, LogBase* log = nullptr);

    // Clearing
    void clear();
    void weakClear() { getUtf8SbRw().weakClear(); }
    void secureClear();
    void setSecure(bool secure) { m_utf8.setSecure(secure); }
    bool isSecure() const { return m_utf8.isSecure(); }
    void minimizeMemory();

    // Converting to bytes, appended
    bool getConverted(int codePage, DataBuffer& out) const;
    bool getConvertedWithPreamble(int codePage, DataBuffer& out) const;
    bool getConvertedCharset(const _qvCharset& charset, DataBuffer& out) const;
    bool getConvertedCharsetWithPreamble(const _qvCharset& charset, DataBuffer& out) const;
    bool getConvertedByName(TextView charset, DataBuffer& out) const;
    bool getConvertedByNameWithPreamble(TextView charset, DataBuffer& out) const;
    bool getConvertedByNameBom(TextView charset, bool withBom, DataBuffer& out) const;
    bool takeConvertedByName(TextView charset, DataBuffer& out);

    // Comparing; ignoring case covers the letters of all scripts, save where A to Z is said
    bool equalsUtf8(TextView text) const;
    bool equalsX(const XString& other) const { return view() == other.view(); }
    bool equalsIgnoreCaseUsAscii(TextView text) const;
    bool equalsIgnoreCaseUtf8(TextView text) const;
    bool equalsIgnoreCaseX(const XString& other) const { return equalsIgnoreCaseUtf8(other); }
    bool beginsWithUtf8(TextView text, bool noCase) const;
    bool endsWithUtf8(TextView text, bool noCase) const;

    // Searching
    bool containsSubstringUtf8(TextView text) const;
    bool containsSubstringNoCaseUtf8(TextView text) const;
    bool matchesUtf8(TextView pattern, bool caseSensitive) const;
    int indexOfUtf8(TextView text) const;  // in UTF-16 units; -1 when absent
    bool containsWord(TextView word, bool caseSensitive) const;
    const char* findLastCharUtf8(uint8_t c) const { return m_utf8.findLastChar(c); }
    bool getAfterBetween(TextView first, TextView second, TextView end, XString& out) const;
    int intValue() const { return m_utf8.intValue(); }

    // Editing
    bool prependUtf8(TextView text);
    bool prependZeroIfOddLength() { return getUtf8SbRw().prependZeroIfOddLength(); }
    size_t replaceAllOccurancesUtf8(TextView find, TextView by, bool noCase);
    bool replaceFirstOccuranceUtf8(TextView find, TextView by, bool noCase);
    bool replaceLastOccurance(TextView find, TextView by) { return getUtf8SbRw().replaceLastOccurrence(find, by); }
    bool replaceAfterFinal(TextView marker, TextView by) { return getUtf8SbRw().replaceAfterLastSubstr(marker, by); }
    bool replaceAllBetween(TextView start, TextView end, TextView by, bool withMarkers) {
        return getUtf8SbRw().replaceBetween(start, end, by, withMarkers);
    }
    size_t replaceBetween(TextView start, TextView end, TextView find, TextView by) {
        return getUtf8SbRw().replaceInSections(start, end, find, by);
    }
    size_t replaceWord(TextView word, TextView by);
    void replaceVariables(const _qvHashMap& values, int encodingId);
    bool chopAtSubstrUtf8(TextView text, bool keepText) { return getUtf8SbRw().chopAtSubstr(text, keepText); }
    bool chopAtFirstChar(char32_t c);
    bool chopAtLastChar(char32_t c);
    size_t removeCharOccurances(char32_t c);
    size_t replaceChar(char32_t from, char32_t to);
    void removeDoubleQuotes() { getUtf8SbRw().removeCharOccurrences('"'); }
    void removeCharsAt(int start, int count);
    void moveRangeToX(int start, int count, XString& out);
    void appendRangeToX(int start, int count, XString& out) const;
    void shortenNumChars(size_t count);
    void shortenNumUtf8Bytes(size_t count) { getUtf8SbRw().shorten(count); }
    void toLowerCase();
    void toUpperCase();
    void trim2() { getUtf8SbRw().trim(); }
    void trimInsideSpaces() { getUtf8SbRw().collapseWhitespace(); }
    size_t crlfToLf() { return getUtf8SbRw().crlfToLf(); }
    void toCRLF() { getUtf8SbRw().toCRLF(); }
    void decodeXmlSpecial() { getUtf8SbRw().decodeLtGtAmp(); }
    void encodeXmlSpecial() { getUtf8SbRw().encodeXmlSpecialKeepEntities(); }
    void entityDecode();
    void qbDecodeToUtf8();
    void obfuscate();
    void unobfuscate();
    bool recode(TextView fromEncoding, TextView toEncoding);
    void urlEncodeInCharset(TextView charset);
    static void removeDiacriticsUtf16(char16_t* text);
    void removeDiacritics();

    // Files
    bool loadFileCharset(TextView path, TextView charset, LogBase& log);
    bool writeFile(TextView path, TextView charset, bool withBom, LogBase* log = nullptr) const;
    bool writeFileWithBom(TextView path, TextView charset) const { return writeFile(path, charset, true); }
    bool writeFileIfModified(TextView path, TextView charset, bool withBom) const;
    bool saveToFile(const XString& path, const XString& charset, LogBase* log) const;

private:
    void changed() {
        if (m_wideValid) dropWide();
    }
    const std::u16string& wide() const;
    void dropWide();

    StringBuffer m_utf8;
    mutable std::u16string m_wide;
    mutable bool m_wideValid = false;
};

// A text whose memory is wiped whenever it is given up.
class XBurnAfterUsing : public XString {
public:
    XBurnAfterUsing() { setSecure(true); }
    XBurnAfterUsing(const XString& text) : XBurnAfterUsing() { appendX(text); }
    XBurnAfterUsing(const char* utf8) : XBurnAfterUsing() { appendUtf8(utf8); }
};

}  // namespace quarvel
