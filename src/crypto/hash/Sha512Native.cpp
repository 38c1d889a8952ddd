// SHA-512 for processors with vectors. Most words of a block are made from the others, without regard to the blocks
// before, so that several blocks' words are made at once. The rounds then follow one block after the other.

#include "crypto/hash/Compress.h"
#include "crypto/hash/Sha2Rounds.h"
#include "platform/Cpu.h"

namespace quarvel {

#ifdef __x86_64__

namespace {

using Four [[gnu::vector_size(32)]] = uint64_t;

[[gnu::always_inline]] inline void blocksByFour(uint64_t* state, const uint8_t* blocks, size_t count) {
    Four w[16], schedule[80];
    uint64_t v[8];
    for (int i = 0; i < 8; ++i) v[i] = state[i];
    for (; count >= 4; count -= 4, blocks += 512) {
        auto word = [&](int i) { return readUInt<uint64_t, std::endian::big>(blocks + 8 * i); };
        for (int i = 0; i < 16; ++i) {
            w[i] = Four{word(i), word(i + 16), word(i + 32), word(i + 48)};
            schedule[i] = w[i] + sha512Constants[i];
        }
        for (int group = 16; group < 80; group += 16) {
#pragma GCC unroll 16
            for (int i = 0; i < 16; ++i) {
                extendSha2<uint64_t>(w, i);
                schedule[group + i] = w[i] + sha512Constants[group + i];
            }
        }
        for (int block = 0; block < 4; ++block) {
            for (int group = 0; group < 80; group += 16) {
#pragma GCC unroll 16
                for (int i = 0; i < 16; ++i) sha2Round<uint64_t>(v, i, schedule[group + i][block]);
            }
            for (int i = 0; i < 8; ++i) state[i] = v[i] += state[i];
        }
    }
    sha2Blocks(state, blocks, count);
}

__attribute__((target("avx2,bmi,bmi2"))) void compress(uint64_t* state, const uint8_t* blocks, size_t count) {
    blocksByFour(state, blocks, count);
}
// These vectors turn in one instruction.
__attribute__((target("avx512f,avx512vl,bmi,bmi2"))) void compressTurning(uint64_t* state, const uint8_t* blocks,
                                                                          size_t count) {
    blocksByFour(state, blocks, count);
}

}  // namespace

Compress64 sha512Native() {
    const platform::Cpu& cpu = platform::cpu();
    if (!cpu.avx2 || !cpu.bmi2) return nullptr;
    return cpu.avx512 ? compressTurning : compress;
}

#else

Compress64 sha512Native() { return nullptr; }

#endif

}  // namespace quarvel
