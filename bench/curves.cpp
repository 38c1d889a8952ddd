// Measures signatures and key agreement on elliptic curves, Ed25519, X25519 and DSA against the host's own crypto, ours
// and theirs right after each other. A ratio above 1 means that we are faster.

#include "HostClock.h"
#include "MustHold.h"
#include "core/LogBase.h"
#include "crypto/hash/Sha2.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/EccKey.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/PrngEngine.h"

using namespace quarvel;

namespace {

// Times one operation at a time through microseconds and its counterpart in Node.js through
// hostMicroseconds, and prints our time with the ratio. Keys are made beforehand and stay outside
// the time. Within each group signing comes first, because the check that follows reads the
// signature its last run left behind. The digest buffer is shared as well: the curves fill it and
// DSA then signs what is in it. With an argument on the command line, a single signing time is
// printed instead.
const uint8_t message[32] = {1, 2, 3};
uint8_t hash[32];
LogNull quiet;

void show(const std::string& what, double ours, double theirs, double wanted) {
    // Theirs divided by ours: 100 us there against 50 us here is 2.00. A wanted of 0.5 thus lets
    // us take up to twice the host's time.
    std::printf("%-24s %8.1f us   ratio %5.2f%s\n", what.c_str(), ours, theirs / ours,
                theirs / ours < wanted ? "   too slow" : "");
    std::fflush(stdout);
}

void measureCurve(const char* name, const std::string& hostName, double wantedSigning, double wantedOthers) {
    _qvPrngR250 prng;
    _qvEccKey key, peer;
    DataBuffer signature, secret;
    bool valid;
    // Agreement needs two keys on the same curve, so the peer is made here too.
    mustHold(key.generateNewKey_ecc(name, prng, quiet) && peer.generateNewKey_ecc(name, prng, quiet), name);
    // The host's signature is made during the set-up, so its check is timed alone. Its message has
    // 32 bytes, like ours.
    const std::string setup = "const [a, b] = [1, 2].map(() => crypto.generateKeyPairSync('ec', { namedCurve: '" +
                              hostName + "' })), m = Buffer.alloc(32, 1), s = crypto.sign('sha256', m, a.privateKey)";
    const auto sign = [&] {
        // The digest is computed anew in each call, because the host's sign and verify with
        // 'sha256' hash the message every time too.
        _qvSha2::sha256Bytes(message, sizeof message, hash);
        mustHold(key.eccSignHash(hash, prng, signature, _qvEccKey::Form::der, quiet), name);
    };
    const auto verify = [&] {
        _qvSha2::sha256Bytes(message, sizeof message, hash);
        // The return value and valid are separate answers, and both must be true: a call may
        // succeed and still find that the signature doesn't match.
        mustHold(key.eccVerifyHash(signature.bytes(), hash, valid, quiet) && valid, name);
    };
    show(std::string(name) + " sign", microseconds(sign),
         hostMicroseconds(setup, "crypto.sign('sha256', m, a.privateKey)"), wantedSigning);
    show(std::string(name) + " verify", microseconds(verify),
         hostMicroseconds(setup, "crypto.verify('sha256', m, a.publicKey, s)"), wantedOthers);
    show(std::string(name) + " agree", microseconds([&] { mustHold(key.sharedSecret(peer, secret, quiet), name); }),
         hostMicroseconds(setup, "crypto.diffieHellman({ privateKey: a.privateKey, publicKey: b.publicKey })"),
         wantedOthers);
}

// For curves.js: the engine's own time for a signature on P-256.
void printSigningTime() {
    _qvPrngFortuna prng;
    _qvEccKey key;
    DataBuffer signature;
    key.generateNewKey_ecc("secp256r1", prng, quiet);
    // The message goes in as if it were a digest, having the 32 bytes of one, so no hashing is in
    // the time. Just the number is printed, for a script to read.
    std::printf("%f\n", microseconds([&] {
                    mustHold(key.eccSignHash(message, prng, signature, _qvEccKey::Form::der, quiet), "signing");
                }));
}

void measure25519() {
    const uint8_t seed[32] = {1}, other[32] = {2};
    uint8_t publicKey[32], peer[32], secret[32], signature[64];
    // The public key is derived once up front and handed to each signing, which keeps that step
    // out of the time.
    ed25519KeyPairFromSeed(seed, publicKey);
    x25519PublicKey(other, peer);
    // Ed25519 does its own hashing, hence null for the digest. The pair x is later passed whole to
    // diffieHellman, so the host agrees with its own public key; the cost is the same as with
    // another's.
    const std::string setup =
        "const a = crypto.generateKeyPairSync('ed25519'), x = crypto.generateKeyPairSync('x25519'),"
        "m = Buffer.alloc(32, 1), s = crypto.sign(null, m, a.privateKey)";
    show("Ed25519 sign", microseconds([&] { mustHold(ed25519Sign(message, seed, publicKey, signature), "signing"); }),
         hostMicroseconds(setup, "crypto.sign(null, m, a.privateKey)"), 0.6);
    show("Ed25519 verify", microseconds([&] { mustHold(ed25519Verify(signature, message, publicKey), "checking"); }),
         hostMicroseconds(setup, "crypto.verify(null, m, a.publicKey, s)"), 0.6);
    // The seed from above serves here as the private key, against the public key derived from the
    // other one.
    show("X25519 agree", microseconds([&] { mustHold(x25519SharedSecret(seed, peer, secret), "agreeing"); }),
         hostMicroseconds(setup, "crypto.diffieHellman(x)"), 0.6);
}

void measureDsa(int groupBits, int modulusBits) {
    dsa_key key;
    DataBuffer signature;
    bool valid;
    const std::string name = "DSA " + std::to_string(modulusBits);
    // The engine takes both sizes in bytes: 160 and 1024 bits become 20 and 128.
    mustHold(dsaGenerateKey(groupBits / 8, modulusBits / 8, key, quiet), name.c_str());
    const std::string setup =
        "const a = crypto.generateKeyPairSync('dsa', { modulusLength: " + std::to_string(modulusBits) +
        ", divisorLength: " + std::to_string(groupBits) +
        " }), m = Buffer.alloc(32, 1), s = crypto.sign('sha256', m, a.privateKey)";
    show(name + " sign", microseconds([&] { mustHold(dsaSignHashDer(hash, key, signature, quiet), "signing"); }),
         hostMicroseconds(setup, "crypto.sign('sha256', m, a.privateKey)"), 0.5);
    show(name + " verify", microseconds([&] {
             mustHold(dsaVerifyDerSig(signature.bytes(), hash, key, valid, quiet) && valid, "checking");
         }),
         hostMicroseconds(setup, "crypto.verify('sha256', m, a.publicKey, s)"), 0.5);
}

}  // namespace

int main(int argumentCount, char**) {
    // The argument's value doesn't matter, only that there is one. Nothing else is printed then,
    // so the caller gets the number alone.
    if (argumentCount > 1) {
        printSigningTime();
        return 0;
    }
    measure25519();
    // The host knows this curve by another name, so both are given; in the loop below they are the
    // same.
    measureCurve("secp256r1", "prime256v1", 0.3, 0.5);
    for (const char* name : {"secp384r1", "secp521r1", "secp256k1", "secp224r1"}) measureCurve(name, name, 1, 1);
    measureCurve("secp192r1", "prime192v1", 1, 1);
    // The host spells these with a capital P. The name is built in a temporary string, which lives
    // until the call has returned.
    for (const char* bits : {"160", "192", "224", "256", "320", "384", "512"})
        measureCurve((std::string("brainpoolp") + bits + "r1").c_str(), std::string("brainpoolP") + bits + "r1", 1, 1);
    measureDsa(160, 1024);
    measureDsa(256, 2048);
}
