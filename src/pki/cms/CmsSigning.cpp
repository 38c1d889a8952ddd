#include "pki/cms/CmsSigning.h"

#include "core/GlobalSettings.h"
#include "crypto/hash/HashDispatch.h"
#include "pki/cms/AlgorithmIdentifier.h"
#include "pki/cms/AsnParts.h"
#include "pki/cms/Cades.h"
#include "pki/cms/CmsParts.h"
#include "pki/cms/SignedAttributes.h"
#include "pki/cms/SignerKey.h"
#include "pki/cms/Timestamps.h"

namespace quarvel {

namespace {

// One message with all its signers.
class SignedDataWriter {
public:
    SignedDataWriter(const CmsSigning& settings, const _clsCades& options, const _qvIoParams& io, LogBase& log)
        : m_settings(settings), m_options(options), m_io(io), m_log(log) {
        m_how.hashId = settings.hashId;
        m_how.pss = settings.pss;
        m_how.withNull = !options.policyIsIcpBrasil() && options.getIncludeAlgIdNull(log);
        m_how.plainRsa = log.hasOption("CmsForceSha1Oid");
    }

    bool readContent(_qvDataSource& content) {
        logHashAlg(m_settings.hashId, m_log);
        StringBuffer oid;
        const bool hasName = hashAlgToOid(m_settings.hashId, oid);
        if (!hasName || !hashDataSource(content, m_digest, m_settings.detached ? nullptr : &m_content,
                                        m_settings.hashId, m_io.monitor(), m_log))
            return fail(m_log, "Failed to digest data for PKCS7 signature.");
        m_log.LogDataBool("isDetachedSignature", m_settings.detached);
        if (!m_settings.detached) m_log.LogDataInt64("dataContentSize", int64_t(m_content.getSize()));
        return true;
    }

    bool addSigners(const CertificateIndex::List& signers) {
        int count = 0;
        bool ok = true;
        for (const auto& certificate : signers) {
            if (!certificate) continue;
            ++count;
            // The others are tried all the same, so that the log names everybody who fails.
            ok &= addSigner(*certificate);
        }
        if (!count) return fail(m_log, "No signing certificates.");
        return ok || fail(m_log, "Failed to create one or more SignerInfos...");
    }

    void addCertificates(const CertificateIndex::List& signers, SystemCerts& store) {
        int count = 0;
        bool embedChain = m_settings.embedChain;
        for (const auto& signer : signers) {
            if (!signer || isAdded(*signer)) continue;
            if (signer->isSelfSigned()) {
                m_log.LogInfo("This is a self-signed certificate...");
                count += addCertificate(*signer, "AddingCertWithSerialNumber", "addingCert");
                embedChain = false;
            } else if (!embedChain) {
                m_log.LogInfo("Not embedding certificate chain..");
                count += addCertificate(*signer, "AddingCertWithSerialNumber", "addingCert");
            } else {
                count += addChain(signer, store);
            }
        }
        for (const auto& extra : m_options.extraCertificates)
            if (extra && !isAdded(*extra))
                count += addCertificate(*extra, "addingOcspCertWithSerialNumber", "addingOcspCert");
        m_log.LogDataLong("numCertsAdded", count);
    }

    void write(DataBuffer& out) {
        const bool digestData = m_options.getDigestData();
        auto signedData = Asn1::newSequence();
        signedData->appendPart(Asn1::newInteger(digestData ? 3 : 1));
        auto algorithms = Asn1::newSet();
        algorithms->appendPart(digestAlgorithm());
        signedData->appendPart(std::move(algorithms));
        auto content = Asn1::newSequence();
        content->appendPart(Asn1::newOid(digestData ? "1.2.840.113549.1.7.5" : "1.2.840.113549.1.7.1"));
        if (!m_settings.detached) content->appendPart(takeContent());
        signedData->appendPart(std::move(content));
        if (!m_certificates.isEmpty())
            signedData->appendPart(createEncoded(Asn1::Class::contextSpecific, 0, m_certificates));
        signedData->appendPart(createEncoded(Asn1::Class::universal, Asn1::Tag::set, m_signerInfos));
        createContentInfo("1.2.840.113549.1.7.2", std::move(signedData))->EncodeToDer(out, m_log);
    }

private:
    Asn1::Node digestAlgorithm() const {
        AlgorithmIdentifier algorithm;
        algorithm.setHashOid(m_settings.hashId);
        return algorithm.hashAlgIdToAsn(m_how.withNull);
    }

