#pragma once

#include <string>
#include <vector>

#include "crypto/Secrets.h"
#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// One private key as its file has it.
struct KeptKey {
    XString name;
    std::string algorithm;      // "RSA", "ECDSA_P256"
    uint32_t exportPolicy = 0;  // see KeyStorage.h; it binds this module, not who can read the file
    SecretBytes pkcs8;

    bool isRsa() const { return algorithm == "RSA"; }
};

// Where private keys are kept for users and the machine: a file for each key, which nobody else can read. It is called
// by the SHA-256 of the key's name, which may be any text, and has the name in its first line. What follows is PEM.
//
// Failures leave their reason in platform::lastError().
class KeyFolder {
public:
    explicit KeyFolder(std::string path) : m_path(std::move(path)) {}
    static KeyFolder ofUser();
    static KeyFolder ofMachine() { return KeyFolder("/etc/quarvel/keys"); }

    // RSA and EC keys. Without overwrite a name that is taken is refused, also when two come at once.
    [[nodiscard]] bool store(const KeptKey& key, bool overwrite) const;
    [[nodiscard]] bool load(TextView name, KeptKey& out) const;
    [[nodiscard]] bool remove(TextView name) const;
    // In the order of their names. What is no key file is passed over; a folder that is missing has no keys.
    std::vector<KeptKey> all() const;

private:
    std::string pathOf(TextView name) const;
    bool makeFolder() const;

    const std::string m_path;
};

// The name by which providers know a key's kind; empty for kinds that they don't keep.
std::string keyAlgorithmName(const _qvPublicKey& key);

}  // namespace quarvel
