#include "fuzz.h"
#include "pki/api/PublicKey.h"
#include "xml/api/Xml.h"
#include "xmldsig/api/XmlDSig.h"

// Seed: printf '<a><b Id="x">c</b><Signature xmlns="http://www.w3.org/2000/09/xmldsig#"><SignedInfo><CanonicalizationMethod Algorithm="http://www.w3.org/2001/10/xml-exc-c14n#"/><SignatureMethod Algorithm="http://www.w3.org/2000/09/xmldsig#hmac-sha1"/><Reference URI="#x"><Transforms><Transform Algorithm="http://www.w3.org/2000/09/xmldsig#enveloped-signature"/></Transforms><DigestMethod Algorithm="http://www.w3.org/2000/09/xmldsig#sha1"/><DigestValue>AAAA</DigestValue></Reference></SignedInfo><SignatureValue>AAAA</SignatureValue></Signature></a>'
// Seed: printf '</a>'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase&) {
    const auto document = makeRef<ClsXmlDSig>();
    document->put_IgnoreExternalRefs(choice & 1);
    if (!document->LoadSignature(XString(textOf(input))) || !document->get_NumSignatures()) return;
    document->SetHmacKey(XBurnAfterUsing("secret"), "ascii");
    document->VerifySignature(true);
    document->GetKeyInfo();
    document->GetPublicKey();
}
