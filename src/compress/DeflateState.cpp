#include "compress/DeflateState.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/Memory.h"

namespace quarvel {

namespace {

inline uint32_t load32(const uint8_t* from) { return readUInt<uint32_t, std::endian::native>(from); }

}  // namespace

// How many bytes agree, at most the longest match. The first four are known to.
inline uint32_t ZeeDeflateState::agreeing(const uint8_t* a, const uint8_t* b) {
    uint32_t length = 4;
    do {
        const uint64_t difference =
            readUInt<uint64_t, std::endian::little>(a + length) ^ readUInt<uint64_t, std::endian::little>(b + length);
        if (difference) return std::min(length + uint32_t(std::countr_zero(difference) >> 3), longestMatchLength);
        length += 8;
    } while (length < longestMatchLength);
    return longestMatchLength;
}

struct ZeeDeflateState::Tuning {
    Method method;
    uint32_t good;   // a match of this length makes the search for a better one shorter
    uint32_t lazy;   // one of this length is taken at once; the fast method enters all places of shorter ones
    uint32_t nice;   // one of this length ends the search
    uint32_t chain;  // places to try
};

const ZeeDeflateState::Tuning ZeeDeflateState::tunings[10] = {
    {Method::store, 0, 0, 0, 0},        {Method::fast, 4, 4, 8, 4},      {Method::fast, 4, 5, 16, 8},
    {Method::fast, 4, 6, 32, 32},       {Method::lazy, 4, 4, 16, 16},    {Method::lazy, 8, 16, 32, 32},
    {Method::lazy, 8, 16, 128, 128},    {Method::lazy, 8, 32, 128, 256}, {Method::lazy, 32, 128, 258, 1024},
    {Method::lazy, 32, 258, 258, 4096},
};

ZeeDeflateState::ZeeDeflateState(int level)
    : m_method(tunings[level].method), m_level(level), m_tuning(tunings[level]), m_lastLength(shortestMatch - 1) {
    std::fill_n(m_heads.get(), size_t(1) << hashBits, uint16_t(0));
}

void ZeeDeflateState::prepareFullFlush(bool storeOnly) {
    if (m_literalWaits) blocks.addLiteral(m_window[m_position - 1]);
    m_literalWaits = false;
    m_lastLength = shortestMatch - 1;
    if (storeOnly != (m_method == Method::store) && m_position != size_t(m_blockStart)) endBlock(false);
    m_method = storeOnly ? Method::store : Method::fast;
    m_level = storeOnly ? 0 : 3;
}

// The window

void ZeeDeflateState::slide() {
    std::memcpy(m_window.get(), m_window.get() + windowSize, windowSize);
    m_position -= windowSize;
    m_end -= windowSize;
    m_lastMatch -= windowSize;
    m_blockStart -= windowSize;
    auto lower = [](uint16_t* places, size_t count) {
        for (size_t i = 0; i < count; ++i) places[i] = uint16_t(places[i] > windowSize ? places[i] - windowSize : 0);
    };
    lower(m_heads.get(), size_t(1) << hashBits);
    lower(m_links.get(), windowSize);
}

void ZeeDeflateState::fill(std::span<const uint8_t>& in) {
    if (m_position >= windowSize + farthest && !in.empty()) slide();
    const size_t count = std::min<size_t>(in.size(), bufferSize - m_end);
    if (count) std::memcpy(m_window.get() + m_end, in.data(), count);
    m_end += uint32_t(count);
    in = in.subspan(count);
}

// Matches

// Enters a place and gives the one before it with the same hash; 0 is none.
inline uint32_t ZeeDeflateState::insert(uint32_t position) {
    uint16_t& head = m_heads[load32(m_window.get() + position) * 0x9E3779B1u >> (32 - hashBits)];
    const uint32_t before = head;
    m_links[position % windowSize] = uint16_t(before);
    head = uint16_t(position);
    return before;
}

inline uint32_t ZeeDeflateState::longestMatch(uint32_t position, uint32_t candidate, uint32_t toBeat, uint32_t chain,
                                              uint32_t& found) const {
    const uint8_t* const window = m_window.get();
    const uint16_t* const links = m_links.get();
    const uint8_t* const here = window + position;
    const uint32_t limit = position > farthest ? position - farthest : 0;
    const uint32_t nice = m_tuning.nice, start = load32(here);
    uint32_t best = toBeat, end = load32(here + best - 3);
    do {
        const uint8_t* const there = window + candidate;
        if (load32(there + best - 3) == end && load32(there) == start) {
            const uint32_t length = agreeing(here, there);
            if (length > best) {
                best = length;
                found = candidate;
                if (best >= nice) break;
                end = load32(here + best - 3);
            }
        }
        candidate = links[candidate % windowSize];
    } while (candidate > limit && --chain);
    return best;
}

// The three methods compress up to the limit, or until a block is full: then they return true.

bool ZeeDeflateState::store(uint32_t limit) {
    m_position = std::min<uint32_t>(limit, uint32_t(m_blockStart) + farthest);
    return m_position == m_blockStart + farthest;
}

bool ZeeDeflateState::shouldEndBlock() const {
    return blocks.isFull() ||
           (blocks.count() % 4096 == 0 && m_level >= 3 && blocks.shouldEndEarly(size_t(m_position - m_blockStart)));
}

bool ZeeDeflateState::compressFast(uint32_t limit) {
    while (m_position < limit) {
        const uint32_t left = m_end - m_position;
        const uint32_t candidate = left >= shortestMatch ? insert(m_position) : 0;
        uint32_t length = 0, match = 0;
        if (candidate && m_position - candidate <= farthest)
            length = std::min(left, longestMatch(m_position, candidate, shortestMatch - 1, m_tuning.chain, match));
        if (length >= shortestMatch) {
            blocks.addMatch(length, m_position - match);
            if (length <= m_tuning.lazy && left >= length + shortestMatch)
                for (uint32_t i = 1; i < length; ++i) insert(m_position + i);
            m_position += length;
        } else {
            blocks.addLiteral(m_window[m_position++]);
        }
        if (shouldEndBlock()) return true;
    }
    return false;
}

bool ZeeDeflateState::compressLazily(uint32_t limit) {
    while (m_position < limit) {
        const uint32_t left = m_end - m_position, beforeLength = m_lastLength, beforeMatch = m_lastMatch;
        const uint32_t candidate = left >= shortestMatch ? insert(m_position) : 0;
        m_lastLength = shortestMatch - 1;
        if (candidate && beforeLength < m_tuning.lazy && m_position - candidate <= farthest) {
            const uint32_t chain = beforeLength >= m_tuning.good ? m_tuning.chain / 4 : m_tuning.chain;
            m_lastLength = std::min(left, longestMatch(m_position, candidate, beforeLength, chain, m_lastMatch));
        }
        if (beforeLength >= shortestMatch && m_lastLength <= beforeLength) {
            blocks.addMatch(beforeLength, m_position - 1 - beforeMatch);
            const uint32_t end = m_position + beforeLength - 1;
            const uint32_t lastInsert = m_end >= shortestMatch ? m_end - shortestMatch : 0;
            for (uint32_t i = m_position + 1; i < end && i <= lastInsert; ++i) insert(i);
            m_position = end;
            m_lastLength = shortestMatch - 1;
            m_literalWaits = false;
            if (shouldEndBlock()) return true;
        } else {
            const bool literal = m_literalWaits;
            if (literal) blocks.addLiteral(m_window[m_position - 1]);
            m_literalWaits = true;
            ++m_position;
            if (literal && shouldEndBlock()) return true;
        }
    }
    return false;
}

// Blocks

void ZeeDeflateState::endBlock(bool last) {
    // A byte that waits for its successor belongs to the next block.
    const int64_t end = int64_t(m_position) - m_literalWaits;
    const uint8_t* const bytes = m_blockStart >= 0 ? m_window.get() + m_blockStart : nullptr;
    const auto size = size_t(end - m_blockStart);
    if (m_method == Method::store)
        blocks.writeStored(bytes, size, last);
    else
        blocks.writeBlock(bytes, size, last);
    if (last) blocks.alignToByte();
    m_blockStart = end;
}

ZeeDeflateState::Result ZeeDeflateState::compress(std::span<const uint8_t>& in, Flush flush) {
    for (;;) {
        if (m_end - m_position < lookahead) fill(in);
        const bool toTheEnd = flush != Flush::none && in.empty();
        if (!toTheEnd && m_end - m_position < lookahead) return Result::needsInput;
        if (m_end == m_position) break;

        const uint32_t limit = toTheEnd ? m_end : m_end - lookahead + 1;
        const bool full = m_method == Method::store  ? store(limit)
                          : m_method == Method::fast ? compressFast(limit)
                                                     : compressLazily(limit);
        if (full) {
            endBlock(false);
            return Result::blockDone;
        }
    }
    if (m_literalWaits) {
        blocks.addLiteral(m_window[m_position - 1]);
        m_literalWaits = false;
        m_lastLength = shortestMatch - 1;
    }
    if (flush == Flush::finish) {
        endBlock(true);
    } else {
        if (m_position != m_blockStart) endBlock(false);
        blocks.writeStored(nullptr, 0, false);
        std::fill_n(m_heads.get(), size_t(1) << hashBits, uint16_t(0));
    }
    return Result::done;
}

}  // namespace quarvel
