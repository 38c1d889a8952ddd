#include "pki/keystores/JavaKeyFile.h"

#include <map>
#include <string>

#include "core/LogBase.h"
#include "crypto/hash/Sha1.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "pki/keystores/JavaObjectStream.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

constexpr uint32_t jksMagic = 0xFEEDFEED, jceksMagic = 0xCECECECE;
constexpr uint32_t maxEntries = 10'000;
constexpr size_t digestSize = 20;
enum EntryTag : uint32_t { privateKeyTag = 1, trustedCertTag = 2, secretKeyTag = 3 };

void keyedDigest(const XString& password, std::span<const uint8_t> file, uint8_t* out) {
    SecretBytes bytes;
    password.getUtf16BEDb(false, bytes);
    bytes.appendStr("Mighty Aphrodite");  // every Java key store has it
    _qvSha1 sha1;
    sha1.initialize();
    sha1.process(bytes.getData(), bytes.getSize());
    sha1.process(file.data(), file.size());
    sha1.finalDigest(out);
}

bool checkKeyedDigest(const XString& password, std::span<const uint8_t> file, size_t offset, LogBase& log) {
    uint8_t digest[digestSize];
    keyedDigest(password, file.first(offset), digest);
    const bool ok = equalInConstantTime(digest, file.data() + offset, digestSize);
    if (!ok) log.LogError("keyed digest verification failed.");
    log.LogDataLong("keyedDigestVerified", ok);
    return ok;
}

bool readText(ByteReader& in, StringBuffer& out, LogBase& log) {
    return readJavaText(in, out) ||
           fail(log, in.left() < 2 ? "Failed to utf-8 length." : "Failed to copy utf-8 string.");
}

bool readCert(ByteReader& in, uint32_t version, JksCert& out, StringBuffer& type, LogBase& log) {
    LogContextExitor context(log, "readJksCert");
    ByteReader::Bytes der;
    uint32_t size = 0;
    type.clear();
    if (version == 2 && !readText(in, type, log)) return fail(log, "Failed to parse cert type.");
    if (!in.u32(size)) return fail(log, "Failed to parse cert size.");
    if (!in.bytes(size, der)) return fail(log, "Failed to get cert bytes.");
    out = JksCert(der);
    if (!log.isVerbose()) return true;
    log.LogDataSb("certType", type);
    XString name;
    if (const auto certificate = out.get(log); certificate && certificate->getSubjectDN(name, log)) {
        log.LogDataX("certSubjectDN", name);
        if (certificate->isIssuerSelf()) log.LogInfo("cert is a CA root or self-issued.");
    }
    return true;
}

bool writeCert(const JksCert& cert, TextView type, uint32_t version, ByteWriter& out, LogBase& log) {
    const auto certificate = cert.get(log);
    if (!certificate) return false;
    if (version == 2) writeJavaText(type, out);
    out.prefixed32([&] { out.bytes(certificate->x509()->der()); });
    return true;
}

bool readEntryStart(ByteReader& in, JksEntry& entry, LogBase& log) {
    ByteReader name = in, bytes;
    uint64_t created = 0;
    if (!readText(in, entry.alias, log)) return fail(log, "Failed to parse alias.");
    if (name.prefixed16(bytes)) entry.aliasInFile.append(bytes.rest());
    log.LogDataSb("alias", entry.alias);
    if (!in.u64(created)) return fail(log, "Failed to parse date.");
    entry.createdMs = int64_t(created);
    return true;
}

// The names of the entries as they go into a file. Java finds only names in lower case, and of several entries with one
// name it keeps the last alone.
class AliasesInFile {
public:
    void reserve(const JksEntry& entry) {
        if (!entry.aliasInFile.isEmpty()) m_numUses.emplace(entry.aliasInFile.text(), 1);
    }

    void writeEntryStart(uint32_t tag, const JksEntry& entry, ByteWriter& out) {
        out.u32(tag);
        if (entry.aliasInFile.isEmpty()) {
            XString name(entry.alias);
            name.toLowerCase();
            writeJavaText(unique(std::string(name.view())), out);
        } else {
            out.prefixed16([&] { out.bytes(entry.aliasInFile.bytes()); });
        }
        out.u64(uint64_t(entry.createdMs));
    }

private:
    // "name", then "name-2", "name-3" …
    std::string unique(const std::string& name) {
        int& count = m_numUses[name];
        std::string free = name;
        while (count++ > 0 && m_numUses.contains(free = name + '-' + std::to_string(count))) {
        }
        m_numUses.emplace(free, 1);
        return free;
    }

