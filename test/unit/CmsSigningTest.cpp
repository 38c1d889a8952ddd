#include "pki/cms/CmsSigning.h"

#include <filesystem>

#include "Program.h"
#include "TempFolder.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/pk/PrngEngine.h"
#include "pki/cms/Cades.h"

using namespace quarvel;

namespace {

// Signs, and lets OpenSSL judge.
class CmsSigningTest : public TempFolder {
protected:
    // A certificate of test/data with its key, or one that the test made.
    Ref<Certificate> signer(std::string name) {
        if (name[0] != '/') name = certificates + name;
        const auto pem = [](const std::string& path) {
            std::ifstream file(path);
            return std::string(std::istreambuf_iterator<char>(file), {});
        };
        PemCoder coder;
        _qvPublicKey key;
        coder.loadPemSb(pem(name + ".pem"), log);
        auto certificate = Certificate::createFromDer(coder.der.bytes(), log);
        EXPECT_TRUE(certificate && key.loadPem(pem(name + ".key"), nullptr, true, log));
        EXPECT_TRUE(certificate->setPrivateKey(key, log));
        return certificate;
    }
    // One that signs itself; arguments of "openssl req".
    Ref<Certificate> makeSigner(const std::string& name, const std::string& newKey) {
        runProgram("openssl req -x509 -nodes -days 30 -subj /C=DE/ST=Bayern/CN=" + name + " -newkey " + newKey +
                   " -keyout " + folder + name + ".key -out " + folder + name + ".pem");
        return signer(folder + name);
    }

    bool sign(const CertificateIndex::List& signers, const CmsSigning& settings = {}) {
        _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(content.data()), content.size()});
        const bool ok = createPkcs7Signature(source, signers, *store, signature, settings, options, {}, log);
        write("content", content);
        write("signature", signature.text());
        return ok;
    }
    // What OpenSSL finds in the signature; "bad" when it refuses it.
    std::string judge(const std::string& arguments = "-content content") {
        const std::string found = runProgram(
            "-C " + folder + " openssl cms -verify -binary -inform DER -in signature " + "-purpose any -CAfile \"" +
            certificates + "root.pem\" " + arguments + " 2>/dev/null || echo bad");
        return found.substr(0, found.size() > 100 ? 100 : found.size());
    }
    // "openssl asn1parse"
    std::string structure() { return runProgram("openssl asn1parse -inform DER -in " + folder + "signature"); }
    static size_t count(const std::string& text, const std::string& part) {
        size_t found = 0;
        for (size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) ++found;
        return found;
    }

    const std::string certificates = std::filesystem::absolute(TEST_DATA "/certificates/");
    std::string content = "What was agreed upon.\n";
    DataBuffer signature;
    Ref<SystemCerts> store = makeRef<SystemCerts>();
    _clsCades options;
};

}  // namespace

TEST_F(CmsSigningTest, signsWithEveryKindOfKeyAndDigest) {
    const auto rsa = signer("client"), ec = signer("server-ec");
    const auto dsa = makeSigner("dsa", "dsa:\"" + certificates + "dsa-parameters.pem\"");
    const auto smallRsa = makeSigner("small", "rsa:1024");
    const auto forPss = makeSigner("forPss", "rsa-pss -pkeyopt rsa_keygen_bits:2048");
    _qvPublicKey key;
    DataBuffer numbers;  // which say nothing of PSS
    ASSERT_TRUE(forPss->copyPrivateKeyTo(key, log) && key.toPrivKeyDer(true, numbers, log) &&
                key.loadAnyDer(numbers, log) && forPss->setPrivateKey(key, log));
    struct Case {
        Ref<Certificate> signer;
        int hashId;
        bool pss;
    };
    const Case cases[] = {
        {rsa, HashId::sha1, false},   {rsa, HashId::sha256, false},     {rsa, HashId::sha384, false},
        {rsa, HashId::sha512, false}, {rsa, HashId::sha3_256, false},   {rsa, HashId::sha256, true},
        {rsa, HashId::sha1, true},    {smallRsa, HashId::sha512, true},  // whose salt is shorter
        {ec, HashId::sha256, false},  {ec, HashId::sha512, true},       {dsa, HashId::sha256, false},
        {dsa, HashId::sha512, false}, {forPss, HashId::sha256, false},
    };
    for (const Case& each : cases)
        for (const char* attributes : {R"({"signingTime":1})", "{}"})
            for (bool detached : {true, false}) {
                SCOPED_TRACE(testing::Message() << "hash " << each.hashId << (each.pss ? " PSS " : " ") << attributes
                                                << " case " << &each - cases);
                options.signingAttributes.setFromUtf8(attributes);
                EXPECT_TRUE(sign({each.signer}, {.detached = detached, .pss = each.pss, .hashId = each.hashId}));
                const std::string trust =
                    each.signer == dsa || each.signer == smallRsa || each.signer == forPss ? " -noverify" : "";
                EXPECT_EQ(judge((detached ? "-content content" : "") + trust), content);
            }
}

