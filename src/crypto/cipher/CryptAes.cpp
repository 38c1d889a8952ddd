/*
 * Sets up AES keys, and wraps keys under other keys. Both wrapping functions work on 8-byte parts
 * behind an 8-byte check value: wrapping makes six passes over the parts, and unwrapping takes the
 * same steps from the last to the first. The check value that is left at the end tells whether the
 * KEK was right.
 */
#include "crypto/cipher/CryptAes.h"

#include <cstring>

#include "core/Memory.h"
#include "crypto/Secrets.h"

namespace quarvel {

bool _qvCryptAes2::initCrypt(bool, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) {
    LogContextExitor scope(log, "initCrypt_aes2");
    uint8_t key[32];
    const size_t size = size_t(settings.setKeyLength(settings.keyLength, algorithmId)) / 8;
    settings.copyKey(key, size);
    m_aes.setKey({key, size});
    wipeMemory(key, sizeof key);
    initCounter(settings, context);
    return true;
}

namespace {

constexpr uint8_t wrapMark[8] = {0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6};

void initKeyWrap(_qvCryptAes2& aes, const DataBuffer& kek, LogBase& log) {
    _qvSymSettings settings;
    settings.key.appendDb(kek);
    // A KEK of more than 32 bytes counts as 256 bits, the most that the key buffer of initCrypt
    // holds.
    settings.keyLength = int(std::min<size_t>(kek.getSize(), 32) * 8);
    aes.initCrypt(true, settings, nullptr, log);
}

bool refuseLength(size_t size, LogBase& log) {
    log.LogError("Key data must be a multiple of 8 bytes in length.");
    log.LogDataInt64("keyDataLen", int64_t(size));
    return false;
}

// The step is a number with its highest byte first, so steps below 256 change only the eighth
// byte.
void xorStep(uint8_t* block, uint64_t step) { writeUInt64(false, readUInt64(false, block) ^ step, block); }

}  // namespace

bool aesKeyWrap(const DataBuffer& kek, const DataBuffer& keyData, DataBuffer& out, LogBase& log) {
    if (kek.isEmpty()) return (out.clear(), fail(log, "There is no key to wrap with."));
    const size_t count = keyData.getSize() / 8;
    if (count == 0 || keyData.getSize() % 8) return (refuseLength(keyData.getSize(), log), out.clear(), false);
    _qvCryptAes2 aes;
    initKeyWrap(aes, kek, log);

    SecretBytes wrapped;  // while it is still the key
    wrapped.append(wrapMark, 8);
    wrapped.appendDb(keyData);
    uint8_t* const bytes = wrapped.getData();
    uint8_t block[16];
    std::memcpy(block, bytes, 8);
    // The first half of the block carries over from step to step. With 2 parts there are 12 steps:
    // the odd ones take part 0, the even ones part 1.
    for (uint64_t step = 1; step <= 6 * count; ++step) {
        uint8_t* part = bytes + 8 + 8 * ((step - 1) % count);
        std::memcpy(block + 8, part, 8);
        aes.encryptBlock(block, block);
        xorStep(block, step);
        std::memcpy(part, block + 8, 8);
    }
    std::memcpy(bytes, block, 8);
    out.takeDb(wrapped);
    return true;
}

bool aesKeyUnwrap(const DataBuffer& kek, const DataBuffer& wrapped, DataBuffer& out, LogBase& log) {
    if (wrapped.getSize() < 16 || wrapped.getSize() % 8)
        return (refuseLength(wrapped.getSize(), log), out.clear(), false);
    // The check value is not counted: 24 wrapped bytes hold 2 parts.
    const size_t count = wrapped.getSize() / 8 - 1;
    _qvCryptAes2 aes;
    initKeyWrap(aes, kek, log);

    SecretBytes key;
    key.append(wrapped.getData() + 8, 8 * count);
    uint8_t* const bytes = key.getData();
    uint8_t block[16];
    std::memcpy(block, wrapped.getData(), 8);
    for (uint64_t step = 6 * count; step > 0; --step) {
        uint8_t* part = bytes + 8 * ((step - 1) % count);
        // Wrapping does this after it encrypts, so here it must come before the decryption.
        xorStep(block, step);
        std::memcpy(block + 8, part, 8);
        aes.decryptBlock(block, block);
        std::memcpy(part, block + 8, 8);
    }
    const bool right = equalInConstantTime(block, wrapMark, 8);
    wipeMemory(block, sizeof block);
    // The output takes the buffer in either case, so a key that failed the check has to be erased
    // first.
    if (!right) {
        key.secureClear();
        log.LogError("KEK is not the correct key.");
    }
    out.takeDb(key);
    return right;
}

}  // namespace quarvel
