#include "core/StringBuffer.h"

#include <algorithm>

#include "core/DataBuffer.h"

namespace quarvel {

void StringBuffer::secureClear() {
    m_store.wipe();
    m_store.release();
}

void StringBuffer::takeSb(StringBuffer& other) {
    if (this != &other) m_store = std::move(other.m_store);
}

bool StringBuffer::takeDataBuffer(DataBuffer& data) {
    data.store().makeOwned();
    m_store = std::move(data.store());
    while (getSize() && lastChar() == 0) truncateTo(getSize() - 1);
    return true;
}

bool StringBuffer::appendN(const void* bytes, size_t count) {
    m_store.append(bytes, count);
    size_t size = getSize();
    while (size && m_store.data()[size - 1] == 0) --size;
    truncateTo(size);
    return true;
}

bool StringBuffer::appendDataBuffer(const DataBuffer& data) { return appendN(data.getData(), data.getSize()); }

bool StringBuffer::appendCharN(uint8_t c, size_t count) {
    if (count == 0) return true;
    std::memset(m_store.makeRoom(count), c, count);
    m_store.setSize(getSize() + count);
    return true;
}

bool StringBuffer::setString(TextView text) {
    m_store.replace(0, getSize(), text.data(), text.size());
    return true;
}

}  // namespace quarvel
