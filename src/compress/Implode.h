#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace quarvel {

class DataBuffer;
class LogBase;

// Decodes zip compression method 6: copies of earlier output and single bytes, in Shannon-Fano codes.
class Implode {
public:
    static constexpr uint64_t unknownSize = ~uint64_t(0);

    // The compressed data, which must stay, and how much they decode to. Without the size, bits that fill up the last
    // byte can look like one more byte of output.
    void setInput(std::span<const uint8_t> bytes, uint64_t size = unknownSize);

    // Appends what the data decode to. The two flags are bits 1 and 2 of the zip entry's flags.
    bool decompress(bool eightKDictionary, bool literalTree, DataBuffer& out, LogBase& log);

private:
    // Finds the value at the front of the next 16 bits.
    struct Code {
        struct Entry {
            uint8_t value, bits;  // 0 bits: no such code
        };
        std::vector<Entry> entries;
        unsigned longest = 0;
    };

    bool loadCode(Code& code, size_t most, LogBase& log);
    bool decode(const Code& code, unsigned& value);
    // Makes sure that at least 25 bits are held, unless the input has ended.
    void fill();
    bool take(unsigned count, unsigned& value);

    std::span<const uint8_t> m_in;
    uint64_t m_size = unknownSize;
    uint64_t m_bits = 0;
    unsigned m_held = 0;
};

}  // namespace quarvel
