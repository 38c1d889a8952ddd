#include "pki/cms/LastSignerCerts.h"

#include "pki/cms/Pkcs7.h"

namespace quarvel {

void _clsLastSignerCerts::setLastSigningCertInfo(const Pkcs7& cms, LogBase& log) {
    LogContextExitor context(log, "setLastSigningCertInfo");
    clearLastSigningCertInfo();
    m_store = cms.store();
    log.LogDataLong("numCerts", cms.getNumSignerCerts());
    for (int i = 0; i < cms.getNumSignerCerts(); ++i) {
        Signer signer{cms.getSignerCert(i), {}};
        if (!signer.certificate) continue;
        cms.getSignerSigningTime(i, signer.signingTime);
        m_signers.push_back(std::move(signer));
    }
    const Pkcs7* token = cms.timestampToken();
    if (!token) return;
    m_timestampStore = token->store();
    log.LogDataLong("numTstCerts", token->getNumSignerCerts());
    for (int i = 0; i < token->getNumSignerCerts(); ++i)
        if (Ref<Certificate> certificate = token->getSignerCert(i)) m_timestampCerts.push_back(std::move(certificate));
}

void _clsLastSignerCerts::setLastSigningCert(Ref<Certificate> signer, Ref<SystemCerts> store) {
    clearLastSigningCertInfo();
    m_store = std::move(store);
    m_signers.push_back({std::move(signer), {}});
}

Ref<Certificate> _clsLastSignerCerts::getSignerCertificate(int index) const {
    return size_t(index) < m_signers.size() ? m_signers[index].certificate : nullptr;
}

Ref<Certificate> _clsLastSignerCerts::getTstCert(int index) const {
    return size_t(index) < m_timestampCerts.size() ? m_timestampCerts[index] : nullptr;
}

bool _clsLastSignerCerts::getSignatureSigningTime(int index, QuarvelSysTime& out, LogBase& log) const {
    out.getCurrentGmt();
    log.LogDataLong("index", index);
    if (size_t(index) >= m_signers.size()) return fail(log, "Index out of range.");
    const StringBuffer& time = m_signers[index].signingTime;
    if (time.isEmpty()) return fail(log, "No timestamp included in digital signature.");
    log.LogDataSb("timestamp", time);
    return out.setFromUtcTime12(time);
}

bool _clsLastSignerCerts::hasSignatureSigningTime(int index, LogBase& log) const {
    QuarvelSysTime time;
    bool has = getSignatureSigningTime(index, time, log);
    log.LogDataBool("hasSignatureTimestamp", has);
    return has;
}

}  // namespace quarvel
