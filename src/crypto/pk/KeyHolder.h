#pragma once

#include <variant>

#include "core/XString.h"
#include "crypto/pk/BagAttributes.h"
#include "crypto/pk/KeyRecords.h"

namespace quarvel {

class ClsJsonObject;
class ClsXml;

class _qvPublicKey {
public:
    int getKeyType() const;
    rsa_key* rsaKey() { return std::get_if<rsa_key>(&m_key); }
    dsa_key* dsaKey() { return std::get_if<dsa_key>(&m_key); }
    _qvEccKey* eccKey() { return std::get_if<_qvEccKey>(&m_key); }
    _qvEd25519* ed25519Key() { return std::get_if<_qvEd25519>(&m_key); }
    bool loadAnyDer(const DataBuffer& der, LogBase& log);
    bool loadAnyAsn(const Asn1& root, LogBase& log);
    bool loadPem(TextView text, TextView password, bool wantPrivate, LogBase& log);
    bool loadAnyXml(ClsXml& xml, LogBase& log);
    bool loadAnyJwk(ClsJsonObject& jwk, LogBase& log);
    bool toPrivKeyDer(bool traditional, DataBuffer& out, LogBase& log) const;

private:
    std::variant<std::monostate, rsa_key, dsa_key, _qvEccKey, _qvEd25519> m_key;
    SafeBagAttributes m_attributes;
};

}  // namespace quarvel
