#pragma once

#include <algorithm>

#include "core/ByteStore.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/cipher/XorBytes.h"

namespace quarvel {

// Xors data with encrypted counter blocks, many at a time. nextCounters(blocks, count) writes the counter blocks
// that come next. The position is that of the next byte in the last block of key stream; the block size when that
// is used up.
template <class NextCounters>
void xorKeystream(_qvCrypt& cipher, const uint8_t* in, uint8_t* out, size_t size, uint8_t* keystream, size_t& position,
                  NextCounters nextCounters) {
    const size_t blockSize = cipher.blockSize;
    const size_t left = std::min(size, blockSize - position);
    xorBytes(out, in, keystream + position, left);
    position += left;
    in += left;
    out += left;
    size -= left;
    if (size == 0) return;

    uint8_t blocks[1024];
    while (size >= blockSize) {
        const size_t count = std::min(size, sizeof blocks) / blockSize, bytes = count * blockSize;
        nextCounters(blocks, count);
        cipher.encryptBlocks(blocks, blocks, count);
        xorBytes(out, in, blocks, bytes);
        in += bytes;
        out += bytes;
        size -= bytes;
    }
    wipeMemory(blocks, sizeof blocks);
    position = blockSize;
    if (size == 0) return;
    nextCounters(keystream, 1);
    cipher.encryptBlock(keystream, keystream);
    xorBytes(out, in, keystream, size);
    position = size;
}

}  // namespace quarvel
