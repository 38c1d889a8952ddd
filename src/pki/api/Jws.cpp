#include "pki/api/Jws.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "crypto/pk/Jose.h"
#include "pki/api/JoseKeys.h"

namespace quarvel {

static bool create(const XString& header, const ClsBinData& payload, const JoseKey& key, XString& out, LogBase& log) {
    StringBuffer token;
    out.clear();
    return createJws(header, payload.copy().bytes(), key, token, log) && out.takeUtf8Sb(token);
}

static bool verify(const XString& jws, const JoseKey& key, ClsBinData& payload, LogBase& log) {
    return payload.change([&](DataBuffer& out) { return verifyJws(jws, key, out, log); });
}

bool ClsJws::CreateJws(const XString& header, ClsBinData& payload, const XBurnAfterUsing& secret, XString& out) {
    MethodFrame frame(*this, "CreateJws");
    return frame.finish(create(header, payload, secretKey(secret), out, frame.log()));
}

bool ClsJws::CreateJwsPk(const XString& header, ClsBinData& payload, ClsPrivateKey& privateKey, XString& out) {
    _qvPublicKey key;
    MethodFrame frame(*this, "CreateJwsPk");
    return frame.finish(privateKey.copyPrivateKeyTo(key, frame.log()) &&
                        create(header, payload, {.key = &key}, out, frame.log()));
}

bool ClsJws::VerifyJws(const XString& jws, const XBurnAfterUsing& secret, ClsBinData& payload) {
    MethodFrame frame(*this, "VerifyJws");
    return frame.finish(verify(jws, secretKey(secret), payload, frame.log()));
}

bool ClsJws::VerifyJwsPk(const XString& jws, ClsPublicKey& publicKey, ClsBinData& payload) {
    _qvPublicKey key;
    MethodFrame frame(*this, "VerifyJwsPk");
    payload.Clear();
    return frame.finish(publicKey.copyPublicKeyTo(key, frame.log()) &&
                        verify(jws, {.key = &key}, payload, frame.log()));
}

}  // namespace quarvel
