// What LastJsonData says of a signer.

#include "pki/cms/AsnParts.h"
#include "pki/cms/SignatureCheck.h"
#include "pki/cms/SignedAttributes.h"

namespace quarvel {

namespace {

constexpr struct {
    const char *oid, *name;
} signatureNames[] = {{CmsOid::rsaPss, "RSASSA-PSS"},
                      {CmsOid::rsa, "RSA-PKCSV-1_5"},
                      {"1.2.840.113549.1.1.11", "RSA-SHA256-PKCSV-1_5"},
                      {"1.3.14.3.2.29", " SHA1 with RSA signature"}};

class Record {
public:
    Record(std::string path, LogBase& log) : m_path(std::move(path)), m_log(log) {}

    void text(const char* name, TextView value) {
        if (!value.empty()) m_log.updateLastJsonData(m_path + name, value);
    }
    void oid(const char* name, const Asn1* node) {
        StringBuffer value;
        if (isUniversal(node, Asn1::Tag::oid) && node->getOid(value)) text(name, value);
    }
    void bytes(const char* name, const DataBuffer& value) {
        StringBuffer base64;
        value.encodeDB("base64", base64);
        text(name, base64);
    }
    void octets(const char* name, const Asn1* node) {
        DataBuffer value;
        if (isUniversal(node, Asn1::Tag::octetString) && node->getAsnContent(value)) bytes(name, value);
    }
    void string(const char* name, const Asn1* node) {
        if (node) text(name, TextView(reinterpret_cast<const char*>(node->content().data()), node->content().size()));
    }
    void hash(const char* name, const Asn1* node) {
        StringBuffer id;
        if (!isUniversal(node, Asn1::Tag::oid) || !node->getOid(id)) return;
        if (const int hashId = hashOidToId(id)) hashIdToDisplayNameNoDash(hashId, id);
        text(name, id);
    }

private:
    const std::string m_path;
    LogBase& m_log;
};

const Asn1* partWithTag(const Asn1& parent, uint32_t tag) {
    for (int i = 0; i < parent.numAsnParts(); ++i)
        if (isUniversal(parent.getAsnPart(i), tag)) return parent.getAsnPart(i);
    return nullptr;
}

void recordPolicy(const Asn1& value, Record& record) {
    record.oid("id", partAt(&value, "1"));
    record.hash("hashAlg", partAt(&value, "211"));
    record.octets("hash", partAt(&value, "22"));
    StringBuffer qualifier;
    const Asn1* uri = partAt(&value, "312");
    const bool isText = isUniversal(uri, Asn1::Tag::ia5String) || isUniversal(uri, Asn1::Tag::utf8String) ||
                        isUniversal(uri, Asn1::Tag::printableString);
    if (isText && oidAt(&value, "311", qualifier) && qualifier.equals("1.2.840.113549.1.9.16.5.1"))
        record.string("uri", uri);
}

void recordSignedAttribute(const StringBuffer& oid, const Asn1& value, const std::string& path, LogBase& log) {
    LogContextExitor context(log, "processAuthAttr");
    Record record(path + "authAttr.\"" + std::string(oid.view()) + "\".", log);
    StringBuffer name;
    attributeOidToName(oid, name);
    if (!name.equals(oid)) record.text("name", name);

    if (oid.equals(CmsOid::signingTime) && isUniversal(&value, Asn1::Tag::utcTime))
        record.string("utctime", &value);
    else if (oid.equals(CmsOid::contentType))
        record.oid("oid", &value);
    else if (oid.equals(CmsOid::messageDigest))
        record.octets("digest", &value);
    else if (name.equals("policyId"))
        recordPolicy(value, record);
    else if (name.equals("contentHint")) {
        record.string("text", partWithTag(value, Asn1::Tag::utf8String));
        record.oid("oid", partWithTag(value, Asn1::Tag::oid));
    }
    if (!isUniversal(&value, Asn1::Tag::sequence)) return;
    DataBuffer der;
    value.EncodeToDer(der, log);
    record.bytes("der", der);
}

}  // namespace

void addSignerToLastJson(const SignerInfo& signer, const std::string& path, LogBase& log) {
    Record record(path, log);
    record.text("cert.subjectKeyIdentifier", signer.subjectKeyId);
    record.text("cert.serialNumber", signer.serialNumber);
    record.text("cert.issuerCN", signer.issuerCN);
    if (signer.issuerCN.isEmpty()) record.text("cert.issuerDN", signer.issuerDN);
    record.text("cert.digestAlgOid", signer.digestOid);
    if (const int hashId = hashOidToId(signer.digestOid)) {
        StringBuffer name;
        hashIdToDisplayNameNoDash(hashId, name);
        record.text("cert.digestAlgName", name);
    }
    record.text("contentType", signer.contentType);
    record.text("signingTime", signer.signingTime);
    record.bytes("messageDigest", signer.messageDigest);
    record.text("signingAlgOid", signer.signatureOid);
    for (const auto& row : signatureNames)
        if (signer.signatureOid.equals(row.oid)) record.text("signingAlgName", row.name);
    if (signer.signatureOid.equals(CmsOid::rsaPss)) {
        log.updateLastJsonData(path + "pss.hashAlg", signer.pssHashOid);
        log.updateLastJsonData(path + "pss.maskGenAlg", signer.pssMaskGenOid);
        log.updateLastJsonData(path + "pss.maskGenHashAlg", signer.pssMaskGenHashOid);
        log.updateLastJsonInt(path + "pss.saltLen", signer.pssSaltLength);
    }

    if (signer.signedAttributes.isEmpty()) return;
    const auto attributes = DecodeToAsn(signer.signedAttributes.bytes(), nullptr, log);
    for (int i = 0; attributes && i < attributes->numAsnParts(); ++i) {
        const Asn1* attribute = attributes->getAsnPart(i);
        StringBuffer oid;
        const Asn1* value = partAt(attribute, "21");
        if (value && oidAt(attribute, "1", oid)) recordSignedAttribute(oid, *value, path, log);
    }
}

}  // namespace quarvel
