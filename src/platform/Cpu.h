#pragma once

namespace quarvel::platform {

// What this processor has beyond the plain x86-64, for code that comes in a fast form and a portable one.
struct Cpu {
    bool ssse3 = false;
    bool aes = false;  // the AES rounds and carry-less multiplication, with SSE4.1
    bool sha = false;  // SHA-1 and SHA-256, with SSE4.1
    bool avx2 = false;
    bool bmi2 = false;
    bool adx = false;            // two chains of carries at once, with bmi2
    bool fastBitGather = false;  // BMI2 whose PEXT and PDEP take a cycle, not hundreds
    bool avx512 = false;         // F, BW, DQ and VL
    bool avx512Bytes = false;    // VBMI and VBMI2, which move single bytes, with avx512
    bool avx512Ifma = false;     // multiplies 52-bit numbers, with avx512
    bool vaes = false;           // AES and carry-less multiplication on 64 bytes at once, with avx512
};

const Cpu& cpu();

}  // namespace quarvel::platform
