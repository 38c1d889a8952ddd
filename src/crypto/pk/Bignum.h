#pragma once

#include <tommath.h>

#include "crypto/pk/Words.h"

namespace quarvel {

// A non-negative number on its way between formats: Diffie-Hellman groups and values, the integers of SSH. It knows
// its byte forms and shifts; whoever computes takes it to an mp_int or to Montgomery.h. Its memory is wiped.
//
// An empty number reads as zero. Operations that load replace the value; those that append leave it alone.
class QuarvelBignum {
public:
    void clear() { Value().swap(m_words); }
    bool copyFrom(const QuarvelBignum& other);

    // Plain bytes, big-endian. Nothing to load is refused, and leaves the number empty; zero is written as one byte.
    bool loadBigEndian(std::span<const uint8_t> bytes);
    bool appendBigEndian(DataBuffer& out) const;
    // Two bytes with the count of bits, then the magnitude, as in OpenPGP.
    bool loadMpi(std::span<const uint8_t> bytes);
    bool appendMpi(DataBuffer& out) const;
    static uint32_t mpiSize(uint32_t bits) { return (bits + 7) / 8 + 2; }
    // The inside of SSH's mpint, whose length the packet writer puts in front; zero has none.
    bool appendSshMpintBody(DataBuffer& out) const;
    // The next 20 bytes of a DSA signature. The caller has seen that they are there.
    bool loadNext20Bytes(const uint8_t*& at, size_t& left);

    // Zero is refused by these two.
    bool fromMpInt(const mp_int& value);
    bool setUInt32(uint32_t value);
    bool toMpInt(mp_int& out) const;
    uint32_t toUInt32() const;  // 0 for more than four bytes

    bool isZero() const;
    uint32_t bitLength() const;           // 1 for zero
    uint8_t getByte(size_t index) const;  // from the least significant end; 0 beyond it
    // The number does not grow: false for a bit beyond its words.
    bool setBit(size_t index, bool on);
    bool setPowerOfTwo(uint32_t exponent);
    bool allocZero(size_t wordCount);
    // False where nothing is left of it.
    bool shiftRightInto(uint32_t bits, QuarvelBignum& out) const;
    // 2^n - 1 for the other's n bits.
    bool setAllOnesMask(const QuarvelBignum& other);
    static int compare(const QuarvelBignum& a, const QuarvelBignum& b);

private:
    using Value = std::vector<uint32_t, WipingAllocator<uint32_t>>;
    static constexpr size_t maxWords = 64000;

    void dropZeroWords();

    Value m_words;  // the least significant first
};

}  // namespace quarvel
