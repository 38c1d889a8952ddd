#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

namespace quarvel {

// Overwrites memory in a way that the compiler does not leave out.
void wipeMemory(void* memory, size_t size);

// The growable block of memory behind DataBuffer and StringBuffer, which hand blocks to each other.
//
// A block is owned, or borrowed from a caller who keeps it alive; a borrowed block is copied before
// anything in it changes. An owned block always has a zero byte after its last byte, so that a text
// can be given out as a C string. A secure store wipes its whole capacity whenever it gives memory up.
// Memory that cannot be had throws std::bad_alloc.
class ByteStore {
public:
    ByteStore() = default;
    ByteStore(ByteStore&& other) noexcept { swap(other); }
    ByteStore& operator=(ByteStore&& other) noexcept {
        if (this != &other) {
            release();
            m_secure = false;
            swap(other);
        }
        return *this;
    }
    ~ByteStore() { release(); }

    uint8_t* data() const { return m_data; }
    size_t size() const { return m_size; }
    size_t capacity() const { return m_capacity; }
    bool isBorrowed() const { return m_borrowed; }
    bool isSecure() const { return m_secure; }
    void setSecure(bool secure) { m_secure = secure; }

    // Makes the block owned, with room for this many bytes in all. One that grows does so by half at least: callers
    // ask for a little more each time.
    void reserve(size_t capacity) {
        if (m_borrowed || capacity > m_capacity) growFor(capacity > m_size ? capacity - m_size : 0);
    }
    // Makes room for this many bytes more, growing by half at least, and returns where they go.
    uint8_t* makeRoom(size_t extra) {
        if (m_borrowed || extra > m_capacity - m_size) growFor(extra);
        return m_data + m_size;
    }
    // Sets the size within the capacity. What a growing size uncovers is for the caller to have written.
    void setSize(size_t size) {
        m_size = size;
        if (!m_borrowed && m_data) m_data[size] = 0;
    }

    void appendByte(uint8_t byte) {
        *makeRoom(1) = byte;
        setSize(m_size + 1);
    }
    // The bytes may lie inside the block itself.
    void append(const void* bytes, size_t count);
    void insert(size_t at, const void* bytes, size_t count);
    // Replaces removed bytes at an offset by others, which may lie inside the block itself.
    void replace(size_t at, size_t removed, const void* bytes, size_t count);
    void erase(size_t at, size_t count);

    // Empties the store; an owned block is kept for reuse, and wiped when the store is secure.
    void clear();
    // Empties the store and gives its memory up.
    void release();
    // Gives back capacity beyond the size.
    void shrink();
    // Overwrites the whole owned block.
    void wipe();
    void borrow(const void* bytes, size_t size);
    void makeOwned() {
        if (m_borrowed) reallocate(m_size);
    }
    void swap(ByteStore& other) noexcept {
        std::swap(m_front, other.m_front);
        std::swap(m_data, other.m_data);
        std::swap(m_size, other.m_size);
        std::swap(m_capacity, other.m_capacity);
        std::swap(m_borrowed, other.m_borrowed);
        std::swap(m_secure, other.m_secure);
    }

private:
    void reallocate(size_t capacity);
    void growFor(size_t extra);
    void eraseFront(size_t count);
    void closeFront();

    uint8_t* m_data = nullptr;
    size_t m_size = 0;
    size_t m_capacity = 0;  // without the byte for the closing zero
    uint32_t m_front = 0;   // bytes of an owned block before the data: who takes a text apart moves no rest each time
    bool m_borrowed = false;
    bool m_secure = false;
};

}  // namespace quarvel
