#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/cms/LastSignerCerts.h"

namespace quarvel {

static Ref<Certificate> signerOrFail(const _clsLastSignerCerts& signers, int index, LogBase& log) {
    Ref<Certificate> signer = signers.getSignerCertificate(index);
    if (!signer) {
        log.LogError("Invalid index.");
        log.LogDataLong("index", index);
        log.LogDataLong("num_signer_certs", signers.get_NumSignerCerts());
    }
    return signer;
}

Ref<ClsCert> _clsLastSignerCerts::getSignerCert(int index, LogBase& log) const {
    LogContextExitor context(log, "getSignerCert");
    Ref<Certificate> signer = signerOrFail(*this, index, log);
    auto cert = signer ? ClsCert::createFromCert(signer, log) : nullptr;
    if (cert) cert->setSystemCerts(m_store);
    return cert;
}

bool _clsLastSignerCerts::getSignerCert2(int index, ClsCert& out, LogBase& log) const {
    LogContextExitor context(log, "getSignerCert2");
    Ref<Certificate> signer = signerOrFail(*this, index, log);
    return signer && out.injectCert(signer, log);
}

Ref<ClsCertChain> _clsLastSignerCerts::getSignerCertChain(int index, LogBase& log) const {
    LogContextExitor context(log, "getSignerCertChain");
    Ref<Certificate> signer = getSignerCertificate(index);
    if (!signer) {
        log.LogError("No signer cert at the given index.");
        return nullptr;
    }
    return ClsCertChain::constructCertChain(signer, m_store, false, true, log);
}

}  // namespace quarvel
