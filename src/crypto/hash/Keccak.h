#pragma once

#include <algorithm>
#include <array>
#include <bit>

#include "core/Memory.h"

namespace quarvel {

// The permutation below SHA-3. The lane (x, y) is state[x + 5 * y].

// How far each lane turns and where it goes, along the walk that visits all lanes but the first.
struct KeccakWalk {
    std::array<int, 25> turns{};
    std::array<int, 25> from{};  // for each place, the lane that moves there
    constexpr KeccakWalk() {
        for (int x = 1, y = 0, t = 0; t < 24; ++t) {
            turns[x + 5 * y] = (t + 1) * (t + 2) / 2 % 64;
            const int nextY = (2 * x + 3 * y) % 5;
            from[y + 5 * nextY] = x + 5 * y;
            x = y;
            y = nextY;
        }
    }
};

inline constexpr uint64_t keccakConstants[24] = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808A, 0x8000000080008000, 0x000000000000808B,
    0x0000000080000001, 0x8000000080008081, 0x8000000000008009, 0x000000000000008A, 0x0000000000000088,
    0x0000000080008009, 0x000000008000000A, 0x000000008000808B, 0x800000000000008B, 0x8000000000008089,
    0x8000000000008003, 0x8000000000008002, 0x8000000000000080, 0x000000000000800A, 0x800000008000000A,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008};

[[gnu::always_inline]] inline void keccakRound(const uint64_t (&a)[25], uint64_t (&out)[25], uint64_t constant) {
    constexpr KeccakWalk walk;
    uint64_t sums[5], change[5], row[5];
#pragma GCC unroll 5
    for (int x = 0; x < 5; ++x) sums[x] = a[x] ^ a[x + 5] ^ a[x + 10] ^ a[x + 15] ^ a[x + 20];
#pragma GCC unroll 5
    for (int x = 0; x < 5; ++x) change[x] = sums[(x + 4) % 5] ^ std::rotl(sums[(x + 1) % 5], 1);
#pragma GCC unroll 5
    for (int y = 0; y < 5; ++y) {
#pragma GCC unroll 5
        for (int x = 0; x < 5; ++x) {
            const int from = walk.from[x + 5 * y];
            row[x] = std::rotl(a[from] ^ change[from % 5], walk.turns[from]);
        }
#pragma GCC unroll 5
        for (int x = 0; x < 5; ++x) out[x + 5 * y] = row[x] ^ (~row[(x + 1) % 5] & row[(x + 2) % 5]);
    }
    out[0] ^= constant;
}

// Adds each block to the state and mixes. Blocks of no bytes only mix.
[[gnu::always_inline]] inline void keccakBlocks(uint64_t* state, const uint8_t* blocks, size_t count,
                                                size_t blockSize) {
    uint64_t a[25], b[25];
    std::copy_n(state, 25, a);
    for (; count; --count, blocks += blockSize) {
        for (size_t i = 0; i < blockSize / 8; ++i) a[i] ^= readUInt<uint64_t, std::endian::little>(blocks + 8 * i);
        for (int round = 0; round < 24; round += 2) {
            keccakRound(a, b, keccakConstants[round]);
            keccakRound(b, a, keccakConstants[round + 1]);
        }
    }
    std::copy_n(a, 25, state);
}

}  // namespace quarvel
