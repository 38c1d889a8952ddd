#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsBinData;
class ClsPrivateKey;
class ClsPrng;
class ClsPublicKey;

// Signatures by Ed25519, and shared secrets by X25519.
class ClsEdDSA final : public ClsBase {
public:
    bool GenEd25519Key(ClsPrng& prng, ClsPrivateKey& key);
    // Takes the bytes of both keys as X25519 keys, whatever they were made for.
    bool SharedSecretENC(ClsPrivateKey& privateKey, ClsPublicKey& publicKey, const XString& encoding, XString& out);
    bool SignBdENC(ClsBinData& data, const XString& encoding, ClsPrivateKey& key, XString& out);
    bool VerifyBdENC(ClsBinData& data, const XString& signature, const XString& encoding, ClsPublicKey& key);
};

}  // namespace quarvel
