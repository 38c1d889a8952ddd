// What the key formats ask of an engine that is on its way. This file goes when the engine comes.

#include "core/LogBase.h"
#include "crypto/pk/EccKey.h"

namespace quarvel {

static bool pending(LogBase& log) {
    log.LogError("Keys on elliptic curves are not available yet.");
    return false;
}

bool _qvEccCurve::getPpkType(StringBuffer&, LogBase& log) const { return pending(log); }
int _qvEccCurve::size() const { return 0; }
bool _qvEccKey::_loadEccPublicRaw(Bytes, LogBase& log) { return pending(log); }
bool _qvEccKey::eccVerifyHash(Bytes, Bytes, bool&, LogBase& log) const { return pending(log); }
bool _qvEccKey::exportPublicPoint(DataBuffer&, LogBase& log) const { return pending(log); }
bool _qvEccKey::getSshFingerprint(StringBuffer&, LogBase& log) const { return pending(log); }
bool _qvEccKey::loadAnyEccAsn(const Asn1&, LogBase& log) { return pending(log); }
bool _qvEccKey::loadAnyJwk_ecc(ClsJsonObject&, LogBase& log) { return pending(log); }
bool _qvEccKey::loadAnyXml(ClsXml&, LogBase& log) { return pending(log); }
bool _qvEccKey::loadPrivateFromPuttySsh(TextView, Bytes, Bytes, SshPrivateForm, LogBase& log) { return pending(log); }
bool _qvEccKey::toEccPkcs1PrivateKeyDer(DataBuffer&, LogBase& log) const { return pending(log); }
bool _qvEccKey::toEccPkcs8PrivateKeyDer(DataBuffer&, LogBase& log) const { return pending(log); }
bool _qvEccKey::toEccPrivateKeyJwk(StringBuffer&, LogBase& log) const { return pending(log); }
bool _qvEccKey::toEccPrivateKeyXml(StringBuffer&, LogBase& log) const { return pending(log); }
bool _qvEccKey::toEccPublicKeyJwk(StringBuffer&, bool, LogBase& log) const { return pending(log); }
bool _qvEccKey::toEccPublicKeyXml(StringBuffer&, LogBase& log) const { return pending(log); }
bool _qvEccKey::toPublicKeyDer_shortFmt(DataBuffer&, LogBase& log) const { return pending(log); }

}  // namespace quarvel
