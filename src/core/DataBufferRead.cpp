// How a DataBuffer is searched, compared and read.

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataBuffer.h"
#include "core/Memory.h"
#include "core/StringBuffer.h"

namespace quarvel {

size_t DataBuffer::countFrom(size_t index, size_t max) const {
    size_t count = index < getSize() ? getSize() - index : 0;
    return max ? std::min(count, max) : count;
}

const uint8_t* DataBuffer::findBytesIn(const void* hay, size_t haySize, const void* needle, size_t needleSize) {
    if (!hay || !needle || haySize == 0) return nullptr;
    const size_t at =
        findText({static_cast<const char*>(hay), haySize}, {static_cast<const char*>(needle), needleSize});
    return at == std::string_view::npos ? nullptr : static_cast<const uint8_t*>(hay) + at;
}

const uint8_t* DataBuffer::findBytes(const void* needle, size_t size) const {
    return findBytesIn(getData(), getSize(), needle, size);
}

size_t DataBuffer::findBytesIdx(const void* needle, size_t size, bool& found, size_t start) const {
    const uint8_t* at = start < getSize() ? findBytesIn(getData() + start, getSize() - start, needle, size) : nullptr;
    found = at != nullptr;
    return found ? size_t(at - getData()) : 0;
}

bool DataBuffer::findStrIdx(TextView text, size_t start, size_t window, size_t& index) const {
    if (start >= getSize()) return false;
    const uint8_t* at = findBytesIn(getData() + start, countFrom(start, window), text.data(), text.size());
    if (!at) return false;
    index = size_t(at - getData());
    return true;
}

bool DataBuffer::containsSubstring(TextView text, size_t window) const {
    return findBytesIn(getData(), countFrom(0, window), text.data(), text.size()) != nullptr;
}

bool DataBuffer::containsChar(uint8_t byte) const { return !isEmpty() && std::memchr(getData(), byte, getSize()); }

bool DataBuffer::beginsWith(const void* bytes, size_t count) const {
    return count <= getSize() && (count == 0 || (bytes && std::memcmp(getData(), bytes, count) == 0));
}

bool DataBuffer::endsWithStr(TextView end) const { return text().ends_with(end.view()); }

bool DataBuffer::equalsBytes(const void* bytes, size_t count) const {
    return count == getSize() && beginsWith(bytes, count);
}

bool DataBuffer::copyOut(bool sameOrder, size_t index, size_t count, void* out) const {
    constexpr size_t maxCount = 40;
    if (!out || count > maxCount || index > getSize() || count > getSize() - index) return false;
    auto to = static_cast<uint8_t*>(out);
    std::copy_n(getData() + index, count, to);
    if (!sameOrder) std::reverse(to, to + count);
    return true;
}

// Reading from an index

namespace {

template <class T>
bool readNumber(const DataBuffer& data, size_t& index, bool littleEndian, T& out) {
    out = 0;
    if (data.countFrom(index) < sizeof(T)) return false;
    const uint8_t* at = data.getData() + index;
    out = littleEndian ? readUInt<T, std::endian::little>(at) : readUInt<T, std::endian::big>(at);
    index += sizeof(T);
    return true;
}

}  // namespace

bool DataBuffer::parseByte(size_t& index, uint8_t& out) const {
    if (index >= getSize()) return false;
    out = getData()[index++];
    return true;
}

bool DataBuffer::expectByte(size_t& index, uint8_t byte) const {
    if (index >= getSize() || getData()[index] != byte) return false;
    ++index;
    return true;
}

bool DataBuffer::parseBytes(size_t& index, size_t count, DataBuffer& out) const {
    if (index > getSize() || count > getSize() - index) return false;
    out.append(getData() + index, count);
    index += count;
    return true;
}

bool DataBuffer::parseString(size_t& index, size_t count, StringBuffer& out) const {
    if (index > getSize() || count > getSize() - index) return false;
    out.appendN(getData() + index, count);
    index += count;
    return true;
}

bool DataBuffer::parseUint16(size_t& index, bool littleEndian, uint16_t& out) const {
    return readNumber(*this, index, littleEndian, out);
}
bool DataBuffer::parseUint32(size_t& index, bool littleEndian, uint32_t& out) const {
    return readNumber(*this, index, littleEndian, out);
}
bool DataBuffer::parseUint64(size_t& index, bool littleEndian, uint64_t& out) const {
    return readNumber(*this, index, littleEndian, out);
}

}  // namespace quarvel