TEST_F(CmsSigningTest, namesTheSigningCertificateAsCadesWantsIt) {
    // The issuer's name has a state, which must be there.
    const auto own = makeSigner("own", "rsa:2048");
    options.cadesEnabled = true;
    EXPECT_TRUE(sign({own}));
    EXPECT_EQ(judge("-content content -cades -CAfile own.pem"), content);
    EXPECT_EQ(count(structure(), ":id-smime-aa-signingCertificate\n"), 1);

    options.signingAttributes.setFromUtf8(R"({
        "signingCertificateV2": 1, "cmsAlgorithmProtection": true, "sMIMECapabilities": 1, "microsoftRecipientInfo": 1,
        "encrypKeyPref": 1, "contentHint": {"text": "minutes", "oid": "1.2.840.113549.1.7.1"},
        "policyId": {"id": "1.2.3.4", "hash": "AAEC", "hashAlg": "sha256", "uri": "http://policy.test/"}})");
    EXPECT_TRUE(sign({own}));
    EXPECT_EQ(judge("-content content -cades -CAfile own.pem"), content);
    const std::string found = structure();
    for (const char* name : {"signingCertificateV2", "S/MIME Capabilities", "1.3.6.1.4.1.311.16.4", "minutes",
                             "id-smime-aa-encrypKeyPref", "http://policy.test/", "contentType", "messageDigest"})
        EXPECT_EQ(count(found, name), 1) << name;
    EXPECT_EQ(count(found, ":id-smime-aa-signingCertificate\n"), 0);

    // The policy that Brazil's infrastructure publishes has a digest of its own, and no address.
    options.signingAttributes.setFromUtf8(
        R"({"policyId": {"id": "2.16.76.1.7.1.1.2.2", "uri": "http://policy.test/"}})");
    EXPECT_TRUE(sign({own}));
    EXPECT_EQ(count(structure(), "0F6FA2C62819817"), 1);
    EXPECT_EQ(count(structure(), "http://policy.test/"), 0);
}

TEST_F(CmsSigningTest, letsSeveralSignAndBringsEachCertificateOnce) {
    const auto rsa = signer("client"), ec = signer("server-ec");
    store->addCertificate(signer("root"), log);
    EXPECT_TRUE(sign({rsa, nullptr, ec}));
    EXPECT_EQ(judge(), content);
    EXPECT_EQ(runProgram("openssl pkcs7 -inform DER -print_certs -noout -in " + folder + "signature | grep subject"),
              "subject=C = AT, O = Quarvel Tests, CN = Test Root\n"
              "subject=C = AT, O = Quarvel Tests, CN = Test Client\n"
              "subject=C = AT, O = Quarvel Tests, CN = localhost\n");
    // Two certificates with one name are two.
    const auto first = makeSigner("same", "rsa:2048"), second = makeSigner("same", "rsa:2048");
    EXPECT_TRUE(sign({first, second}));
    EXPECT_EQ(judge("-content content -noverify"), content);

    EXPECT_TRUE(sign({rsa}, {.embedChain = false}));
    EXPECT_EQ(judge("-content content"), content);
    EXPECT_EQ(count(structure(), "Test Root"), 2);  // as the issuer alone
}

TEST_F(CmsSigningTest, writesContentInPiecesWhereThatIsWanted) {
    content = std::string(2500, 'x');
    options.put_CmsOptions(XString(R"({"ConstructedOctets": true, "OmitAlgorithmIdNull": true})"));
    EXPECT_TRUE(sign({signer("server-ec")}, {.detached = false}));
    EXPECT_EQ(judge(""), content.substr(0, 100));
    const std::string found = structure();
    EXPECT_EQ(count(found, "l=1000 prim: OCTET STRING"), 2);
    EXPECT_EQ(count(found, "l= 500 prim: OCTET STRING"), 1);
    EXPECT_EQ(count(found, "NULL"), 2);  // those of the certificate
    // The digest inside an RSA signature keeps it.
    EXPECT_TRUE(sign({signer("client")}, {.detached = false}));
    EXPECT_EQ(judge(""), content.substr(0, 100));

    content.clear();
    for (const char* how : {"", R"({"ConstructedOctets": true})", R"({"DigestData": true})"}) {
        options.put_CmsOptions(XString(how));
        EXPECT_TRUE(sign({signer("client")}, {.detached = false}));
        EXPECT_EQ(judge(""), "") << how;
    }
}

TEST_F(CmsSigningTest, givesNothingWhenOneSignerFails) {
    const auto good = signer("client");
    const auto without = Certificate::createFromX509(signer("server-ec")->x509());
    EXPECT_FALSE(sign({good, without}));
    EXPECT_TRUE(signature.isEmpty());
    EXPECT_FALSE(sign({}));
    EXPECT_FALSE(sign({good}, {.hashId = HashId::ripemd160}));  // which has no name in CMS
    EXPECT_TRUE(signature.isEmpty());
    EXPECT_FALSE(sign({makeSigner("ed", "ed25519")}));
}

namespace {

// Signs as a token does: an EC key gives r and s side by side.
class EcToken final : public Pkcs11Session {
public:
    explicit EcToken(const Certificate& certificate) {
        LogNull log;
        certificate.copyPrivateKeyTo(m_key, log);
    }
    bool isUserLoggedIn() const override { return true; }
    void forgetLogin() override {}
    uint32_t lastResult() const override { return 0; }
    bool pkcs11Login(int, TextView, bool, LogBase&) override { return true; }
    bool pkcs11_sign(uint64_t, const DataBuffer& hash, DataBuffer& signature, const SignSettings&,
                     LogBase& log) override {
        _qvPrngR250 random;
        return m_key.eccKey()->eccSignHash(hash.bytes(), random, signature, _qvEccKey::Form::raw, log);
    }

private:
    _qvPublicKey m_key;
};

}  // namespace

TEST_F(CmsSigningTest, signsWithAKeyThatStaysOnItsToken) {
    const auto inMemory = signer("server-ec");
    const auto onToken = Certificate::createFromX509(inMemory->x509());
    onToken->linkToPkcs11Session({makeRef<EcToken>(*inMemory), _qvPublicKey::ecc, 256, 1});
    EXPECT_TRUE(sign({onToken}));
    EXPECT_EQ(judge(), content);
}
