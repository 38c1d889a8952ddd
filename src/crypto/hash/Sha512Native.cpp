// SHA-512 for processors with vectors, which make the words for later rounds, two at once, while the plain registers
// are busy with the rounds.

#include "crypto/hash/BlockFunctions.h"
#include "crypto/hash/Sha2Rounds.h"
#include "platform/Cpu.h"

namespace quarvel {

#ifdef __x86_64__

namespace {

using Two [[gnu::vector_size(16)]] = uint64_t;
using Bytes [[gnu::vector_size(16)]] = uint8_t;

__attribute__((target("avx2,bmi,bmi2"))) void compress(uint64_t* state, const uint8_t* blocks, size_t count) {
    uint64_t v[8];
    for (int i = 0; i < 8; ++i) v[i] = state[i];
    for (; count; --count, blocks += 128) {
        // The block's words, and then those that follow from them, in a ring. The rounds read them from memory, with
        // their constants in them.
        Two w[8];
        uint64_t ready[16];
        auto prepare = [&](int group, int i) __attribute__((always_inline)) {
            Two constants;
            std::memcpy(&constants, sha512Constants + group + 2 * i, sizeof constants);
            constants += w[i];
            std::memcpy(ready + 2 * i, &constants, sizeof constants);
        };
        for (int i = 0; i < 8; ++i) {
            Bytes bytes;
            std::memcpy(&bytes, blocks + 16 * i, 16);
            w[i] = Two(__builtin_shufflevector(bytes, bytes, 7, 6, 5, 4, 3, 2, 1, 0, 15, 14, 13, 12, 11, 10, 9, 8));
            prepare(0, i);
        }
        for (int group = 0; group < 80; group += 16) {
#pragma GCC unroll 8
            for (int i = 0; i < 8; ++i) {
                sha2Round<uint64_t>(v, 2 * i, ready[2 * i]);
                sha2Round<uint64_t>(v, 2 * i + 1, ready[2 * i + 1]);
                if (group == 64) continue;
                const Two before15 = __builtin_shufflevector(w[i], w[(i + 1) & 7], 1, 2),
                          before7 = __builtin_shufflevector(w[(i + 4) & 7], w[(i + 5) & 7], 1, 2);
                w[i] += before7;
                addTurned<uint64_t>(w[i], before15, Sha2Turns<uint64_t>::early);
                addTurned<uint64_t>(w[i], w[(i + 7) & 7], Sha2Turns<uint64_t>::late);
                prepare(group + 16, i);
            }
        }
        for (int i = 0; i < 8; ++i) state[i] = v[i] += state[i];
    }
}

}  // namespace

Compress64 sha512Native() { return platform::cpu().avx2 && platform::cpu().bmi2 ? compress : nullptr; }

#else

Compress64 sha512Native() { return nullptr; }

#endif

}  // namespace quarvel
