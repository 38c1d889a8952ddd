#include "pki/x509/TrustedRootList.h"

#include <mutex>

#include "core/LogBase.h"
#include "crypto/asn1/PemBlocks.h"
#include "platform/RootCertificates.h"

namespace quarvel {

namespace {

struct TrustedRootList {
    std::mutex lock;
    CertificateIndex roots;
};

// Never destroyed: a task may still look here while the process ends.
TrustedRootList& trustedRoots() {
    static auto& list = *new TrustedRootList;
    return list;
}

const CertificateIndex& readSystemRoots() {
    auto& roots = *new CertificateIndex;
    const std::string text = platform::rootCertificates();
    LogNull log;
    for (PemCoder pem(text); pem.next(log);)
        if (auto root = Certificate::createFromDer(pem.der.bytes(), log)) roots.add(std::move(root));
    return roots;
}

}  // namespace

Guarded<TrustedRootSettings>& trustedRootSettings() {
    static auto& settings = *new Guarded<TrustedRootSettings>;
    return settings;
}

void addTrustedRoot(Ref<Certificate> root, LogBase&) {
    std::lock_guard lock(trustedRoots().lock);
    trustedRoots().roots.add(std::move(root));
}

bool isTrustedRoot(const QuarvelX509& x509) {
    std::lock_guard lock(trustedRoots().lock);
    return trustedRoots().roots.contains(x509);
}

void findTrustedRoots(CertificateIndex::Key key, const std::string& value, CertificateIndex::List& out) {
    std::lock_guard lock(trustedRoots().lock);
    trustedRoots().roots.find(key, value, out);
}

bool findTrustedRootByDn(TextView name, DataBuffer& out) {
    LogNull log;
    StringBuffer key;
    CertificateIndex::List found;
    out.clear();
    if (dnNormalize(name, key, log)) findTrustedRoots(CertificateIndex::Key::subject, std::string(key.view()), found);
    return !found.empty() && found.front()->getDer(out);
}

const CertificateIndex& systemRoots(LogBase& log) {
    static const CertificateIndex& roots = readSystemRoots();
    if (roots.all().empty()) {
        log.LogInfo("The system has no root certificates. Install the package that brings them.");
        log.LogData("package", platform::rootCertificatesPackage);
    }
    return roots;
}

}  // namespace quarvel
