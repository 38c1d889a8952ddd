#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace quarvel {

// What the LZMA decoder and encoder share: the properties, the states and the layout of the probabilities.

struct LzmaProperties {
    static constexpr size_t size = 5;

    unsigned lc = 3;  // high bits of the byte before that choose a literal's probabilities
    unsigned lp = 0;  // low bits of the position that do the same
    unsigned pb = 2;  // low bits of the position that choose all other probabilities
    uint32_t dictionary = 1u << 24;

    // False when no such properties exist.
    bool read(std::span<const uint8_t, size> bytes) {
        if (bytes[0] >= 9 * 5 * 5) return false;
        lc = bytes[0] % 9;
        lp = bytes[0] / 9 % 5;
        pb = bytes[0] / 9 / 5;
        dictionary = bytes[1] | bytes[2] << 8 | bytes[3] << 16 | uint32_t(bytes[4]) << 24;
        return true;
    }
    std::array<uint8_t, size> written() const {
        return {uint8_t((pb * 5 + lp) * 9 + lc), uint8_t(dictionary), uint8_t(dictionary >> 8),
                uint8_t(dictionary >> 16), uint8_t(dictionary >> 24)};
    }
};

// Kinds of what came before: states 0 to 6 follow a literal, 7 to 11 a match.
namespace lzma {

constexpr unsigned stateCount = 12, firstMatchState = 7;
constexpr unsigned afterLiteral(unsigned state) { return state < 4 ? 0 : state < 10 ? state - 3 : state - 6; }
constexpr unsigned afterMatch(unsigned state) { return state < firstMatchState ? 7 : 10; }
constexpr unsigned afterRepeat(unsigned state) { return state < firstMatchState ? 8 : 11; }
constexpr unsigned afterShortRepeat(unsigned state) { return state < firstMatchState ? 9 : 11; }

constexpr unsigned probabilityBits = 11, moveBits = 5;
constexpr uint16_t even = 1u << (probabilityBits - 1);
constexpr unsigned maxPositionStates = 16;
constexpr unsigned minMatch = 2, maxMatch = 273;
constexpr unsigned lengthClasses = 4;  // of match lengths, for distances
constexpr unsigned firstModelSlot = 4, endModelSlot = 14, alignBits = 4;
constexpr unsigned modelledDistances = 1u << (endModelSlot / 2);

struct LengthProbabilities {
    uint16_t choice[2];
    uint16_t low[maxPositionStates][8];
    uint16_t middle[maxPositionStates][8];
    uint16_t high[256];
};

struct Probabilities {
    uint16_t isMatch[stateCount][maxPositionStates];
    uint16_t isRepeat[stateCount];
    uint16_t notFirstRepeat[stateCount];   // not the distance used last
    uint16_t notSecondRepeat[stateCount];  // nor the one before it
    uint16_t notThirdRepeat[stateCount];
    uint16_t isLongRepeat[stateCount][maxPositionStates];  // of the last distance: longer than one byte
    uint16_t slot[lengthClasses][64];
    uint16_t distance[modelledDistances];
    uint16_t align[1u << alignBits];
    LengthProbabilities matchLength, repeatLength;

    void reset() {
        auto* all = reinterpret_cast<uint16_t*>(this);
        for (size_t i = 0; i < sizeof *this / sizeof *all; ++i) all[i] = even;
    }
};

}  // namespace lzma
}  // namespace quarvel
