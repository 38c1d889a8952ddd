/*
 * Encrypts with ChaCha20 and, between an AEAD setup and its finalize, also feeds the encrypted
 * text to Poly1305. initCrypt puts the constants, key, counter and nonce into the 16 words of the
 * context; the AEAD setup needs them there to draw the authenticator's key, and finalize makes or
 * checks the tag. The stream's state is in the context, but the authenticator and the text size
 * are in the cipher object, so one object can authenticate only one message at a time.
 */
#include "crypto/cipher/CryptChaCha.h"

#include <algorithm>
#include <cstring>

#include "core/Memory.h"
#include "crypto/Secrets.h"
#include "crypto/cipher/ChaCha20.h"
#include "platform/Cpu.h"

namespace quarvel {

// Prefers the widest vectors that the CPU has. crypt keeps the answer in a static, so the choice
// is made once.
ChaCha20 chacha20() {
#ifdef __x86_64__
    if (platform::cpu().avx512) return chachaXorAvx512;
    if (platform::cpu().avx2) return chachaXorAvx2;
#endif
    return chachaXorPortable;
}

bool _qvCryptChaCha::initCrypt(bool, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) {
    // A new key ends an authenticated message that was not finished; otherwise the next plain
    // stream would go into its authenticator.
    m_authenticates = false;
    if (settings.cipherMode == CipherMode::aead) settings.initialCount = 1;
    if (!context) {
        log.LogError("chacha20 needs context for initialization.");
        return false;
    }
    const size_t keySize = settings.key.getSize();
    if (keySize != 32 && keySize != 16) {
        log.LogError("ChaCha20 needs 256-bit or 128-bit secret key.");
        return false;
    }
    // Both the announced length and the real one must reach 12. Only the first 12 bytes are used.
    if (settings.ivLength < 12 || settings.iv.getSize() < 12) {
        log.LogError("ChaCha20 needs an 12-byte IV.");
        return false;
    }
    uint32_t* state = context->chachaState;
    const uint8_t* key = settings.key.getData();
    const char* constants = keySize == 32 ? "expand 32-byte k" : "expand 16-byte k";
    for (int i = 0; i < 4; ++i) {
        state[i] = readUInt32(true, constants + 4 * i);
        state[4 + i] = readUInt32(true, key + 4 * i);
        // With 32 key bytes this reads the second half, from byte 16 on; with 16 it starts at byte
        // 0 again, so the same words stand in the state twice.
        state[8 + i] = readUInt32(true, key + keySize - 16 + 4 * i);
    }
    state[12] = uint32_t(settings.initialCount);
    for (int i = 0; i < 3; ++i) state[13 + i] = readUInt32(true, settings.iv.getData() + 4 * i);
    return true;
}

bool _qvCryptChaCha::crypt(bool encrypting, _qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    static const ChaCha20 code = chacha20();
    // After this many bytes the counter would run into the nonce, and the key stream into that of another message.
    constexpr uint64_t maxTextSize = uint64_t(UINT32_MAX) * 64;
    // Counters 1 to 2^32 - 1 give the blocks for the text. The difference cannot wrap, since the
    // size starts at 0 in the setup and passes this check with each call, whereas a sum of sizes
    // might.
    if (m_authenticates && in.size() > maxTextSize - m_textSize) {
        log.LogError("A text of 256 GB or more is too long for ChaCha20-Poly1305.");
        return false;
    }
    uint8_t* const to = out.getAppendPtr(in.size());
    // Piece by piece, so that the authenticator finds the encrypted text near.
    constexpr size_t piece = 16384;
    for (size_t at = 0; at < in.size(); at += piece) {
        const size_t size = std::min(piece, in.size() - at);
        // The tag covers the encrypted text in both directions: it is the input here, and the
        // output after encryption.
        if (m_authenticates && !encrypting) m_authenticator.update(&in[at], size);
        code(context.chachaState, &in[at], to + at, size);
        if (m_authenticates && encrypting) m_authenticator.update(to + at, size);
    }
    m_textSize += in.size();
    out.addToSize(in.size());
    return true;
}

bool _qvCryptChaCha::encryptStream(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    return crypt(true, context, in, out, log);
}

bool _qvCryptChaCha::decryptStream(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    return crypt(false, context, in, out, log);
}

// Zeros up to the next 16 bytes.
void _qvCryptChaCha::fillUp(uint64_t size) {
    static constexpr uint8_t zeros[16] = {};
    // A size of 20 adds 12 zeros; a multiple of 16, or 0, adds none.
    if (size % 16) m_authenticator.update(zeros, 16 - size % 16);
}

bool _qvCryptChaCha::aead_encrypt_setup(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) {
    settings.authTag.clear();
    return aead_decrypt_setup(context, settings, log);
}

bool _qvCryptChaCha::aead_decrypt_setup(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) {
    // Stricter than initCrypt, which also accepts 16 bytes.
    if (settings.keyLength != 256 || settings.key.getSize() != 32) {
        log.LogError("chacha20_poly1305_aead key must be 256-bits.");
        return false;
    }
    if (settings.iv.getSize() < 12) {
        log.LogError("initAeadState failed.");
        log.LogDataInt64("secretKeySize", int64_t(settings.key.getSize()));
        log.LogDataInt64("ivSize", int64_t(settings.iv.getSize()));
        return false;
    }
    // Block 0 gives the authenticator's key, the text starts with block 1.
    settings.initialCount = 0;
    uint32_t* state = context.chachaState;
    // Only the counter and the nonce are set anew; the constants and the key must still be there
    // from initCrypt.
    state[12] = 0;
    for (int i = 0; i < 3; ++i) state[13 + i] = readUInt32(true, settings.iv.getData() + 4 * i);
    // Zeros xor the key stream give the key stream itself. Poly1305 needs 32 bytes of it as its
    // one-time key, and the block is wiped because it holds that key.
    uint8_t block[64] = {};
    chachaXorPortable(state, block, block, sizeof block);
    m_authenticator.initialize(block);
    wipeMemory(block, sizeof block);
    m_authenticator.update(settings.aad.getData(), settings.aad.getSize());
    fillUp(settings.aad.getSize());
    m_textSize = 0;
    m_authenticates = true;
    return true;
}

void _qvCryptChaCha::finishTag(const _qvSymSettings& settings, uint8_t* tag) {
    // The text is filled up first, then come both sizes, lowest byte first. With 5 bytes of extra
    // data and 100 of text, the authenticator has seen 16 + 112 + 16 = 144 bytes.
    fillUp(m_textSize);
    uint8_t sizes[16];
    writeUInt64(true, settings.aad.getSize(), sizes);
    writeUInt64(true, m_textSize, sizes + 8);
    m_authenticator.update(sizes, sizeof sizes);
    m_authenticator.finish(tag);
    // Until the next setup, another finalize returns false.
    m_authenticates = false;
}

bool _qvCryptChaCha::aead_encrypt_finalize(_qvCryptContext&, _qvSymSettings& settings, LogBase&) {
    if (!m_authenticates) return false;
    uint8_t tag[16];
    finishTag(settings, tag);
    settings.authTag.clear();
    return settings.authTag.append(tag, sizeof tag);
}

bool _qvCryptChaCha::aead_decrypt_finalize(_qvCryptContext&, _qvSymSettings& settings, LogBase& log) {
    if (!m_authenticates) return false;
    uint8_t tag[16];
    finishTag(settings, tag);
    const DataBuffer& expected = settings.authTag;
    // The size is checked first, so a shortened tag is refused and the comparison finds all 16
    // bytes.
    if (expected.getSize() == sizeof tag && equalInConstantTime(tag, expected.getData(), sizeof tag)) return true;
    log.LogError("AEAD chacha20_poly1305 decrypt authentication tag not equal to the expected value.");
    log.LogDataHexDb("expectedTag", expected);
    return false;
}

}  // namespace quarvel
