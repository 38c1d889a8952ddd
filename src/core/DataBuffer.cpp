#include "core/DataBuffer.h"

#include <algorithm>

#include "core/DataBufferView.h"
#include "core/StringBuffer.h"

namespace quarvel {

void DataBuffer::secureClear() {
    m_store.wipe();
    m_store.clear();
}

void DataBuffer::secureClearWithDeallocate() {
    m_store.wipe();
    m_store.release();
}

void DataBuffer::copyFrom(const DataBuffer& other) {
    if (this == &other) return;
    clear();
    append(other.bytes());
}

void DataBuffer::takeDb(DataBuffer& other) {
    if (this == &other) return;
    // Bytes that one side called secret stay so.
    bool mine = isSecure(), theirs = other.isSecure();
    other.m_store.makeOwned();
    m_store = std::move(other.m_store);
    setSecure(mine || theirs);
    other.setSecure(theirs);
}

void DataBuffer::takeSb(StringBuffer& text) {
    bool mine = isSecure(), theirs = text.isSecure();
    m_store = std::move(text.store());
    setSecure(mine || theirs);
    text.setSecure(theirs);
}

void DataBuffer::exchangeData(DataBuffer& other) {
    if (this == &other) return;
    bool secure = isSecure() || other.isSecure();
    other.m_store.makeOwned();
    m_store.swap(other.m_store);
    setSecure(secure);
    other.setSecure(secure);
    other.clear();
}

// Appending

bool DataBuffer::appendSb(const StringBuffer& text) { return appendStr(text); }

bool DataBuffer::appendRange(const DataBuffer& other, size_t offset, size_t count) {
    if (offset >= other.getSize()) return false;
    return append(other.getData() + offset, std::min(count, other.getSize() - offset));
}

bool DataBuffer::appendRangeExact(const DataBuffer& other, size_t offset, size_t count) {
    if (offset >= other.getSize() || count > other.getSize() - offset) return false;
    return append(other.getData() + offset, count);
}

bool DataBuffer::appendTwoBytes(uint8_t a, uint8_t b) {
    const uint8_t both[] = {a, b};
    return append(both, 2);
}

bool DataBuffer::appendCharN(uint8_t byte, size_t count) {
    if (count == 0) return true;
    std::memset(m_store.makeRoom(count), byte, count);
    m_store.setSize(getSize() + count);
    return true;
}

bool DataBuffer::appendMaybeReversed(const void* bytes, size_t count, bool reverse) {
    if (!bytes) return true;
    size_t start = getSize();
    append(bytes, count);
    if (reverse) std::reverse(m_store.data() + start, m_store.data() + getSize());
    return true;
}

bool DataBuffer::appendSkipNul(const void* bytes, size_t count) {
    if (!bytes || count == 0) return true;
    size_t start = getSize();
    append(bytes, count);
    uint8_t* end = std::remove(m_store.data() + start, m_store.data() + getSize(), 0);
    m_store.setSize(size_t(end - m_store.data()));
    return true;
}

bool DataBuffer::appendUtf16Z(const char16_t* text) {
    size_t units = text ? std::char_traits<char16_t>::length(text) : 0;
    append(text, units * 2);
    return appendTwoBytes(0, 0);
}

bool DataBuffer::appendDecList(TextView text) {
    std::string_view rest = text;
    auto skip = [&](const char* set) { rest.remove_prefix(std::min(rest.find_first_not_of(set), rest.size())); };
    while (!rest.empty()) {
        skip(" \t");
        if (rest.starts_with('+')) rest.remove_prefix(1);
        unsigned value = 0;
        size_t digits = 0;
        for (; digits < rest.size() && rest[digits] >= '0' && rest[digits] <= '9'; ++digits) {
            value = value * 10 + unsigned(rest[digits] - '0');
            if (value > 255) return false;
        }
        if (digits == 0) return false;
        appendChar(uint8_t(value));
        rest.remove_prefix(digits);
        skip(" ,\t\r\n");
    }
    return true;
}

bool DataBuffer::appendViewRemainder(const DataBufferView& view) { return view.copyViewData(*this); }

// Removing and changing

bool DataBuffer::removeChunk(int64_t index, int64_t count) {
    if (index < 0) return false;
    if (count > 0 && uint64_t(index) < getSize()) m_store.erase(size_t(index), size_t(count));
    return true;
}

void DataBuffer::keepTail(size_t count) {
    if (count && count < getSize()) m_store.erase(0, getSize() - count);
}

size_t DataBuffer::replaceChar(uint8_t from, uint8_t to) {
    if (!containsChar(from)) return 0;
    size_t count = 0;
    for (uint8_t& byte : bytesRw()) {
        count += byte == from;
        byte = byte == from ? to : byte;
    }
    return count;
}

size_t DataBuffer::replaceAllOccurances(const void* pattern, size_t patternSize, const void* by, size_t bySize) {
    if (!pattern || patternSize == 0) return 0;
    const uint8_t* at = findBytes(pattern, patternSize);
    if (!at) return 0;
    ByteStore result;
    result.setSecure(isSecure());
    result.reserve(getSize());
    const uint8_t *from = m_store.data(), *end = from + getSize();
    size_t count = 0;
    for (; at; at = findBytesIn(from, size_t(end - from), pattern, patternSize)) {
        result.append(from, size_t(at - from));
        result.append(by, bySize);
        from = at + patternSize;
        ++count;
    }
    result.append(from, size_t(end - from));
    m_store = std::move(result);
    return count;
}

void DataBuffer::reverseBytes() { std::ranges::reverse(bytesRw()); }

void DataBuffer::byteSwap16() {
    uint8_t* data = getData();
    for (size_t i = 0; i + 1 < getSize(); i += 2) std::swap(data[i], data[i + 1]);
}

// A last group that is not full is turned round too.
void DataBuffer::byteSwap32() {
    uint8_t* data = getData();
    size_t whole = getSize() & ~size_t(3);
    for (size_t i = 0; i < whole; i += 4) {
        std::swap(data[i], data[i + 3]);
        std::swap(data[i + 1], data[i + 2]);
    }
    std::reverse(data + whole, data + getSize());
}

void DataBuffer::andBytes(const void* mask, size_t count) {
    if (!mask) return;
    auto bits = static_cast<const uint8_t*>(mask);
    uint8_t* data = getData();
    for (size_t i = 0, n = std::min(count, getSize()); i < n; ++i) data[i] &= bits[i];
}

bool DataBuffer::setXor(const DataBuffer& a, const DataBuffer& b) {
    if (a.getSize() != b.getSize()) return false;
    const DataBuffer& other = this == &b ? a : b;
    copyFrom(this == &b ? b : a);
    uint8_t* data = getData();
    const uint8_t* with = other.getData();
    for (size_t i = 0, n = getSize(); i < n; ++i) data[i] ^= with[i];
    return true;
}

bool DataBuffer::ensureNulTerminated() {
    if (isEmpty() || lastByte() != 0) return appendChar(0);
    size_t size = getSize();
    while (size > 1 && getDataAt(size - 2)[0] == 0) --size;
    shorten(getSize() - size);
    return true;
}

}  // namespace quarvel
