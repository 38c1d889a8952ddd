#include "pki/cms/SignedAttributes.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "json/api/JsonObject.h"
#include "pki/cms/AsnParts.h"
#include "pki/cms/Cades.h"
#include "pki/cms/CmsParts.h"

namespace quarvel {

namespace {

using Tag = Asn1::Tag;

// [tag] IMPLICIT, with the parts of a SEQUENCE
Asn1::Node retagged(uint32_t tag, Asn1::Node node) {
    node->setTag(Asn1::Class::contextSpecific, true, tag);
    return node;
}

Asn1::Node encodedSequence(DataBuffer& parts) { return createEncoded(Asn1::Class::universal, Tag::sequence, parts); }

Asn1::Node algorithmOfHash(TextView oid) { return sequenceOf(Asn1::newOid(oid)); }

struct AttributeName {
    const char *oid, *name;
};
constexpr AttributeName attributeNames[] = {
    {"1.2.840.113549.1.9.3", "contentType"},
    {"1.2.840.113549.1.9.4", "messageDigest"},
    {"1.2.840.113549.1.9.5", "signingTime"},
    {"1.2.840.113549.1.9.16.2.15", "policyId"},
    {"1.2.840.113549.1.9.16.2.47", "signingCertificateV2"},
    {"1.2.840.113549.1.9.16.2.12", "signingCertificate"},
    {"1.2.840.113549.1.9.2", "unstructuredName"},
    {"1.2.840.113549.1.9.16.2.14", "timestampToken"},
    {"1.2.840.113549.1.9.16.2.48", "archiveTimestampV2"},
    {"0.4.0.1733.2.4", "archiveTimestampV3"},
    {"1.2.840.113549.1.9.16.2.21", "certificateRefs"},
    {"1.2.840.113549.1.9.16.2.22", "revocationRefs"},
    {"1.2.840.113549.1.9.16.2.23", "certValues"},
    {"1.2.840.113549.1.9.16.2.24", "revocationValues"},
    {"1.2.840.113549.1.9.16.2.25", "escTimeStamp"},
    {"1.2.840.113549.1.9.16.2.26", "certCRLTimestamp"},
    {"1.2.840.113549.1.9.16.2.27", "archiveTimeStamp"},
    {"1.3.6.1.4.1.311.88.2.2", "capicomDocumentDescription"},
    {"1.2.840.113549.1.9.16.2.7", "contentIdentifier"},
    {"1.2.840.113549.1.9.16.2.16", "commitmentType"},
    {"1.2.840.113549.1.9.16.2.17", "signerLocation"},
    {"1.2.840.113549.1.9.16.2.18", "signerAttr"},
    {"1.2.840.113549.1.9.16.2.19", "otherSigCert"},
    {"1.2.840.113549.1.9.16.2.20", "contentTimeStamp"},
    {"1.2.840.113549.1.9.6", "counterSignature"},
    {"1.2.840.113549.1.9.16.2.4", "contentHint"},
    {"0.4.0.1733.2.1", "mimeType"},
    {"1.2.840.113549.1.9.20", "friendlyName"},
    {"2.5.4.36", "userCertificate"},
    {"2.5.4.5", "serialNumber"},
    {"1.2.840.113549.1.9.16.2.10", "contentReference"},
};

// The attributes of one signature, one by one.
class AttributeWriter {
public:
    AttributeWriter(const SignerFacts& signer, const _clsCades& options, LogBase& log)
        : m_signer(signer), m_options(options), m_log(log), m_json(makeRef<ClsJsonObject>()) {}

    Asn1::Node write() {
        LogNull quiet;
        const bool isJson = m_json->loadJson(m_options.signingAttributes.getUtf8Sb(), quiet);
        if (!isJson) return nullptr;
        addRevocationArchival();
        if (isOn("signingTime")) add("1.2.840.113549.1.9.5", Asn1::newUtcTimeNow());
        if (isOn("cmsAlgorithmProtection")) addAlgorithmProtection();
        addSignaturePolicy();
        addContentHint();
        addSigningCertificate();
        addMailAttributes();
        // Whatever else is signed, verifiers ask for these two.
        if (!m_attributes.empty() || isOn("contentType") || isOn("messageDigest") || hasNumberOne()) {
            add("1.2.840.113549.1.9.3",
                Asn1::newOid(m_options.getDigestData() ? "1.2.840.113549.1.7.5" : "1.2.840.113549.1.7.1"));
            add("1.2.840.113549.1.9.4", Asn1::newOctetString(m_signer.contentDigest.bytes()));
        }
        return m_attributes.empty() ? nullptr : sortedSet();
    }

private:
    void add(TextView oid, Asn1::Node value) {
        if (!value) return;
        auto values = Asn1::newSet();
        values->appendPart(std::move(value));
        sequenceOf(Asn1::newOid(oid), std::move(values))->EncodeToDer(m_attributes.emplace_back(), m_log);
    }

