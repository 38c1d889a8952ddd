#include "pki/cms/SignedAttributeList.h"

#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"

namespace quarvel {

namespace {

constexpr struct {
    std::string_view oid;
    const char* name;
} attributeNames[] = {
    {"1.2.840.113549.1.9.1", "Email Address"},
    {"1.2.840.113549.1.9.2", "PKCS8 Unstructured Name"},
    {"1.2.840.113549.1.9.3", "Content Type"},
    {"1.2.840.113549.1.9.4", "Message Digest"},
    {"1.2.840.113549.1.9.5", "Signing Time"},
    {"1.2.840.113549.1.9.6", "Counter Signature"},
    {"1.2.840.113549.1.9.7", "Challenge Password"},
    {"1.2.840.113549.1.9.8", "PKCS9 Unstructured Address"},
    {"1.2.840.113549.1.9.9", "Extended Certificate Attributes"},
    {"1.2.840.113549.1.9.13", "Signing Description"},
    {"1.2.840.113549.1.9.14", "PKCS9 Extension Request"},
    {"1.2.840.113549.1.9.15", "S/MIME Capabilities"},
    {"1.2.840.113549.1.9.16", "S/MIME Object Identifier Registry"},
    {"1.2.840.113549.1.9.20", "Friendly Name"},
    {"1.2.840.113549.1.9.21", "Local Key ID"},
    {"1.2.840.113549.1.9.22", "Cert Types"},
    {"1.2.840.113549.1.9.23", "CRL Types"},
    {"1.2.840.113549.1.9.16.2.1", "Receipt Request"},
    {"1.2.840.113549.1.9.16.2.2", "Security Label"},
    {"1.2.840.113549.1.9.16.2.3", "ML Expansion History"},
    {"1.2.840.113549.1.9.16.2.12", "Signing Certificate"},
    {"1.2.840.113549.1.9.16.2.14", "id-aa-timeStampToken"},
    {"1.2.840.113549.1.9.16.2.47", "Signing Certificate V2"},
};

const char* nameOf(const StringBuffer& oid) {
    for (const auto& row : attributeNames)
        if (oid.equals(row.oid)) return row.name;
    return nullptr;
}

const Asn1* lastPart(const Asn1& node) { return node.getAsnPart(node.numAsnParts() - 1); }

const Asn1* signedAttributesOf(const Asn1& signer) {
    for (int i = 0; i < signer.numAsnParts(); ++i) {
        const Asn1* part = signer.getAsnPart(i);
        if (part->tagClass() == Asn1::Class::contextSpecific && part->tagNumber() == 0 && part->isConstructed())
            return part;
    }
    return nullptr;
}

void write(const Asn1& attributes, StringBuffer& out) {
    out.append("{\r\n  \"signedAttributes\": [");
    bool any = false;
    for (int i = 0; i < attributes.numAsnParts(); ++i) {
        const Asn1* type = attributes.getAsnPart(i)->getAsnPart(0);
        StringBuffer oid;
        if (!type || !type->getOid(oid) || oid.isEmpty()) continue;
        const char* name = nameOf(oid);
        out.append(any ? ",\r\n    {\r\n" : "\r\n    {\r\n");
        out.append3("      \"oid\": \"", oid, name ? "\",\r\n" : "\"\r\n");
        if (name) out.append3("      \"name\": \"", name, "\"\r\n");
        out.append("    }");
        any = true;
    }
    out.append("\r\n  ]\r\n}");
}

}  // namespace

bool getSignedAttributes(int signerIndex, const DataBuffer& signature, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getSignedAttributes");
    const Asn1::Node message = DecodeToAsn(signature.bytes(), nullptr, log);
    if (!message) return false;
    if (!message->isSequence()) return fail(log, "Expected PKCS7 to begin with a sequence tag.");
    const Asn1* signedData = message->getAsnPartByPath("21");
    const Asn1* signers = signedData ? lastPart(*signedData) : nullptr;
    if (!signers || !signers->isSet()) return fail(log, "Failed to find XML path to SignedData");
    log.LogDataLong("numSigners", signers->numAsnParts());
    const Asn1* signer = signers->getAsnPart(signerIndex);
    if (!signer) {
        log.LogError("signerIndex out of range");
        log.LogDataLong("signerIndex", signerIndex);
        return false;
    }
    if (const Asn1* attributes = signedAttributesOf(*signer)) {
        write(*attributes, out);
    } else {
        log.LogInfo("No authenticated attributes");
        out.append("{}");
    }
    return true;
}

}  // namespace quarvel
