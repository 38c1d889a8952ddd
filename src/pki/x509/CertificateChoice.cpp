#include "pki/x509/CertificateChoice.h"

namespace quarvel {

namespace {

// The text by which a certificate is known, as the part says.
bool readPart(const Certificate& certificate, const StringBuffer& part, XString& out, LogBase& log) {
    if (part.contains("subjectdn_withtags")) return certificate.getSubjectDN(out, log);
    if (part.contains("subjectdn")) return certificate.getSubjectDnValues(out, log);
    if (part.contains("issuercn")) {
        XString issuer;
        if (!certificate.getSerialNumber(out, log) || !certificate.getIssuerPart("CN", issuer, log)) return false;
        out.appendUtf8(":");
        return out.appendX(issuer);
    }
    if (part.contains("serial")) return certificate.getSerialNumber(out, log);
    return certificate.getSubjectPart("CN", out, log);
}

Ref<Certificate> findWithKey(const CertificateIndex::List& certificates, LogBase& log) {
    Ref<Certificate> candidate;
    for (const auto& certificate : certificates) {
        if (!certificate->hasPrivateKey(log)) continue;
        XString issuer, subject;
        certificate->getIssuerPart("CN", issuer, log);
        certificate->getSubjectDN(subject, log);
        // Identity cards have one certificate for logins, which comes first, and one for signatures.
        if (!candidate && issuer.beginsWithUtf8("EC de Autentica", false)) {
            log.LogDataX("candidateCert", subject);
            candidate = certificate;
            continue;
        }
        log.LogDataX("chosenCertDN", subject);
        return certificate;
    }
    if (candidate) log.LogInfo("The candidate certificate was chosen.");
    return candidate;
}

}  // namespace

Ref<Certificate> findCert(const CertificateIndex::List& certificates, TextView part, TextView value, LogBase& log) {
    LogContextExitor context(log, "findCert");
    StringBuffer wanted(part);
    wanted.trim();
    wanted.toLowerCase();
    log.LogDataSb("sbPart", wanted);
    log.LogData("sbPartValue", value);
    Ref<Certificate> found;
    if (wanted.isEmpty() || wanted.contains("privatekey")) {
        found = findWithKey(certificates, log);
    } else {
        const bool isSerial =
            wanted.contains("serial") && !wanted.contains("subjectdn") && !wanted.contains("issuercn");
        for (const auto& certificate : certificates) {
            XString text;
            if (!readPart(*certificate, wanted, text, log)) continue;
            log.LogDataX("checking", text);
            if (isSerial ? CertificateIndex::serialKey(text) == CertificateIndex::serialKey(value)
                         : text.equalsUtf8(value)) {
                found = certificate;
                break;
            }
        }
    }
    if (!found) log.LogError("Not found.");
    return found;
}

}  // namespace quarvel
