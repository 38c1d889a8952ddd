/*
 * Picks a certificate out of a list, or reads one text out of a single certificate, by a part name
 * that callers spell freely. The entry points first pass that name through partName, because the
 * later substring tests are written in lower case. readPart then maps the name to a getter, and
 * matches compares what it yields with the wanted value. findCert takes the first match in list
 * order, but hands over to findWithKey when the name is empty or contains "privatekey".
 */
#include "pki/x509/CertificateChoice.h"

namespace quarvel {

namespace {

StringBuffer partName(TextView part) {
    StringBuffer name(part);
    name.trim();
    name.toLowerCase();
    return name;
}

bool readPart(const Certificate& certificate, const StringBuffer& part, XString& out, LogBase& log) {
    // These are substring tests, so their order matters: "subjectdn_withtags" also contains
    // "subjectdn" and has to be asked for first.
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
            // Held back instead of returned, so that a later certificate with a key can still be
            // chosen; the end of the function falls back to it.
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

bool matches(const Certificate& certificate, const StringBuffer& part, TextView value, LogBase& log) {
    XString text;
    if (!readPart(certificate, part, text, log)) return false;
    log.LogDataX("checking", text);
    // Repeats the order of the tests in readPart, so that it holds just when the text is a bare
    // serial number. Both sides then go through serialKey, by which "00FF" matches "ff".
    const bool isSerial = part.contains("serial") && !part.contains("subjectdn") && !part.contains("issuercn");
    return isSerial ? CertificateIndex::serialKey(text) == CertificateIndex::serialKey(value) : text.equalsUtf8(value);
}

}  // namespace

bool getCertificatePart(const Certificate& certificate, TextView part, XString& out, LogBase& log) {
    return readPart(certificate, partName(part), out, log);
}

bool matchesCertificatePart(const Certificate& certificate, TextView part, TextView value, LogBase& log) {
    return matches(certificate, partName(part), value, log);
}

Ref<Certificate> findCert(const CertificateIndex::List& certificates, TextView part, TextView value, LogBase& log) {
    LogContextExitor context(log, "findCert");
    const StringBuffer wanted = partName(part);
    log.LogDataSb("sbPart", wanted);
    log.LogData("sbPartValue", value);
    Ref<Certificate> found;
    // On this way the value is not looked at, only logged.
    if (wanted.isEmpty() || wanted.contains("privatekey")) {
        found = findWithKey(certificates, log);
    } else {
        for (const auto& certificate : certificates) {
            if (!matches(*certificate, wanted, value, log)) continue;
            found = certificate;
            break;
        }
    }
    if (!found) log.LogError("Not found.");
    return found;
}

}  // namespace quarvel
