#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "compress/DeflateBlocks.h"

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

    std::unique_ptr<uint8_t[]> m_window;
    std::unique_ptr<uint16_t[]> m_heads, m_links;
    uint32_t m_position = 0, m_end = 0;  // of the bytes not yet compressed
    int64_t m_blockStart = 0;

    // A match that the next one may still beat
    uint32_t m_lastLength, m_lastMatch = 0;
    bool m_literalWaits = false;
};

}  // namespace quarvel
