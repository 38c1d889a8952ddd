#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

namespace quarvel {

// What a code stands for, in one word that the decoder takes apart with shifts alone:
// the bits to take off with the extra bits (0-7), those of the code alone (8-12), flags, and a value (16-31).
using InflateEntry = uint32_t;

namespace inflateEntry {

constexpr InflateEntry literal = 1 << 13, special = 1 << 14;
constexpr InflateEntry link = special | 1 << 15;  // the value is where the codes that begin so have their table
enum Special : uint32_t { endOfBlock, unknownCode, ignoredCode };

constexpr InflateEntry make(uint32_t value, uint32_t extraBits, InflateEntry flags = 0) {
    return value << 16 | flags | extraBits;
}
constexpr unsigned bits(InflateEntry entry) { return entry & 0xFF; }
constexpr unsigned codeBits(InflateEntry entry) { return entry >> 8 & 0x1F; }
constexpr uint32_t value(InflateEntry entry) { return entry >> 16; }

}  // namespace inflateEntry

constexpr unsigned inflateLongestCode = 15;

// Fills a table for the codes of these lengths; what each symbol stands for comes without its code's bits. A bit
// pattern that no code has leads to unknownCode. False when there are more codes than their lengths allow.
bool buildInflateTable(std::span<const uint8_t> lengths, const InflateEntry* symbols, unsigned rootBits,
                       unsigned& linkedBits, std::span<InflateEntry> table);

// A table that the next bits index. Codes longer than the root go on in a second table.
template <unsigned rootBits, unsigned maxSymbols, unsigned longestCode = inflateLongestCode>
class InflateTable {
public:
    bool build(std::span<const uint8_t> lengths, const InflateEntry* symbols) {
        return buildInflateTable(lengths, symbols, rootBits, m_linkedBits, m_entries);
    }
    InflateEntry root(uint64_t bits) const { return m_entries[bits & ((1u << rootBits) - 1)]; }
    InflateEntry follow(InflateEntry link, uint64_t bitsBehindRoot) const {
        return m_entries[inflateEntry::value(link) + (bitsBehindRoot & ((1u << m_linkedBits) - 1))];
    }
    static constexpr unsigned width = rootBits;

private:
    // Codes behind a link are at least one bit longer, so that all but the first and the last table hold two or more.
    static constexpr unsigned mostLinks = rootBits < longestCode ? maxSymbols / 2 + 2 : 0;
    static constexpr size_t size = (size_t(1) << rootBits) + mostLinks * (size_t(1) << (longestCode - rootBits));

    std::array<InflateEntry, size> m_entries;
    unsigned m_linkedBits = 0;
};

}  // namespace quarvel
