#pragma once

#include <string_view>
#include <vector>

#include "core/Ref.h"
#include "io/SysTime.h"
#include "pki/x509/DistinguishedName.h"

namespace quarvel {

class DerReader;

// What a certificate says. It is read once and never changes, so threads share it without a lock, and the bytes that it
// was read from are kept as they came.
class QuarvelX509 final : public RefCountedObject {
public:
    using Bytes = std::span<const uint8_t>;

    // None when this is no certificate. What follows it is left alone.
    static Ref<const QuarvelX509> createFromDer(Bytes der, LogBase& log);

    Bytes der() const { return m_der.bytes(); }
    void getCertDer(DataBuffer& out) const { out.append(der()); }  // appends

    const DistinguishedName& subject() const { return m_subject; }
    const DistinguishedName& issuer() const { return m_issuer; }
    // The number's bytes as they stand, in upper-case hexadecimal: "00F312".
    void getSerialNumber(StringBuffer& out) const;
    Bytes serialNumber() const { return m_serial; }
    // An authority that changes its key also issues certificates to itself: of those only the roots are self-signed.
    bool isIssuerSelf() const { return m_selfIssued; }
    bool isSelfSigned() const;

    const FileTime64& validFrom() const { return m_validFrom; }
    const FileTime64& validTo() const { return m_validTo; }
    bool isExpired(LogBase& log) const;  // also before its first day

    // The RSAPublicKey of an RSA key, else the whole SubjectPublicKeyInfo.
    bool x509_getPublicKey(DataBuffer& out, LogBase& log) const;
    Bytes subjectPublicKeyInfo() const { return m_publicKeyInfo; }
    Bytes publicKeyBits() const;  // the key alone: what OCSP hashes
    bool getSpkiFingerprint(TextView hashName, TextView encoding, StringBuffer& out, LogBase& log) const;
    // "sha256, base64, fingerprint, fingerprint …": whether one of them is this key's.
    bool matchesPinSet(TextView pinSet, LogBase& log) const;

    // Base64; false when absent.
    bool getSubjectKeyIdentifier(StringBuffer& out, LogBase& log) const;
    bool getAuthorityKeyIdentifier(StringBuffer& out, LogBase& log) const;

    // Who issued it: the candidate has the right name, and no key identifier speaks against it. Only the signature
    // proves it, and only an authority may issue anything.
    bool isIssuedBy(const QuarvelX509& candidate, LogBase& log) const;
    bool verifyCertSignature(const QuarvelX509& issuer, LogBase& log) const;
    // By its basic constraints. A version 1 certificate has none, and is an authority only as a trusted root.
    bool isCa(bool isTrustedRoot = false) const;
    // How many authorities may stand between this one and the last certificate; -1: any number.
    int pathLength() const { return m_pathLength; }
    int signatureHashId() const;  // 0 where the algorithm has no digest of its own, as Ed25519

    // For a DNS name or an IP address, by the subject alternative names; by the common name only when there are none.
    bool matchesHost(TextView host, LogBase& log) const;

    enum class NameKind : uint8_t { other, email, dns, x400, directory, ediParty, uri, address, registeredId };
    struct AlternativeName {
        NameKind kind;
        std::string_view value;  // the bytes as they stand; four or sixteen of an address
    };
    const std::vector<AlternativeName>& alternativeNames() const { return m_alternativeNames; }

    // The content of an extension, by its dotted identifier; null data when it has none.
    Bytes extension(TextView oid) const;
    bool hasKeyUsage(int bit) const;  // true without that extension
    bool hasExtendedKeyUsage(TextView oid) const;
    // One that only those may pass over who know what it says.
    bool hasUnknownCriticalExtension() const { return m_hasUnknownCritical; }

private:
    struct Extension {
        std::string_view oid;  // its octets
        Bytes value;
    };
    QuarvelX509() = default;
    bool load(LogBase& log);
    bool readNames(DerReader& in, LogBase& log);
    bool readExtensions(DerReader list);
    void readBasicConstraints();
    void readAlternativeNames();

    // All of these point into the first one.
    DataBuffer m_der;
    Bytes m_signedPart, m_serial, m_publicKeyInfo, m_signatureAlgorithm, m_signature;
    std::vector<Extension> m_extensions;
    std::vector<AlternativeName> m_alternativeNames;

    DistinguishedName m_subject, m_issuer;
    FileTime64 m_validFrom, m_validTo;
    int m_version = 1;
    int m_pathLength = -1;
    bool m_isCa = false;
    bool m_selfIssued = false;
    bool m_hasUnknownCritical = false;
};

}  // namespace quarvel
