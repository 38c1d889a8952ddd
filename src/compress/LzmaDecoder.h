#pragma once

#include <memory>
#include <span>
#include <vector>

#include "compress/LzmaTables.h"

namespace quarvel {

class LogBase;
class _qvDataSource;
class _qvIoParams;
class _qvOutput;

// Decodes an LZMA stream, whose input may arrive in pieces, into a dictionary that the caller empties:
//
//     switch (decoder.decode(in, last)) ...   then write decoder.decoded() and call decoder.taken()
class LzmaDecoder {
public:
    static constexpr uint64_t unknownSize = ~uint64_t(0);
    // More input than one symbol can need. Behind the last input there must be as many readable bytes.
    static constexpr size_t reserve = 24;

    // The memory follows the smaller of the announced dictionary and the known size. False for properties that do
    // not exist or ask for more than the largest dictionary in use.
    bool start(const LzmaProperties& properties, uint64_t size);

    enum class Result {
        outputReady,  // take what was decoded
        needsInput,   // take what was decoded and come back with more than reserve bytes, or with the last ones
        finished,     // the known size is reached, or the end mark
        damaged,
    };
    // Takes what it uses from the front of in.
    Result decode(std::span<const uint8_t>& in, bool lastInput);

    std::span<const uint8_t> decoded() const { return {m_ring.get() + m_taken, m_position - m_taken}; }
    void taken();

private:
    enum class Stop { full, input, endMark, damaged };
    Stop run(const uint8_t*& next, const uint8_t* lastStart, const uint8_t* end, size_t limit);
    bool copyMatch(size_t limit);

    static constexpr size_t outputStep = 65536;
    static constexpr size_t slack = 64;  // behind the position, so that copies may write a little too far
    static constexpr uint32_t largestDictionary = 3u << 29;

    std::unique_ptr<uint8_t[]> m_ring;
    size_t m_ringSize = 0;
    size_t m_dictionary = 0;
    size_t m_position = 0;
    size_t m_taken = 0;
    bool m_wrapped = false;  // the ring was full once
    uint64_t m_left = 0;     // of the known size
    bool m_sizeKnown = false;
    bool m_started = false;

    uint32_t m_range = 0, m_code = 0;
    unsigned m_state = 0;
    uint32_t m_distance[4] = {};  // each minus 1
    uint32_t m_matchLeft = 0;
    unsigned m_lc = 0, m_literalMask = 0, m_positionMask = 0;
    uint32_t m_total = 0;  // positions in the data, for the masks
    std::unique_ptr<lzma::Probabilities> m_model;
    std::vector<uint16_t> m_literals;
};

// Decodes one stream, which starts with its five bytes of properties, from the source to the output. Without a size
// (LzmaDecoder::unknownSize) the stream must have an end mark.
bool lzmaDecompress(_qvOutput& out, _qvDataSource& in, uint64_t size, const _qvIoParams& io, LogBase& log);

}  // namespace quarvel
