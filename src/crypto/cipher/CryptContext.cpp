/*
 * Prepares the running state of a message, its counter or chain value, from the IV, and erases
 * that state when the context goes.
 */
#include "crypto/cipher/CryptContext.h"

#include <algorithm>
#include <cstring>

#include "crypto/Secrets.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/cipher/SymSettings.h"

namespace quarvel {

void CtrModeContext::init(std::span<const uint8_t> iv, size_t blockSize) {
    // An IV longer than a block is cut to the block.
    std::copy_n(iv.data(), std::min(iv.size(), blockSize), counter);
    wipeMemory(keystream, sizeof keystream);
    position = 0;
}

_qvCryptContext::_qvCryptContext() { savedData.setSecure(true); }

_qvCryptContext::~_qvCryptContext() {
    wipeMemory(chainValue, sizeof chainValue);
    wipeMemory(&arc4, sizeof arc4);
    wipeMemory(chachaState, sizeof chachaState);
    wipeMemory(&ctr, sizeof ctr);
    wipeMemory(gcm.keystream, sizeof gcm.keystream);
    wipeMemory(gcm.tagMask, sizeof gcm.tagMask);
    wipeStack();
}

void _qvCryptContext::initIvFromSettings(size_t blockSize, _qvSymSettings& settings) {
    if (blockSize != 8 && blockSize != 16) return;
    // The zeros go into the caller's settings, too: for blocks of 16, an IV of 12 bytes gets 4
    // more.
    if (settings.iv.getSize() < blockSize) settings.iv.appendCharN(0, blockSize - settings.iv.getSize());
    std::memcpy(chainValue, settings.iv.getData(), blockSize);
}

}  // namespace quarvel
