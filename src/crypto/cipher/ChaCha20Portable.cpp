#include <cstring>
#include <utility>

#include "core/ByteStore.h"
#include "crypto/cipher/ChaCha20.h"

namespace quarvel {

namespace {

#define ROW_TARGET
using Row = uint32_t __attribute__((vector_size(16)));
#include "crypto/cipher/ChaChaRows.h"

}  // namespace

void chachaXorPortable(uint32_t* state, const uint8_t* in, uint8_t* out, size_t size) {
    chachaXor(state, in, out, size);
}

}  // namespace quarvel
