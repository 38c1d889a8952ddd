/*
 * Keeps a list of certificates and, when it has a path, mirrors it in a PEM file that other
 * processes may change too. A change starts in beginChange, which checks permission, takes the
 * file lock and reads the file again; then the new text is saved, and the list in memory follows
 * once that has worked. m_text remembers what was last written, which spares parsing an unchanged
 * file and lets a change edit the text instead of rebuilding it.
 */
#include "pki/x509/CertificateStore.h"

#include <algorithm>

#include "core/Ascii.h"
#include "io/EnsureDir.h"
#include "io/FileChangeLock.h"
#include "io/FileSys.h"
#include "pki/x509/CertificateFile.h"
#include "pki/x509/TrustedRootList.h"
#include "platform/Settings.h"

namespace quarvel {

namespace {

// "certificates.pem" is "MY". A name leads to no other folder, and to no other store's file.
std::string suffixOfStore(TextView name) {
    StringBuffer upper(name);
    upper.trim();
    upper.toUpperCase();
    if (upper.equals("MY")) return ".pem";
    // The dash keeps other names apart from "MY", whose suffix has none.
    std::string out = "-";
    for (const char c : upper.view()) {
        // Room for "%", two digits and the terminating zero. "a/b" becomes "-A%2FB.pem"; a percent
        // sign is itself written as "%25", so an escaped name can't coincide with another one.
        char code[4];
        if (isAlnum(uint8_t(c)) || c == '_' || c == ' ')
            out += c;
        else
            out.append(code, size_t(snprintf(code, sizeof code, "%%%02X", uint8_t(c))));
    }
    return out + ".pem";
}

}  // namespace

std::unique_ptr<CertificateStore> CertificateStore::holding(CertificateIndex::List certificates) {
    auto store = createMemoryStore();
    store->m_certificates = std::move(certificates);
    // beginChange refuses on this flag, which makes both add and remove fail.
    store->m_readOnly = true;
    return store;
}

std::unique_ptr<CertificateStore> CertificateStore::openFileStore(TextView path, bool readOnly, LogBase& log) {
    LogContextExitor context(log, "openFileStore");
    log.LogData("path", path);
    if (path.empty()) return (log.LogError("The store has no path."), nullptr);
    auto store = createMemoryStore();
    store->m_path.setFromUtf8(path);
    store->m_readOnly = readOnly;
    // Asked again after the lock is taken: another process may have made the file during the wait,
    // and then its content is loaded instead of being overwritten with an empty store.
    const auto isNew = [&] { return !readOnly && !FileSys::fileExists(path, nullptr, log); };
    FileChangeLock lock;
    if (isNew() && !lock.take(path, log)) return nullptr;
    return (isNew() ? store->save(log) : store->load(log)) ? std::move(store) : nullptr;
}

std::unique_ptr<CertificateStore> CertificateStore::createFileStore(TextView path, LogBase& log) {
    platform::FileStatus status;
    // A file of size 0 doesn't count as taken; openFileStore loads it as an empty store.
    if (platform::getStatus(path.view(), status) && status.size) {
        log.LogData("path", path);
        log.LogError("There is a file of this name already.");
        return nullptr;
    }
    return openFileStore(path, false, log);
}

std::unique_ptr<CertificateStore> CertificateStore::openCurrentUserStore(bool readOnly, LogBase& log, TextView name) {
    const std::string folder = platform::settingsFolder(), path = folder + "/certificates" + suffixOfStore(name);
    // Reading a store that nobody has written yet gives an empty one, and neither folder nor file
    // is made for it.
    if (readOnly && !FileSys::fileExists(path, nullptr, log)) return holding({});
    if (!readOnly && !ensureDirUtf8(folder, log)) return nullptr;
    return openFileStore(path, readOnly, log);
}

std::unique_ptr<CertificateStore> CertificateStore::openLocalMachineStore(LogBase& log) {
    return holding(systemRoots(log).all());
}

bool CertificateStore::load(LogBase& log) {
    DataBuffer bytes;
    if (!bytes.loadFileX(m_path, log)) return false;
    // The list already matches this text, so it needn't be parsed again.
    if (!m_text.isEmpty() && m_text.equals(bytes.text())) return true;  // as it was written here
    CertificateFile file;
    // An empty file is a store without certificates, not a broken one. A store open for writing
    // leaves such a file behind when it is new or its last certificate is removed.
    if (!bytes.isEmpty() && !file.load(bytes, nullptr, log)) return false;
    // A change would write the file without them.
    if (!m_readOnly && (!file.keys.empty() || bytes.containsSubstring("PRIVATE KEY-----")))
        return fail(log, "The file has private keys, which a store doesn't keep. It can only be opened for reading.");
    if (!m_readOnly && file.hasOthers)
        return fail(
            log, "The file has more than certificates, which a store doesn't keep. It can only be opened for reading.");
    // Assigned after all checks, so a failed load leaves the list as it was. Clearing m_text makes
    // describe() build it anew from this list before the next change.
    m_certificates = std::move(file.certificates);
    m_text.clear();
    return true;
}

bool CertificateStore::save(LogBase& log) {
    if (FileSys::writeFileX(m_path, m_text.getString(), m_text.getSize(), log)) return true;
    // What the file holds is uncertain now. Without the text, the next load parses the file
    // instead of trusting the comparison.
    m_text.clear();
    return false;
}

// Builds the text just when there is none, and expects a list that matches the file, so it has to
// come after beginChange. A file that was DER or P7B becomes PEM with its first change.
void CertificateStore::describe(LogBase& log) {
    if (m_text.isEmpty())
        for (const auto& certificate : m_certificates) appendDescribedPem(*certificate, m_text, log);
}

// The lock belongs to the caller, so it stays held past this function until the change has been
// saved. A store in memory needs neither lock nor load.
bool CertificateStore::beginChange(FileChangeLock& lock, LogBase& log) {
    if (m_readOnly) return fail(log, "The certificate store can only be read.");
    return m_path.isEmpty() || (lock.take(m_path, log) && load(log));
}

CertificateIndex::List::iterator CertificateStore::find(const Certificate& certificate) {
    // Equality means the same DER to the byte; a renewed certificate with the same name is a
    // different one.
    const auto der = certificate.x509()->der();
    return std::find_if(m_certificates.begin(), m_certificates.end(), [&](const auto& own) {
        const auto ownDer = own->x509()->der();
        return std::equal(der.begin(), der.end(), ownDer.begin(), ownDer.end());
    });
}

bool CertificateStore::add(const Certificate& certificate, LogBase& log) {
    LogContextExitor context(log, "addCertificate");
    FileChangeLock lock;
    if (!beginChange(lock, log)) return false;
    if (find(certificate) != m_certificates.end()) {
        log.LogInfo("The certificate already exists in the certificate store.");
        return true;
    }
    auto own = Certificate::createFromX509(certificate.x509());  // without its key
    if (!m_path.isEmpty()) {
        describe(log);
        appendDescribedPem(*own, m_text, log);
        if (!save(log)) return false;
    }
    // After the save, so a failed write leaves the list without the certificate.
    m_certificates.push_back(std::move(own));
    return true;
}

bool CertificateStore::remove(const Certificate& certificate, LogBase& log) {
    LogContextExitor context(log, "removeCertificate");
    FileChangeLock lock;
    if (!beginChange(lock, log)) return false;
    // Looked up after beginChange, since load may replace the whole list and would leave an
    // earlier iterator dangling.
    const auto at = find(certificate);
    if (at == m_certificates.end()) return fail(log, "Failed to delete certificate from certificate store.");
    if (!m_path.isEmpty()) {
        StringBuffer own;
        // Made by the same function that describe() uses, so that this piece occurs in m_text
        // exactly as written and can be cut out.
        appendDescribedPem(**at, own, log);
        describe(log);
        if (!m_text.replaceFirstOccurrence(own, "", false) || !save(log)) return false;
    }
    m_certificates.erase(at);
    return true;
}

}  // namespace quarvel
