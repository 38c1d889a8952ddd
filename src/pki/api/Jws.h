#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsBinData;
class ClsPrivateKey;
class ClsPublicKey;

// Signed tokens in compact form (JWS). A check fills the payload when the signature holds, and empties it otherwise.
class ClsJws final : public ClsBase {
public:
    bool CreateJws(const XString& header, ClsBinData& payload, const XBurnAfterUsing& secret, XString& out);
    bool CreateJwsPk(const XString& header, ClsBinData& payload, ClsPrivateKey& key, XString& out);
    bool VerifyJws(const XString& jws, const XBurnAfterUsing& secret, ClsBinData& payload);
    bool VerifyJwsPk(const XString& jws, ClsPublicKey& key, ClsBinData& payload);
};

}  // namespace quarvel
