#pragma once

#include "crypto/cipher/Crypt.h"
#include "crypto/hash/Poly1305.h"

namespace quarvel {

// ChaCha20 and, in the AEAD mode, ChaCha20-Poly1305 (RFC 8439). A call ends at a block's end: every call but the
// last of a message passes whole blocks of 64 bytes.
class _qvCryptChaCha final : public _qvCrypt {
public:
    explicit _qvCryptChaCha(int id = CipherId::chacha) : _qvCrypt(id, "chacha20", 1, 64) {}

    // Wants a key of 32 bytes, or 16 outside the AEAD mode, and an IV of 12 at least.
    bool initCrypt(bool encrypting, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) override;
    bool encryptStream(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) override;
    bool decryptStream(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) override;
    bool aead_encrypt_setup(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) override;
    bool aead_encrypt_finalize(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) override;
    bool aead_decrypt_setup(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) override;
    bool aead_decrypt_finalize(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) override;

private:
    bool crypt(bool encrypting, _qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log);
    void fillUp(uint64_t size);
    void finishTag(const _qvSymSettings& settings, uint8_t* tag);

    _qvPoly1305 m_authenticator;
    uint64_t m_textSize = 0;
    bool m_authenticates = false;
};

}  // namespace quarvel
