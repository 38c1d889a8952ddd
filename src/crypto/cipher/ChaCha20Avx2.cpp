#include <cstring>

#include "core/ByteStore.h"
#include "crypto/cipher/ChaCha20.h"

#ifdef __x86_64__
#pragma GCC push_options
#pragma GCC target("avx2")

namespace quarvel {

namespace {

using Row = uint32_t __attribute__((vector_size(32)));
#include "crypto/cipher/ChaChaRows.h"

}  // namespace

void chachaXorAvx2(uint32_t* state, const uint8_t* in, uint8_t* out, size_t size) { chachaXor(state, in, out, size); }

}  // namespace quarvel

#pragma GCC pop_options
#endif
