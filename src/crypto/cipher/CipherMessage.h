#pragma once

#include <memory>

#include "crypto/cipher/Crypt.h"

namespace quarvel {

// One message that is encrypted or decrypted in pieces, under the settings that it began with. The pieces may have any
// size; together they give what the whole gives.
class CipherMessage {
public:
    // Starts anew. False, and no message, for a cipher or settings that cannot serve.
    bool begin(bool encrypting, int cipherId, const _qvSymSettings& settings, LogBase& log);
    bool isUnderWay(bool encrypting) const { return m_context && m_encrypting == encrypting; }
    // The last piece may be empty.
    bool add(std::span<const uint8_t> piece, bool last, DataBuffer& out, LogBase& log);
    void clear() { m_context.reset(); }

    // The tag that is expected, needed before the last piece, or the one that was computed with it.
    DataBuffer& authTag() { return m_settings.authTag; }
    const _qvSymSettings& settings() const { return m_settings; }

private:
    std::unique_ptr<_qvCryptContext> m_context;  // with its cipher
    _qvSymSettings m_settings;
    bool m_encrypting = false;
};

}  // namespace quarvel