    std::map<std::string, int> m_numUses;
};

bool logWrongMagic(uint32_t magic, LogBase& log) {
    log.LogError("Invalid JKS magic number.");
    if (magic >> 16 == 0x3082) {
        log.LogError("This is actually a PFX file (not a Java KeyStore)");
        log.LogError("It should be loaded using the Quarvel PFX class.");
    }
    return false;
}

}  // namespace

Ref<Certificate> JksCert::get(LogBase& log) const {
    if (!m_certificate && !m_der.isEmpty()) m_certificate = Certificate::createFromDer(m_der.bytes(), log);
    return m_certificate;
}

JksEntry::JksEntry(TextView name) : alias(name), createdMs(platform::unixTimeMs() / 1000 * 1000) {}

void JksEntry::setAlias(TextView name) {
    alias.setString(name);
    aliasInFile.clear();
}

bool JksPrivateKey::reKey(TextView oldPassword, TextView newPassword, LogBase& log) {
    LogContextExitor context(log, "reKey");
    _qvPublicKey key;
    SecretBytes pkcs8;
    DataBuffer sealed;
    if (!key.loadProtectedDer(protectedKey.bytes(), oldPassword, log) || !key.toPrivKeyDer(false, pkcs8, log))
        return fail(log, "Failed to load private key.");
    if (!encapsulateJks(pkcs8, newPassword, sealed, log)) return fail(log, "Failed to create JKS protected key..");
    protectedKey.secureClear();
    protectedKey.takeDb(sealed);
    return true;
}

bool JksPrivateKey::read(ByteReader& in, uint32_t version, LogBase& log) {
    LogContextExitor context(log, "readProtectedKey");
    uint32_t size = 0, numCerts = 0;
    ByteReader::Bytes bytes;
    if (!in.u32(size)) return fail(log, "Failed to parse protected private key size.");
    if (log.isVerbose()) log.LogDataUint32("szProtectedKey", size);
    if (!in.bytes(size, bytes)) return fail(log, "Failed to get protected private key bytes.");
    protectedKey.append(bytes);
    if (!in.u32(numCerts)) return fail(log, "Failed to parse num certs in private key's chain.");
    log.LogDataUint32("numCertsInChain", numCerts);
    StringBuffer type;
    for (uint32_t i = 0; i < numCerts; ++i) {
        JksCert cert;
        if (!readCert(in, version, cert, type, log)) return fail(log, "Failed to parse cert bytes.");
        chain.push_back(std::move(cert));
    }
    return true;
}

bool JksPrivateKey::write(ByteWriter& out, uint32_t version, LogBase& log) const {
    if (protectedKey.isEmpty()) return false;
    out.prefixed32([&] { out.bytes(protectedKey.bytes()); });
    out.u32(uint32_t(chain.size()));
    for (const auto& cert : chain)
        if (!writeCert(cert, "X.509", version, out, log)) return false;
    return true;
}

bool JksTrustedCert::read(ByteReader& in, uint32_t version, LogBase& log) {
    return readCert(in, version, certificate, certType, log) || fail(log, "Failed to parse cert bytes.");
}

bool JksTrustedCert::write(ByteWriter& out, uint32_t version, LogBase& log) const {
    // A file of version 1 had no types, but a secret key may have made this one a JCEKS file.
    return writeCert(certificate, certType.isEmpty() ? TextView("X.509") : TextView(certType), version, out, log);
}

void JavaKeyFile::clearEntries() {
    privateKeys.clear();
    trustedCerts.clear();
    secretKeys.clear();
}

namespace {

// Reads an entry and adds it to its list.
template <class Entry, class Read>
bool readEntry(ByteReader& in, std::vector<Entry>& list, const char* contextName, LogBase& log, Read read) {
    Entry entry;
    if (!readEntryStart(in, entry, log)) return false;
    LogContextExitor context(log, contextName);
    if (!read(entry)) return false;
    list.push_back(std::move(entry));
    return true;
}

}  // namespace

