#include "crypto/pk/KeyBase.h"

#include "crypto/asn1/AsnXml.h"
#include "xml/api/Xml.h"

namespace quarvel {

Asn1::Node _qvKeyBase::pkcs8AttributesAsn() const {
    LogNull log;
    auto xml = ClsXml::createNewCls();
    return !pkcs8Attributes.isEmpty() && xml->loadXmlSb(pkcs8Attributes, false, log) ? xml_to_asn(*xml, log) : nullptr;
}

bool _qvKeyBase::appendPkcs8Attributes(Asn1& sequence, LogBase& log) const {
    if (pkcs8Attributes.isEmpty() || sequence.appendPart(pkcs8AttributesAsn())) return true;
    return fail(log, "The attributes of the private key are damaged.");
}

void _qvKeyBase::takePkcs8Attributes(const Asn1& privateKeyInfo) {
    pkcs8Attributes.clear();
    const Asn1* attributes = privateKeyInfo.getAsnPart(3);
    if (attributes && attributes->tagClass() == Asn1::Class::contextSpecific && attributes->tagNumber() == 0)
        attributes->toXml(pkcs8Attributes);
}

}  // namespace quarvel
