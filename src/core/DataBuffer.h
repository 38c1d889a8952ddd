#pragma once

#include <bit>
#include <cstring>
#include <span>

#include "core/ByteStore.h"
#include "core/TextView.h"

namespace quarvel {

class DataBufferView;
class LogBase;
class StringBuffer;
class XString;

// The bytes that every engine reads, writes, encodes, digests and sends.
//
// A buffer owns its memory, or borrows a caller's, which is then copied before anything changes.
// Operations that grow it return true; memory that cannot be had throws std::bad_alloc, which ends
// the caller's method as a failure. Offsets and counts past the end are cut or refused, never obeyed.
class DataBuffer {
public:
    DataBuffer() = default;
    explicit DataBuffer(std::span<const uint8_t> bytes) { append(bytes); }
    // Copies are asked for by name; a struct of settings that has one among its fields copies it too.
    explicit DataBuffer(const DataBuffer& other) {
        setSecure(other.isSecure());
        append(other.bytes());
    }
    DataBuffer(DataBuffer&&) noexcept = default;
    DataBuffer& operator=(DataBuffer&&) noexcept = default;

    // Content and size
    uint8_t* getData() { return (m_store.makeOwned(), m_store.data()); }
    const uint8_t* getData() const { return m_store.data(); }
    size_t getSize() const { return m_store.size(); }
    bool isEmpty() const { return m_store.size() == 0; }
    std::span<const uint8_t> bytes() const { return {m_store.data(), m_store.size()}; }
    std::span<uint8_t> bytesRw() { return {getData(), m_store.size()}; }
    std::string_view text() const { return {reinterpret_cast<const char*>(m_store.data()), m_store.size()}; }
    const uint8_t* getDataAt(size_t index) const { return index < getSize() ? m_store.data() + index : nullptr; }
    uint8_t byteAt(size_t index) const { return index < getSize() ? m_store.data()[index] : 0; }
    uint8_t firstByte() const { return byteAt(0); }
    uint8_t lastByte() const { return isEmpty() ? 0 : m_store.data()[getSize() - 1]; }
    size_t countFrom(size_t index, size_t max = 0) const;  // 0: no maximum
    size_t getCapacity() const { return m_store.capacity(); }

    // Memory
    bool ensureBuffer(size_t capacity) { return (m_store.reserve(capacity), true); }
    // Room for more bytes behind the data; after writing there, add their count to the size.
    uint8_t* getAppendPtr(size_t count) { return m_store.makeRoom(count); }
    void addToSize(size_t count) {
        if (count <= m_store.capacity() - m_store.size()) m_store.setSize(m_store.size() + count);
    }
    void setDataSize(size_t size) { m_store.setSize(size < m_store.capacity() ? size : m_store.capacity()); }
    void shorten(size_t count) { m_store.setSize(getSize() - (count < getSize() ? count : getSize())); }
    void minimizeMemory() { m_store.shrink(); }
    void clear() { m_store.clear(); }
    void clearWithDeallocate() { m_store.release(); }
    void secureClear();
    void secureClearWithDeallocate();
    void setSecure(bool secure) { m_store.setSecure(secure); }
    bool isSecure() const { return m_store.isSecure(); }
    void borrowData(const void* bytes, size_t size) { m_store.borrow(bytes, size); }
    void borrowData(std::span<const uint8_t> bytes) { m_store.borrow(bytes.data(), bytes.size()); }
    bool isBorrowed() const { return m_store.isBorrowed(); }
    void copyFrom(const DataBuffer& other);
    // Takes the other's memory and leaves it empty; a borrowed block is copied.
    void takeDb(DataBuffer& other);
    void takeSb(StringBuffer& text);
    // The same, and leaves the other this buffer's former memory for reuse.
    void exchangeData(DataBuffer& other);
    ByteStore& store() { return m_store; }

