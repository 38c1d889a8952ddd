#include <gtest/gtest.h>

#include "core/LogBase.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/PrngEngine.h"

using namespace quarvel;

namespace {

struct Errors : LogBase {
    void LogError(TextView) override { ++count; }
    int count = 0;
};

// Uses a key for whatever it can do. The outcome does not matter, but that there is one.
void use(_qvPublicKey& key) {
    static const uint8_t hash[32] = {1};
    _qvPrngR250 prng;
    DataBuffer out, signature;
    bool valid;
    LogNull log;
    if (const _qvEccKey* ecc = key.eccKey()) {
        if (!ecc->eccSignHash(hash, prng, signature, _qvEccKey::Form::der, log)) signature.append(hash, 32);
        ecc->eccVerifyHash(signature.bytes(), hash, valid, log);
        ecc->sharedSecret(*ecc, out, log);
    }
    if (const dsa_key* dsa = key.dsaKey()) {
        if (!dsaSignHashDer(hash, *dsa, signature, log)) signature.append(hash, 32);
        dsaVerifyDerSig(signature.bytes(), hash, *dsa, valid, log);
    }
    key.toPrivKeyDer(true, out, log);
    key.toPubKeyDer(false, out, log);
}

}  // namespace

TEST(DamagedKeys, LoadOrSayWhyNot) {
    Errors log;
    _qvPrngR250 prng;
    _qvPublicKey ecc, dsa;
    ecc.initNewKey(_qvPublicKey::ecc);
    dsa.initNewKey(_qvPublicKey::dsa);
    ASSERT_TRUE(ecc.eccKey()->generateNewKey_ecc("P-256", prng, log));
    ASSERT_TRUE(dsaGenerateKey(20, 64, *dsa.dsaKey(), log));
    for (const _qvPublicKey* key : {&ecc, &dsa}) {
        DataBuffer forms[3];
        ASSERT_TRUE(key->toPrivKeyDer(true, forms[0], log) && key->toPrivKeyDer(false, forms[1], log) &&
                    key->toPubKeyDer(false, forms[2], log));
        for (DataBuffer& der : forms) {
            for (size_t i = 0; i < der.getSize(); ++i) {
                for (uint8_t change : {0x01, 0x80, 0xFF}) {
                    _qvPublicKey damaged;
                    log.count = 0;
                    der.getData()[i] ^= change;
                    if (damaged.loadAnyDer(der, log))
                        use(damaged);
                    else
                        EXPECT_GT(log.count, 0) << i;
                    der.getData()[i] ^= change;
                }
            }
        }
    }
}
