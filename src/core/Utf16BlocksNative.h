#pragma once

#include <bit>
#include <cstdint>

// The forms of Utf16Blocks.h that use what some processors have.

namespace quarvel {

struct Utf16BlockForms {
    void (*utf8ToUtf16)(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian);
    void (*utf16ToUtf8)(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian);
    void (*skipValidUtf8)(const uint8_t*& at, const uint8_t* end);
};
extern const Utf16BlockForms portableUtf16Blocks, avx2Utf16Blocks, avx512Utf16Blocks;

// So many bytes are looked at together: 64, and what may belong to the last character.
constexpr int blockSize = 66;

// What 64 bytes are, one bit for each.
struct Utf8Masks {
    uint64_t notAscii, belowC0, belowC2, belowE0, belowF0, isE0, isED;
    uint64_t nextBelowA0;  // of the byte behind each
};

// Which of 64 bytes are valid characters of up to three bytes, from the first on.
struct Utf8Block {
    uint64_t leads = ~uint64_t(0);  // where those begin
    int length = 64;                // of all of them
    bool hasThree = false;          // whether one has three bytes

    Utf8Block() = default;
    explicit Utf8Block(const Utf8Masks& is) {
        uint64_t following = is.notAscii & is.belowC0, several = is.notAscii & ~following, three = ~is.belowE0;
        uint64_t expected = several << 1 | three << 2;
        uint64_t bad = (expected ^ following) | ~is.belowF0 | (several & is.belowC2) | (is.isE0 & is.nextBelowA0) |
                       (is.isED & ~is.nextBelowA0);
        hasThree = three != 0;
        leads = ~following;
        if (bad) {
            length = std::countr_zero(bad);
            // A byte that is missing spoils the character before it.
            if (expected >> length & 1) length = 63 - std::countl_zero(leads & ((uint64_t(1) << length) - 1));
        } else if (three >> 62 & 1) {
            length = 62;
        } else if (several >> 63) {
            length = 63;
        }
        if (length < 64) leads &= (uint64_t(1) << length) - 1;
    }
};

}  // namespace quarvel
