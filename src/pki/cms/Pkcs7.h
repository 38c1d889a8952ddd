#pragma once

#include <memory>
#include <vector>

#include "io/DataSource.h"
#include "pki/cms/AlgorithmIdentifier.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class Pkcs7;
class _clsCades;

// Who signed, and how, as the message says it.
struct SignerInfo {
    // The certificate is named by its issuer and serial number, or by its key identifier (base64).
    StringBuffer serialNumber, issuerCN, issuerDN;
    StringBuffer subjectKeyId;
    std::string issuerKey;  // of the issuer's name, as a CertificateIndex has it

    StringBuffer digestOid, signatureOid;
    DataBuffer signature;
    // Of RSASSA-PSS, as they were sent; what is missing means SHA-1 and 20 bytes.
    StringBuffer pssHashOid, pssMaskGenOid, pssMaskGenHashOid;
    int pssSaltLength = 20;

    // The attributes as the DER of a SET, in the order in which they came; empty when there are none. The signed ones
    // are what the signature is about.
    DataBuffer signedAttributes, unsignedAttributes;
    // Read from the signed ones
    StringBuffer contentType, signingTime;
    DataBuffer messageDigest;
};

struct Pkcs7_SignedData {
    StringBuffer contentTypeOid;
    DataBuffer content;  // empty when it travels beside the message
    bool hasContent = false;
    bool constructedContent = false;  // it came in pieces
    // When the content is a TSTInfo: the digest that was stamped
    DataBuffer timestampImprint;
    int imprintHashId = 0;

    std::vector<AlgorithmIdentifier> digestAlgorithms;
    std::vector<SignerInfo> signers;
    // What came with the message, and behind it the caller's store.
    Ref<SystemCerts> store = makeRef<SystemCerts>();

    // What the last check found: the certificates of those whose signature is good, and the time that each says, as
    // YYMMDDhhmmssZ or empty. After a failed check: of all who could be found.
    struct CheckedSigner {
        Ref<Certificate> certificate;
        StringBuffer signingTime;
        bool isGood = false;
    };
    std::vector<CheckedSigner> checkedSigners;
    std::unique_ptr<Pkcs7> timestampToken;  // the one that was checked last
};

struct IssuerAndSerialNumber {
    StringBuffer serialNumber;  // hexadecimal, an even count of digits
    StringBuffer commonName;
    StringBuffer distinguishedName;
    std::string issuerKey;
};

// One for whom the content's key was encrypted, with his RSA key.
struct RecipientInfo {
    IssuerAndSerialNumber issuerAndSerial;
    StringBuffer subjectKeyId;  // base64; then there is no issuer
    AlgorithmIdentifier keyEncryption;
    DataBuffer encryptedKey;
};

struct Pkcs7_EnvelopedData {
    std::vector<RecipientInfo> recipients;
    AlgorithmIdentifier contentEncryption;
    DataBuffer encryptedContent;
};

// One CMS message (RFC 5652), or PKCS #7 as it was called: what S/MIME, PDF files, time stamps and key stores hold.
//
//     Pkcs7 message;
//     if (message.loadPkcs7Der(der, Pkcs7::signedDataType, &store, log))
//         ok = message.verifyOpaqueSignature(content, options, io, log);
//
// One call at a time uses it. Certificates that come with signed data serve this message alone: its check, and the
// chains of its signers. They never join the caller's store.
class Pkcs7 {
public:
    using Bytes = std::span<const uint8_t>;
    enum ContentType : int {
        noType = 0,
        dataType = 1,
        signedDataType = 2,
        envelopedDataType = 3,
        signedAndEnvelopedDataType = 4,  // these two are known by name, and refused
        digestedDataType = 5,
        encryptedDataType = 6
    };

    // What is found goes to the log's JSON data, below this path.
    explicit Pkcs7(TextView jsonPath = "pkcs7.verify.") : m_jsonPath(jsonPath) {}

    // Replaces the message; a failure leaves it empty. Content that lacks its outer structure is taken for the given
    // type. The store is where certificates are looked for that the message doesn't bring.
    bool loadPkcs7Der(Bytes der, ContentType bareType, SystemCerts* store, LogBase& log);
    bool loadPkcs7Der(const DataBuffer& der, ContentType bareType, SystemCerts* store, LogBase& log) {
        return loadPkcs7Der(der.bytes(), bareType, store, log);
    }
    // From a part of a tree, which gives its contents away. The password opens encrypted data at once; a null text is
    // no password. Certificates are left alone.
    bool loadPkcs7Asn(Asn1& contentInfo, TextView password, LogBase& log);

    ContentType contentType() const { return m_type; }
    void logPkcs7Type(LogBase& log) const;
    void clearContent();

    // The content of data, and of encrypted data in the clear. The output is replaced.
    bool getData(DataBuffer& out, LogBase& log) const;
    // The same without a copy; also of signed data.
    void takeContent(DataBuffer& out);

    // Anybody gets a time stamp for any data, and one that has any in its number: its authority has signed neither.
    bool isTimestamp() const { return m_signed && m_signed->contentTypeOid.equals(CmsOid::tstInfo); }

    // None for other types
    const Pkcs7_SignedData* signedData() const { return m_signed.get(); }
    const Pkcs7_EnvelopedData* envelopedData() const { return m_enveloped.get(); }

    // Checking signatures. True when there is a signer whose signature is good, and the content is what was signed.
    // Whether to trust him is another question: his chain is built by store().
    //
    // The content comes out whatever the verdict.
    bool verifyOpaqueSignature(DataBuffer& content, const _clsCades& options, const _qvIoParams& io, LogBase& log);
    bool verifyDetachedSignature(_qvDataSource& content, const _clsCades& options, const _qvIoParams& io, LogBase& log);
    Ref<SystemCerts> store() const { return m_signed ? m_signed->store : nullptr; }
    // What the last check found
    int getNumSignerCerts() const { return m_signed ? int(m_signed->checkedSigners.size()) : 0; }
    Ref<Certificate> getSignerCert(int index) const;
    bool getSignerSigningTime(int index, StringBuffer& out) const;
    const Pkcs7* timestampToken() const { return m_signed ? m_signed->timestampToken.get() : nullptr; }

    // Opening enveloped data. The output is replaced.
    // With a private key that the caller has: as the recipient with that certificate; when there is none, as whoever it
    // fits, the last one first. A keeper is the certificate whose provider has the key instead.
    bool unEnvelope2(TextView serialNumber, TextView issuerCN, const DataBuffer& privateKeyDer, DataBuffer& out,
                     LogBase& log, const Certificate* keeper = nullptr);
    // With the first key that the store has for one of the recipients; tells whose certificate it was, or that the key
    // is there and can't leave its place.
    bool unEnvelopeEncrypted(SystemCerts& store, DataBuffer& out, DataBuffer& certificateDer, bool& notExportable,
                             LogBase& log);

private:
    bool loadContent(Asn1& content, TextView password, LogBase& log);
    bool extractCerts(Bytes der, SystemCerts* store, LogBase& log);

    StringBuffer m_jsonPath;
    ContentType m_type = noType;
    DataBuffer m_data;
    std::unique_ptr<Pkcs7_SignedData> m_signed;
    std::unique_ptr<Pkcs7_EnvelopedData> m_enveloped;
};

}  // namespace quarvel
