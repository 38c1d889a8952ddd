#pragma once

#include "pki/x509/CertificateIndex.h"

namespace quarvel {

class FileChangeLock;

// Certificates that an application keeps, in memory or in a file; their private keys are kept elsewhere. A file is PEM,
// and whole at every time: others may read and change it meanwhile, since each change begins with what is in it now,
// and one waits for the other.
class CertificateStore {
public:
    static std::unique_ptr<CertificateStore> createMemoryStore() { return std::make_unique<CertificateStore>(); }
    // One that can't be changed
    static std::unique_ptr<CertificateStore> holding(CertificateIndex::List certificates);
    // A file that is missing is made, unless it's only to be read. PEM, DER and P7B files are understood.
    static std::unique_ptr<CertificateStore> openFileStore(TextView path, bool readOnly, LogBase& log);
    // Never over a file that has something in it.
    static std::unique_ptr<CertificateStore> createFileStore(TextView path, LogBase& log);
    // The user's own stores, beside the user's settings: "MY", and others of any name, in whichever letter case.
    static std::unique_ptr<CertificateStore> openCurrentUserStore(bool readOnly, LogBase& log, TextView name = "MY");
    // The root certificates that the system trusts
    static std::unique_ptr<CertificateStore> openLocalMachineStore(LogBase& log);

    const CertificateIndex::List& certificates() const { return m_certificates; }

    // What is there already stays, and is a success.
    [[nodiscard]] bool add(const Certificate& certificate, LogBase& log);
    [[nodiscard]] bool remove(const Certificate& certificate, LogBase& log);

private:
    bool beginChange(FileChangeLock& lock, LogBase& log);
    bool load(LogBase& log);
    bool save(LogBase& log);
    void describe(LogBase& log);
    CertificateIndex::List::iterator find(const Certificate& certificate);

    CertificateIndex::List m_certificates;
    XString m_path;       // empty for a store in memory
    StringBuffer m_text;  // what was written last; empty when the file is another's
    bool m_readOnly = false;
};

}  // namespace quarvel
