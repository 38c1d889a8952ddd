// RSA beside the host's own: signing and checking with PKCS#1 v1.5 and SHA-256.

#include "HostClock.h"
#include "MustHold.h"
#include "core/LogBase.h"
#include "crypto/pk/RsaEngine.h"

using namespace quarvel;

int main() {
    LogNull log;
    const uint8_t hash[32] = {1, 2, 3};
    printf("RSA (ratios to the host; above 1 is faster)\n%6s %10s %6s %10s %6s\n", "bits", "sign us", "", "verify us",
           "");
    for (int bits : {1024, 2048, 3072, 4096}) {
        rsa_key key;
        mustHold(Rsa2::rsaGenerateKey(uint32_t(bits) / 8, 65537, key, log), "a new key");
        DataBuffer signature;
        bool valid = false;
        const double sign = microseconds(
            [&] { mustHold(Rsa2::padAndSignHash(hash, key, RsaHalf::privateKey, signature, {}, log), "signing"); });
        const double verify = microseconds([&] {
            mustHold(Rsa2::verifyHash(signature.bytes(), hash, key, RsaHalf::publicKey, valid, {}, log) && valid,
                     "checking");
        });
        const std::string setup =
            "const { privateKey, publicKey } = crypto.generateKeyPairSync('rsa', { modulusLength: " +
            std::to_string(bits) +
            " }); const data = Buffer.alloc(32); const signature = crypto.sign('sha256', data, privateKey)";
        const double hostSign = hostMicroseconds(setup, "crypto.sign('sha256', data, privateKey)");
        const double hostVerify = hostMicroseconds(setup, "crypto.verify('sha256', data, publicKey, signature)");
        printf("%6d %10.1f %6.2f %10.1f %6.2f\n", bits, sign, hostSign / sign, verify, hostVerify / verify);
    }
}
