#pragma once

#include "crypto/hash/HashNames.h"
#include "crypto/pk/RsaKey.h"
#include "crypto/pk/RsaPadding.h"

namespace quarvel {

class XString;

struct RsaEncryption {
    int padding = RsaPadding::pkcs1;  // or oaep, for which the rest is
    int oaepHash = HashId::sha1;
    int mgfHash = HashId::sha1;
    std::span<const uint8_t> label = {};
    bool bigEndian = true;  // else the bytes of each group of four are turned round
};

struct RsaSignature {
    int padding = RsaPadding::pkcs1;  // or pss
    int hashId = HashId::sha256;      // of the digest that is signed
    int mgfHash = HashId::sha256;     // for checking PSS; signing uses hashId
    int saltLen = -1;                 // as long as the digest
};

// Which half of the key computes.
enum class RsaHalf { publicKey = 0, privateKey = 1 };

// RSA: keys, encryption, signatures. Nothing of a private key or a decrypted block shows in a time or a log.
class Rsa2 {
public:
    using Bytes = std::span<const uint8_t>;

    // Keys

    // 64 to 1024 bytes; the exponent is odd and at least 3.
    static bool rsaGenerateKey(uint32_t modulusBytes, uint32_t exponent, rsa_key& out, LogBase& log);
    // A probable prime of exactly so many bytes, 2 to 512; a negative count gives one that is 3 modulo 4.
    static bool randomPrime(int byteCount, mp_int& out, LogBase& log);
    // The whole key from its primes.
    static bool rsaComputeKey(const mp_int& p, const mp_int& q, const mp_int& exponent, rsa_key& out, LogBase& log);
    // The rest of a key from what SSH files hold.
    static bool rsaKeyFromFactors(const mp_int& p, const mp_int& q, const mp_int& exponent, const mp_int& d,
                                  const mp_int& qInv, rsa_key& out);
    static bool rsaCheckPrimes(const rsa_key& key, LogBase& log);
    static bool rsaVerifyKey(const rsa_key& key, LogBase& log);
    static bool rsaKeysEqual(const rsa_key& a, const rsa_key& b, LogBase& log);
    // "ssh-rsa", the size and the MD5 digest with colons.
    static bool rsaSshFingerprint(const rsa_key& key, StringBuffer& out);
    // A key file of .NET's strong names as RSAKeyValue.
    static bool snkToXml(const XString& path, StringBuffer& out, LogBase& log);

    // The bare operation. Appends, as long as the modulus with zeroExtend, else without leading zero bytes. An input
    // above the modulus fails without a word.
    static bool rsaExptMod(Bytes input, const rsa_key& key, RsaHalf half, bool zeroExtend, DataBuffer& out,
                           LogBase& log);

    // Encryption. The first two append.
    static bool rsaEncrypt(Bytes message, const rsa_key& key, RsaHalf half, DataBuffer& out,
                           const RsaEncryption& settings, LogBase& log);
    // With OAEP, other digests than those of the settings are tried as well.
    static bool rsaDecrypt(Bytes encrypted, const rsa_key& key, RsaHalf half, DataBuffer& out,
                           const RsaEncryption& settings, LogBase& log);
    // What was encrypted, with its padding.
    static bool rsaDecryptRaw(Bytes encrypted, const rsa_key& key, RsaHalf half, bool bigEndian, DataBuffer& out,
                              LogBase& log);
    static bool simpleEncrypt(const DataBuffer& publicKeyDer, const DataBuffer& data, DataBuffer& out,
                              const RsaEncryption& settings, LogBase& log);
    static bool simpleDecrypt(const DataBuffer& privateKeyDer, const DataBuffer& encrypted, DataBuffer& out,
                              const RsaEncryption& settings, LogBase& log);

    // Signing. The output is replaced, and as long as the modulus.
    static bool padAndSignHash(Bytes hash, const rsa_key& key, RsaHalf half, DataBuffer& out,
                               const RsaSignature& settings, LogBase& log);
    static bool signPss(Bytes hash, const rsa_key& key, DataBuffer& out, int hashId, int saltLen, LogBase& log);
    // The data as they are, with PKCS#1 padding: what TLS 1.0 and 1.1 sign, or a DigestInfo of the caller's.
    static bool signSslSig(Bytes data, const rsa_key& key, DataBuffer& out, LogBase& log);
    static bool rsa_pad_and_sign(Bytes data, const rsa_key& key, RsaHalf half, DataBuffer& out, LogBase& log);
    // Appends what a PKCS#1 v1.5 signature holds: SEQUENCE { SEQUENCE { digest's identifier, NULL }, OCTET STRING }.
    static bool makeDigestInfo(Bytes hash, int hashId, DataBuffer& out, LogBase& log);

    // Checking. These say whether the check could be made; its verdict is in valid. Signatures whose bytes are in
    // reverse order, as Windows' CryptoAPI writes them, are recognised.
    static bool verifyHash(Bytes signature, Bytes hash, const rsa_key& key, RsaHalf half, bool& valid,
                           const RsaSignature& settings, LogBase& log);
    // Does not turn the signature round, but says that this is worth a try.
    static bool verifyHashReportOnly(Bytes signature, Bytes hash, const rsa_key& key, RsaHalf half, bool& valid,
                                     bool& retryAdvised, const RsaSignature& settings, LogBase& log);
    static bool verifyHashSsh(Bytes signature, Bytes hash, const rsa_key& key, bool& valid, LogBase& log);
    static bool verifySslSig(Bytes signature, Bytes data, const rsa_key& key, bool& valid, LogBase& log);
    // This one returns the verdict.
    static bool verifyRsaPss(Bytes signature, Bytes hash, const rsa_key& key, int hashId, int mgfHashId, LogBase& log);

    // What a signature holds, without its padding. PSS holds nothing: there the check of the hash is the result.
    static bool unsignSslSig(Bytes signature, Bytes hash, const rsa_key& key, int padding, int hashId, DataBuffer& out,
                             LogBase& log);
    static bool rsa_unsign(Bytes signature, const rsa_key& key, RsaHalf half, DataBuffer& out, LogBase& log);
};

}  // namespace quarvel