    // Appending
    bool append(const void* bytes, size_t count) { return (m_store.append(bytes, count), true); }
    bool append(std::span<const uint8_t> bytes) { return append(bytes.data(), bytes.size()); }
    bool appendDb(const DataBuffer& other) { return append(other.bytes()); }
    bool appendStr(TextView text) { return append(text.data(), text.size()); }
    bool appendSb(const StringBuffer& text);
    bool appendRange(const DataBuffer& other, size_t offset, size_t count);
    [[nodiscard]] bool appendRangeExact(const DataBuffer& other, size_t offset, size_t count);
    bool appendChar(uint8_t byte) { return (m_store.appendByte(byte), true); }
    bool appendTwoBytes(uint8_t a, uint8_t b);
    bool appendCharN(uint8_t byte, size_t count);
    bool appendUint16BE(uint16_t value) { return appendNumber<std::endian::big>(value); }
    bool appendUint16LE(uint16_t value) { return appendNumber<std::endian::little>(value); }
    bool appendUint32BE(uint32_t value) { return appendNumber<std::endian::big>(value); }
    bool appendUint32LE(uint32_t value) { return appendNumber<std::endian::little>(value); }
    bool appendUint64BE(uint64_t value) { return appendNumber<std::endian::big>(value); }
    bool appendUint64LE(uint64_t value) { return appendNumber<std::endian::little>(value); }
    bool appendMaybeReversed(const void* bytes, size_t count, bool reverse);
    bool appendSkipNul(const void* bytes, size_t count);
    // A UTF-16 text with its closing zero unit; without a text just that unit.
    bool appendUtf16Z(const char16_t* text);
    // Decimal byte values between blanks, commas, tabs and line ends; false at anything else.
    [[nodiscard]] bool appendDecList(TextView text);
    bool appendViewRemainder(const DataBufferView& view);

    // Inserting, removing, changing
    bool prepend(const void* bytes, size_t count) { return insertAt(0, bytes, count); }
    bool insertAt(size_t index, const void* bytes, size_t count) { return (m_store.insert(index, bytes, count), true); }
    void removeHead(size_t count) { m_store.erase(0, count); }
    bool removeChunk(int64_t index, int64_t count);
    void keepTail(size_t count);
    size_t replaceChar(uint8_t from, uint8_t to);
    size_t replaceAllOccurances(const void* pattern, size_t patternSize, const void* by, size_t bySize);
    void reverseBytes();
    void byteSwap16();
    void byteSwap32();
    void andBytes(const void* mask, size_t count);
    [[nodiscard]] bool setXor(const DataBuffer& a, const DataBuffer& b);
    // Makes the content end with exactly one zero byte.
    bool ensureNulTerminated();

    // Searching and comparing
    static const uint8_t* findBytesIn(const void* hay, size_t haySize, const void* needle, size_t needleSize);
    const uint8_t* findBytes(const void* needle, size_t size) const;
    size_t findBytesIdx(const void* needle, size_t size, bool& found, size_t start = 0) const;
    bool findStrIdx(TextView text, size_t start, size_t window, size_t& index) const;  // window 0: to the end
    bool containsSubstring(TextView text, size_t window = 0) const;
    bool containsChar(uint8_t byte) const;
    bool beginsWith(const void* bytes, size_t count) const;
    bool endsWithStr(TextView text) const;
    bool equalsBytes(const void* bytes, size_t count) const;
    bool equals(const DataBuffer& other) const { return equalsBytes(other.getData(), other.getSize()); }
    // Copies at most 40 bytes, in order or turned round.
    [[nodiscard]] bool copyOut(bool sameOrder, size_t index, size_t count, void* out) const;

