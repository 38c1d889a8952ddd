#pragma once

#include <vector>

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/XString.h"
#include "crypto/Secrets.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

// The entries of Java's key stores, and the two formats of their files, JKS and JCEKS.

// A certificate of a key store: read when it is asked for, since trust stores have many that nobody looks at.
class JksCert {
public:
    JksCert() = default;
    explicit JksCert(std::span<const uint8_t> der) { m_der.append(der); }
    explicit JksCert(Ref<Certificate> certificate) : m_certificate(std::move(certificate)) {}

    Ref<Certificate> get(LogBase& log) const;  // none when its bytes are no certificate

private:
    DataBuffer m_der;
    mutable Ref<Certificate> m_certificate;
};

// Entries are made now, by a program, or read from a file. Those that read and write stand behind the common part of an
// entry in the file.
struct JksEntry {
    JksEntry() = default;
    explicit JksEntry(TextView name);

    StringBuffer alias;
    int64_t createdMs = 0;  // since 1970
    // The alias as the file had it, which goes back unchanged. Java looks for names in lower case, so others are
    // written that way.
    DataBuffer aliasInFile;

    void setAlias(TextView name);
};

struct JksPrivateKey : JksEntry {
    using JksEntry::JksEntry;
    std::vector<JksCert> chain;  // the key's own certificate first
    DataBuffer protectedKey;     // EncryptedPrivateKeyInfo

    // Under another password. A failure changes nothing.
    bool reKey(TextView oldPassword, TextView newPassword, LogBase& log);
    bool read(ByteReader& in, uint32_t version, LogBase& log);
    bool write(ByteWriter& out, uint32_t version, LogBase& log) const;
};

struct JksTrustedCert : JksEntry {
    JksTrustedCert() = default;
    JksTrustedCert(TextView name, Ref<Certificate> trusted) : JksEntry(name), certificate(std::move(trusted)) {}
    JksCert certificate;
    StringBuffer certType = "X.509";

    bool read(ByteReader& in, uint32_t version, LogBase& log);
    bool write(ByteWriter& out, uint32_t version, LogBase& log) const;
};

// A secret key, sealed under a password as Java seals objects.
struct JksSecretKey : JksEntry {
    using JksEntry::JksEntry;
    DataBuffer encodedParams;  // SEQUENCE { salt, rounds }
    SecretBytes encryptedContent;
    StringBuffer paramsAlg, sealAlg;

    bool sealKey(const DataBuffer& key, TextView algorithm, TextView password, LogBase& log);
    bool unsealKey(TextView password, DataBuffer& key, StringBuffer& algorithm, LogBase& log) const;
    bool read(ByteReader& in, LogBase& log);
    bool write(ByteWriter& out, uint32_t version, LogBase& log) const;
};

struct JavaKeyFile {
    uint32_t version = 2;  // of the file that was read last; 1 keeps no types of certificates
    std::vector<JksPrivateKey> privateKeys;
    std::vector<JksTrustedCert> trustedCerts;
    std::vector<JksSecretKey> secretKeys;

    void clearEntries();
    size_t heapSize() const {  // about
        return 8000 * privateKeys.size() + 3000 * trustedCerts.size() + 1000 * secretKeys.size();
    }
    // Replaces the entries; what was read before a failure stays. The password is that of the file, which only guards
    // it against changes. Without a password that check may be left out.
    enum class DigestCheck { required, optional };
    bool loadJksBinary(const DataBuffer& file, const XString& password, DigestCheck check, LogBase& log);
    // JCEKS when there are secret keys, else JKS.
    bool jksToDb(const XString& password, DataBuffer& out, LogBase& log) const;
};

}  // namespace quarvel
