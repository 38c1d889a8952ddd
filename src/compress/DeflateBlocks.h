#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "compress/SpareArray.h"

namespace quarvel {

// Collects the literals and matches of a deflate block and writes it in the form that is shortest. What is written
// waits here until it is taken.
class DeflateBlocks {
public:
    static constexpr unsigned mostSymbols = 16383;

    void addLiteral(uint8_t byte) {
        m_symbols[m_count++] = byte;
        ++m_literalUse[byte];
    }
    // Lengths from 3 to 258, distances from 1 to 32768.
    void addMatch(unsigned length, unsigned distance) {
        m_symbols[m_count++] = distance << 8 | (length - 3);
        ++m_matches;
        ++m_literalUse[257u + lengthCodes[length - 3]];
        ++m_distanceUse[distanceCode(distance)];
    }
    unsigned count() const { return m_count; }
    bool isFull() const { return m_count == mostSymbols; }
    // True when the block has got long without much in it that repeats, and yet packs well: what follows may differ.
    bool shouldEndEarly(size_t inputBytes) const;

    // Writes the symbols as a block. The bytes that they stand for serve to store them; null when they are gone.
    void writeBlock(const uint8_t* bytes, size_t size, bool last);
    void writeStored(const uint8_t* bytes, size_t size, bool last);
    void alignToByte();

    std::span<const uint8_t> pending() const { return {m_pending.get() + m_taken, m_written - m_taken}; }
    void take(size_t count) {
        m_taken += count;
        if (m_taken == m_written) m_taken = m_written = 0;
    }

private:
    struct Code {
        uint16_t bits;
        uint16_t length;
    };
    struct Header;

    static const std::array<uint8_t, 256> lengthCodes;
    static const std::array<uint8_t, 512> distanceCodes;
    static unsigned distanceCode(unsigned distance) {
        return distanceCodes[distance <= 256 ? distance - 1 : 256 + ((distance - 1) >> 7)];
    }
    static void buildLengths(std::span<const uint32_t> use, unsigned longest, std::span<uint8_t> lengths);
    static void buildCodes(std::span<const uint8_t> lengths, Code* codes);

    void put(uint64_t bits, unsigned count) {
        m_bits |= bits << m_bitCount;
        m_bitCount += count;
    }
    void flushBits();
    void writeSymbols(const Code* literals, const Code* distances);

    // A block in fixed codes takes at most 31 bits a symbol, and no block takes more than that.
    static constexpr size_t pendingSize = 65536 + 1024;
    SpareArray<uint32_t, mostSymbols + 1, class Symbols> m_symbols;
    unsigned m_count = 0, m_matches = 0;
    std::array<uint32_t, 288> m_literalUse{};
    std::array<uint32_t, 30> m_distanceUse{};

    SpareArray<uint8_t, pendingSize, class Pending> m_pending;
    size_t m_written = 0, m_taken = 0;
    uint64_t m_bits = 0;
    unsigned m_bitCount = 0;
};

}  // namespace quarvel
