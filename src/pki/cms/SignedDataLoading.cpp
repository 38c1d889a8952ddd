#include "crypto/hash/HashNames.h"
#include "pki/cms/AsnParts.h"
#include "pki/cms/MessageLoading.h"

namespace quarvel {

namespace {

constexpr const char* gostDigestOid = "1.2.643.2.2.9";

// The [0] or [1] of a SignerInfo as the SET that it stands for.
void encodeAttributes(Asn1* attributes, DataBuffer& out, LogBase& log) {
    if (!attributes || !attributes->numAsnParts()) return;
    attributes->setTag(Asn1::Class::universal, true, Asn1::Tag::set);
    attributes->EncodeToDer(out, log);
}

// The first value of the attribute with this identifier.
const Asn1* attributeValue(const Asn1& attributes, TextView wanted) {
    StringBuffer oid;
    for (int i = 0; i < attributes.numAsnParts(); ++i) {
        const Asn1* attribute = attributes.getAsnPart(i);
        if (oidAt(attribute, "1", oid) && oid.equals(wanted)) return attribute->getAsnPartByPath("21");
    }
    return nullptr;
}

void readSignedAttributes(const Asn1& attributes, SignerInfo& signer, LogBase& log) {
    const Asn1* type = attributeValue(attributes, CmsOid::contentType);
    if (!isUniversal(type, Asn1::Tag::oid) || !type->getOid(signer.contentType)) return;
    log.LogDataSb("contentType", signer.contentType);
    const Asn1* digest = attributeValue(attributes, CmsOid::messageDigest);
    if (isUniversal(digest, Asn1::Tag::octetString))
        digest->getAsnContent(signer.messageDigest);
    else
        log.LogInfo("No SignerInfo message digest found.");
    const Asn1* time = attributeValue(attributes, CmsOid::signingTime);
    if (!isUniversal(time, Asn1::Tag::utcTime)) return;
    signer.signingTime.appendN(time->content().data(), time->content().size());
    log.LogDataSb("signingTime", signer.signingTime);
}

void readPssParameters(const Asn1* parameters, SignerInfo& signer, LogBase& log) {
    oidAt(contextPart(parameters, 0), "11", signer.pssHashOid);
    oidAt(contextPart(parameters, 1), "11", signer.pssMaskGenOid);
    oidAt(contextPart(parameters, 1), "121", signer.pssMaskGenHashOid);
    uint32_t saltLength = 0;
    const Asn1* salt = partAt(contextPart(parameters, 2), "1");
    if (salt && salt->getInteger(saltLength) && saltLength <= 0xFFFF) signer.pssSaltLength = int(saltLength);
    if (!log.isVerbose()) return;
    log.LogDataSb("m_pssHashAlg", signer.pssHashOid);
    log.LogDataSb("m_maskGenAlg", signer.pssMaskGenOid);
    log.LogDataSb("m_maskGenHashAlg", signer.pssMaskGenHashOid);
    log.LogDataLong("m_pssSaltLen", signer.pssSaltLength);
}

bool loadSignerIdentifier(const Asn1& identifier, SignerInfo& signer, LogBase& log) {
    if (isContext(&identifier, 0)) {
        DataBuffer keyId;
        identifier.getAsnContent(keyId);
        return keyId.encodeDB("base64", signer.subjectKeyId);
    }
    IssuerAndSerialNumber names;
    if (!loadIssuerAndSerial(identifier, names, log) || names.serialNumber.isEmpty())
        return fail(log, "Failed to get signing certificate's serial number from SignerInfo.");
    signer.serialNumber = names.serialNumber;
    signer.issuerCN = names.commonName;
    signer.issuerDN = names.distinguishedName;
    signer.issuerKey = std::move(names.issuerKey);
    if (signer.issuerCN.isEmpty()) log.LogInfo("Warning: The IssuerCN is not present in the SignerInfo.");
    return true;
}

bool loadSignerInfo(Asn1& info, SignerInfo& signer, LogBase& log) {
    LogContextExitor context(log, "signerInfoLoadXml");
    const Asn1* identifier = info.getAsnPart(1);
    if (!identifier) return fail(log, "Failed to get SignerIdentifier in SignerInfo");
    if (!loadSignerIdentifier(*identifier, signer, log)) return false;
    if (!oidAt(&info, "31", signer.digestOid))
        return fail(log, "Failed to get digest algorithm identifier in SignerInfo");

    int next = 3;
    if (Asn1* attributes = info.getAsnPart(next); isContext(attributes, 0)) {
        readSignedAttributes(*attributes, signer, log);
        encodeAttributes(attributes, signer.signedAttributes, log);
        ++next;
    }
    const Asn1* algorithm = info.getAsnPart(next++);
    if (!oidAt(algorithm, "1", signer.signatureOid))
        return fail(log, "Failed to get digest encryption algorithm identifier in SignerInfo");
    if (signer.signatureOid.equals(CmsOid::rsaPss)) readPssParameters(algorithm->getAsnPart(1), signer, log);
    Asn1* signature = info.getAsnPart(next++);
    if (!isUniversal(signature, Asn1::Tag::octetString))
        return fail(log, "Failed to get encrypted digest bytes in SignerInfo");
    takeOctets(*signature, signer.signature);
    if (Asn1* attributes = info.getAsnPart(next); isContext(attributes, 1))
        encodeAttributes(attributes, signer.unsignedAttributes, log);
    return true;
}

bool loadDigestAlgorithms(const Asn1& set, TextView jsonPath, Pkcs7_SignedData& out, LogBase& log) {
    log.LogDataLong("NumDigestAlgorithmIdentifiers", set.numAsnParts());
    bool omitsNull = true;
    for (int i = 0; i < set.numAsnParts(); ++i) {
        AlgorithmIdentifier algorithm;
        if (!algorithm.loadAsn(*set.getAsnPart(i), log)) return fail(log, "Failed to load AlgorithmIdentifier");
        if (algorithm.oid.equals(gostDigestOid)) return fail(log, "Signatures with GOST digests are not supported.");
        algorithm.logAlgorithmIdentifier(log);
        omitsNull = omitsNull && !algorithm.parametersAreNull;
        out.digestAlgorithms.push_back(std::move(algorithm));
    }
    if (omitsNull) log.updateLastJsonBool(std::string(jsonPath) + "omitAlgorithmIdNull", true);
    return true;
}

// The content of a time stamp names the digest that was stamped.
void readTstInfo(Pkcs7_SignedData& out, LogBase& log) {
    log.LogDataBase64("TSTInfo", out.content.getData(), out.content.getSize());
    const auto info = DecodeToAsn(out.content.bytes(), nullptr, log);
    StringBuffer oid;
    const Asn1* imprint = partAt(info.get(), "32");
    if (!oidAt(info.get(), "311", oid) || !isUniversal(imprint, Asn1::Tag::octetString)) return;
    imprint->getAsnContent(out.timestampImprint);
    out.imprintHashId = hashOidToId(oid);
    log.LogDataSb("messageImprintOid", oid);
    log.LogDataBase64("messageImprint", out.timestampImprint.getData(), out.timestampImprint.getSize());
}

bool loadEncapsulatedContent(Asn1& info, Pkcs7_SignedData& out, LogBase& log) {
    if (!oidAt(&info, "1", out.contentTypeOid) || info.numAsnParts() > 2) return fail(log, "Unexpected ContentInfo..");
    const bool isData = out.contentTypeOid.equals(CmsOid::data);
    Asn1* wrapper = info.getAsnPart(1);
    if (!isData) {
        log.LogDataLong("contentInfoNumChildren", info.numAsnParts());
        log.LogData("tag", "oid");
        log.LogDataSb("content", out.contentTypeOid);
    }
    if (!wrapper) {
        log.LogInfo("This is a detached signature.");
        return true;
    }
    log.LogInfo("This is an opaque signature.");
    out.hasContent = true;
    if (Asn1* content = wrapper->getAsnPart(0)) {
        out.constructedContent = content->wasInPieces();
        if (out.constructedContent) log.LogInfo("Original data is contained in constructed octets.");
        // Before CMS the content could be any structure: then its content octets are what is signed.
        takeOctets(*content, out.content);
    }
    log.LogDataInt64("OriginalContentLen", int64_t(out.content.getSize()));
    if (out.contentTypeOid.equals(CmsOid::tstInfo) && !out.content.isEmpty()) readTstInfo(out, log);
    return true;
}

}  // namespace

bool loadIssuerAndSerial(const Asn1& identifier, IssuerAndSerialNumber& out, LogBase& log) {
    LogContextExitor context(log, "IssuerAndSerialNumber");
    const Asn1 *name = identifier.getAsnPart(0), *serial = identifier.getAsnPart(1);
    if (!name || !isUniversal(serial, Asn1::Tag::integer)) return false;
    DataBuffer der;
    DistinguishedName issuer;
    if (name->EncodeToDer(der, log) && issuer.loadDer(der, log)) {
        issuer.getPart("CN", out.commonName);
        issuer.toDnString(out.distinguishedName, log);
        out.issuerKey = CertificateIndex::subjectKey(issuer);
    }
    DataBuffer::encodeHex(serial->content().data(), serial->content().size(), false, out.serialNumber);
    if (log.isVerbose()) log.LogDataSb("serialNumber1", out.serialNumber);
    log.LogDataSb("issuerCommonName", out.commonName);
    log.LogDataSb("issuerDN", out.distinguishedName);
    return true;
}

bool loadSignedData(Asn1& signedData, TextView jsonPath, Pkcs7_SignedData& out, LogBase& log) {
    LogContextExitor context(log, "loadSignedDataXml");
    const Asn1* digestAlgorithms = signedData.getAsnPart(1);
    if (!isUniversal(digestAlgorithms, Asn1::Tag::set))
        return fail(log, "Failed to find XML path to DigestAlgorithmIdentifiers");
    if (!loadDigestAlgorithms(*digestAlgorithms, jsonPath, out, log)) return false;
    Asn1* content = signedData.getAsnPart(2);
    if (!content) return fail(log, "No ContentInfo found.");
    if (!loadEncapsulatedContent(*content, out, log)) return false;

    // Certificates and revocation lists may stand between.
    Asn1* signers = signedData.getAsnPart(signedData.numAsnParts() - 1);
    if (!isUniversal(signers, Asn1::Tag::set)) return fail(log, "Failed to find XML path to SignedData");
    log.LogDataLong("numSigners", signers->numAsnParts());
    out.signers.reserve(size_t(signers->numAsnParts()));
    for (int i = 0; i < signers->numAsnParts(); ++i) {
        LogContextExitor one(log, "SignerInfo");
        SignerInfo signer;
        if (!loadSignerInfo(*signers->getAsnPart(i), signer, log)) return false;
        out.signers.push_back(std::move(signer));
    }
    return true;
}

}  // namespace quarvel
