/*
 * Reads and writes PEM blocks encrypted the traditional way, where a text header carries the
 * cipher's name and the IV. Both directions look the cipher up in one table, make the key from the
 * password and the IV with setOpenSshPassword, and run CBC through fileCipher. Reading tries forms
 * of the password until the caller's reader accepts the result; writing draws a new IV and puts it
 * into the header that reading splits apart.
 */
#include "crypto/pk/EncryptedPem.h"

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/KeyFileCipher.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

struct DekCipher {
    std::string_view name;
    KeyEncryption encryption;
};
// Each row gives cipher, key bits and IV bytes. The IV size also serves as the block size for
// padding.
constexpr DekCipher dekCiphers[] = {
    {"AES-128-CBC", {CipherId::aes, 128, 16}},
    {"AES-192-CBC", {CipherId::aes, 192, 16}},
    {"AES-256-CBC", {CipherId::aes, 256, 16}},
    {"DES-EDE3-CBC", {CipherId::des, 192, 8}},
};

// The derived key has 32 bytes and the cipher gets the front of them: 16 for AES-128, 24 for
// triple DES with its 192 bits.
KeyFileCipher fileCipher(const KeyEncryption& encryption, const DataBuffer& key, const DataBuffer& iv) {
    return {encryption.cipherId, CipherMode::cbc, key.bytes().first(size_t(encryption.keyBits) / 8), iv.bytes()};
}

}  // namespace

bool setOpenSshPassword(TextView password, std::span<const uint8_t> iv, DataBuffer& key, LogBase& log) {
    constexpr size_t saltSize = 8;
    key.secureClear();
    key.setSecure(true);
    if (iv.size() < saltSize) return fail(log, "No IV found in DEK-Info header.");
    // The first digest covers password and salt, the second the first digest, password and salt
    // again: 16 + 16 = 32 bytes.
    for (int round = 0; round < 2; ++round) {
        SecretBytes input;
        input.appendDb(key);
        input.appendStr(password);
        input.append(iv.first(saltSize));
        doHashToDb(input.getData(), input.getSize(), key, HashId::md5);
    }
    return true;
}

bool decryptPemBlock(const PemCoder& pem, TextView password,
                     const std::function<bool(const DataBuffer& der, LogBase& log)>& read, LogBase& log) {
    // Without a comma this is the whole length, so ivText stays empty and the size check below
    // refuses the block.
    const size_t comma = std::min(pem.dekInfo.view().find(','), pem.dekInfo.getSize());
    StringBuffer name(pem.dekInfo.view().substr(0, comma)), ivText;
    if (comma < pem.dekInfo.getSize()) ivText.append(pem.dekInfo.view().substr(comma + 1));
    name.trim();
    ivText.trim();
    const auto cipher = std::find_if(std::begin(dekCiphers), std::end(dekCiphers),
                                     [&](const DekCipher& known) { return name.equalsNoCase(known.name); });
    if (cipher == std::end(dekCiphers)) {
        log.LogError("The PEM block is encrypted in a way that is not supported.");
        log.LogDataSb("dekInfo", pem.dekInfo);
        return false;
    }
    DataBuffer iv;
    ivText.decodeHexToDb(iv);
    if (int(iv.getSize()) != cipher->encryption.ivSize) {
        return fail(log, "No IV found in DEK-Info header.");
    }
    const bool opened = tryTextForms(password, [&](TextView form) {
        SecretBytes key, plain;
        if (!setOpenSshPassword(form, iv.bytes(), key, log) ||
            !fileCipher(cipher->encryption, key, iv).decrypt(pem.der, plain, log))
            return false;
        // Padding that is not there to be removed is a wrong password's.
        const size_t size = plain.getSize();
        // Valid PKCS #7 padding has at least one byte, so removing it must shorten the data. A
        // wrong password can still end in a plausible byte by chance, which is why the reader has
        // the last word.
        plain.unpad(CipherPadding::pkcs7, size_t(cipher->encryption.ivSize));
        return plain.getSize() < size && read(plain, log);
    });
    if (!opened)
        log.LogError(password.empty() ? "A password is needed." : "The password is wrong, or the key is damaged.");
    return opened;
}

bool writeEncryptedPemBlock(TextView label, const DataBuffer& der, TextView password, const KeyEncryption& encryption,
                            StringBuffer& out, LogBase& log) {
    const auto cipher = std::find_if(std::begin(dekCiphers), std::end(dekCiphers), [&](const DekCipher& known) {
        return known.encryption.cipherId == encryption.cipherId && known.encryption.keyBits == encryption.keyBits;
    });
    if (cipher == std::end(dekCiphers)) return fail(log, "PEM has no name for this encryption.");
    // From the table, not from the caller's ivSize, which the lookup doesn't compare.
    const size_t blockSize = size_t(cipher->encryption.ivSize);
    DataBuffer iv, encrypted;
    SecretBytes key, padded;
    padded.appendDb(der);
    // Whole blocks get padding too: 32 bytes of DER become 48 with AES.
    padded.appendPadding(CipherPadding::pkcs7, blockSize);
    // The IV has to come first, as its first 8 bytes are the salt of the key. Nothing is appended
    // to out until all three steps have succeeded.
    if (!genRandomBytes(blockSize, iv, log) || !setOpenSshPassword(password, iv.bytes(), key, log) ||
        !fileCipher(cipher->encryption, key, iv).encrypt(padded, encrypted, log))
        return false;
    StringBuffer headers("Proc-Type: 4,ENCRYPTED\r\nDEK-Info: ");
    headers.append2(cipher->name, ",");
    iv.toHexSb(headers);
    writePemBlock(label, headers, encrypted.bytes(), out);
    return true;
}

}  // namespace quarvel
