#pragma once

#include "crypto/pk/KeyHolder.h"
#include "pki/x509/KeySessions.h"
#include "pki/x509/X509.h"

namespace quarvel {

class Certificate final : public RefCountedObject {
public:
    static Ref<Certificate> createFromDer(std::span<const uint8_t> der, LogBase& log);
    static Ref<Certificate> createFromX509(Ref<const QuarvelX509> x509);
    Ref<const QuarvelX509> x509() const { return m_x509; }
    bool setPrivateKey(const _qvPublicKey& key, LogBase& log);
    bool copyPrivateKeyTo(_qvPublicKey& out, LogBase& log) const;
    SafeBagAttributes& bagAttributes() { return m_attributes; }

private:
    Ref<const QuarvelX509> m_x509;
    _qvPublicKey m_privateKey;
    SafeBagAttributes m_attributes;
    Ref<Pkcs11Session> m_token;
    Ref<MinidriverSession> m_card;
};

}  // namespace quarvel
