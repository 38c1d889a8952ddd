#pragma once

#include <cstdint>
#include <span>

namespace quarvel {

class DataBuffer;

// Decodes zip compression method 1: LZW whose dictionary is cleared in part.
class Unshrink {
public:
    static constexpr uint64_t unknownSize = ~uint64_t(0);

    // Appends what the data decode to, at most size bytes. False for codes that no encoder writes.
    bool unshrink(std::span<const uint8_t> bytes, DataBuffer& out, uint64_t size = unknownSize);
};

}  // namespace quarvel
