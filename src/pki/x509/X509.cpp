#include "pki/x509/X509.h"

#include <algorithm>

#include "core/LogBase.h"
#include "core/PtrArray.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/DerReader.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"
#include "pki/x509/DerText.h"
#include "pki/x509/SignatureAlgorithm.h"

namespace quarvel {

namespace {

constexpr TextView subjectKeyIdOid = "2.5.29.14", keyUsageOid = "2.5.29.15", alternativeNamesOid = "2.5.29.17",
                   basicConstraintsOid = "2.5.29.19", authorityKeyIdOid = "2.5.29.35",
                   extendedKeyUsageOid = "2.5.29.37";
constexpr int keyCertSign = 5;

using Bytes = QuarvelX509::Bytes;

// What is understood here, or asks nothing of who checks a certificate: an extension that is none of these and critical
// forbids the use of its certificate.
constexpr TextView knownExtensions[] = {subjectKeyIdOid,
                                        keyUsageOid,
                                        alternativeNamesOid,
                                        basicConstraintsOid,
                                        authorityKeyIdOid,
                                        extendedKeyUsageOid,
                                        "2.5.29.9",   // attributes of the subject
                                        "2.5.29.18",  // other names of the issuer
                                        "2.5.29.30",  // name constraints
                                        "2.5.29.31",  // where lists of revoked certificates are
                                        "2.5.29.32",  // policies, of which none is asked for
                                        "2.5.29.33",
                                        "2.5.29.36",
                                        "2.5.29.46",
                                        "2.5.29.54",
                                        "1.3.6.1.5.5.7.1.1",  // where to find the issuer and OCSP
                                        "1.3.6.1.5.5.7.1.3",  // statements on qualified certificates
                                        "1.3.6.1.5.5.7.1.11",
                                        "1.3.6.1.5.5.7.48.1.5",    // an OCSP signer that need not be asked about
                                        "2.16.840.1.113730.1.1"};  // the key usage of old

bool isKnownExtension(Bytes oid) {
    StringBuffer dotted;
    return oidToDotted(oid, dotted) &&
           std::ranges::any_of(knownExtensions, [&](TextView known) { return dotted.equals(known); });
}

// The key identifier itself; null data when there is none.
Bytes subjectKeyId(const QuarvelX509& x509) {
    DerElement id;
    return DerReader(x509.extension(subjectKeyIdOid)).next(DerTag::octetString, id) ? id.content : Bytes();
}
Bytes authorityKeyId(const QuarvelX509& x509) {
    DerReader parts;
    DerElement id;
    DerReader(x509.extension(authorityKeyIdOid)).enter(DerTag::sequence, parts);
    return parts.next(DerTag::context(0), id) ? id.content : Bytes();
}

}  // namespace

Ref<const QuarvelX509> QuarvelX509::createFromDer(Bytes der, LogBase& log) {
    const auto x509 = Ref<QuarvelX509>::adopt(new QuarvelX509);
    DerElement certificate;
    if (DerReader(der).next(DerTag::sequence, certificate)) {
        x509->m_der.append(certificate.whole);
        if (x509->load(log)) return x509;
    }
    log.LogError("This is no X.509 certificate.");
    return nullptr;
}

bool QuarvelX509::load(LogBase& log) {
    DerReader parts, body, list;
    DerElement signedPart, algorithm, innerAlgorithm, signature, version, serial, extensions;
    if (!DerReader(der()).enter(DerTag::sequence, parts) || !parts.next(DerTag::sequence, signedPart) ||
        !parts.next(DerTag::sequence, algorithm) || !parts.next(DerTag::bitString, signature) ||
        signature.content.empty())
        return false;
    m_signedPart = signedPart.whole;
    m_signatureAlgorithm = algorithm.whole;
    m_signature = signature.content.subspan(1);

    body = DerReader(signedPart.content);
    if (body.peek() == DerTag::contextConstructed(0)) {
        DerReader inside;
        if (!body.enter(DerTag::contextConstructed(0), inside) || !inside.next(DerTag::integer, version)) return false;
        if (version.content.size() == 1) m_version = version.content[0] + 1;
    }
    if (!body.next(DerTag::integer, serial) || !body.next(DerTag::sequence, innerAlgorithm) || !readNames(body, log))
        return false;
    m_serial = serial.content;
    // What is signed names the algorithm, too. With two different ones nothing is signed.
    if (!std::ranges::equal(innerAlgorithm.whole, algorithm.whole)) m_signature = {};

    while (!body.atEnd()) {
        if (!body.next(extensions)) return false;
        if (extensions.tag != DerTag::contextConstructed(3)) continue;
        if (!DerReader(extensions.content).enter(DerTag::sequence, list) || !readExtensions(list)) return false;
    }
    readBasicConstraints();
    readAlternativeNames();
    return true;
}

// Issuer, validity, subject and key.
bool QuarvelX509::readNames(DerReader& in, LogBase& log) {
    DerElement issuer, subject, from, to, key;
    DerReader validity;
    if (!in.next(DerTag::sequence, issuer) || !in.enter(DerTag::sequence, validity) || !validity.next(from) ||
        !validity.next(to) || !readDerTime(from, m_validFrom) || !readDerTime(to, m_validTo) ||
        !in.next(DerTag::sequence, subject) || !in.next(DerTag::sequence, key) ||
        !m_issuer.loadDer(issuer.whole, log) || !m_subject.loadDer(subject.whole, log))
        return false;
    m_publicKeyInfo = key.whole;
    m_selfIssued = sameName(m_issuer, m_subject);
    return true;
}

bool QuarvelX509::readExtensions(DerReader list) {
    while (!list.atEnd()) {
        DerReader parts;
        DerElement oid, critical, value;
        if (!list.enter(DerTag::sequence, parts) || !parts.next(DerTag::oid, oid) ||
            !parts.optional(DerTag::boolean, critical) || !parts.next(DerTag::octetString, value))
            return false;
        m_extensions.push_back({oid.text(), value.content});
        if (!critical.content.empty() && critical.content[0] && !isKnownExtension(oid.content))
            m_hasUnknownCritical = true;
    }
    return true;
}

void QuarvelX509::readBasicConstraints() {
    DerReader parts;
    DerElement isCa, length;
    if (!DerReader(extension(basicConstraintsOid)).enter(DerTag::sequence, parts)) return;
    m_isCa = parts.next(DerTag::boolean, isCa) && isCa.content.size() == 1 && isCa.content[0];
    if (parts.next(DerTag::integer, length)) m_pathLength = length.content.size() == 1 ? length.content[0] : 255;
}

void QuarvelX509::readAlternativeNames() {
    DerReader names;
    DerElement name;
    DerReader(extension(alternativeNamesOid)).enter(DerTag::sequence, names);
    while (names.next(name))
        if ((name.tag & 0xC0) == 0x80 && (name.tag & 0x1F) <= int(NameKind::registeredId))
            m_alternativeNames.push_back({NameKind(name.tag & 0x1F), name.text()});
}

void QuarvelX509::getSerialNumber(StringBuffer& out) const {
    out.appendHexBytes(m_serial.data(), m_serial.size(), false);
}

bool QuarvelX509::isExpired(LogBase&) const {
    FileTime64 now;
    now.setFromCurrentTime();
    return now.unixSeconds < m_validFrom.unixSeconds || now.unixSeconds > m_validTo.unixSeconds;
}

bool QuarvelX509::x509_getPublicKey(DataBuffer& out, LogBase&) const {
    DerReader parts, algorithm;
    DerElement oid;
    StringBuffer type;
    const bool isRsa = DerReader(m_publicKeyInfo).enter(DerTag::sequence, parts) &&
                       parts.enter(DerTag::sequence, algorithm) && algorithm.next(DerTag::oid, oid) &&
                       oidToDotted(oid.content, type) && type.equals("1.2.840.113549.1.1.1");
    return out.append(isRsa ? publicKeyBits() : m_publicKeyInfo);
}

Bytes QuarvelX509::publicKeyBits() const {
    DerReader parts;
    DerElement algorithm, key;
    const bool ok = DerReader(m_publicKeyInfo).enter(DerTag::sequence, parts) &&
                    parts.next(DerTag::sequence, algorithm) && parts.next(DerTag::bitString, key);
    return ok && !key.content.empty() ? key.content.subspan(1) : Bytes();
}

bool QuarvelX509::getSpkiFingerprint(TextView hashName, TextView encoding, StringBuffer& out, LogBase& log) const {
    DataBuffer digest;
    int hashId;
    if (!findHash(hashName, hashId, log)) return false;
    doHashToDb(m_publicKeyInfo.data(), m_publicKeyInfo.size(), digest, hashId);
    return digest.encodeDB(encoding, out);
}

bool QuarvelX509::matchesPinSet(TextView pinSet, LogBase& log) const {
    ExtPtrArraySb parts;
    StringBuffer(pinSet).splitAndTrim(parts, ',', true, false);
    if (parts.getSize() < 3) {
        log.LogError("Not enough strings in the pinset.");
        log.LogData("pinset", pinSet);
        return false;
    }
    const StringBuffer &hashName = *parts.sbAt(0), &encoding = *parts.sbAt(1);
    const bool isHex = encoding.beginsWithNoCase("hex");
    StringBuffer fingerprint;
    if (!getSpkiFingerprint(hashName, encoding, fingerprint, log)) return false;
    if (isHex) fingerprint.toLowerCase();
    for (int i = 2; i < parts.getSize(); ++i) {
        StringBuffer& pin = *parts.sbAt(i);
        if (isHex) pin.toLowerCase();
        if (pin.equals(fingerprint)) return true;
    }
    log.LogError("No SPKI pinning match found.");
    log.LogDataSb("server_spki_fingerprint", fingerprint);
    return false;
}

bool QuarvelX509::getSubjectKeyIdentifier(StringBuffer& out, LogBase&) const {
    const Bytes id = subjectKeyId(*this);
    return id.data() && out.appendBase64(id.data(), id.size());
}

bool QuarvelX509::getAuthorityKeyIdentifier(StringBuffer& out, LogBase&) const {
    const Bytes id = authorityKeyId(*this);
    return id.data() && out.appendBase64(id.data(), id.size());
}

bool QuarvelX509::isIssuedBy(const QuarvelX509& candidate, LogBase&) const {
    if (!sameName(m_issuer, candidate.m_subject)) return false;
    const Bytes wanted = authorityKeyId(*this), id = subjectKeyId(candidate);
    return !wanted.data() || !id.data() || std::ranges::equal(wanted, id);
}

bool QuarvelX509::isSelfSigned() const {
    LogNull log;
    return m_selfIssued && isIssuedBy(*this, log);
}

bool QuarvelX509::verifyCertSignature(const QuarvelX509& issuer, LogBase& log) const {
    LogContextExitor context(log, "verifyCertSignature");
    SignatureAlgorithm algorithm;
    _qvPublicKey key;
    return !m_signature.empty() && algorithm.load(m_signatureAlgorithm) &&
           key.loadAnyDer(issuer.m_publicKeyInfo, log) && algorithm.verify(m_signedPart, m_signature, key, log);
}

int QuarvelX509::signatureHashId() const {
    SignatureAlgorithm algorithm;
    algorithm.load(m_signatureAlgorithm);
    return algorithm.hashId;
}

bool QuarvelX509::isCa(bool isTrustedRoot) const {
    if (m_version < 3) return isTrustedRoot;
    return m_isCa && hasKeyUsage(keyCertSign);
}

Bytes QuarvelX509::extension(TextView oid) const {
    DataBuffer octets;
    if (!oidFromDotted(oid, octets)) return {};
    const auto found = std::ranges::find_if(m_extensions, [&](auto& each) { return each.oid == octets.text(); });
    return found == m_extensions.end() ? Bytes() : found->value;
}

bool QuarvelX509::hasKeyUsage(int bit) const {
    const Bytes usage = extension(keyUsageOid);
    DerElement bits;
    if (!usage.data()) return true;
    const size_t octet = size_t(bit) / 8 + 1;  // behind the count of unused bits
    return DerReader(usage).next(DerTag::bitString, bits) && octet < bits.content.size() &&
           bits.content[octet] & (0x80 >> bit % 8);
}

bool QuarvelX509::hasExtendedKeyUsage(TextView oid) const {
    DataBuffer wanted;
    DerReader usages;
    DerElement usage;
    if (!oidFromDotted(oid, wanted)) return false;
    DerReader(extension(extendedKeyUsageOid)).enter(DerTag::sequence, usages);
    while (usages.next(DerTag::oid, usage))
        if (usage.text() == wanted.text()) return true;
    return false;
}

}  // namespace quarvel
