// How Java's key stores protect a key: a stream of SHA-1 digests over it, and a digest to tell the right password.

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/Sha1.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

constexpr size_t digestSize = 20;  // also of the salt

// Keeps the password as big-endian UTF-16, the form in which it goes into each digest. One SHA-1
// object serves them all, so the digests of one Protector have to be made one after another.
class Protector {
public:
    explicit Protector(TextView password) {
        XBurnAfterUsing text;
        text.setFromUtf8(password);
        text.getUtf16BEDb(false, m_password);
    }
    // The password's digest with what follows it.
    void digest(std::span<const uint8_t> bytes, uint8_t* out) {
        m_sha1.initialize();
        m_sha1.process(m_password.getData(), m_password.getSize());
        m_sha1.process(bytes.data(), bytes.size());
        m_sha1.finalDigest(out);
    }
    // The first block is the digest of password and salt, and each later one that of password and
    // the block before. For 45 bytes of data three blocks are made, and only 5 bytes of the last
    // are used. XOR undoes itself, so the same call encrypts and decrypts.
    void applyStream(std::span<const uint8_t> salt, std::span<uint8_t> data) {
        uint8_t block[digestSize];
        std::copy_n(salt.data(), digestSize, block);
        for (size_t i = 0; i < data.size(); ++i) {
            // Input and output can be the same block, because digest() has read all of its input
            // before it writes.
            if (i % digestSize == 0) digest(block, block);
            data[i] ^= block[i % digestSize];
        }
        wipeMemory(block, sizeof block);
    }

private:
    SecretBytes m_password;
    _qvSha1 m_sha1;
};

}  // namespace

bool jksEncrypt(const DataBuffer& plain, TextView password, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "jksEncrypt");
    SecretBytes result;  // the input may be the output
    // 17 bytes with 20 of salt and 20 of check make 57, the least that jksDecrypt() takes.
    if (plain.getSize() < 17) return (out.secureClear(), false);
    if (!genRandomBytes(digestSize, result, log))
        return (out.secureClear(), log.LogError("Failed to generate random data."), false);
    Protector protector(password);
    result.appendDb(plain);
    protector.applyStream(result.bytes().first(digestSize), result.bytesRw().subspan(digestSize));
    uint8_t check[digestSize];
    // The check covers the plain bytes, not the encrypted ones. They are still intact here even if
    // plain is also the output, which is written only at the end.
    protector.digest(plain.bytes(), check);
    result.append(check, digestSize);
    out.takeDb(result);
    return true;
}

bool jksDecrypt(const DataBuffer& encrypted, TextView password, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "jksDecrypt");
    const size_t size = encrypted.getSize();
    if (size <= 56) return (out.secureClear(), false);
    Protector protector(password);
    SecretBytes result;
    // What lies between salt and check: of 100 bytes, the 60 from offset 20 on.
    result.append(encrypted.getData() + digestSize, size - 2 * digestSize);
    protector.applyStream(encrypted.bytes().first(digestSize), result.bytesRw());
    uint8_t check[digestSize];
    protector.digest(result.bytes(), check);
    const bool right = equalInConstantTime(check, encrypted.getData() + size - digestSize, digestSize);
    if (!right) {
        log.LogError("Password is incorrect.");
        result.secureClear();
    }
    // After a wrong password the result has been cleared, so the output becomes empty.
    out.takeDb(result);
    return right;
}

bool encapsulateJks(const DataBuffer& pkcs8, TextView password, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "encapsulateJks");
    DataBuffer encrypted, der;
    if (!jksEncrypt(pkcs8, password, encrypted, log))
        return (out.secureClear(), log.LogError("JKS encrypt failed."), false);
    // The structure is a sequence of the algorithm, itself a sequence of identifier and NULL, and
    // an octet string with salt, encrypted key and check.
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid("1.3.6.1.4.1.42.2.17.1.1"));
    algorithm->appendPart(Asn1::newNull());
    auto root = Asn1::newSequence();
    root->appendPart(std::move(algorithm));
    root->appendPart(Asn1::newOctetString(encrypted.bytes()));
    const bool ok = root->EncodeToDer(der, log);
    if (!ok) log.LogError("PKCS8 encode to DER failed.");
    out.takeDb(der);
    return ok;
}

}  // namespace quarvel
