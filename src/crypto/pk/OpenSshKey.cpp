#include "crypto/pk/OpenSshKey.h"

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/LogBase.h"
#include "crypto/hash/Bcrypt.h"
#include "crypto/pk/KeyFileCipher.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/SshBlobs.h"
#include "crypto/pk/SshWire.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

constexpr std::string_view magic("openssh-key-v1\0", 15);
// Each takes milliseconds: a small file could ask for days.
constexpr uint32_t mostRounds = 10'000;

struct SshCipher {
    const char* name;
    int cipherId, mode;
    size_t keySize, blockSize;
};
constexpr SshCipher sshCiphers[] = {
    {"aes256-ctr", CipherId::aes, CipherMode::ctr, 32, 16}, {"aes192-ctr", CipherId::aes, CipherMode::ctr, 24, 16},
    {"aes128-ctr", CipherId::aes, CipherMode::ctr, 16, 16}, {"aes256-cbc", CipherId::aes, CipherMode::cbc, 32, 16},
    {"aes192-cbc", CipherId::aes, CipherMode::cbc, 24, 16}, {"aes128-cbc", CipherId::aes, CipherMode::cbc, 16, 16},
    {"3des-cbc", CipherId::des, CipherMode::cbc, 24, 8},
};

const SshCipher* findCipher(TextView name) {
    for (const SshCipher& cipher : sshCiphers)
        if (name.view() == cipher.name) return &cipher;
    return nullptr;
}

// The key, and the IV behind it.
bool deriveKey(const SshCipher& cipher, TextView password, const DataBuffer& salt, uint32_t rounds, DataBuffer& out,
               LogBase& log) {
    const size_t size = cipher.keySize + cipher.blockSize;
    out.setSecure(true);
    if (!_qvBcrypt().bcryptPbkdf({reinterpret_cast<const uint8_t*>(password.data()), password.size()}, salt.bytes(),
                                 rounds, size, out, log))
        return fail(log, "bcryptPbkdf failed.");
    return out.getSize() == size || fail(log, "Bcrypt produced wrong number of bytes.");
}

KeyFileCipher fileCipher(const SshCipher& cipher, const DataBuffer& keyAndIv) {
    return {cipher.cipherId, cipher.mode, keyAndIv.bytes().first(cipher.keySize),
            keyAndIv.bytes().subspan(cipher.keySize)};
}

// Twice the same number, then the key.
bool loadPrivateSection(std::span<const uint8_t> section, _qvPublicKey& key, LogBase& log) {
    ByteReader in(section);
    uint32_t first = 0, second = 0;
    return in.u32(first) && in.u32(second) && first == second && openSShPrivKeyBlobToKey(in.rest(), key, log);
}

}  // namespace

bool isOpenSshKeyV1(std::span<const uint8_t> file) {
    return file.size() > magic.size() && std::memcmp(file.data(), magic.data(), magic.size()) == 0;
}

bool loadOpenSshKeyV1(std::span<const uint8_t> file, TextView password, _qvPublicKey& key, LogBase& log) {
    LogContextExitor context(log, "loadOpenSshKeyV1");
    key.clearPublicKey();
    if (!isOpenSshKeyV1(file)) return fail(log, "This is no OpenSSH private key.");
    ByteReader in(file.subspan(magic.size())), kdfOptions, publicBlob, section;
    StringBuffer cipherName, kdfName;
    uint32_t count = 0, rounds = 0;
    if (!parseSshString(in, cipherName) || !parseSshString(in, kdfName) || !in.prefixed32(kdfOptions) ||
        !in.u32(count) || count != 1 || !in.prefixed32(publicBlob) || !in.prefixed32(section))
        return fail(log, count > 1 ? "OpenSSH files with several keys are not supported."
                                   : "The OpenSSH private key is damaged.");
    log.LogDataSb("cipherName", cipherName);
    log.LogDataSb("kdfName", kdfName);
    if (cipherName.equals("none"))
        return loadPrivateSection(section.rest(), key, log) || fail(log, "The OpenSSH private key is damaged.");

    const SshCipher* cipher = findCipher(cipherName);
    ByteReader salt;
    if (!cipher || !kdfName.equals("bcrypt")) return fail(log, "The encryption of this OpenSSH key is not supported.");
    if (!kdfOptions.prefixed32(salt) || !kdfOptions.u32(rounds) || salt.atEnd() || rounds == 0)
        return fail(log, "The OpenSSH private key is damaged.");
    if (rounds > mostRounds) return fail(log, "The OpenSSH private key asks for too many rounds.");
    if (password.empty()) return fail(log, "This private key is encrypted: it needs a password.");
    const DataBuffer encrypted(section.rest()), saltBytes(salt.rest());
    const bool opened = tryTextForms(password, [&](TextView form) {
        SecretBytes keyAndIv, plain;
        return deriveKey(*cipher, form, saltBytes, rounds, keyAndIv, log) &&
               fileCipher(*cipher, keyAndIv).decrypt(encrypted, plain, log) &&
               loadPrivateSection(plain.bytes(), key, log);
    });
    return opened || fail(log, "The password is wrong, or the key is damaged.");
}

bool _qvPublicKey::toOpenSshKeyV1(TextView cipherName, TextView password, DataBuffer& out, LogBase& log) const {
    constexpr uint32_t rounds = 16;
    constexpr size_t saltSize = 16;
    StringBuffer name(cipherName);
    name.trim();
    name.toLowerCase();
    const bool isPlain = name.equals("none");
    const SshCipher* cipher = isPlain ? nullptr : findCipher(name);
    if (!isPlain && !cipher) cipher = &sshCiphers[0];
    log.LogData("cipherName", isPlain ? "none" : cipher->name);
    log.LogData("kdfName", isPlain ? "none" : "bcrypt");

    DataBuffer salt, publicBlob;
    SecretBytes section, encrypted;
    if (!genRandomBytes(sizeof(uint32_t), section, log) || !genRandomBytes(isPlain ? 0 : saltSize, salt, log))
        return fail(log, "Failed to generate random bytes");
    section.append(DataBuffer(section).bytes());
    if (!keyToPublicKeyBlob(*this, publicBlob, log)) return fail(log, "Failed to write public key blob.");
    if (!openSshKeyToPrivateKeyBlob(*this, section, log)) return fail(log, "Failed to write private key blob.");
    packSshCString("", section);  // the comment
    const size_t blockSize = isPlain ? 8 : cipher->blockSize;
    for (uint8_t padding = 1; section.getSize() % blockSize; ++padding) section.appendChar(padding);
    if (!isPlain) {
        SecretBytes keyAndIv;
        if (!deriveKey(*cipher, password, salt, rounds, keyAndIv, log)) return false;
        if (!fileCipher(*cipher, keyAndIv).encrypt(section, encrypted, log))
            return fail(log, "Failed to enccrypt private key.");
    }

    out.secureClear();
    out.setSecure(true);
    ByteWriter writer(out);
    writer.text(magic);
    packSshCString(isPlain ? "none" : cipher->name, out);
    packSshCString(isPlain ? "none" : "bcrypt", out);
    writer.prefixed32([&] {
        if (isPlain) return;
        packSshString(salt, out);
        writer.u32(rounds);
    });
    writer.u32(1);  // key
    packSshString(publicBlob, out);
    packSshString(isPlain ? section : encrypted, out);
    return true;
}

}  // namespace quarvel
