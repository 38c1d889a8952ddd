#include "pki/api/Csr.h"

#include "core/DataBuffer.h"
#include "core/MethodFrame.h"
#include "crypto/asn1/PemBlocks.h"
#include "pki/api/PrivateKey.h"
#include "pki/x509/CertRequest.h"

namespace quarvel {

void ClsCsr::get_SubjectDN(XString& out) const {
    CritSecExitor lock(*this);
    out.copyFromX(m_subject);
}

void ClsCsr::put_SubjectDN(const XString& name) {
    CritSecExitor lock(*this);
    m_subject.copyFromX(name);
}

bool ClsCsr::CreateCsrPem(ClsPrivateKey& key, XString& out) {
    MethodFrame frame(*this, "CreateCsrPem");
    _qvPublicKey copy;
    out.clear();
    const bool ok = key.copyPrivateKeyTo(copy, frame.log()) && createCertRequest(m_subject, copy, m_der, frame.log());
    if (ok) writePemBlock("CERTIFICATE REQUEST", m_der.bytes(), out.getUtf8SbRw());
    return frame.finish(ok);
}

bool ClsCsr::LoadCsrPem(const XString& text) {
    MethodFrame frame(*this, "LoadCsrPem");
    PemCoder pem(text);
    DistinguishedName subject;
    m_der.clear();
    m_subject.clear();
    while (pem.next(frame.log()) && !pem.label.endsWith("CERTIFICATE REQUEST")) continue;
    if (!pem.label.endsWith("CERTIFICATE REQUEST") || pem.isDamaged())
        return frame.finish(fail(frame.log(), "The text holds no certificate request."));
    if (!getCertRequestSubject(pem.der.bytes(), subject, frame.log())) return frame.finish(false);
    m_der.takeDb(pem.der);
    return frame.finish(subject.toDnString(m_subject.getUtf8SbRw(), frame.log()));
}

bool ClsCsr::VerifyCsr() {
    MethodFrame frame(*this, "VerifyCsr");
    if (m_der.isEmpty()) return frame.finish(fail(frame.log(), "No certificate request has been loaded."));
    return frame.finish(verifyCertRequest(m_der.bytes(), frame.log()));
}

}  // namespace quarvel
