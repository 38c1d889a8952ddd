// SHA-3 for processors that turn a word, or join it with another's complement, in one instruction.

#include "crypto/hash/BlockFunctions.h"
#include "crypto/hash/Keccak.h"
#include "platform/Cpu.h"

namespace quarvel {

#ifdef __x86_64__

namespace {

__attribute__((target("bmi,bmi2"))) void mix(uint64_t* state, const uint8_t* blocks, size_t count, size_t blockSize) {
    keccakBlocks(state, blocks, count, blockSize);
}

}  // namespace

Keccak keccakNative() { return platform::cpu().bmi2 ? mix : nullptr; }

#else

Keccak keccakNative() { return nullptr; }

#endif

}  // namespace quarvel
