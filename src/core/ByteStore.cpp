#include "core/ByteStore.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>
#include <vector>

#include "platform/LargePages.h"

namespace quarvel {

namespace {

constexpr size_t maxCapacity = std::numeric_limits<ptrdiff_t>::max() - 1, largeBlock = 1 << 21;
constexpr size_t maxFront = std::numeric_limits<uint32_t>::max();

// Bytes that are to be put into the block they lie in, kept safe while the block moves.
class SafeCopy {
public:
    SafeCopy(const ByteStore& store, const void*& bytes, size_t count) : m_secure(store.isSecure()) {
        auto at = static_cast<const uint8_t*>(bytes);
        if (count == 0 || !store.data() || std::less<>()(at, store.data()) ||
            !std::less<>()(at, store.data() + store.capacity()))
            return;
        m_copy.assign(at, at + count);
        bytes = m_copy.data();
    }
    ~SafeCopy() {
        if (m_secure) wipeMemory(m_copy.data(), m_copy.size());
    }

private:
    std::vector<uint8_t> m_copy;
    bool m_secure;
};

}  // namespace

void wipeMemory(void* memory, size_t size) {
    if (size) explicit_bzero(memory, size);
}

// Leaves the removed bytes where they are, until they are more than the rest.
void ByteStore::eraseFront(size_t count) {
    m_data += count;
    m_size -= count;
    m_capacity -= count;
    m_front += uint32_t(count);
    if (m_front > m_size) closeFront();
}

void ByteStore::closeFront() {
    if (m_front == 0) return;
    uint8_t* block = m_data - m_front;
    std::memmove(block, m_data, m_size + 1);
    m_data = block;
    m_capacity += m_front;
    m_front = 0;
}

void ByteStore::reallocate(size_t capacity) {
    closeFront();
    capacity = std::max(capacity, m_size);
    if (capacity > maxCapacity) throw std::bad_alloc();
    if (m_borrowed || m_secure || !m_data) {
        auto* block = static_cast<uint8_t*>(std::malloc(capacity + 1));
        if (!block) throw std::bad_alloc();
        if (capacity >= largeBlock) platform::expectFullUse(block);
        if (m_size) std::memcpy(block, m_data, m_size);
        if (!m_borrowed && m_data) {
            wipeMemory(m_data, m_capacity);
            std::free(m_data);
        }
        m_data = block;
    } else {
        auto* block = static_cast<uint8_t*>(std::realloc(m_data, capacity + 1));
        if (!block) throw std::bad_alloc();
        if (capacity >= largeBlock) platform::expectFullUse(block);
        m_data = block;
    }
    m_borrowed = false;
    m_capacity = capacity;
    m_data[m_size] = 0;
}

void ByteStore::growFor(size_t extra) {
    if (extra > maxCapacity - m_size) throw std::bad_alloc();
    if (m_front > m_size / 2) closeFront();
    if (!m_borrowed && m_data && extra <= m_capacity - m_size) return;
    size_t needed = m_size + extra;
    size_t byHalf = m_capacity < maxCapacity / 2 ? m_capacity + m_capacity / 2 : maxCapacity;
    reallocate(std::max({needed, byHalf, size_t(23)}));
}

void ByteStore::append(const void* bytes, size_t count) {
    if (!bytes || count == 0) return;
    if (!m_borrowed && count <= m_capacity - m_size) {
        std::memmove(m_data + m_size, bytes, count);
    } else {
        SafeCopy safe(*this, bytes, count);
        std::memcpy(makeRoom(count), bytes, count);
    }
    setSize(m_size + count);
}

void ByteStore::insert(size_t at, const void* bytes, size_t count) { replace(at, 0, bytes, count); }

void ByteStore::replace(size_t at, size_t removed, const void* bytes, size_t count) {
    at = std::min(at, m_size);
    removed = std::min(removed, m_size - at);
    if (!bytes) count = 0;
    if (removed == 0 && count == 0) return;
    if (at == 0 && count == 0 && !m_borrowed && !m_secure && removed < maxFront - m_front) return eraseFront(removed);
    SafeCopy safe(*this, bytes, count);
    makeOwned();
    if (count > removed) makeRoom(count - removed);
    std::memmove(m_data + at + count, m_data + at + removed, m_size - at - removed);
    if (count) std::memcpy(m_data + at, bytes, count);
    setSize(m_size - removed + count);
}

void ByteStore::erase(size_t at, size_t count) { replace(at, count, nullptr, 0); }

void ByteStore::clear() {
    if (m_borrowed) {
        release();
        return;
    }
    if (m_secure) wipe();
    setSize(0);
    closeFront();
}

void ByteStore::release() {
    if (m_data && !m_borrowed) {
        if (m_secure) wipe();
        std::free(m_data - m_front);
    }
    m_data = nullptr;
    m_size = m_capacity = 0;
    m_front = 0;
    m_borrowed = false;
}

void ByteStore::shrink() {
    if (m_size == 0)
        release();
    else if (!m_borrowed && (m_front || m_capacity > m_size))
        reallocate(m_size);
}

void ByteStore::wipe() {
    if (!m_borrowed && m_data) wipeMemory(m_data - m_front, m_front + m_capacity);
}

void ByteStore::borrow(const void* bytes, size_t size) {
    release();
    if (!bytes || size == 0) return;
    m_data = const_cast<uint8_t*>(static_cast<const uint8_t*>(bytes));
    m_size = m_capacity = size;
    m_borrowed = true;
}

}  // namespace quarvel
