#pragma once

#include "crypto/asn1/Asn1.h"
#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// Keys under a password, and the encryption that PKCS#12 files use.
//
// A password is UTF-8 text; each format makes its own bytes of it. No password at all (a null text, or the text
// "..N.U.L.L..") is another one than the empty password. What comes out replaces the output, and is wiped when it goes.
// A wrong password shows at the padding or at what was decrypted; it is a failure, and leaves the output empty.

// More rounds than this are refused before anything is computed: a small file could ask for hours.
constexpr uint32_t maxPasswordRounds = 10'000'000;

// What all the keys of one file may ask for together.
class PasswordWork {
public:
    // False, with the reason in the log, when these rounds would be too many.
    [[nodiscard]] bool take(uint32_t rounds, TextView hashName, size_t keySize, LogBase& log);

private:
    uint64_t m_left = 3 * uint64_t(maxPasswordRounds);
};

// Whether this is an EncryptedPrivateKeyInfo, or the EncryptedContentInfo of a CMS message.
bool isPkcs8Encrypted(const Asn1& root);

// What protected the key, by name: "hmacWithSha256", "aes256-cbc".
struct Pkcs8Protection {
    StringBuffer prfName, cipherName;
};
// Opens PBES2, PBES1, the PKCS#12 algorithms and the protectors of Java's key stores. The output is the DER of what was
// protected, normally a PrivateKeyInfo. With a key to load it also goes there, and then unprotected input will do.
bool pkcs8_decrypt(const Asn1& root, TextView password, DataBuffer& out, _qvPublicKey* key, Pkcs8Protection* protection,
                   PasswordWork& work, LogBase& log);
inline bool pkcs8_decrypt(const Asn1& root, TextView password, DataBuffer& out, _qvPublicKey* key,
                          Pkcs8Protection* protection, LogBase& log) {
    PasswordWork work;
    return pkcs8_decrypt(root, password, out, key, protection, work, log);
}

// An EncryptedPrivateKeyInfo by PBES2, with 2048 rounds.
bool getPkcs8Encrypted(const DataBuffer& pkcs8, TextView password, DataBuffer& out, const KeyEncryption& how,
                       LogBase& log);
struct Pbes2Parameters {
    KeyEncryption how;
    int rc2EffectiveBits = 0;
    uint32_t rounds = 2048;
    DataBuffer iv, salt;
    StringBuffer prfHash = "sha1";
};
Asn1::Node pbes2AlgorithmAsn(const Pbes2Parameters& parameters);  // its AlgorithmIdentifier
bool encapsulatePbes2(const DataBuffer& pkcs8, TextView password, DataBuffer& out, const Pbes2Parameters& parameters,
                      LogBase& log);

// Java's protector of keys, bare and as an EncryptedPrivateKeyInfo.
bool jksEncrypt(const DataBuffer& plain, TextView password, DataBuffer& out, LogBase& log);
bool jksDecrypt(const DataBuffer& encrypted, TextView password, DataBuffer& out, LogBase& log);
bool encapsulateJks(const DataBuffer& pkcs8, TextView password, DataBuffer& out, LogBase& log);

// PKCS#12: RFC 7292, appendix B. Some writers cut passwords after 32 characters, and the readers of their files must.
enum class Pkcs12Password { whole, cut };
enum class Pkcs12KeyId : uint8_t { key = 1, iv = 2, mac = 3 };

bool deriveKey_pfx(TextView password, Pkcs12Password form, const DataBuffer& salt, Pkcs12KeyId id, uint32_t rounds,
                   TextView hashName, size_t length, DataBuffer& out);

struct Pkcs12Encryption {
    StringBuffer hashName = "sha1";
    int cipherId = 7;
    int keyBits = 192;
    DataBuffer salt;
    uint32_t rounds = 2000;
};
// The cipher of a PKCS#12 algorithm, 1.2.840.113549.1.12.1.n. False for any other identifier.
bool pkcs12CipherByOid(TextView oid, Pkcs12Encryption& out);
bool decryptPkcs12(const DataBuffer& encrypted, TextView password, DataBuffer& out, const Pkcs12Encryption& how,
                   Pkcs12Password form, LogBase& log);
bool encryptPkcs12(const DataBuffer& plain, TextView password, DataBuffer& out, const Pkcs12Encryption& how,
                   LogBase& log);

}  // namespace quarvel