    // Reading from an index, which moves on only when all of it was there
    [[nodiscard]] bool parseByte(size_t& index, uint8_t& out) const;
    [[nodiscard]] bool expectByte(size_t& index, uint8_t byte) const;
    [[nodiscard]] bool parseBytes(size_t& index, size_t count, DataBuffer& out) const;
    [[nodiscard]] bool parseString(size_t& index, size_t count, StringBuffer& out) const;
    [[nodiscard]] bool parseEncoded(size_t& index, size_t count, TextView encoding, StringBuffer& out) const;
    [[nodiscard]] bool parseUint16(size_t& index, bool littleEndian, uint16_t& out) const;
    [[nodiscard]] bool parseUint32(size_t& index, bool littleEndian, uint32_t& out) const;
    [[nodiscard]] bool parseUint64(size_t& index, bool littleEndian, uint64_t& out) const;

    // Text encodings by name
    static bool encodeByName(TextView encoding, const void* bytes, size_t count, StringBuffer& out);
    bool encodeDB(TextView encoding, StringBuffer& out) const;
    bool encodeRange(TextView encoding, size_t offset, size_t count, StringBuffer& out) const;
    static void encodeHex(const void* bytes, size_t count, bool colons, StringBuffer& out);
    void toHexSb(StringBuffer& out) const;
    // Decodes text by an encoding's or a charset's name and appends the bytes.
    bool appendEncoded(TextView text, TextView encoding);
    bool appendDecodedById(TextView text, int encodingId);

    // What the bytes look like
    int detectObviousCodePage() const;  // 1200, 1201, 12000, 12001, 65001, or -1
    bool looksLikeUtf8NotCodePage(int codePage) const;
    bool is7bit(size_t window = 0) const;
    bool isUtf16LeLatin1() const;
    bool hasBareLineEnding() const;

    // XML text
    bool convertXmlToUtf8(LogBase& log);
    bool getXmlCharset(StringBuffer& out) const;
    static bool findXmlEncodingValue(TextView text, StringBuffer& out);

    // UTF-16 text, in the host's byte order
    void cvUtf16ToUtf8(DataBuffer& out) const;
    void getUtf16AsUtf8Sb(StringBuffer& out) const;
    [[nodiscard]] bool decodeToXString(TextView charset, XString& out) const;
    void dropOddBytes();
    void keep7bitNonNul();
    void removeUtf16Char(uint16_t unit);
    void replaceUtf16Char(uint16_t from, uint16_t to);
    size_t replaceAllUtf16(const XString& find, const XString& by);
    bool chopAtFirstUtf16(uint16_t unit);
    bool chopAtLastUtf16(uint16_t unit);
    void lowerCaseUtf16();
    void upperCaseUtf16();

    // Clean-ups of text from terminals and file listings
    void stripAnsiEscapes();
    void composeDiacritics();

    // Files
    [[nodiscard]] bool loadFileX(const XString& path, LogBase& log);
    [[nodiscard]] bool loadFileUtf8(TextView path, LogBase& log);
    [[nodiscard]] bool loadFileChunk(TextView path, int64_t offset, size_t count, LogBase& log);
    [[nodiscard]] bool loadFileHeader(TextView path, size_t maxHeader, LogBase& log);
    [[nodiscard]] bool loadFileSplitHeader(TextView path, DataBuffer& header, size_t maxHeader, LogBase& log);
    [[nodiscard]] bool saveToFileUtf8(TextView path, LogBase& log) const;

    // Block-cipher padding, by the numbers of the ciphers' padding schemes
    size_t appendPadding(int scheme, size_t blockSize);  // the count of bytes appended
    // Removes padding that tells its own length; what is not valid stays as it is.
    void unpad(int scheme, size_t blockSize);
    // Whether the bytes end in the padding of a TLS record. The padding stays.
    bool checkTlsPadding() const;

private:
    template <std::endian order, class T>
    bool appendNumber(T value) {
        uint8_t* at = m_store.makeRoom(sizeof value);
        for (size_t i = 0; i < sizeof value; ++i)
            at[order == std::endian::little ? i : sizeof value - 1 - i] = uint8_t(value >> (8 * i));
        m_store.setSize(m_store.size() + sizeof value);
        return true;
    }

    ByteStore m_store;
};

}  // namespace quarvel