bool JavaKeyFile::loadJksBinary(const DataBuffer& file, const XString& password, DigestCheck check, LogBase& log) {
    LogContextExitor context(log, "loadJksBinary");
    clearEntries();
    ByteReader in(file.bytes());
    uint32_t magic = 0, fileVersion = 0, numEntries = 0;
    if (!in.u32(magic)) return fail(log, "Failed to parse magic number.");
    log.LogHex("magicNumber", magic);
    if (magic != jksMagic && magic != jceksMagic) return logWrongMagic(magic, log);
    if (!in.u32(fileVersion)) return fail(log, "Failed to parse JKS version.");
    if (fileVersion != 1 && fileVersion != 2) return fail(log, "Invalid JKS version.");
    log.LogDataUint32("JksVersion", fileVersion);
    version = fileVersion;
    if (!in.u32(numEntries)) return fail(log, "Failed to parse num entries.");
    log.LogDataUint32("numEntries", numEntries);
    if (numEntries > maxEntries) return fail(log, "Invalid number of entries.");

    for (uint32_t i = 0; i < numEntries; ++i) {
        uint32_t tag = 0;
        if (!in.u32(tag)) return fail(log, "Failed to parse tag.");
        bool ok = false;
        if (tag == privateKeyTag) {
            ok = readEntry(in, privateKeys, "privateKeyEntry", log,
                           [&](JksPrivateKey& entry) { return entry.read(in, version, log); });
        } else if (tag == trustedCertTag) {
            ok = readEntry(in, trustedCerts, "trustedCertEntry", log,
                           [&](JksTrustedCert& entry) { return entry.read(in, version, log); });
        } else if (tag == secretKeyTag) {
            ok = readEntry(in, secretKeys, "sealedSecretKey", log, [&](JksSecretKey& entry) {
                return entry.read(in, log) || fail(log, "Failed to deserialized sealed secret key.");
            });
        } else {
            log.LogError("Invalid tag.");
            log.LogDataUint32("tag", tag);
        }
        if (!ok) return false;
    }

    const bool optional = check == DigestCheck::optional;
    if (in.left() < digestSize) {
        if (!optional)
            return fail(log, "Requires keyed digest verification, but no digest found at the end of the keystore.");
        return (log.LogInfo("Warning: No keyed digest verification performed."), true);
    }
    if (optional && password.isEmpty()) {
        log.LogInfo(
            "Warning: No keyed digest verification performed because the password is empty and the application "
            "explicitly allows it.");
        return true;
    }
    return checkKeyedDigest(password, file.bytes(), file.getSize() - in.left(), log);
}

bool JavaKeyFile::jksToDb(const XString& password, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "jksToDb");
    DataBuffer file;
    ByteWriter writer(file);
    const bool isJceks = !secretKeys.empty();
    const uint32_t fileVersion = isJceks ? 2 : version;
    if (isJceks) log.LogInfo("Symmetric keys exist, must use JCEKS");
    log.LogDataLong("numTrustedCerts", int64_t(trustedCerts.size()));
    log.LogDataLong("numPrivateKeys", int64_t(privateKeys.size()));
    log.LogDataLong("numSecretKeys", int64_t(secretKeys.size()));
    out.clear();
    const size_t numEntries = trustedCerts.size() + privateKeys.size() + secretKeys.size();
    if (numEntries > maxEntries) return fail(log, "Invalid number of entries.");
    writer.u32(isJceks ? jceksMagic : jksMagic);
    writer.u32(fileVersion);
    writer.u32(uint32_t(numEntries));

    AliasesInFile aliases;
    const auto forEach = [&](auto visit) {
        for (const auto& key : privateKeys)
            if (!visit(key, privateKeyTag, "Failed to append private key.")) return false;
        for (const auto& cert : trustedCerts)
            if (!visit(cert, trustedCertTag, "Failed to append trusted cert.")) return false;
        for (const auto& key : secretKeys)
            if (!visit(key, secretKeyTag, "Failed to append secret key.")) return false;
        return true;
    };
    forEach([&](auto& entry, EntryTag, const char*) { return (aliases.reserve(entry), true); });
    if (!forEach([&](auto& entry, EntryTag tag, const char* message) {
            aliases.writeEntryStart(tag, entry, writer);
            return (entry.write(writer, fileVersion, log) && writer.isComplete()) || fail(log, message);
        }))
        return false;
    uint8_t digest[digestSize];
    keyedDigest(password, file.bytes(), digest);
    writer.bytes(digest);
    out.takeDb(file);
    return true;
}

}  // namespace quarvel
