#include "pki/cms/LastSignerCerts.h"

namespace quarvel {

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