    // Verifiers that sort the attributes themselves refuse any other order.
    Asn1::Node sortedSet() {
        std::sort(m_attributes.begin(), m_attributes.end(),
                  [](const DataBuffer& a, const DataBuffer& b) { return a.text() < b.text(); });
        DataBuffer all;
        for (const DataBuffer& each : m_attributes) all.appendDb(each);
        return createEncoded(Asn1::Class::universal, Tag::set, all);
    }

    // Whether the application has set this: 1 or true.
    bool isOn(TextView name) const {
        StringBuffer value;
        LogNull quiet;
        return m_json->getStringOf(name, value, quiet) && (value.equals("1") || value.equals("true"));
    }

    bool hasNumberOne() const {
        constexpr int numberType = 2;
        for (int i = 0; i < m_json->get_Size(); ++i) {
            StringBuffer value;
            if (m_json->TypeAt(i) == numberType && m_json->memberValueText(i, value) && value.equals("1")) return true;
        }
        return false;
    }

    bool hasMember(TextView name) const {
        LogNull quiet;
        return m_json->hasMember(name, quiet);
    }

    void readTrimmed(TextView path, StringBuffer& out) const {
        LogNull quiet;
        m_json->getStringOf(path, out, quiet);
        out.trim();
    }

    // What was known of revoked certificates on the day of the signature, for checks in later years
    void addRevocationArchival() {
        LogNull quiet;
        if (!m_options.revocationArchival || !m_json->boolOf("ltvOcsp", quiet)) return;
        if (m_log.isVerbose()) {
            m_log.LogDataInt64("numCrlResponses", int64_t(m_options.crls.size()));
            m_log.LogDataInt64("numOcspResponses", int64_t(m_options.ocspResponses.size()));
        }
        auto archival = Asn1::newSequence();
        const auto addList = [&](uint32_t tag, const std::vector<DataBuffer>& list, const char* failure) {
            DataBuffer all;
            for (const DataBuffer& each : list) {
                size_t size = 0;
                if (DecodeToAsn(each.bytes(), &size, quiet))
                    all.append(each.bytes().first(size));
                else if (failure)
                    m_log.LogError(failure);
            }
            if (!all.isEmpty()) archival->appendPart(contextOf(tag, encodedSequence(all)));
        };
        addList(0, m_options.crls, nullptr);
        addList(1, m_options.ocspResponses, "Failed to decode OCSP response to ASN.1");
        if (archival->numAsnParts()) add("1.2.840.113583.1.1.8", std::move(archival));
    }

    void addAlgorithmProtection() {
        DataBuffer algorithm, both;
        m_signer.signatureAlgorithm.EncodeToDer(algorithm, m_log);
        m_signer.digestAlgorithm.EncodeToDer(both, m_log);
        auto protection = encodedSequence(both);
        protection->appendPart(retagged(1, DecodeToAsn(algorithm.bytes(), nullptr, m_log)));
        add("1.2.840.113549.1.9.52", std::move(protection));
    }

    void addSignaturePolicy() {
        constexpr const char* attribute = "1.2.840.113549.1.9.16.2.15";
        if (hasMember("policyId"))
            add(attribute, createSigPolicyAttr());
        else if (m_options.hasSigPolicy())
            add(attribute, createSigPolicyAttrLegacy());
    }

    static Asn1::Node signaturePolicy(TextView id, TextView hashOid, TextView hash64, TextView uri) {
        DataBuffer hash;
        hash.appendEncoded(hash64, "base64");
        auto policyId = Asn1::newOid(id);
        if (!policyId) return nullptr;
        auto policy =
            sequenceOf(std::move(policyId), sequenceOf(algorithmOfHash(hashOid), Asn1::newOctetString(hash.bytes())));
        if (!uri.empty())
            policy->appendPart(sequenceOf(
                sequenceOf(Asn1::newOid("1.2.840.113549.1.9.16.5.1"), Asn1::newString(Tag::ia5String, uri))));
        return policy;
    }

    Asn1::Node createSigPolicyAttr() {
        m_log.LogInfo(
            "CAdES-EPES enabled -- adding Signature Policy Identifier authenticated attribute (new method)...");
        StringBuffer id, hash, uri, hashName;
        readTrimmed("policyId.id", id);
        readTrimmed("policyId.hash", hash);
        readTrimmed("policyId.uri", uri);
        readTrimmed("policyId.hashAlg", hashName);
        if (id.equals("2.16.76.1.7.1.1.2.2")) {
            // What ICP-Brasil publishes for this policy
            hashName.setString("sha256");
            hash.setString("D2+ixigZgXFslceYmQOYRFI7HGHCyWIonNrHgR/u4p4=");
            uri.clear();
        }
        if (id.isEmpty() || hash.isEmpty() || hashName.isEmpty()) return nullptr;
        return signaturePolicy(id, policyHashOid(hashNameToIdLenient(hashName)), hash, uri);
    }

