#pragma once

#include <cstddef>
#include <string_view>

namespace quarvel {

// The algorithms that this client knows, as the protocol names them. Everybody points to these rows.

struct SshKexMethod {
    enum class Kind { curve25519, ecdh, group, groupExchange };
    const char* name;
    Kind kind;
    int id;      // as logs have it
    int hashId;  // of the exchange hash and the keys
    const char* curve;
};

struct SshHostKeyType {
    enum class Kind { rsa, dss, ecdsa, ed25519 };
    const char* name;
    Kind kind;
};

struct SshCipher {
    const char* name;
    const char* title;  // after "Outgoing encryption is now "
    int cipherId;       // CipherId
    int mode;           // CipherMode
    size_t keySize, ivSize, blockSize;
    int dhBits;  // how strong an exchange it asks for

    bool isChaChaPoly() const { return keySize == 64; }
};

struct SshMac {
    const char* name;
    int hashId;
    size_t size, keySize;
};

enum class SshCompression { none, zlib, delayedZlib };  // delayed: begins with the login's success

extern const SshCipher sshPlain;  // before the first keys
extern const SshMac sshNoMac;

// Null for a name that it doesn't know. Case does not matter.
const SshKexMethod* findSshKexMethod(std::string_view name);
const SshHostKeyType* findSshHostKeyType(std::string_view name);
const SshCipher* findSshCipher(std::string_view name);
const SshMac* findSshMac(std::string_view name);

}  // namespace quarvel
