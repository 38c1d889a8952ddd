#include <cstring>
#include <utility>

#include "core/ByteStore.h"
#include "crypto/cipher/ChaCha20.h"

#ifdef __x86_64__

namespace quarvel {

namespace {

#define ROW_TARGET __attribute__((target("avx512f,avx512vl")))
using Row = uint32_t __attribute__((vector_size(64)));
#include "crypto/cipher/ChaChaRows.h"

}  // namespace

void chachaXorAvx512(uint32_t* state, const uint8_t* in, uint8_t* out, size_t size) { chachaXor(state, in, out, size); }

}  // namespace quarvel

#endif
