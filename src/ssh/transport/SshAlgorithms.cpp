/*
 * Keeps the fixed tables of key exchanges, host keys, ciphers and MACs, and finds a row by its
 * name. A lookup hands out the address of the row itself, which stays valid until the program
 * ends, so callers may keep it and must not free it. The rows for no encryption and no MAC stand
 * outside the tables; of these two, a lookup finds just the MAC one.
 */
#include "ssh/transport/SshAlgorithms.h"

#include <algorithm>

#include "core/Ascii.h"
#include "crypto/cipher/SymSettings.h"
#include "crypto/hash/HashNames.h"

namespace quarvel {

namespace {

using Kex = SshKexMethod::Kind;
using HostKey = SshHostKeyType::Kind;

// A curve name is set for the ecdh rows alone. The two curve25519 rows differ in nothing but the
// name.
constexpr SshKexMethod kexMethods[] = {
    {"curve25519-sha256@libssh.org", Kex::curve25519, 25519, HashId::sha256, nullptr},
    {"curve25519-sha256", Kex::curve25519, 25519, HashId::sha256, nullptr},
    {"ecdh-sha2-nistp256", Kex::ecdh, 1256, HashId::sha256, "secp256r1"},
    {"ecdh-sha2-nistp384", Kex::ecdh, 1384, HashId::sha384, "secp384r1"},
    {"ecdh-sha2-nistp521", Kex::ecdh, 1521, HashId::sha512, "secp521r1"},
    {"diffie-hellman-group-exchange-sha256", Kex::groupExchange, 256, HashId::sha256, nullptr},
    {"diffie-hellman-group-exchange-sha1", Kex::groupExchange, 160, HashId::sha1, nullptr},
    {"diffie-hellman-group14-sha1", Kex::group, 14, HashId::sha1, nullptr},
    {"diffie-hellman-group1-sha1", Kex::group, 1, HashId::sha1, nullptr},
};

// Three names share the rsa kind, so the kind does not tell the signature's hash; that takes the
// name.
constexpr SshHostKeyType hostKeyTypes[] = {
    {"ssh-rsa", HostKey::rsa},
    {"ssh-dss", HostKey::dss},
    {"ecdsa-sha2-nistp256", HostKey::ecdsa},
    {"ssh-ed25519", HostKey::ed25519},
    {"rsa-sha2-256", HostKey::rsa},
    {"rsa-sha2-512", HostKey::rsa},
    {"ecdsa-sha2-nistp384", HostKey::ecdsa},
    {"ecdsa-sha2-nistp521", HostKey::ecdsa},
};

constexpr int cbc = CipherMode::cbc, ctr = CipherMode::ctr;
constexpr const char* chachaPoly = "chacha20-poly1305@openssh.com";

// Key, IV and block sizes are in bytes, the last column in bits. No other row may get a 64-byte
// key, because isChaChaPoly goes by that size.
constexpr SshCipher ciphers[] = {
    {"aes256-cbc", "AES 256 CBC", CipherId::aes, cbc, 32, 16, 16, 256},
    {"aes192-cbc", "AES 192 CBC", CipherId::aes, cbc, 24, 16, 16, 128},
    {"aes128-cbc", "AES 128 CBC", CipherId::aes, cbc, 16, 16, 16, 128},
    {"aes256-ctr", "AES 256 CTR", CipherId::aes, ctr, 32, 16, 16, 256},
    {"aes192-ctr", "AES 192 CTR", CipherId::aes, ctr, 24, 16, 16, 128},
    {"aes128-ctr", "AES 128 CTR", CipherId::aes, ctr, 16, 16, 16, 128},
    {"twofish256-cbc", "Twofish 256", CipherId::twofish, cbc, 32, 16, 16, 256},
    {"twofish128-cbc", "Twofish 128", CipherId::twofish, cbc, 16, 16, 16, 128},
    {"blowfish-cbc", "Blowfish 128", CipherId::blowfish, cbc, 16, 8, 8, 128},
    {"3des-cbc", "3DES", CipherId::tripleDes, cbc, 24, 8, 8, 192},
    {"arcfour128", "arcfour128", CipherId::arc4, cbc, 16, 0, 8, 128},
    {"arcfour256", "arcfour256", CipherId::arc4, cbc, 32, 0, 8, 256},
    {chachaPoly, chachaPoly, CipherId::sshChacha, cbc, 64, 0, 8, 512},
};

// The first size is what goes with a packet, the second the key's: hmac-sha1-96 sends 96 / 8 = 12
// bytes but has a key of 20.
constexpr SshMac macs[] = {
    {"hmac-sha1", HashId::sha1, 20, 20},           {"hmac-md5", HashId::md5, 16, 16},
    {"hmac-sha2-256", HashId::sha256, 32, 32},     {"hmac-sha2-512", HashId::sha512, 64, 64},
    {"hmac-ripemd160", HashId::ripemd160, 20, 20}, {"hmac-sha1-96", HashId::sha1, 12, 20},
};

template <class Row, size_t count>
const Row* find(const Row (&rows)[count], std::string_view name) {
    const auto found = std::ranges::find_if(rows, [&](const Row& row) { return equalIgnoringCase(row.name, name); });
    return found == std::end(rows) ? nullptr : found;
}

}  // namespace

// Const and yet visible to other sources, because the header declares it extern first. The block
// size is 8 and not 0, since SSH pads unencrypted packets as well.
const SshCipher sshPlain = {"none", "none", CipherId::none, cbc, 0, 0, 8, 128};
const SshMac sshNoMac = {"none", HashId::none, 0, 0};

const SshKexMethod* findSshKexMethod(std::string_view name) { return find(kexMethods, name); }
const SshHostKeyType* findSshHostKeyType(std::string_view name) { return find(hostKeyTypes, name); }
const SshCipher* findSshCipher(std::string_view name) { return find(ciphers, name); }
const SshMac* findSshMac(std::string_view name) {
    return equalIgnoringCase(sshNoMac.name, name) ? &sshNoMac : find(macs, name);
}

}  // namespace quarvel
