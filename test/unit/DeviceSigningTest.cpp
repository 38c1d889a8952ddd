#include "pki/x509/DeviceSigning.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "crypto/asn1/PemBlocks.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/RsaEngine.h"
#include "xmldsig/XmlSigner.h"

using namespace quarvel;

namespace {

DataBuffer readPem(const char* name) {
    std::ifstream file(std::string(TEST_DATA "/certificates/") + name);
    std::stringstream pem;
    pem << file.rdbuf();
    LogNull log;
    PemCoder coder;
    EXPECT_TRUE(coder.loadPemSb(pem.str(), log));
    return std::move(coder.der);
}

// A token with the certificate's key, which writes down what it was asked.
class Token final : public Pkcs11Session {
public:
    bool isUserLoggedIn() const override { return loggedIn; }
    void forgetLogin() override { loggedIn = false; }
    uint32_t lastResult() const override { return result; }
    bool pkcs11Login(int, TextView pin, bool, LogBase&) override {
        ++logins;
        return loggedIn = pin.view() == "1234";
    }
    bool pkcs11_sign(uint64_t, const DataBuffer& data, DataBuffer& signature, const SignSettings& settings,
                     LogBase&) override {
        result = loginExpired && logins == 0 ? notLoggedIn : 0;
        if (!loggedIn || result) return false;
        wrapped = settings.asnEncode;
        _qvPublicKey key;
        DataBuffer input;
        LogNull log;
        return key.loadAnyDer(readPem("client.key"), log) &&
               (wrapped ? Rsa2::makeDigestInfo(data.bytes(), settings.hashId, input, log)
                        : input.append(data.bytes())) &&
               Rsa2::signSslSig(input.bytes(), *key.rsaKey(), signature, log);
    }
    bool loggedIn = false, loginExpired = false, wrapped = false;
    int logins = 0;
    uint32_t result = 0;
};

class Card final : public MinidriverSession {
public:
    bool isPinAuthenticated() const override { return false; }
    bool mustLoginEveryTime(LogBase&) const override { return false; }
    bool multiPinAuthenticate(const XString& pins, LogBase&) override { return (++logins, pins.equalsUtf8("1234")); }
    bool scSignData(int, bool, const DataBuffer&, DataBuffer&, const SignSettings&, LogBase&) override { return false; }
    int logins = 0;
};

Ref<Certificate> certificateWithPin(TextView pin) {
    LogNull log;
    auto certificate = Certificate::createFromDer(readPem("client.pem").bytes(), log);
    certificate->setSmartCardPin(pin);
    return certificate;
}

}  // namespace

TEST(DeviceSigning, offersAPinOnceAndEndsWhereItIsRefused) {
    LogNull log;
    const uint8_t hash[32] = {1, 2, 3};
    DataBuffer data(hash), signature;
    for (const char* pin : {"1234", "0000"}) {
        auto certificate = certificateWithPin(pin);
        auto card = makeRef<Card>();
        auto token = makeRef<Token>();
        certificate->linkScMinidriver({card, 0, false});
        certificate->linkToPkcs11Session({token, 1, 2048, 7});
        const bool right = pin[0] == '1';
        signature.clear();
        EXPECT_EQ(signWithDevice(*certificate, data, signature, {.hashId = HashId::sha256}, log), right);
        EXPECT_EQ(signature.getSize(), right ? 256 : 0);
        EXPECT_EQ(card->logins, 1);
        EXPECT_EQ(token->logins, right ? 1 : 0);
        EXPECT_EQ(token->wrapped, right);
    }
}

TEST(DeviceSigning, logsInAgainWhenTheTokenEndedTheLogin) {
    LogNull log;
    const uint8_t hash[20] = {1};
    DataBuffer data(hash), signature;
    auto certificate = certificateWithPin("1234");
    auto token = makeRef<Token>();
    token->loggedIn = token->loginExpired = true;
    certificate->linkToPkcs11Session({token, 1, 2048, 7});
    EXPECT_TRUE(signWithDevice(*certificate, data, signature, {}, log));
    EXPECT_EQ(token->logins, 1);
}

TEST(DeviceSigning, makesXmlSignatures) {
    LogNull log;
    auto certificate = certificateWithPin("1234");
    certificate->linkToPkcs11Session({makeRef<Token>(), 1, 2048, 7});
    XmlSignerSettings settings;
    settings.certificate = certificate;
    settings.store = makeRef<SystemCerts>();
    settings.sigLocation = "a";
    settings.keyInfoType = "X509Data";
    std::string out, info;
    ASSERT_TRUE(constructSignedInfo("<a/>", settings, info, log));
    ASSERT_TRUE(signXml("<a/>", settings, out, log));
    DataBuffer hash, expected;
    StringBuffer value;
    doHashToDb(info.data(), info.size(), hash, HashId::sha256);
    _qvPublicKey key;
    ASSERT_TRUE(key.loadAnyDer(readPem("client.key"), log));
    ASSERT_TRUE(Rsa2::padAndSignHash(hash.bytes(), *key.rsaKey(), RsaHalf::privateKey, expected, {}, log));
    expected.encodeDB("base64", value);
    EXPECT_NE(out.find("<ds:SignatureValue>" + std::string(value.view())), out.npos) << out;
}
