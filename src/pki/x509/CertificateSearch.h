#pragma once

#include "pki/x509/CertificateIndex.h"

namespace quarvel {

// Looks through the certificates of a store by what people know of them. Each search gives the first one that fits, or
// none. Names are compared as getSubjectDN and getIssuerDN write them; serial numbers are in hexadecimal, thumbprints
// too, with or without blanks.
class CertificateSearch {
public:
    explicit CertificateSearch(const CertificateIndex::List& certificates) : m_all(certificates) {}

    Ref<Certificate> findCertByCnAndKeyId(TextView commonName, std::span<const uint8_t> subjectKeyId,
                                          bool acceptSelfIssued, LogBase& log) const;
    // The MD5 or SHA-1 of the certificate
    Ref<Certificate> msFindCertByHash(std::span<const uint8_t> hash, LogBase& log) const;
    Ref<Certificate> findCertBySha1Thumbprint(TextView hexadecimal, LogBase& log) const;
    Ref<Certificate> findCertBySubjectKeyId(TextView base64, bool preferSelfSigned, LogBase& log) const;
    Ref<Certificate> findCertBySerial(TextView serial) const;  // exactly, in lower case
    // The issuer by his common name, or by his whole name.
    Ref<Certificate> findCertBySerialAndIssuerCN(TextView serial, TextView issuer, LogBase& log) const;
    Ref<Certificate> findCertBySerialAndIssuerDN(TextView serial, TextView issuer, LogBase& log) const;
    Ref<Certificate> msFindIssuer(const Certificate& subject, LogBase& log) const;

    // Expired means: not valid today. A certificate that says what it is for may have to name mail among that.
    enum Validity { valid, expired };
    Ref<Certificate> findCertByRfc822Name(TextView address, Validity validity, bool forMail, LogBase& log) const;
    // By "CN", "E", "O" … or, with "DN", by any piece of the name.
    Ref<Certificate> findCertBySubjectPart(TextView part, TextView value, Validity validity, bool forMail,
                                           LogBase& log) const;
    // These take a valid one where there is any.
    Ref<Certificate> findCertBySubjectPartAnyValidity(TextView part, TextView value, LogBase& log) const;
    Ref<Certificate> findCertByCommonName(TextView name, LogBase& log) const;
    Ref<Certificate> findCertByEmail(TextView address, LogBase& log) const;
    Ref<Certificate> findCertBySubject(TextView value, LogBase& log) const;  // by whichever part of the name
    Ref<Certificate> findCertForSecureEmail(TextView address, LogBase& log) const;

    // The certificates with an address that may be used for mail, by their number among these. The count is of those
    // before it, or of all when there is none.
    Ref<Certificate> getNthEmailCert(uint32_t index, uint32_t& count, LogBase& log) const;

private:
    template <class Fits>
    Ref<Certificate> first(Fits fits) const;

    const CertificateIndex::List& m_all;
};

}  // namespace quarvel
