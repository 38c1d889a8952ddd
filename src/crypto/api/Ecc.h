#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsBinData;
class ClsPrivateKey;
class ClsPrng;
class ClsPublicKey;

// Keys, signatures and shared secrets on elliptic curves.
class ClsEcc final : public ClsBase {
public:
    Ref<ClsPrivateKey> GenEccKey(const XString& curveName, ClsPrng& prng);
    Ref<ClsPrivateKey> GenEccKey2(const XString& curveName, const XString& scalar, const XString& encoding);
    bool SharedSecretENC(ClsPrivateKey& privateKey, ClsPublicKey& publicKey, const XString& encoding, XString& out);
    bool SignBd(ClsBinData& data, const XString& hashName, const XString& encoding, ClsPrivateKey& key, ClsPrng& prng,
                XString& out);
    bool SignHashENC(const XString& hash, const XString& encoding, ClsPrivateKey& key, ClsPrng& prng, XString& out);
    // 1 when the signature holds, 0 when it does not, -1 when it cannot be checked.
    int VerifyBd(ClsBinData& data, const XString& hashName, const XString& signature, const XString& encoding,
                 ClsPublicKey& key);
    int VerifyHashENC(const XString& hash, const XString& signature, const XString& encoding, ClsPublicKey& key);

private:
    bool signHash(const DataBuffer& hash, const XString& encoding, ClsPrivateKey& key, ClsPrng& prng, XString& out,
                  LogBase& log);
    bool verifyHash(const DataBuffer& hash, const XString& signature, const XString& encoding, ClsPublicKey& key,
                    bool& valid, LogBase& log);
};

}  // namespace quarvel
