// What the key formats ask of an engine that is on its way. This file goes when the engine comes.

#include "core/LogBase.h"
#include "crypto/pk/DsaEngine.h"

namespace quarvel {

static bool pending(LogBase& log) {
    log.LogError("DSA keys are not available yet.");
    return false;
}

bool dsaKeyFingerprint(const dsa_key&, StringBuffer&) { return false; }
bool dsa_key::loadAnyXml(ClsXml&, LogBase& log) { return pending(log); }
bool dsa_key::loadDsaPkcs1Asn(const Asn1&, LogBase& log) { return pending(log); }
bool dsa_key::loadDsaPkcs8Asn(const Asn1&, LogBase& log) { return pending(log); }
bool dsa_key::toDsaKeyXml(bool, StringBuffer&, LogBase& log) const { return pending(log); }
bool dsa_key::toDsaPkcs1PrivateKeyDer(DataBuffer&, LogBase& log) const { return pending(log); }
bool dsa_key::toDsaPkcs8PrivateKeyDer(DataBuffer&, LogBase& log) const { return pending(log); }
bool dsa_key::toDsaPkcs8PublicKeyDer(DataBuffer&, LogBase& log) const { return pending(log); }
bool dsaVerifyDerSig(std::span<const uint8_t>, std::span<const uint8_t>, const dsa_key&, bool&, LogBase& log) {
    return pending(log);
}

}  // namespace quarvel
