// What the key formats ask of an engine that is on its way. This file goes when the engine comes.

#include "core/LogBase.h"
#include "crypto/pk/RsaEngine.h"

namespace quarvel {

static bool pending(LogBase& log) {
    log.LogError("This operation is not available yet.");
    return false;
}

bool Rsa2::rsaKeyFromFactors(const mp_int&, const mp_int&, const mp_int&, const mp_int&, const mp_int&, rsa_key&) {
    return false;
}
bool Rsa2::rsaSshFingerprint(const rsa_key&, StringBuffer&) { return false; }
bool Rsa2::rsa_unsign(Bytes, const rsa_key&, RsaHalf, DataBuffer&, LogBase& log) { return pending(log); }
bool Rsa2::padAndSignHash(Bytes, const rsa_key&, RsaHalf, DataBuffer&, const RsaSignature&, LogBase& log) {
    return pending(log);
}
bool Rsa2::verifyRsaPss(Bytes, Bytes, const rsa_key&, int, int, LogBase& log) { return pending(log); }
bool Rsa2::verifyHash(Bytes, Bytes, const rsa_key&, RsaHalf, bool&, const RsaSignature&, LogBase& log) {
    return pending(log);
}

}  // namespace quarvel
