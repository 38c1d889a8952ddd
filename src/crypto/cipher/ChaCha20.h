#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel {

// Xors bytes with the key stream that begins at the state's block counter, and moves that on by all blocks begun.
using ChaCha20 = void (*)(uint32_t* state, const uint8_t* in, uint8_t* out, size_t size);

// Everywhere, and with wider vectors.
void chachaXorPortable(uint32_t* state, const uint8_t* in, uint8_t* out, size_t size);
void chachaXorAvx2(uint32_t* state, const uint8_t* in, uint8_t* out, size_t size);
void chachaXorAvx512(uint32_t* state, const uint8_t* in, uint8_t* out, size_t size);

// The fastest that this processor runs.
ChaCha20 chacha20();

}  // namespace quarvel
