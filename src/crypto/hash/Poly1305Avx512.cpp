#include <algorithm>
#include <cstring>
#include <utility>

#include "core/ByteStore.h"
#include "crypto/hash/Poly1305.h"

#ifdef __x86_64__
#include <immintrin.h>

namespace quarvel {

namespace {

#define LANES_TARGET __attribute__((target("avx512f,avx512vl")))
using Lanes = uint64_t __attribute__((vector_size(64)));
// Of the lanes' lower halves. With a mask of ones, because the compiler warns about the plain form.
LANES_TARGET inline __attribute__((always_inline)) Lanes multiply(Lanes a, Lanes b) {
    return Lanes(_mm512_maskz_mul_epu32(0xFF, __m512i(a), __m512i(b)));
}
#include "crypto/hash/Poly1305Lanes.h"

}  // namespace

void poly1305Avx512(uint64_t* sum, const uint64_t (*powers)[3], const uint8_t* blocks, size_t count) {
    absorbLanes(sum, powers, blocks, count);
}

}  // namespace quarvel

#endif
