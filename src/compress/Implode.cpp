#include "compress/Implode.h"

#include <algorithm>
#include <numeric>

#include "core/DataBuffer.h"
#include "core/LogBase.h"

namespace quarvel {

void Implode::setInput(std::span<const uint8_t> bytes, uint64_t size) {
    m_in = bytes;
    m_size = size;
    m_bits = 0;
    m_held = 0;
}

inline void Implode::fill() {
    while (m_held <= 56 && !m_in.empty()) {
        m_bits |= uint64_t(m_in.front()) << m_held;
        m_held += 8;
        m_in = m_in.subspan(1);
    }
}

inline bool Implode::take(unsigned count, unsigned& value) {
    if (m_held < count) fill();
    if (m_held < count) return false;
    value = unsigned(m_bits) & ((1u << count) - 1);
    m_bits >>= count;
    m_held -= count;
    return true;
}

inline bool Implode::decode(const Code& code, unsigned& value) {
    if (m_held < 16) fill();
    const Code::Entry entry = code.entries[m_bits & (code.entries.size() - 1)];
    if (entry.bits == 0 || entry.bits > m_held) return false;
    value = entry.value;
    m_bits >>= entry.bits;
    m_held -= entry.bits;
    return true;
}

// Reads the lengths of a table's codes. Longer codes are smaller numbers, and so are later values of one length.
bool Implode::loadCode(Code& code, size_t most, LogBase& log) {
    std::array<uint8_t, 256> lengths{};
    size_t values = 0;
    unsigned runs = 0;
    bool read = take(8, runs);
    for (unsigned i = 0; read && i <= runs; ++i) {
        unsigned length = 0, repeat = 0;
        read = take(4, length) && take(4, repeat) && values + repeat + 1 <= most;
        if (read) std::fill_n(lengths.begin() + ptrdiff_t(values), repeat + 1, uint8_t(length + 1));
        values += repeat + 1;
    }
    if (!read) {
        log.LogError("(Implode) ReadLengths failed.");
        return false;
    }

    std::vector<uint8_t> order(values);
    std::iota(order.begin(), order.end(), uint8_t(0));
    std::stable_sort(order.begin(), order.end(), [&](uint8_t a, uint8_t b) { return lengths[a] < lengths[b]; });
    code.longest = lengths[order.back()];
    code.entries.assign(size_t(1) << code.longest, {0, 0});
    uint16_t number = 0, step = 0;
    unsigned previous = 0;
    for (size_t i = values; i-- > 0;) {
        const uint8_t value = order[i], bits = lengths[value];
        number = uint16_t(number + step);
        if (bits != previous) {
            previous = bits;
            step = uint16_t(1u << (16 - bits));
        }
        uint16_t reversed = 0;
        for (unsigned bit = 0; bit < 16; ++bit) reversed |= uint16_t((number >> bit & 1) << (15 - bit));
        for (size_t at = reversed & ((1u << bits) - 1); at < code.entries.size(); at += size_t(1) << bits)
            code.entries[at] = {value, bits};
    }
    return true;
}

bool Implode::decompress(bool eightKDictionary, bool literalTree, DataBuffer& out, LogBase& log) {
    Code literals, lengths, distances;
    auto load = [&](Code& code, size_t most, TextView failure) {
        return loadCode(code, most, log) || fail(log, failure);
    };
    if (literalTree && !load(literals, 256, "(Implode) Loading of LitTree failed.")) return false;
    if (!load(lengths, 64, "(Implode) Loading of LengthTree failed.")) return false;
    if (!load(distances, 64, "(Implode) Loading of DistanceTree failed.")) return false;
    const unsigned lowBits = eightKDictionary ? 7 : 6, shortest = literalTree ? 3 : 2;

    // A value that the rest of the input cannot hold is where the data end, not an error.
    auto undecoded = [&](TextView failure) { return m_in.empty() && m_held < 16 ? true : fail(log, failure); };

    const size_t start = out.getSize();
    for (uint64_t left = m_size; left > 0;) {
        unsigned isLiteral, literal, low, high, length, more = 0;
        if (!take(1, isLiteral)) break;
        if (isLiteral) {
            if (literalTree) {
                if (!decode(literals, literal)) return undecoded("Failed to read shannon-fano tree (1)");
            } else if (!take(8, literal)) {
                break;
            }
            out.appendChar(uint8_t(literal));
            --left;
            continue;
        }
        if (!take(lowBits, low)) break;
        if (!decode(distances, high)) return undecoded("Failed to read shannon-fano tree (2)");
        if (!decode(lengths, length)) return undecoded("Failed to read shannon-fano tree (3)");
        if (length == 63 && !take(8, more)) break;
        const size_t distance = (high << lowBits | low) + 1;
        const size_t count = size_t(std::min<uint64_t>(length + shortest + more, left));
        uint8_t* to = out.getAppendPtr(count);
        const size_t produced = out.getSize() - start;
        const size_t zeros = distance > produced ? std::min(distance - produced, count) : 0;
        std::fill_n(to, zeros, uint8_t(0));
        for (size_t i = zeros; i < count; ++i) to[i] = *(to + i - distance);
        out.addToSize(count);
        left -= count;
    }
    return true;
}

}  // namespace quarvel
