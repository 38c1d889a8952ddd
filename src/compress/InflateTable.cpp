/*
 * Turns a list of code lengths into a lookup table that the next input bits index, lowest bit
 * first. It counts the lengths, gives up when they claim too many codes, sorts the symbols by
 * length and deals out codes in rising order. Short codes go straight into the root table; longer
 * ones go into second tables, to which links in the root lead. Lengths must not exceed
 * inflateLongestCode, and at most 320 may be given.
 */
#include "compress/InflateTable.h"

namespace quarvel {

namespace {

unsigned reversed(unsigned code, unsigned length) {
    code = (code & 0x5555) << 1 | (code >> 1 & 0x5555);
    code = (code & 0x3333) << 2 | (code >> 2 & 0x3333);
    code = (code & 0x0F0F) << 4 | (code >> 4 & 0x0F0F);
    code = (code & 0x00FF) << 8 | (code >> 8 & 0x00FF);
    return code >> (16 - length);
}

}  // namespace

bool buildInflateTable(std::span<const uint8_t> lengths, const InflateEntry* symbols, unsigned rootBits,
                       unsigned& linkedBits, std::span<InflateEntry> table) {
    std::array<uint16_t, inflateLongestCode + 1> counts{}, starts{};
    for (uint8_t length : lengths) ++counts[length];
    counts[0] = 0;
    unsigned longest = inflateLongestCode;
    while (longest > 1 && counts[longest] == 0) --longest;

    int free = 1;
    unsigned total = 0;
    for (unsigned length = 1; length <= longest; ++length) {
        // What is left for longer codes: lengths 1, 2, 3, 3 give 1, 1 and 0 here, and a third 3
        // would give -1.
        free = 2 * free - counts[length];
        if (free < 0) return false;
        starts[length] = uint16_t(total);
        total += counts[length];
    }
    std::array<uint16_t, 320> sorted;
    for (size_t symbol = 0; symbol < lengths.size(); ++symbol)
        if (lengths[symbol]) sorted[starts[lengths[symbol]]++] = uint16_t(symbol);

    const size_t rootSize = size_t(1) << rootBits;
    const InflateEntry unknown = inflateEntry::make(inflateEntry::unknownCode, longest, inflateEntry::special);
    linkedBits = longest > rootBits ? longest - rootBits : 0;
    if (free) std::fill_n(table.begin(), rootSize, unknown);

    size_t end = rootSize, linked = 0;
    unsigned code = 0, length = 1, lastPrefix = ~0u;
    for (unsigned i = 0; i < total; ++i, ++code) {
        // A longer code goes on counting with a 0 appended: the lengths above get 0, 10, 110 and
        // 111.
        for (; lengths[sorted[i]] != length; ++length) code <<= 1;
        const unsigned index = reversed(code, length);
        InflateEntry entry = symbols[sorted[i]];
        if (length <= rootBits) {
            entry += length << 8 | length;
            for (size_t at = index; at < rootSize; at += size_t(1) << length) table[at] = entry;
            continue;
        }
        // Codes that share their first rootBits bits follow one another in this order, so a look
        // at the last prefix is enough.
        const unsigned prefix = index & (rootSize - 1), rest = length - rootBits;
        if (prefix != lastPrefix) {
            lastPrefix = prefix;
            linked = end;
            end += size_t(1) << linkedBits;
            if (free) std::fill_n(table.begin() + ptrdiff_t(linked), size_t(1) << linkedBits, unknown);
            table[prefix] = inflateEntry::make(uint32_t(linked), rootBits, inflateEntry::link);
        }
        // The link's own entry already takes off rootBits bits, so only the rest counts here.
        entry += rest << 8 | rest;
        for (size_t at = index >> rootBits; at < size_t(1) << linkedBits; at += size_t(1) << rest)
            table[linked + at] = entry;
    }
    return true;
}

}  // namespace quarvel
