#pragma once

#include <cstdint>
#include <span>

#include "compress/DeflateBlocks.h"
#include "compress/SpareArray.h"

namespace quarvel {

// Finds what repeats within 32 KiB and passes it to the blocks. Chains join the places whose next four bytes have the
// same hash.
class ZeeDeflateState {
public:
    enum class Flush { none, full, finish };
    enum class Result { needsInput, blockDone, done };

    explicit ZeeDeflateState(int level);

    // Takes input until it is used up or a block is written; done is a flush or the end.
    Result compress(std::span<const uint8_t>& in, Flush flush);
    // The chunks of a stream that is flushed are stored or compressed quickly, whatever the level.
    void prepareFullFlush(bool storeOnly);

    DeflateBlocks blocks;

private:
    enum class Method { store, fast, lazy };
    struct Tuning;
    static const Tuning tunings[10];

    void fill(std::span<const uint8_t>& in);
    void slide();
    uint32_t insert(uint32_t position);
    static uint32_t agreeing(const uint8_t* a, const uint8_t* b);
    uint32_t longestMatch(uint32_t position, uint32_t candidate, uint32_t toBeat, uint32_t chain,
                          uint32_t& found) const;
    bool store(uint32_t limit);
    bool compressFast(uint32_t limit);
    bool compressLazily(uint32_t limit);
    bool shouldEndBlock() const;
    void endBlock(bool last);

    Method m_method;
    int m_level;
    const Tuning& m_tuning;

    static constexpr uint32_t windowSize = 32768, bufferSize = 2 * windowSize;
    static constexpr uint32_t longestMatchLength = 258, shortestMatch = 4;
    static constexpr uint32_t lookahead = longestMatchLength + shortestMatch;
    static constexpr uint32_t farthest = windowSize - lookahead;
    static constexpr uint32_t slack = longestMatchLength + 16;  // comparisons look past the data's end
    static constexpr unsigned hashBits = 15;
    SpareArray<uint8_t, bufferSize + slack, class Window> m_window;
    SpareArray<uint16_t, size_t(1) << hashBits, class Heads> m_heads;
    SpareArray<uint16_t, windowSize, class Links> m_links;
    uint32_t m_position = 0, m_end = 0;  // of the bytes not yet compressed
    int64_t m_blockStart = 0;

    // A match that the next one may still beat
    uint32_t m_lastLength, m_lastMatch = 0;
    bool m_literalWaits = false;
};

}  // namespace quarvel
