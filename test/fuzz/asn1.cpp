#include "crypto/asn1/AsnXml.h"
#include "fuzz.h"
#include "xml/api/Xml.h"

// Seed: openssl x509 -in test/data/certificates/server.pem -outform der

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    StringBuffer text;
    if (!der_to_xml(input, text, nullptr, log)) return;
    const auto xml = ClsXml::createNewCls();
    DataBuffer der;
    if (xml->loadXmlSb(text, false, log)) xml_to_der(*xml, der, log);
}
