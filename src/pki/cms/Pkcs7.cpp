#include "pki/cms/Pkcs7.h"

#include "crypto/asn1/DerReader.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "pki/cms/AsnParts.h"
#include "pki/cms/CmsParts.h"
#include "pki/cms/MessageLoading.h"

namespace quarvel {

namespace {

constexpr const char* typeOidPrefix = "1.2.840.113549.1.7.";

struct TypeName {
    const char *name, *loadingError;
};
constexpr TypeName typeNames[] = {{"Nothing", ""},
                                  {"Data", "Failed to load PKCS7_DATA XML"},
                                  {"SignedData", "Failed to load PKCS7_SIGNED_DATA XML"},
                                  {"EnvelopedData", "Failed to load PKCS7_ENVELOPED_DATA XML"},
                                  {"SignedAndEnvelopedData", "Failed to load PKCS7_SE_DATA XML"},
                                  {"DigestedData", "Failed to load PKCS7_DIGESTED_DATA XML"},
                                  {"EncryptedData", "Failed to load PKCS7_ENCRYPTED_DATA XML"}};

// 0 for an identifier of anything else
int typeByOid(const StringBuffer& oid) {
    const std::string_view prefix(typeOidPrefix), text = oid.view();
    if (text.size() != prefix.size() + 1 || !text.starts_with(prefix)) return 0;
    const int number = text.back() - '0';
    return number >= Pkcs7::dataType && number <= Pkcs7::encryptedDataType ? number : 0;
}

// Some senders leave the outermost layer out, and start with the version number.
bool isBareContent(const Asn1& root) {
    const Asn1* first = root.getAsnPart(0);
    uint32_t version = 1;
    return root.isSequence() && isUniversal(first, Asn1::Tag::integer) && first->getInteger(version) && version == 0;
}

Asn1::Node wrapContent(Asn1::Node content, int type) {
    StringBuffer oid(typeOidPrefix);
    oid.appendUInt32(uint32_t(type >= 2 && type <= 6 ? type : 1));
    return createContentInfo(oid, std::move(content));
}

}  // namespace

void Pkcs7::clearContent() {
    m_type = noType;
    m_data.clearWithDeallocate();
    m_signed.reset();
    m_enveloped.reset();
}

void Pkcs7::logPkcs7Type(LogBase& log) const { log.LogData("pkcs7_type", typeNames[m_type].name); }

bool Pkcs7::loadPkcs7Der(Bytes der, ContentType bareType, SystemCerts* store, LogBase& log) {
    LogContextExitor context(log, "loadPkcs7Der");
    clearContent();
    auto root = DecodeToAsn(der, nullptr, log);
    if (!root) return fail(log, "Failed to decode DER.");
    if (isBareContent(*root)) root = wrapContent(std::move(root), bareType);
    if (!loadPkcs7Asn(*root, nullptr, log)) return fail(log, "Failed to load PKCS7 XML");
    if (m_type != signedDataType || extractCerts(der, store, log)) return true;
    clearContent();
    return fail(log, "Failed to extract certs from signed data.");
}

bool Pkcs7::loadPkcs7Asn(Asn1& contentInfo, TextView password, LogBase& log) {
    LogContextExitor context(log, "loadPkcs7Asn");
    clearContent();
    StringBuffer oid;
    if (!isUniversal(&contentInfo, Asn1::Tag::sequence))
        return fail(log, "Expected PKCS7 to begin with a sequence tag..");
    if (!contentInfo.numAsnParts()) return fail(log, "XML has no first child.");
    if (!oidAt(&contentInfo, "1", oid)) return fail(log, "Expected oid tag for 1st child in PKCS7");

    m_type = ContentType(typeByOid(oid));
    if (m_type == noType) {
        log.LogDataSb("UnexpectedOid", oid);
        return fail(log, "Failed.");
    }
    if (loadContent(contentInfo, password, log)) return true;
    log.LogError(typeNames[m_type].loadingError);
    clearContent();
    return fail(log, "Failed.");
}

bool Pkcs7::loadContent(Asn1& contentInfo, TextView password, LogBase& log) {
    Asn1* wrapper = contentInfo.getAsnPart(1);
    if (m_type == dataType && contentInfo.numAsnParts() != 2)
        return fail(log, "PKCS7 Data must have 2 top-level children.");
    if (!isContext(wrapper, 0)) return fail(log, "PKCS7 Data -- 2nd child must be contextSpecific.");
    Asn1* content = wrapper->getAsnPart(0);
    if (!content) return fail(log, "The PKCS7 message is empty.");

    switch (m_type) {
        case dataType:
            if (!isUniversal(content, Asn1::Tag::octetString))
                return fail(log, "PKCS7 Data -- contextSpecific child should be octets");
            takeOctets(*content, m_data);
            log.LogInfo("PKCS7 Data");
            log.LogDataInt64("dataSize", int64_t(m_data.getSize()));
            return true;
        case signedDataType:
            m_signed = std::make_unique<Pkcs7_SignedData>();
            return loadSignedData(*content, m_jsonPath, *m_signed, log);
        case envelopedDataType:
            m_enveloped = std::make_unique<Pkcs7_EnvelopedData>();
            return loadEnvelopedData(*content, *m_enveloped, log);
        case encryptedDataType: {
            LogContextExitor context(log, "Pkcs7_EncryptedData");
            const Asn1* encryptedContent = content->getAsnPart(1);
            m_data.setSecure(true);
            return encryptedContent && pkcs8_decrypt(*encryptedContent, password, m_data, nullptr, nullptr, log);
        }
        default:
            return false;
    }
}

// Certificates are kept as their bytes stand: their own signatures are about those.
bool Pkcs7::extractCerts(Bytes der, SystemCerts* store, LogBase& log) {
    LogContextExitor context(log, "extractCertsFromSignedData");
    DerReader message, signedData, certificates;
    DerElement element;
    if (!DerReader(der).enter(DerTag::sequence, message) || !message.next(element)) return false;
    // Where the outermost layer is missing this is the version already.
    if (element.tag == DerTag::integer)
        signedData = message;
    else if (!message.next(element) || !DerReader(element.content).enter(DerTag::sequence, signedData))
        return false;
    while (!signedData.atEnd() && signedData.peek() != DerTag::contextConstructed(0))
        if (!signedData.next(element)) return false;
    if (!signedData.atEnd() && !signedData.enter(DerTag::contextConstructed(0), certificates)) return false;

    CertificateIndex brought;
    for (int number = 0; !certificates.atEnd();) {
        if (!certificates.next(element)) return false;
        const auto certificate =
            element.tag == DerTag::sequence ? Certificate::createFromDer(element.whole, log) : nullptr;
        if (!certificate) continue;
        LogContextExitor one(log, "certificate");
        XString issuer, serial;
        certificate->getIssuerPart("CN", issuer, log);
        certificate->getSerialNumber(serial, log);
        log.LogDataX("IssuerCN", issuer);
        log.LogDataX("SerialNum", serial);
        StringBuffer path(m_jsonPath);
        path.append("certs[");
        path.appendUInt32(uint32_t(number++));
        path.append("]");
        log.updateLastJsonDataPrefixed(path, "issuerCN", issuer);
        log.updateLastJsonDataPrefixed(path, "serial", serial);
        brought.add(certificate);
    }
    m_signed->store = makeRef<SystemCerts>(Ref(store), std::move(brought));
    return true;
}

bool Pkcs7::getData(DataBuffer& out, LogBase& log) const {
    out.clear();
    if (m_type == signedDataType) return fail(log, "Pkcs7_SignedData getData.");
    if (m_type == envelopedDataType) return fail(log, "Pkcs7_EnvelopedData getData.");
    return out.appendDb(m_data);
}

void Pkcs7::takeContent(DataBuffer& out) {
    out.clear();
    out.takeDb(m_signed ? m_signed->content : m_data);
}

Ref<Certificate> Pkcs7::getSignerCert(int index) const {
    return index >= 0 && index < getNumSignerCerts() ? m_signed->checkedSigners[size_t(index)].certificate : nullptr;
}

bool Pkcs7::getSignerSigningTime(int index, StringBuffer& out) const {
    out.weakClear();
    if (index < 0 || index >= getNumSignerCerts()) return false;
    out.append(m_signed->checkedSigners[size_t(index)].signingTime);
    return !out.isEmpty();
}

}  // namespace quarvel
