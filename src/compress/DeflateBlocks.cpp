#include "compress/DeflateBlocks.h"

#include <algorithm>
#include <bit>

#include "core/Memory.h"

namespace quarvel {

namespace {

constexpr unsigned literalCount = 286, distanceCount = 30, longestCode = 15;

constexpr unsigned lengthExtra(unsigned code) { return code < 8 || code == 28 ? 0 : code / 4 - 1; }
constexpr unsigned distanceExtra(unsigned code) { return code < 4 ? 0 : code / 2 - 1; }

// The first length, less 3, and the first distance, less 1, of each code.
struct Bases {
    std::array<uint8_t, 29> lengths{};
    std::array<uint16_t, 30> distances{};
};
constexpr Bases bases = [] {
    Bases all;
    for (unsigned code = 0, base = 0; code < 28; base += 1u << lengthExtra(code++)) all.lengths[code] = uint8_t(base);
    all.lengths[28] = 255;
    for (unsigned code = 0, base = 0; code < 30; base += 1u << distanceExtra(code++))
        all.distances[code] = uint16_t(base);
    return all;
}();

}  // namespace

constinit const std::array<uint8_t, 256> DeflateBlocks::lengthCodes = [] {
    std::array<uint8_t, 256> codes{};
    for (unsigned i = 0, code = 0; i < 256; ++i) {
        while (code < 28 && bases.lengths[code + 1] <= i) ++code;
        codes[i] = uint8_t(code);
    }
    return codes;
}();

// Distances up to 256 by themselves, longer ones in steps of 128.
constinit const std::array<uint8_t, 512> DeflateBlocks::distanceCodes = [] {
    std::array<uint8_t, 512> codes{};
    for (unsigned i = 0, code = 0; i < 512; ++i) {
        if (i == 256) code = 0;
        const unsigned distance = i < 256 ? i : (i - 256) << 7;
        while (code < 29 && bases.distances[code + 1] <= distance) ++code;
        codes[i] = uint8_t(code);
    }
    return codes;
}();

bool DeflateBlocks::shouldEndEarly(size_t inputBytes) const {
    if (m_matches >= m_count / 2) return false;
    size_t bits = size_t(m_count) * 8;
    for (unsigned code = 0; code < distanceCount; ++code) bits += m_distanceUse[code] * (5 + distanceExtra(code));
    return bits / 8 < inputBytes / 2;
}

// Codes

// The lengths of the best code for these frequencies that has no longer codes. At least two symbols get one, so that
// every reader takes the code for complete.
void DeflateBlocks::buildLengths(std::span<const uint32_t> use, unsigned longest, std::span<uint8_t> lengths) {
    std::fill(lengths.begin(), lengths.end(), uint8_t(0));
    std::array<uint32_t, literalCount> sorted;  // frequency and symbol
    size_t count = 0;
    for (size_t symbol = 0; symbol < use.size(); ++symbol)
        if (use[symbol]) sorted[count++] = use[symbol] << 9 | uint32_t(symbol);
    for (uint32_t symbol = 0; count < 2; ++symbol)
        if (!use[symbol]) sorted[count++] = 1 << 9 | symbol;
    std::sort(sorted.begin(), sorted.begin() + ptrdiff_t(count));

    // Two queues give the least frequent nodes: the symbols and, in the order of their making, the joined nodes.
    std::array<uint32_t, literalCount> weight, parent, depth;
    std::array<uint32_t, literalCount> symbolParent;
    size_t leaf = 0, joined = 0;
    for (size_t made = 0; made + 1 < count; ++made) {
        weight[made] = 0;
        for (int child = 0; child < 2; ++child) {
            if (joined == made || (leaf < count && sorted[leaf] >> 9 <= weight[joined])) {
                weight[made] += sorted[leaf] >> 9;
                symbolParent[leaf++] = uint32_t(made);
            } else {
                weight[made] += weight[joined];
                parent[joined++] = uint32_t(made);
            }
        }
    }
    std::array<uint32_t, longestCode + 1> counts{};
    depth[count - 2] = 0;
    for (size_t node = count - 2; node-- > 0;) depth[node] = depth[parent[node]] + 1;
    for (size_t i = 0; i < count; ++i) ++counts[std::min(depth[symbolParent[i]] + 1, longest)];

    // Codes that were cut to the limit take too much room: longer ones for others make up for it.
    uint32_t room = 0;
    for (unsigned length = 1; length <= longest; ++length) room += counts[length] << (longest - length);
    for (; room > 1u << longest; --room) {
        unsigned length = longest - 1;
        while (counts[length] == 0) --length;
        --counts[length];
        counts[length + 1] += 2;
        --counts[longest];
    }
    size_t next = 0;
    for (unsigned length = longest; length > 0; --length)
        for (uint32_t i = 0; i < counts[length]; ++i) lengths[sorted[next++] & 511] = uint8_t(length);
}

void DeflateBlocks::buildCodes(std::span<const uint8_t> lengths, Code* codes) {
    std::array<uint16_t, longestCode + 2> next{};
    for (uint8_t length : lengths) ++next[length + 1u];
    next[1] = 0;
    for (unsigned length = 1; length <= longestCode; ++length)
        next[length + 1] = uint16_t((next[length] + next[length + 1]) << 1);
    for (size_t symbol = 0; symbol < lengths.size(); ++symbol) {
        const unsigned length = lengths[symbol];
        unsigned bits = 0, code = length ? next[length]++ : 0;
        for (unsigned i = 0; i < length; ++i, code >>= 1) bits = bits << 1 | (code & 1);
        codes[symbol] = {uint16_t(bits), uint16_t(length)};
    }
}

// The lengths of a block's codes, as the block's header tells them.
struct DeflateBlocks::Header {
    struct Step {
        uint8_t symbol, extra;
    };
    std::array<Step, literalCount + distanceCount> steps;
    size_t stepCount = 0;
    unsigned literals = literalCount, distances = distanceCount, codeLengths = 19;
    std::array<uint8_t, 19> ownLengths;
    size_t bits = 0;

