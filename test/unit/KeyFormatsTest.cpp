#include <gtest/gtest.h>

#include "core/Logger.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/KeyHolder.h"
#include "json/api/JsonObject.h"
#include "xml/api/Xml.h"

using namespace quarvel;

namespace {

// 512 bits, so that the test stays short.
constexpr const char* rsaPem =
    "-----BEGIN RSA PRIVATE KEY-----\n"
    "MIIBOgIBAAJBAO8EExwcvatzG8OdXNQInO+75aIEgKlxzDT/YGqpLWuwhVY/QbDS\n"
    "a/4JJDukUYvwDSARM5+OUYoVdgqbR1444k0CAwEAAQJALIiy0tMcF/zrmGgSqsMs\n"
    "EpMM90IlguzcIqfOnDEHcH/oNhQsU+0rv/DxSLgFOrpzofBb1ZnScpyk7k3+Qxio\n"
    "4QIhAPwFoizniy0wFacQjn9FR+LGDFQ3bui2JRLcdbL/zixFAiEA8sni5/YsmyF1\n"
    "wkZqtWRUIZ9EAI2CjPDjq+MNhWtKcmkCIQCE/hQOzkFLn0xN1RbdYpoEua5X4sjM\n"
    "VRJLWbtisksCYQIgFU4gCkjw+yABjG3PeWF3fIfUWNQSK7oL0I6ZJicXHlkCID5F\n"
    "qO2Q9NIn/rXvux9S34OOVMPAq1J/Gwtaqk/1rV2z\n"
    "-----END RSA PRIVATE KEY-----\n";

bool loads(const char* text, _qvLogger& log) {
    _qvPublicKey key;
    log.ClearLog();
    return key.loadAnyString(false, text, nullptr, log);
}

std::string errors(_qvLogger& log) {
    StringBuffer text;
    log.LastErrorText(text);
    return std::string(text.view());
}

}  // namespace

TEST(KeyFormats, RsaGoesThroughAllForms) {
    _qvLogger log;
    _qvPublicKey key, back;
    ASSERT_TRUE(key.loadAnyString(true, rsaPem, nullptr, log)) << errors(log);
    EXPECT_TRUE(key.getKeyType() == _qvPublicKey::rsa && key.getBitLength() == 512 && key.isPrivateKey());

    StringBuffer text, first;
    key.toPrivateKeyPem(true, first, log);
    using Write = bool (_qvPublicKey::*)(StringBuffer&, LogBase&) const;
    for (Write write : {Write(&_qvPublicKey::toPrivKeyXml), Write(&_qvPublicKey::toPrivKeyJwk)}) {
        StringBuffer again;
        EXPECT_TRUE((key.*write)(text, log) && back.loadAnyString(true, text, nullptr, log)) << errors(log);
        EXPECT_TRUE(back.toPrivateKeyPem(true, again, log) && again.equals(first));
    }
    for (Write write : {Write(&_qvPublicKey::toPubKeyXml), Write(&_qvPublicKey::toPublicKeyPem)}) {
        text.clear();
        EXPECT_TRUE((key.*write)(text, log) && back.loadAnyString(false, text, nullptr, log)) << errors(log);
        EXPECT_TRUE(!back.isPrivateKey() && back.matches(key, log));
        EXPECT_FALSE(back.loadAnyString(true, text, nullptr, log));
        EXPECT_TRUE(back.isEmpty());
    }
}

TEST(KeyFormats, AttributesOfPkcs8StayWithTheKey) {
    _qvLogger log;
    _qvPublicKey key, copy;
    SecretBytes der, again;
    ASSERT_TRUE(key.loadAnyString(true, rsaPem, nullptr, log) && key.toPrivKeyDer(false, der, log));
    auto info = DecodeToAsn(der.bytes(), nullptr, log);
    auto attributes = Asn1::newContextConstructed(0);
    auto usage = Asn1::newSequence(), values = Asn1::newSet();
    const uint8_t digitalSignature = 0x80;
    values->appendPart(Asn1::newBitString({&digitalSignature, 1}));
    usage->appendPart(Asn1::newOid("2.5.29.15"));
    usage->appendPart(std::move(values));
    attributes->appendPart(std::move(usage));
    info->appendPart(std::move(attributes));
    der.clear();
    info->EncodeToDer(der, log);

    ASSERT_TRUE(key.loadAnyDer(der, log) && copy.copyFromPublicKey(key, log) && copy.toPrivKeyDer(false, again, log));
    EXPECT_TRUE(again.equals(der));
    StringBuffer lines;
    copy.appendKeyAttributeLines(lines);
    EXPECT_TRUE(lines.equals("Key Attributes\r\n    X509v3 Key Usage: 80\r\n"));
}

TEST(KeyFormats, EachFailureSaysWhatItIs) {
    const std::pair<const char*, const char*> samples[] = {
        {"hello", "This text is no key in any known format."},
        {"-----BEGIN PRIVATE KEY-----\nMAMCAQU=\n-----END PRIVATE KEY-----", "This ASN.1 is no key."},
        {"-----BEGIN PRIVATE KEY-----\nMAMCAQU=\n", "A PEM block has no end."},
        {"{\"kty\":\"OKP\"}", "Only JWK of the types RSA and EC are supported."},
        {"{\"kty\":\"RSA\",\"n\":\"AQAB\",\"e\":\"AQAB\",\"d\":\"AQAB\"}",
         "RSA keys without their primes are not supported."},
        {"<order/>", "This XML is no key."},
        {"<RSAKeyValue><Modulus>AQAB</Modulus></RSAKeyValue>", "Transfer child content failed."},
    };
    _qvLogger log;
    for (auto& [text, expected] : samples) {
        EXPECT_FALSE(loads(text, log));
        EXPECT_NE(errors(log).find(expected), std::string::npos) << errors(log);
    }
}
