/*
 * Turns a password and salt into a key, then encrypts or decrypts a whole buffer with it. The four
 * PBES functions only fix the direction and hand over to pbes1 or pbes2, while the Java scheme
 * derives its key and IV here with MD5. Each path fills a settings object with key length, key and
 * IV before the cipher sees it, and ends in run. The AES key wrap is the exception: it needs just
 * the derived key and returns earlier. Results are built in a buffer of their own, so input and
 * output may be the same object.
 */
#include "crypto/cipher/PasswordEncryption.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/cipher/CryptAes.h"
#include "crypto/hash/Md5.h"
#include "crypto/hash/PasswordKeys.h"

namespace quarvel {

namespace {

bool run(bool encrypting, _qvCrypt& cipher, _qvSymSettings& settings, const DataBuffer& in, DataBuffer& out,
         LogBase& log) {
    DataBuffer result;  // the input may be the output
    const bool ok =
        encrypting ? cipher.encryptAll(settings, in, result, log) : cipher.decryptAll(settings, in, result, log);
    // The output is replaced on failure as well, so callers have to go by the returned value and
    // not by what the buffer holds.
    out.takeDb(result);
    return ok;
}

bool pbes1(bool encrypting, TextView password, TextView hashName, int cipherId, const DataBuffer& salt, int rounds,
           const DataBuffer& in, DataBuffer& out, LogBase& log) {
    DataBuffer derived;
    // One derivation of 16 bytes serves for both: bytes 0 to 7 become the key, bytes 8 to 15 the
    // IV.
    Pbkdf1(password, salt, derived, hashName, rounds, 16);
    // Another cipher number is no error here: it is logged and RC2 takes its place.
    if (cipherId != CipherId::des && cipherId != CipherId::rc2) {
        log.LogInfo("Using RC2.  Underlying decryption algorithm for PBES1 must be either DES or RC2.");
        cipherId = CipherId::rc2;
    }
    const auto cipher = createNewCrypt(cipherId);
    if (!cipher) {
        out.clear();
        log.LogError(encrypting ? "Encryption algorithm ID is invalid for PBES1 encrypt"
                                : "Encryption algorithm ID is invalid for PBES1 decrypt");
        return false;
    }
    _qvSymSettings settings;
    settings.setKeyLength(64, cipherId);
    settings.rc2EffectiveKeyLength = 64;
    settings.key.appendRange(derived, 0, 8);
    settings.setIvBytes(derived.getDataAt(8), 8);
    return run(encrypting, *cipher, settings, in, out, log);
}

bool pbes2(bool encrypting, TextView password, TextView hashName, int cipherId, int keyLength,
           int rc2EffectiveKeyLength, const DataBuffer& salt, int rounds, const DataBuffer& iv, const DataBuffer& in,
           DataBuffer& out, LogBase& log) {
    _qvSymSettings settings;
    // Bits become bytes, so 256 gives 32. A negative length is raised to zero first, as it would
    // otherwise turn into a huge size_t.
    pbkdf2Str(password, salt, settings.key, hashName, rounds, size_t(std::max(keyLength, 0) / 8), log);
    // Has to be tested before createNewCrypt, because this number stands for a separate pair of
    // functions and not for a block cipher. The IV and the RC2 key length are ignored on this
    // path.
    if (cipherId == aesKeyWrapCipher) {
        DataBuffer result;
        const bool ok =
            encrypting ? aesKeyWrap(settings.key, in, result, log) : aesKeyUnwrap(settings.key, in, result, log);
        out.takeDb(result);
        return ok;
    }
    const auto cipher = createNewCrypt(cipherId);
    if (!cipher) {
        out.clear();
        log.LogError(encrypting ? "Encryption algorithm ID is invalid for PBES2 encrypt"
                                : "Encryption algorithm ID is invalid for PBES2 decrypt");
        return false;
    }
    settings.setKeyLength(keyLength, cipherId);
    settings.rc2EffectiveKeyLength = rc2EffectiveKeyLength;
    settings.setIV(iv);
    return run(encrypting, *cipher, settings, in, out, log);
}

}  // namespace

bool Pbes1Encrypt(const DataBuffer& in, DataBuffer& out, TextView password, TextView hashName, int cipherId,
                  const DataBuffer& salt, int rounds, LogBase& log) {
    return pbes1(true, password, hashName, cipherId, salt, rounds, in, out, log);
}

bool Pbes1Decrypt(const DataBuffer& in, DataBuffer& out, TextView password, TextView hashName, int cipherId,
                  int /*keyLength*/, const DataBuffer& salt, int rounds, LogBase& log) {
    return pbes1(false, password, hashName, cipherId, salt, rounds, in, out, log);
}

bool Pbes2Encrypt(const DataBuffer& in, DataBuffer& out, TextView password, TextView hashName, int cipherId,
                  int keyLength, int rc2EffectiveKeyLength, const DataBuffer& salt, int rounds, const DataBuffer& iv,
                  LogBase& log) {
    return pbes2(true, password, hashName, cipherId, keyLength, rc2EffectiveKeyLength, salt, rounds, iv, in, out, log);
}

bool Pbes2Decrypt(const DataBuffer& in, DataBuffer& out, TextView password, TextView hashName, int cipherId,
                  int keyLength, int rc2EffectiveKeyLength, const DataBuffer& salt, int rounds, const DataBuffer& iv,
                  LogBase& log) {
    return pbes2(false, password, hashName, cipherId, keyLength, rc2EffectiveKeyLength, salt, rounds, iv, in, out, log);
}

bool PBEWithMD5AndTripleDES_decrypt(const DataBuffer& in, DataBuffer& out, bool encrypting, TextView password,
                                    const DataBuffer& salt, int rounds, LogBase& log) {
    LogContextExitor context(log, "PBEWithMD5AndTripleDES_decrypt");
    // The salt is looked at first, so when both are wrong only its message is logged. Both checks
    // matter below: eight salt bytes are copied, and without a round the derived bytes would never
    // be set.
    const char* wrong = salt.getSize() != 8 ? "Salt must be 8 bytes."
                        : rounds < 1        ? "The iteration count must be at least 1."
                                            : nullptr;
    const auto cipher = createNewCrypt(CipherId::des);
    if (wrong) log.LogError(wrong);
    if (wrong || !cipher) return (out.clear(), false);

    uint8_t halves[8];
    std::copy_n(salt.getData(), 8, halves);
    // Java means to turn equal halves round, and this is what it does instead.
    if (std::equal(halves, halves + 4, halves + 4)) {
        // Only the first half changes, and its fourth byte stays: 1 2 3 4 becomes 4 1 2 4. The
        // copy is needed because the bytes written are also among those read. Any other order
        // would derive a different key from such a salt.
        const uint8_t turned[3] = {halves[3], halves[0], halves[1]};
        std::copy_n(turned, 3, halves);
    }
    uint8_t derived[32];
    // Each half of the salt runs its own chain of digests, 16 bytes each. Of the 32 bytes
    // together, 24 are the key and the last 8 the IV.
    for (int half = 0; half < 2; ++half) {
        uint8_t* value = derived + 16 * half;
        _qvMd5 md5;
        for (int round = 0; round < rounds; ++round) {
            md5.initialize();
            // The first round hashes four bytes of salt and the password, later ones the previous
            // digest and the password. With one round, the result is simply the MD5 of salt half
            // and password.
            if (round)
                md5.update(value, 16);
            else
                md5.update(halves + 4 * half, 4);
            md5.update(password.data(), password.size());
            md5.final(value);
        }
    }
    _qvSymSettings settings;
    // 192 bits match the 24 bytes of key appended next, three DES keys of eight bytes.
    settings.setKeyLength(192, CipherId::des);
    settings.key.append(derived, 24);
    settings.setIvBytes(derived + 24, 8);
    wipeMemory(derived, sizeof derived);
    return run(encrypting, *cipher, settings, in, out, log);
}

}  // namespace quarvel