    static constexpr std::array<uint8_t, 19> order{16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
    static unsigned extraBits(unsigned symbol) { return symbol < 16 ? 0 : symbol == 16 ? 2 : symbol == 17 ? 3 : 7; }

    Header(std::span<const uint8_t> literalLengths, std::span<const uint8_t> distanceLengths) {
        while (literals > 257 && literalLengths[literals - 1] == 0) --literals;
        while (distances > 1 && distanceLengths[distances - 1] == 0) --distances;
        std::array<uint8_t, literalCount + distanceCount> all;
        std::copy_n(literalLengths.begin(), literals, all.begin());
        std::copy_n(distanceLengths.begin(), distances, all.begin() + literals);

        std::array<uint32_t, 19> use{};
        auto add = [&](unsigned symbol, size_t extra) {
            steps[stepCount++] = {uint8_t(symbol), uint8_t(extra)};
            ++use[symbol];
        };
        const size_t end = literals + distances;
        for (size_t i = 0; i < end;) {
            const uint8_t length = all[i];
            size_t run = 1;
            while (i + run < end && all[i + run] == length) ++run;
            i += run;
            if (length) {
                add(length, 0);
                --run;
            }
            while (run >= 3) {
                const size_t taken = std::min<size_t>(run, length ? 6 : 138);
                if (length)
                    add(16, taken - 3);
                else
                    taken <= 10 ? add(17, taken - 3) : add(18, taken - 11);
                run -= taken;
            }
            while (run-- > 0) add(length, 0);
        }
        buildLengths(use, 7, ownLengths);
        while (codeLengths > 4 && ownLengths[order[codeLengths - 1]] == 0) --codeLengths;
        bits = 14 + 3 * codeLengths;
        for (unsigned symbol = 0; symbol < 19; ++symbol) bits += use[symbol] * (ownLengths[symbol] + extraBits(symbol));
    }
};

// Writing

inline void DeflateBlocks::flushBits() {
    writeUInt<std::endian::little>(m_bits, m_pending.get() + m_written);
    m_written += m_bitCount >> 3;
    m_bits >>= m_bitCount & ~7u;
    m_bitCount &= 7;
}

void DeflateBlocks::alignToByte() {
    m_bitCount = (m_bitCount + 7) & ~7u;
    flushBits();
}

void DeflateBlocks::writeSymbols(const Code* literals, const Code* distances) {
    uint64_t bits = m_bits;
    unsigned count = m_bitCount;
    uint8_t* out = m_pending.get() + m_written;
    auto add = [&](uint64_t value, unsigned length) {
        bits |= value << count;
        count += length;
    };
    for (const uint32_t *at = m_symbols.get(), *end = at + m_count; at < end; ++at) {
        const uint32_t symbol = *at, distance = symbol >> 8;
        if (distance == 0) {
            add(literals[symbol].bits, literals[symbol].length);
        } else {
            const unsigned lengthCode = lengthCodes[symbol & 255];
            const Code& length = literals[257 + lengthCode];
            add(length.bits | uint64_t((symbol & 255) - bases.lengths[lengthCode]) << length.length,
                length.length + lengthExtra(lengthCode));
            const unsigned code = distanceCode(distance);
            add(distances[code].bits | uint64_t(distance - 1 - bases.distances[code]) << distances[code].length,
                distances[code].length + distanceExtra(code));
        }
        writeUInt<std::endian::little>(bits, out);
        out += count >> 3;
        bits >>= count & ~7u;
        count &= 7;
    }
    add(literals[256].bits, literals[256].length);
    m_bits = bits;
    m_bitCount = count;
    m_written = size_t(out - m_pending.get());
    flushBits();
}

void DeflateBlocks::writeStored(const uint8_t* bytes, size_t size, bool last) {
    put(last, 3);
    alignToByte();
    put(size, 16);
    put(size ^ 0xFFFF, 16);
    flushBits();
    if (size) std::memcpy(m_pending.get() + m_written, bytes, size);
    m_written += size;
}

void DeflateBlocks::writeBlock(const uint8_t* bytes, size_t size, bool last) {
    struct FixedCodes {
        std::array<uint8_t, 288> lengths;
        std::array<Code, 288> literals;
        std::array<Code, 30> distances;
    };
    static const FixedCodes fixed = [] {
        FixedCodes all;
        for (size_t i = 0; i < 288; ++i) all.lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8;
        buildCodes(all.lengths, all.literals.data());
        std::array<uint8_t, 30> distanceLengths;
        distanceLengths.fill(5);
        buildCodes(distanceLengths, all.distances.data());
        return all;
    }();

    m_literalUse[256] = 1;
    std::array<uint8_t, literalCount> literalLengths;
    std::array<uint8_t, distanceCount> distanceLengths;
    buildLengths(std::span(m_literalUse).first(literalCount), longestCode, literalLengths);
    buildLengths(m_distanceUse, longestCode, distanceLengths);
    const Header header(literalLengths, distanceLengths);

    size_t bits = header.bits, fixedBits = 0, extra = 0;
    for (unsigned i = 0; i < literalCount; ++i) {
        bits += size_t(m_literalUse[i]) * literalLengths[i];
        fixedBits += size_t(m_literalUse[i]) * fixed.lengths[i];
        if (i > 256) extra += size_t(m_literalUse[i]) * lengthExtra(i - 257);
    }
    for (unsigned i = 0; i < distanceCount; ++i) {
        bits += size_t(m_distanceUse[i]) * distanceLengths[i];
        fixedBits += size_t(m_distanceUse[i]) * 5;
        extra += size_t(m_distanceUse[i]) * distanceExtra(i);
    }
    const size_t dynamicSize = (bits + extra + 3 + 7) / 8, fixedSize = (fixedBits + extra + 3 + 7) / 8;

    if (bytes && size + 4 <= std::min(dynamicSize, fixedSize)) {
        writeStored(bytes, size, last);
    } else if (fixedSize <= dynamicSize) {
        put(last | 1 << 1, 3);
        writeSymbols(fixed.literals.data(), fixed.distances.data());
    } else {
        std::array<Code, literalCount> literals;
        std::array<Code, distanceCount> distances;
        std::array<Code, 19> codeLengths;
        buildCodes(literalLengths, literals.data());
        buildCodes(distanceLengths, distances.data());
        buildCodes(header.ownLengths, codeLengths.data());
        put(last | 2 << 1, 3);
        put(header.literals - 257, 5);
        put(header.distances - 1, 5);
        put(header.codeLengths - 4, 4);
        flushBits();
        for (unsigned i = 0; i < header.codeLengths; ++i) {
            put(header.ownLengths[Header::order[i]], 3);
            flushBits();
        }
        for (size_t i = 0; i < header.stepCount; ++i) {
            const auto [symbol, value] = header.steps[i];
            put(codeLengths[symbol].bits, codeLengths[symbol].length);
            put(value, Header::extraBits(symbol));
            flushBits();
        }
        writeSymbols(literals.data(), distances.data());
    }
    m_count = m_matches = 0;
    m_literalUse.fill(0);
    m_distanceUse.fill(0);
}

}  // namespace quarvel
