#pragma once

#include <span>

#include "crypto/Secrets.h"
#include "crypto/pk/EccKey.h"

namespace quarvel {

// One side's half of an agreement on a secret over an elliptic curve, made for one handshake.
class TlsEphemeralKey {
public:
    bool generate(uint16_t group, LogBase& log);

    uint16_t group() const { return m_group; }
    const DataBuffer& publicKey() const { return m_public; }  // as it is sent
    // Replaces the output. A peer's key that is not on the curve, or that gives everybody the same secret, is refused.
    bool sharedSecret(std::span<const uint8_t> peerKey, SecretBytes& out, LogBase& log) const;

private:
    uint16_t m_group = 0;
    DataBuffer m_public;
    SecretBytes m_x25519;
    _qvEccKey m_ecc;
};

}  // namespace quarvel
