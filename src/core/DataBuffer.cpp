#include "core/DataBuffer.h"

#include <algorithm>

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
    other.m_store.makeOwned();
    m_store = std::move(other.m_store);
}

void DataBuffer::takeSb(StringBuffer& text) { m_store = std::move(text.store()); }

bool DataBuffer::appendSb(const StringBuffer& text) { return appendStr(text); }

bool DataBuffer::appendCharN(uint8_t byte, size_t count) {
    std::memset(m_store.makeRoom(count), byte, count);
    m_store.setSize(getSize() + count);
    return true;
}

const uint8_t* DataBuffer::findBytesIn(const void* hay, size_t haySize, const void* needle, size_t needleSize) {
    return haySize ? static_cast<const uint8_t*>(memmem(hay, haySize, needle, needleSize)) : nullptr;
}

size_t DataBuffer::findBytesIdx(const void* needle, size_t size, bool& found, size_t start) const {
    const uint8_t* at = start < getSize() ? findBytesIn(getData() + start, getSize() - start, needle, size) : nullptr;
    found = at != nullptr;
    return found ? size_t(at - getData()) : 0;
}

bool DataBuffer::equalsBytes(const void* bytes, size_t count) const {
    return count == getSize() && (count == 0 || std::memcmp(getData(), bytes, count) == 0);
}

}  // namespace quarvel