    bool addSigner(const Certificate& certificate) {
        SignerKey key(certificate);
        if (!key.find(m_log)) {
            XString subject;
            certificate.getSubjectDN(subject, m_log);
            m_log.LogDataX("CertDN", subject);
            return false;
        }
        auto info = Asn1::newSequence();
        info->appendPart(Asn1::newInteger(1));
        if (!info->appendPart(createIssuerAndSerial(certificate, m_log)))
            return fail(m_log, "Failed to create IssuerAndSerial ASN.1");
        info->appendPart(digestAlgorithm());
        auto signatureAlgorithm = key.createAlgId(m_how, m_log);
        if (!signatureAlgorithm) return fail(m_log, "Failed to get signerInfo AlgorithmIdentifier.");

        DataBuffer hash, signature;
        const SignerFacts facts{m_digest, *info->getAsnPart(2), *signatureAlgorithm, certificate};
        if (auto attributes = createAuthenticatedAttributes(facts, m_options, m_log)) {
            DataBuffer der;
            attributes->EncodeToDer(der, m_log);  // signed as a SET, sent as [0]
            doHashToDb(der.getData(), der.getSize(), hash, m_settings.hashId);
            attributes->setTag(Asn1::Class::contextSpecific, true, 0);
            info->appendPart(std::move(attributes));
        } else {
            m_log.LogDataHexDb("signerInfo_messageDigest", m_digest);
            hash.appendDb(m_digest);
        }
        info->appendPart(std::move(signatureAlgorithm));
        if (!key.signHash(hash, signature, m_how, m_log)) return false;
        info->appendPart(Asn1::newOctetString(signature.bytes()));

        Asn1::Node unsignedAttributes;
        if (!createUnauthenticatedAttributes(signature, unsignedAttributes, m_options, m_io, m_log))
            return fail(m_log, "Some or all of the unauthenticated attributes could not be created.");
        if (unsignedAttributes) {
            unsignedAttributes->setTag(Asn1::Class::contextSpecific, true, 1);
            info->appendPart(std::move(unsignedAttributes));
        }
        return info->EncodeToDer(m_signerInfos, m_log);
    }

    bool isAdded(const Certificate& certificate) const { return m_added.contains(*certificate.x509()); }

    int addChain(const Ref<Certificate>& signer, SystemCerts& store) {
        ExtPtrArrayRc<Certificate> chain;
        bool reachesRoot = false;
        store.buildCertChain(signer, m_settings.includeRoot, chain, reachesRoot, m_log);
        m_log.LogDataLong("numCertsInChain", chain.getSize());
        int count = 0;
        for (int i = chain.getSize(); i-- > 0;) {
            const Certificate& each = *chain.elementAt(i);
            if (isAdded(each)) {
                m_log.LogInfo("Skipping this cert because it was already added...");
                logSubject(each, "distinguishedName");
            } else {
                count += addCertificate(each, "AddingCertWithSerialNum", "addingCert");
            }
        }
        return count;
    }

    int addCertificate(const Certificate& certificate, TextView serialTag, TextView nameTag) {
        XString serial;
        certificate.getSerialNumber(serial, m_log);
        m_log.LogDataX(serialTag, serial);
        logSubject(certificate, nameTag);
        m_added.add(Certificate::createFromX509(certificate.x509()));
        return certificate.getDer(m_certificates);
    }

    void logSubject(const Certificate& certificate, TextView tag) {
        XString subject;
        certificate.getSubjectDN(subject, m_log);
        m_log.LogDataX(tag, subject);
    }

    // [0] with the content, which is not kept here any longer.
    Asn1::Node takeContent() {
        const bool inPieces = m_options.getConstructedOctets() || globalSettings().usePkcsConstructedEncoding ||
                              m_options.signingAttrsHaveIcpBrasil() || m_log.hasOption("UseConstructedOctets");
        if (m_log.isVerbose())
            m_log.LogInfo(inPieces ? "Using ASN.1 constructed octets for data in 1.2.840.113549.1.7.1."
                                   : "Using ASN.1 octet string for data in 1.2.840.113549.1.7.1.");
        if (inPieces) {
            auto pieces = createConstructedOctets(m_content.bytes());
            m_content.clearWithDeallocate();
            return pieces;
        }
        auto octets = Asn1::newOctetString({});
        octets->setContent(m_content);
        return contextOf(0, std::move(octets));
    }

    const CmsSigning& m_settings;
    const _clsCades& m_options;
    const _qvIoParams& m_io;
    LogBase& m_log;
    SignerAlgorithm m_how;

    DataBuffer m_digest;
    DataBuffer m_content;  // of a signature that carries it
    CertificateIndex m_added;
    DataBuffer m_certificates, m_signerInfos;  // DER, one behind the other
};

}  // namespace

bool createPkcs7Signature(_qvDataSource& content, const CertificateIndex::List& signers, SystemCerts& store,
                          DataBuffer& out, const CmsSigning& settings, const _clsCades& options, const _qvIoParams& io,
                          LogBase& log) {
    LogContextExitor context(log, "createPkcs7Signature");
    out.clear();
    SignedDataWriter writer(settings, options, io, log);
    if (!writer.readContent(content)) return false;
    log.LogDataInt64("numSigningCerts", int64_t(signers.size()));
    if (!writer.addSigners(signers)) return false;
    writer.addCertificates(signers, store);
    writer.write(out);
    return true;
}

}  // namespace quarvel
