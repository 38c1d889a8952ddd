#include "core/LogBase.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsMessages.h"
#include "pki/x509/X509.h"

namespace quarvel {

// Certificate

bool TlsCertificates::read(ByteReader in, TlsVersion version, LogBase& log) {
    const bool tls13 = version == TlsVersion::tls13;
    ByteReader context;
    uint32_t size;
    if (in.left() < (tls13 ? 4u : 3u)) return fail(log, "Zero-length Certificate message");
    if (tls13 && !in.prefixed8(context)) return fail(log, "Invalid Certificate handshake message.");
    if (!in.u24(size) || size != in.left()) {
        log.LogDataLong("msgLen", int64_t(in.left()));
        return fail(log, "Total certificate message length is incorrect.");
    }
    while (!in.atEnd()) {
        ByteReader der, extensions;
        if (in.left() < 3) return fail(log, "Certificate message too short (1)");
        if (!in.prefixed24(der)) return fail(log, "Certificate message too short (2)");
        const Ref<const QuarvelX509> certificate = QuarvelX509::createFromDer(der.rest(), log);
        if (!certificate) return false;
        if (certificates.empty() || !certificate->isExpired(log)) {
            certificates.push_back(certificate);
        } else {
            log.LogInfo("This root or intermediate root certificate is expired...");
            log.LogInfo("It may be that a newer (non-expired) certificate is already installed on the local system.");
            log.LogInfo("Quarvel will try to find and use it.");
        }
        if (tls13 && in.left() < 2) return fail(log, "Certificate message too short (3)");
        if (tls13 && !in.prefixed16(extensions)) return fail(log, "Certificate message too short (4)");
    }
    logTls(log, "numCertificates", int64_t(certificates.size()));
    if (certificates.empty()) log.LogInfo("Warning, no certificates were received!");
    return true;
}

// CertificateRequest

namespace {

bool tooShort(int where, LogBase& log) {
    log.LogDataLong("tooShortLoc", where);
    return fail(log, "CertificateRequest message too short");
}

// What a server asks for, where programs look for it: in the structured results of the call.
void noteAsked(TextView list, size_t index, TextView value, LogBase& log) {
    StringBuffer path;
    path.append("tls.certificateRequest.");
    path.append(list);
    path.append("[");
    path.appendInt(int(index));
    path.append("]");
    log.updateLastJsonData(path, value);
}

template <size_t count>
void appendNameOrNumber(const char* const (&names)[count], uint8_t number, StringBuffer& out) {
    if (number < count)
        out.append(names[number]);
    else
        out.appendInt(number);
}

StringBuffer certificateTypeName(uint8_t type) {
    static constexpr const char* names[] = {"0", "RSA Sign", "DSS Sign", "RSA Fixed DH", "DSS Fixed DH"};
    StringBuffer out;
    if (type == 64)
        out.append("ECDSA Sign");
    else
        appendNameOrNumber(names, type, out);
    return out;
}

StringBuffer schemeName(const TlsSignatureScheme& scheme) {
    static constexpr const char* signatures[] = {"anonymous", "rsa", "dsa", "ecdsa"};
    static constexpr const char* hashes[] = {"none", "md5", "sha1", "sha224", "sha256", "sha384", "sha512"};
    StringBuffer out;
    appendNameOrNumber(signatures, scheme.signature, out);
    out.append(",");
    appendNameOrNumber(hashes, scheme.hash, out);
    return out;
}

}  // namespace

bool TlsCertificateRequest::read(ByteReader in, TlsVersion version, LogBase& log) {
    if (in.left() < 3) return fail(log, "Invalid CertificateRequest message");
    ByteReader field;
    if (version == TlsVersion::tls13) {
        // The extensions would help to choose a certificate; none is ever sent in TLS 1.3.
        if (!in.prefixed8(field)) return tooShort(111, log);
        context.append(field.rest());
        return in.prefixed16(field) || tooShort(112, log);
    }
    if (!in.prefixed8(field)) return tooShort(1, log);
    for (uint8_t type; field.u8(type);) {
        noteAsked("allowedCertTypes", certificateTypes.size(), certificateTypeName(type), log);
        certificateTypes.push_back(type);
    }
    if (in.left() < 2) return tooShort(22, log);
    if (version == TlsVersion::tls12) {
        if (!in.prefixed16(field) || in.atEnd()) return tooShort(23, log);
        for (TlsSignatureScheme scheme; field.u8(scheme.hash) && field.u8(scheme.signature);) {
            noteAsked("serverSupportedSigAlgs", schemes.size(), schemeName(scheme), log);
            schemes.push_back(scheme);
        }
    }
    return readNames(in, log);
}

bool TlsCertificateRequest::readNames(ByteReader& in, LogBase& log) {
    uint16_t size;
    if (!in.u16(size)) return tooShort(2, log);
    if (size != in.left()) {
        log.LogDataLong("totalLen", size);
        log.LogDataLong("msgLen", int64_t(in.left()));
        return tooShort(3, log);
    }
    while (!in.atEnd()) {
        ByteReader der;
        if (in.left() < 2) return tooShort(4, log);
        if (!in.prefixed16(der)) return tooShort(5, log);
        DistinguishedName name;
        if (!name.loadDer(der.rest(), log)) return fail(log, "Invalid DistinguishedName DER");
        StringBuffer text;
        name.toDnString(text, log);
        logTls(log, "DistinguishedName", text);
        noteAsked("acceptableCertAuthDNs", authorities.size(), text, log);
        authorities.push_back(std::move(text));
    }
    logTls(log, "NumDistinguishedNames", int64_t(authorities.size()));
    return true;
}

}  // namespace quarvel
