#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel {

// Compression functions that come in a plain form and in one for processors with the instructions for it. The fast
// form is null where this processor lacks them.
using Compress32 = void (*)(uint32_t* state, const uint8_t* blocks, size_t count);
using Compress64 = void (*)(uint64_t* state, const uint8_t* blocks, size_t count);

void sha1Portable(uint32_t* state, const uint8_t* blocks, size_t count);
Compress32 sha1Native();
void sha256Portable(uint32_t* state, const uint8_t* blocks, size_t count);
Compress32 sha256Native();
void sha512Portable(uint64_t* state, const uint8_t* blocks, size_t count);
Compress64 sha512Native();

// SHA-3's adds blocks of any size to its state; one of no bytes is only mixed in.
using Keccak = void (*)(uint64_t* state, const uint8_t* blocks, size_t count, size_t blockSize);
void keccakPortable(uint64_t* state, const uint8_t* blocks, size_t count, size_t blockSize);
Keccak keccakNative();

}  // namespace quarvel
