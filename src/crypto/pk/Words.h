#pragma once

#include <tommath.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "core/ByteStore.h"

namespace quarvel {

class DataBuffer;

// Wipes memory before it is freed.
template <class T>
struct WipingAllocator {
    using value_type = T;
    WipingAllocator() = default;
    template <class Other>
    WipingAllocator(const WipingAllocator<Other>&) {}
    T* allocate(size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* at, size_t count) {
        wipeMemory(at, count * sizeof(T));
        std::allocator<T>().deallocate(at, count);
    }
    bool operator==(const WipingAllocator&) const { return true; }
};

// A secret number as words of 64 bits, the least significant first. The count of words is no secret.
using Words = std::vector<uint64_t, WipingAllocator<uint64_t>>;

inline size_t wordsForBits(size_t bits) { return (bits + 63) / 64; }

// What does not fit into the count of words is cut off.
Words wordsFromBytes(std::span<const uint8_t> bigEndian, size_t count);
Words wordsFromMpInt(const mp_int& value, size_t count);
void wordsToMpInt(std::span<const uint64_t> words, mp_int& out);
// Appends the lowest bytes, big-endian.
void wordsToBytes(std::span<const uint64_t> words, size_t byteCount, DataBuffer& out);

}  // namespace quarvel
