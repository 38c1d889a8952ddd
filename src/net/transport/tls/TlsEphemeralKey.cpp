#include "net/transport/tls/TlsEphemeralKey.h"

#include "core/LogBase.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/random/Random.h"
#include "net/transport/tls/TlsMessages.h"

namespace quarvel {

bool TlsEphemeralKey::generate(uint16_t group, LogBase& log) {
    m_group = group;
    m_public.clear();
    if (group == TlsGroup::x25519) {
        m_x25519.clear();
        if (!appendRandomBytes(32, m_x25519)) return fail(log, "Failed to generate 32 random bytes.");
        m_public.appendCharN(0, 32);
        return x25519PublicKey(m_x25519.bytes(), std::span<uint8_t, 32>(m_public.getData(), 32));
    }
    _qvPrngR250 random;
    return (m_ecc.generateNewKey_ecc(namedCurveName(group), random, log) && m_ecc.exportPublicPoint(m_public, log)) ||
           fail(log, "Failed to generate new ECC key.");
}

bool TlsEphemeralKey::sharedSecret(std::span<const uint8_t> peerKey, SecretBytes& out, LogBase& log) const {
    out.clear();
    if (m_group == TlsGroup::x25519) {
        if (peerKey.size() != 32) return fail(log, "The peer's x25519 public key is missing or not valid.");
        out.appendCharN(0, 32);
        return x25519SharedSecret(m_x25519.bytes(), peerKey, std::span<uint8_t, 32>(out.getData(), 32)) ||
               fail(log, "Invalid shared secret.");
    }
    // Both points have one size.
    if (peerKey.size() != m_public.getSize()) return fail(log, "The peer's ECDH public key has the wrong size.");
    _qvEccKey peer;
    return peer.loadSshPubKey(namedCurveName(m_group), peerKey, log) && m_ecc.sharedSecret(peer, out, log);
}

}  // namespace quarvel
