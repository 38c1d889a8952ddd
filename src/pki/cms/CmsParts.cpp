#include "pki/cms/CmsParts.h"

#include <algorithm>

#include "core/GlobalSettings.h"
#include "core/LogBase.h"
#include "pki/cms/AsnParts.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

Asn1::Node createIssuerAndSerial(const Certificate& certificate, LogBase& log) {
    const QuarvelX509& x509 = *certificate.x509();
    StringBuffer serial;
    x509.getSerialNumber(serial);
    log.LogDataSb("issuerSerialNum", serial);
    if (x509.serialNumber().empty()) return (log.LogError("Failed to get certificate's serial number"), nullptr);
    DataBuffer issuer(x509.issuer().der());
    auto node = createEncoded(Asn1::Class::universal, Asn1::Tag::sequence, issuer);
    node->appendPart(Asn1::newIntegerFromBytes(x509.serialNumber()));
    return node;
}

Asn1::Node createConstructedOctets(std::span<const uint8_t> bytes) {
    constexpr size_t pieceSize = 1000;
    auto octets = Asn1::newConstructedOctetString();
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(pieceSize, bytes.size())))
        octets->appendPart(Asn1::newOctetString(bytes.first(std::min(pieceSize, bytes.size()))));
    return contextOf(0, std::move(octets));
}

Asn1::Node createDataContentInfo(std::span<const uint8_t> bytes) {
    return sequenceOf(Asn1::newOid("1.2.840.113549.1.7.1"), globalSettings().usePkcsConstructedEncoding
                                                                ? createConstructedOctets(bytes)
                                                                : contextOf(0, Asn1::newOctetString(bytes)));
}

Asn1::Node createContentInfo(TextView typeOid, Asn1::Node content) {
    return content ? sequenceOf(Asn1::newOid(typeOid), contextOf(0, std::move(content))) : nullptr;
}

Asn1::Node createEncoded(Asn1::Class tagClass, uint32_t tag, DataBuffer& encodedParts) {
    auto node = std::make_unique<Asn1>(tagClass, true, tag);
    node->setContent(encodedParts);
    return node;
}

}  // namespace quarvel
