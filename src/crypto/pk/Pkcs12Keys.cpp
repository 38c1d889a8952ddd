// The password-based encryption of PKCS#12: RFC 7292, appendix B.

#include <algorithm>

#include "crypto/cipher/Crypt.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/EncryptedPkcs8.h"

namespace quarvel {

namespace {

// UTF-16 with a closing zero unit; of no password nothing at all.
SecretBytes passwordBytes(TextView password, Pkcs12Password form) {
    SecretBytes bytes;
    if (password.isNone()) return bytes;
    XBurnAfterUsing text;
    text.setFromUtf8(password);
    text.getUtf16BEDb(true, bytes);
    if (form == Pkcs12Password::cut && bytes.getSize() > 64) bytes.setDataSize(64);
    return bytes;
}

void appendRepeated(const DataBuffer& bytes, size_t blockSize, DataBuffer& out) {
    const size_t count = (bytes.getSize() + blockSize - 1) / blockSize * blockSize;
    for (size_t done = 0; done < count;) {
        const size_t part = std::min(bytes.getSize(), count - done);
        out.append(bytes.getData(), part);
        done += part;
    }
}

// block = block + addend + 1, as big numbers that wrap round
void addBlocks(uint8_t* block, const uint8_t* addend, size_t size) {
    unsigned carry = 1;
    for (size_t i = size; i-- > 0; carry >>= 8) block[i] = uint8_t(carry += block[i] + addend[i]);
}

bool cipherSettings(TextView password, const Pkcs12Encryption& how, Pkcs12Password form, const _qvCrypt& cipher,
                    _qvSymSettings& settings, LogBase& log) {
    if (how.rounds > maxPasswordRounds) return fail(log, "Too many rounds for a password.");
    settings.keyLength = how.keyBits;
    settings.rc2EffectiveKeyLength = how.keyBits;
    const size_t keySize = size_t(std::max(how.keyBits, 0)) / 8;
    if (!deriveKey_pfx(password, form, how.salt, Pkcs12KeyId::key, how.rounds, how.hashName, keySize, settings.key))
        return fail(log, "PKCS12 derive key failed.");
    if (cipher.blockSize == 1) return true;
    SecretBytes iv;
    if (!deriveKey_pfx(password, form, how.salt, Pkcs12KeyId::iv, how.rounds, how.hashName, cipher.blockSize, iv))
        return fail(log, "PKCS12 derive IV failed.");
    settings.setIV(iv);
    return true;
}

}  // namespace

bool deriveKey_pfx(TextView password, Pkcs12Password form, const DataBuffer& salt, Pkcs12KeyId id, uint32_t rounds,
                   TextView hashName, size_t length, DataBuffer& out) {
    out.secureClear();
    out.setSecure(true);
    const auto digest = createDigest(hashNameToIdLenient(hashName));
    const size_t digestSize = digest->digestSize(), blockSize = digest->blockSize();

    SecretBytes input;
    appendRepeated(salt, blockSize, input);
    appendRepeated(passwordBytes(password, form), blockSize, input);
    uint8_t which[Digest::maxBlockSize], hash[Digest::maxDigestSize], addend[Digest::maxBlockSize];
    std::fill_n(which, blockSize, uint8_t(id));

    while (out.getSize() < length) {
        digest->initialize();
        digest->update(which, blockSize);
        digest->update(input.bytes());
        digest->final(hash);
        for (uint32_t round = 1; round < rounds; ++round) digest->digestBytes(hash, digestSize, hash);
        out.append(hash, std::min(digestSize, length - out.getSize()));

        for (size_t i = 0; i < blockSize; ++i) addend[i] = hash[i % digestSize];
        for (size_t at = 0; at < input.getSize(); at += blockSize) addBlocks(input.getData() + at, addend, blockSize);
    }
    wipeMemory(hash, sizeof hash);
    wipeMemory(addend, sizeof addend);
    return true;
}

bool pkcs12CipherByOid(TextView oid, Pkcs12Encryption& out) {
    static constexpr struct {
        const char* oid;
        int cipherId, keyBits;
    } ciphers[] = {{"1.2.840.113549.1.12.1.1", CipherId::arc4, 128}, {"1.2.840.113549.1.12.1.2", CipherId::arc4, 40},
                   {"1.2.840.113549.1.12.1.3", CipherId::des, 192},  {"1.2.840.113549.1.12.1.4", CipherId::des, 128},
                   {"1.2.840.113549.1.12.1.5", CipherId::rc2, 128},  {"1.2.840.113549.1.12.1.6", CipherId::rc2, 40}};
    for (auto& cipher : ciphers) {
        if (oid.view() != cipher.oid) continue;
        out.hashName.setString("sha1");
        out.cipherId = cipher.cipherId;
        out.keyBits = cipher.keyBits;
        return true;
    }
    return false;
}

bool decryptPkcs12(const DataBuffer& encrypted, TextView password, DataBuffer& out, const Pkcs12Encryption& how,
                   Pkcs12Password form, LogBase& log) {
    LogContextExitor context(log, "decryptPkcs12");
    SecretBytes plain;  // the input may be the output
    const auto cipher = createNewCrypt(how.cipherId);
    _qvSymSettings settings;
    if (!cipher) {
        log.LogError("Failed to create encryptor for PKCS12 decryption");
        log.LogDataLong("encAlgId", how.cipherId);
    }
    bool ok = cipher && cipherSettings(password, how, form, *cipher, settings, log) &&
              cipher->decryptAll(settings, encrypted, plain, log);
    // Padding that is not valid stays in the text: then the password was wrong.
    if (ok && cipher->blockSize > 1 && plain.getSize() == encrypted.getSize())
        ok = fail(log, "Password may be incorrect.");
    if (!ok) plain.secureClear();
    out.takeDb(plain);
    return ok;
}

bool encryptPkcs12(const DataBuffer& plain, TextView password, DataBuffer& out, const Pkcs12Encryption& how,
                   LogBase& log) {
    LogContextExitor context(log, "encryptPkcs12");
    DataBuffer encrypted;
    const auto cipher = createNewCrypt(how.cipherId);
    _qvSymSettings settings;
    if (!cipher) {
        log.LogError("Invalid encryption algorithm ID for pkcs12 encrypt");
        log.LogDataLong("encAlgId", how.cipherId);
    }
    const bool ok = cipher && cipherSettings(password, how, Pkcs12Password::whole, *cipher, settings, log) &&
                    cipher->encryptAll(settings, plain, encrypted, log);
    if (!ok) encrypted.clear();
    out.takeDb(encrypted);
    return ok;
}

}  // namespace quarvel