    Asn1::Node createSigPolicyAttrLegacy() {
        m_log.LogInfo(
            "CAdES-EPES enabled -- adding Signature Policy Identifier authenticated attribute (legacy method)...");
        const StringBuffer& hash = m_options.sigPolicyHash.getUtf8Sb();
        DataBuffer bytes;
        bytes.appendEncoded(hash, "base64");
        const int hashId = bytes.getSize() == 32   ? HashId::sha256
                           : bytes.getSize() == 48 ? HashId::sha384
                           : bytes.getSize() == 64 ? HashId::sha512
                           : bytes.getSize() == 16 ? HashId::md5
                                                   : HashId::sha1;
        StringBuffer uri, id(m_options.sigPolicyId.getUtf8Sb());
        toIa5Text(m_options.sigPolicyUri, uri);
        id.trim();
        return signaturePolicy(id, policyHashOid(hashId), hash, uri);
    }

    static const char* policyHashOid(int hashId) {
        switch (hashId) {
            case HashId::sha256:
                return "2.16.840.1.101.3.4.2.1";
            case HashId::sha384:
                return "2.16.840.1.101.3.4.2.2";
            case HashId::sha512:
                return "2.16.840.1.101.3.4.2.3";
            case HashId::md5:
                return "1.2.840.113549.2.5";
        }
        return "1.3.14.3.2.26";
    }

    void addContentHint() {
        if (!hasMember("contentHint")) return;
        StringBuffer text, oid;
        readTrimmed("contentHint.text", text);
        readTrimmed("contentHint.oid", oid);
        auto type = Asn1::newOid(oid);
        if (!text.isEmpty() && type)
            add("1.2.840.113549.1.9.16.2.4", sequenceOf(Asn1::newString(Tag::utf8String, text), std::move(type)));
    }

    void addSigningCertificate() {
        if (m_options.policyIsIcpBrasil() || isOn("signingCertificateV2")) {
            LogContextExitor context(m_log, "signingCertificateV2");
            m_log.LogInfo("adding SigningCertificateV2 authenticated attribute...");
            add("1.2.840.113549.1.9.16.2.47", signingCertificate(HashId::sha256));
        } else if (m_options.cadesEnabled || isOn("signingCertificate")) {
            m_log.LogInfo("CAdES enabled -- adding SigningCertificate authenticated attribute...");
            add("1.2.840.113549.1.9.16.2.12", signingCertificate(HashId::sha1));
        }
    }

    Asn1::Node signingCertificate(int hashId) {
        const auto der = m_signer.certificate.x509()->der();
        DataBuffer hash;
        doHashToDb(der.data(), der.size(), hash, hashId);
        return sequenceOf(sequenceOf(
            sequenceOf(Asn1::newOctetString(hash.bytes()), createIssuerSerial(m_signer.certificate, m_log))));
    }

    void addMailAttributes() {
        if (isOn("sMIMECapabilities")) add("1.2.840.113549.1.9.15", mailCapabilities());
        if (isOn("microsoftRecipientInfo"))
            add("1.3.6.1.4.1.311.16.4", createIssuerAndSerial(m_signer.certificate, m_log));
        if (isOn("encrypKeyPref"))
            if (auto name = createIssuerAndSerial(m_signer.certificate, m_log))
                add("1.2.840.113549.1.9.16.2.11", retagged(0, std::move(name)));
    }

    // What programs of its time could read, in the order of preference
    static Asn1::Node mailCapabilities() {
        const auto cipher = [](const char* oid, uint32_t keyBits) {
            auto node = sequenceOf(Asn1::newOid(oid));
            if (keyBits) node->appendPart(Asn1::newInteger(keyBits));
            return node;
        };
        return sequenceOf(cipher("2.16.840.1.101.3.4.1.2", 0), cipher("1.2.840.113549.3.7", 0),
                          cipher("1.2.840.113549.3.2", 128), cipher("1.2.840.113549.3.2", 64),
                          cipher("1.3.14.3.2.7", 0), cipher("1.2.840.113549.3.2", 40));
    }

    const SignerFacts& m_signer;
    const _clsCades& m_options;
    LogBase& m_log;
    const Ref<ClsJsonObject> m_json;
    std::vector<DataBuffer> m_attributes;
};

}  // namespace

Asn1::Node createAuthenticatedAttributes(const SignerFacts& signer, const _clsCades& options, LogBase& log) {
    LogContextExitor context(log, "createAuthenticatedAttributes");
    return AttributeWriter(signer, options, log).write();
}

Asn1::Node createIssuerSerial(const Certificate& certificate, LogBase&) {
    const QuarvelX509& x509 = *certificate.x509();
    DataBuffer issuer(x509.issuer().der());
    return sequenceOf(sequenceOf(createEncoded(Asn1::Class::contextSpecific, 4, issuer)),
                      Asn1::newIntegerFromBytes(x509.serialNumber()));
}

void attributeOidToName(TextView oid, StringBuffer& out) {
    for (const auto& row : attributeNames)
        if (oid.view() == row.oid) return (void)out.setString(row.name);
    out.setString(oid);
}

}  // namespace quarvel
