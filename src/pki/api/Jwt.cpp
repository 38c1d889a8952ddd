#include "pki/api/Jwt.h"

#include "core/MethodFrame.h"
#include "json/api/JsonObject.h"
#include "pki/api/JoseKeys.h"

namespace quarvel {

static bool create(const XString& header, const XString& claims, const JoseKey& key, XString& out, LogBase& log) {
    StringBuffer token;
    out.clear();
    if (!loadTokenJson(claims, *makeRef<ClsJsonObject>(), log)) {
        return fail(log, "The claims are no JSON object.");
    }
    return createJws(header, {reinterpret_cast<const uint8_t*>(claims.getUtf8()), claims.getSizeUtf8()}, key, token,
                     log) &&
           out.takeUtf8Sb(token);
}

static bool verify(const XString& token, const JoseKey& key, XString& out, LogBase& log) {
    DataBuffer claims;
    out.clear();
    return verifyJws(token, key, claims, log) && areClaimsValidNow(claims.text(), log) && out.takeUtf8Db(claims);
}

bool ClsJwt::CreateJwt(const XString& header, const XString& claims, const XBurnAfterUsing& secret, XString& out) {
    MethodFrame frame(*this, "CreateJwt");
    return frame.finish(create(header, claims, secretKey(secret), out, frame.log()));
}

bool ClsJwt::CreateJwtPk(const XString& header, const XString& claims, ClsPrivateKey& privateKey, XString& out) {
    _qvPublicKey key;
    MethodFrame frame(*this, "CreateJwtPk");
    return frame.finish(privateKey.copyPrivateKeyTo(key, frame.log()) &&
                        create(header, claims, {.key = &key}, out, frame.log()));
}

bool ClsJwt::VerifyJwt(const XString& token, const XBurnAfterUsing& secret, XString& out) {
    MethodFrame frame(*this, "VerifyJwt");
    return frame.finish(verify(token, secretKey(secret), out, frame.log()));
}

bool ClsJwt::VerifyJwtPk(const XString& token, ClsPublicKey& publicKey, XString& out) {
    _qvPublicKey key;
    MethodFrame frame(*this, "VerifyJwtPk");
    return frame.finish(publicKey.copyPublicKeyTo(key, frame.log()) && verify(token, {.key = &key}, out, frame.log()));
}

}  // namespace quarvel
