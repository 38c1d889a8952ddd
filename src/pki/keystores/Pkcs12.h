#pragma once

#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "core/TextHash.h"
#include "crypto/pk/UnshroudedKey.h"
#include "pki/x509/CertificateIndex.h"

namespace quarvel {

class PbeEncryption;

// A password without ".NO_TRUNCATE_64", with which programs once asked that it be used whole. It always is.
TextView wholePassword(TextView password);

// How the keys and certificates of a PKCS#12 file are encrypted, by the names that `Pfx` has for it.
struct Pkcs12Algorithms {
    StringBuffer keyEncryption = "pbeWithSHAAnd3_KeyTripleDES_CBC";  // or "pbes2", with the two below
    StringBuffer pbes2Cipher = "aes256-cbc";
    StringBuffer pbes2Prf = "hmacWithSha256";
};

// What a PKCS#12 file (PFX) holds: certificates and private keys with their bag attributes, in the order in which they
// were read or added. A certificate has its private key when that is here too. The owner of a container locks it.
class Pkcs12 {
public:
    using Certs = CertificateIndex::List;
    using Keys = std::vector<std::unique_ptr<UnshroudedKey2>>;

    Pkcs12() = default;
    Pkcs12(Pkcs12&&) = default;
    Pkcs12& operator=(Pkcs12&&) = default;

    // Replaces the content; what was read before a failure stays. No password at all, a null text, leaves the file's
    // integrity unchecked. A password may also be a JSON object: "integrity" checks the file, "privKeys" opens it, and
    // "skipPrivateKeys": "true" passes over what cannot be opened.
    bool pkcs12FromDb(const DataBuffer& pfx, TextView password, LogBase& log);
    // What protected the keys of the file that was read last.
    const Pkcs12Algorithms& algorithms() const { return m_algorithms; }

    // With the option "LegacyOrder" the certificates go first, in the clear, and the keys are encrypted twice.
    bool pkcs12ToDb(TextView password, DataBuffer& out, const Pkcs12Algorithms& algorithms, LogBase& log) const;

    int numCerts() const { return int(m_certs.size()); }
    int numKeys() const { return int(m_keys.size()); }
    const Certs& certs() const { return m_certs; }
    const Keys& keys() const { return m_keys; }
    Ref<Certificate> getCert(int index) const;  // none outside
    const UnshroudedKey2* keyAt(int index) const;
    Ref<Certificate> findCertByLocalKeyId(std::span<const uint8_t> id) const;
    Ref<Certificate> getPrimaryCert(LogBase& log) const;  // the first with a private key, else the first one

    void clearAll();
    // The same key or certificate, byte for byte, is not added twice.
    void addKeyIfNew(std::unique_ptr<UnshroudedKey2> key);
    void addCertIfNew(const Ref<Certificate>& certificate, LogBase& log);
    // A key with its certificate, which comes first, and the issuers of that. The certificate takes the key.
    bool addKeyWithChain(std::unique_ptr<UnshroudedKey2> key, const Certs& chain, LogBase& log);

    // Bag attributes by name: see SafeBagAttributes.
    bool getSafeBagAttribute(bool ofKey, int index, TextView name, XString& out, LogBase& log) const;
    bool setSafeBagAttribute(bool ofKey, int index, TextView name, TextView value, TextView encoding, LogBase& log);

private:
    friend class Pkcs12Reader;

    void appendCert(Ref<Certificate> certificate);
    void appendKey(std::unique_ptr<UnshroudedKey2> key);
    void giveKeysToCerts(LogBase& log);
    bool writeCertSafeContents(bool reversed, DataBuffer& out, LogBase& log) const;
    bool writePrivateKeySafeContents(TextView password, DataBuffer& out, const PbeEncryption& how, LogBase& log) const;
    bool writeAuthenticatedSafe(TextView password, DataBuffer& out, const PbeEncryption& how, LogBase& log) const;

    Certs m_certs;
    Keys m_keys;
    // The views are of the certificates' bytes.
    std::unordered_map<std::string_view, Ref<Certificate>, TextHash> m_certsByDer;
    std::unordered_set<std::string, TextHash> m_knownKeys;  // by their public halves, as text
    Pkcs12Algorithms m_algorithms;
};

}  // namespace quarvel
