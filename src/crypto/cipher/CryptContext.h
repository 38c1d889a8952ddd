#pragma once

#include <cstdint>
#include <memory>

#include "core/DataBuffer.h"
#include "crypto/cipher/Ghash.h"

namespace quarvel {

class _qvCrypt;
class _qvSymSettings;

// Where a counter mode stands: the next counter block, and what is left of the last block of key stream.
struct CtrModeContext {
    void init(std::span<const uint8_t> iv, size_t blockSize);

    uint8_t counter[16] = {};
    uint8_t keystream[16] = {};
    size_t position = 0;  // of the next byte of key stream; 0: a new block is needed
};

struct _qvArc4Context {
    uint8_t S[256] = {};
    uint8_t i = 0;
    uint8_t j = 0;
};

// One message in GCM. The sum holds all whole blocks and, from its first byte on, those of the started one.
struct _qvGcmContext {
    Ghash hash;
    uint8_t sum[16] = {};
    uint8_t counter[16] = {};
    uint8_t keystream[16] = {};
    uint8_t tagMask[16] = {};
    uint64_t aadSize = 0;
    uint64_t textSize = 0;
    bool active = false;
};

// The running state of one encryption or decryption, from block to block and from chunk to chunk.
class _qvCryptContext {
public:
    _qvCryptContext();
    virtual ~_qvCryptContext();
    _qvCryptContext(const _qvCryptContext&) = delete;
    _qvCryptContext& operator=(const _qvCryptContext&) = delete;

    // Loads the chaining value of a block cipher. Without an IV it is zeros, and the settings then say so.
    void initIvFromSettings(size_t blockSize, _qvSymSettings& settings);

    uint8_t chainValue[16] = {};
    std::unique_ptr<_qvCrypt> ownedCipher;  // for a caller that keeps the cipher from chunk to chunk
    DataBuffer savedData;                   // input that waits for the next chunk
    _qvArc4Context arc4;
    uint32_t chachaState[16] = {};
    CtrModeContext ctr;
    _qvGcmContext gcm;
};

}  // namespace quarvel
