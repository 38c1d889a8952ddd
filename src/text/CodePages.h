#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel {

// The tables of all code pages, made by scripts/tables/code-pages.js from the texts in codepages/.
extern const uint16_t codePageBlocks[][64];
extern const uint16_t codePageRows[][16];

// A code page with one or two bytes a character. A table gives 0 for what it doesn't have.
struct CodePage {
    int32_t number;
    bool asciiIdentity;  // bytes below 0x80 are ASCII
    bool hasPairs;       // two-byte codes, their first byte in the high half
    uint16_t decodeRows[64];
    uint16_t encodeRows[64];

    uint16_t decode(uint16_t code) const { return entry(decodeRows, code); }
    uint16_t encode(uint16_t character) const { return entry(encodeRows, character); }
    // The codes of 64 characters from a multiple of 64 on.
    const uint16_t* encodeBlock(uint16_t first) const {
        return codePageBlocks[codePageRows[encodeRows[first >> 10]][first >> 6 & 15]];
    }
    // Whether a byte is the first of any two-byte code: whether its four blocks of second bytes hold anything.
    bool beginsPair(uint8_t lead) const {
        const uint16_t* blocks = codePageRows[decodeRows[lead >> 2]] + (lead & 3) * 4;
        return hasPairs && (blocks[0] | blocks[1] | blocks[2] | blocks[3]) != 0;
    }

private:
    static uint16_t entry(const uint16_t (&rows)[64], uint16_t index) {
        return codePageBlocks[codePageRows[rows[index >> 10]][index >> 6 & 15]][index & 63];
    }
};
extern const CodePage codePages[];
extern const size_t codePageCount;

// Shift_JIS codes of the IBM extension characters, which ISO-2022-JP has in rows 79 to 7C, 94 cells each.
extern const uint16_t jisIbmExtension[376];

// The tables of a code page, or null.
const CodePage* findCodePage(int number);

}  // namespace quarvel
