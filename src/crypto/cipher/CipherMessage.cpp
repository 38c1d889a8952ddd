/*
 * Runs one message through a cipher piece by piece: begin builds the cipher and its context and
 * copies the settings, then add sends each piece in the direction that begin fixed.
 */
#include "crypto/cipher/CipherMessage.h"

namespace quarvel {

bool CipherMessage::begin(bool encrypting, int cipherId, const _qvSymSettings& settings, LogBase& log) {
    clear();
    auto context = std::make_unique<_qvCryptContext>();
    context->ownedCipher = createNewCrypt(cipherId);
    if (!context->ownedCipher) return fail(log, "Cannot use the current encryption method.");
    m_settings = _qvSymSettings(settings);
    if (!context->ownedCipher->beginMessage(encrypting, m_settings, *context, log)) return false;
    m_encrypting = encrypting;
    // Stored only once beginMessage has succeeded, so after a failed begin there is no context and
    // add returns false.
    m_context = std::move(context);
    return true;
}

bool CipherMessage::add(std::span<const uint8_t> piece, bool last, DataBuffer& out, LogBase& log) {
    if (!m_context) return false;
    _qvCrypt& cipher = *m_context->ownedCipher;
    return m_encrypting ? cipher.encryptChunk(*m_context, m_settings, last, piece, out, log)
                        : cipher.decryptChunk(*m_context, m_settings, last, piece, out, log);
}

}  // namespace quarvel
