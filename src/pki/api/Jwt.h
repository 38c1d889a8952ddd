#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsPrivateKey;
class ClsPublicKey;

// JSON Web Tokens: claims that are signed. A check gives the claims when the signature holds and the token is valid
// now, by its "exp" and "nbf".
class ClsJwt final : public ClsBase {
public:
    bool CreateJwt(const XString& header, const XString& claims, const XBurnAfterUsing& secret, XString& out);
    bool CreateJwtPk(const XString& header, const XString& claims, ClsPrivateKey& key, XString& out);
    bool VerifyJwt(const XString& token, const XBurnAfterUsing& secret, XString& out);
    bool VerifyJwtPk(const XString& token, ClsPublicKey& key, XString& out);
};

}  // namespace quarvel
