// PKCS#12 files as a source of certificates and keys for the stores of other objects.

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "pki/keystores/Pkcs12.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

bool SystemCerts::addPfxSource(const DataBuffer& pfx, TextView password, Ref<Certificate>* primary, LogBase& log) {
    LogContextExitor context(log, "addPfxSource");
    Pkcs12 content;
    if (!content.pkcs12FromDb(pfx, password, log)) return false;
    for (const auto& certificate : content.certs()) addCertificate(certificate, log);
    if (primary) *primary = content.getPrimaryCert(log);
    return true;
}

bool SystemCertsHolder::addPfxSourceData(const DataBuffer& pfx, TextView password, LogBase& log) {
    return getSystemCerts()->addPfxSource(pfx, password, nullptr, log);
}

bool SystemCertsHolder::addPfxSourceFile(const XString& path, TextView password, LogBase& log) {
    log.LogDataX("path", path);
    SecretBytes pfx;
    return pfx.loadFileX(path, log) && addPfxSourceData(pfx, password, log);
}

}  // namespace quarvel
