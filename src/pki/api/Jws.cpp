#include "pki/api/Jws.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "crypto/pk/Jose.h"
#include "pki/api/JoseKeys.h"

namespace quarvel {

static bool create(const XString& header, ClsBinData& payload, const JoseKey& key, XString& out, LogBase& log) {
    StringBuffer token;
    out.clear();
    return createJws(header, payload.data().bytes(), key, token, log) && out.takeUtf8Sb(token);
}

bool ClsJws::CreateJws(const XString& header, ClsBinData& payload, const XString& secret, XString& out) {
    CritSecPairExitor locks(*this, payload);
    MethodFrame frame(*this, "CreateJws");
    return frame.finish(create(header, payload, secretKey(secret), out, frame.log()));
}

bool ClsJws::CreateJwsPk(const XString& header, ClsBinData& payload, ClsPrivateKey& privateKey, XString& out) {
    _qvPublicKey key;
    CritSecPairExitor locks(*this, payload);
    MethodFrame frame(*this, "CreateJwsPk");
    return frame.finish(privateKey.copyPrivateKeyTo(key, frame.log()) &&
                        create(header, payload, {.key = &key}, out, frame.log()));
}

bool ClsJws::VerifyJws(const XString& jws, const XString& secret, ClsBinData& payload) {
    CritSecPairExitor locks(*this, payload);
    MethodFrame frame(*this, "VerifyJws");
    return frame.finish(verifyJws(jws, secretKey(secret), payload.data(), frame.log()));
}

bool ClsJws::VerifyJwsPk(const XString& jws, ClsPublicKey& publicKey, ClsBinData& payload) {
    _qvPublicKey key;
    CritSecPairExitor locks(*this, payload);
    MethodFrame frame(*this, "VerifyJwsPk");
    payload.data().clear();
    return frame.finish(publicKey.copyPublicKeyTo(key, frame.log()) &&
                        verifyJws(jws, {.key = &key}, payload.data(), frame.log()));
}

}  // namespace quarvel
