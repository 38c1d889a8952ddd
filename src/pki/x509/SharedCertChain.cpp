#include "pki/x509/SharedCertChain.h"

#include "core/LogBase.h"

namespace quarvel {

Ref<Certificate> SharedCertChain::getCertificate(int index) const {
    return index >= 0 && index < getNumCerts() ? m_certs[size_t(index)] : nullptr;
}

bool SharedCertChain::getCertDer(int index, DataBuffer& out, LogBase&) const {
    const auto certificate = getCertificate(index);
    return certificate && certificate->getDer(out);
}

bool SharedCertChain::getPrivateKeyDer(int index, DataBuffer& out, int& keyType, LogBase& log) const {
    const auto certificate = getCertificate(index);
    int bits = 0;
    keyType = certificate ? certificate->getPublicKeyType(bits, log) : 0;
    return certificate && certificate->getPrivateKeyDer(out, nullptr, log);
}

namespace {

struct Description {
    XString commonName, subject, serial;

    Description(const Certificate& certificate, LogBase& log) {
        certificate.getSubjectPart("CN", commonName, log);
        certificate.getSubjectDN(subject, log);
        certificate.getSerialNumber(serial, log);
    }
};

}  // namespace

void SharedCertChain::logCertChain(LogBase& log) const {
    LogContextExitor context(log, "certChain");
    if (m_certs.empty()) log.LogInfo("The certificate chain is empty.");
    for (const auto& certificate : m_certs) {
        LogContextExitor each(log, "certificate");
        const Description description(*certificate, log);
        log.LogDataX("subject", description.subject);
        log.LogDataX("serial", description.serial);
    }
}

void SharedCertChain::logCertChainJson(TextView path, LogBase& log) const {
    for (int i = 0; i < getNumCerts(); ++i) {
        const Description description(*m_certs[size_t(i)], log);
        StringBuffer place(path);
        place.append(".clientCertChain[");
        place.appendInt(i);
        place.appendChar(']');
        log.updateLastJsonDataPrefixed(place, "CN", description.commonName);
        log.updateLastJsonDataPrefixed(place, "subject", description.subject);
        log.updateLastJsonDataPrefixed(place, "serial", description.serial);
    }
}

}  // namespace quarvel
