// Envelopes: what we close openssl opens, and the other way round.

#include "CmsFixture.h"
#include "core/GlobalSettings.h"
#include "crypto/cipher/SymSettings.h"
#include "pki/cms/Enveloping.h"

using namespace quarvel;

class CmsEnvelope : public CmsFixture {
protected:
    void SetUp() override {
        CmsFixture::SetUp();
        for (int i = 0; i < 3000; ++i) text += "secret " + std::to_string(i) + "\n";
        write("text", text);
        issue("ada");
        issue("bob");
    }
    bool envelop(const std::vector<Ref<Certificate>>& recipients, const EnvelopeSettings& settings) {
        _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
        if (!createPkcs7Enveloped(source, recipients, message, settings, nullptr, log)) return false;
        write("message.der", message.text());
        return true;
    }
    // With the key of this one, whoever the message names.
    bool open(const DataBuffer& der, const std::string& name) {
        const auto certificate = load(name);
        XString serial, issuer;
        DataBuffer key;
        certificate->getSerialNumber(serial, log);
        certificate->getIssuerPart("CN", issuer, log);
        certificate->getPrivateKeyDer(key, nullptr, log);
        Pkcs7 loaded;
        return loaded.loadPkcs7Der(der, Pkcs7::envelopedDataType, nullptr, log) &&
               loaded.unEnvelope2(serial, issuer, key, content, log);
    }

    std::string text;
    DataBuffer message, content;
};

TEST_F(CmsEnvelope, IsOpenedByOpenssl) {
    const auto ada = load("ada"), bob = load("bob");
    const struct {
        int cipherId, keyBits;
        bool oaep;
        int hash, mgfHash;
    } cases[] = {{CipherId::aes, 256, false, 1, 1},
                 {CipherId::aes, 100, true, HashId::sha1, HashId::sha1},
                 {CipherId::aes, 192, true, HashId::sha256, HashId::sha1},
                 {CipherId::des, 128, true, HashId::sha512, HashId::sha256},
                 {CipherId::des, 40, false, 1, 1},
                 {CipherId::rc2, 40, false, 1, 1},
                 {CipherId::rc2, 100, false, 1, 1},
                 {CipherId::rc2, 256, false, 1, 1},
                 {CipherId::arc4, 128, false, 1, 1}};
    const std::string whole = text;
    for (const auto& each : cases)
        for (const std::string& now : {whole, std::string()}) {
            SCOPED_TRACE(testing::Message() << each.cipherId << " " << each.keyBits << " " << now.size());
            text = now;
            EnvelopeSettings settings{each.cipherId, each.keyBits, each.oaep, each.hash, each.mgfHash};
            globalSettings().usePkcsConstructedEncoding = each.keyBits == 192;
            ASSERT_TRUE(envelop({ada, bob}, settings));
            globalSettings().usePkcsConstructedEncoding = false;
            for (const char* name : {"ada", "bob"}) {
                EXPECT_TRUE(open(message, name));
                EXPECT_TRUE(content.text() == text);
                if (each.cipherId == CipherId::arc4) continue;  // openssl has no identifier with parameters for it
                EXPECT_TRUE(
                    succeeds("cms -decrypt -binary -provider legacy -provider default -inform DER -in message.der "
                             "-out opened -recip " +
                             std::string(name) + ".pem -inkey " + name + ".key"))
                    << lastOutput;
                EXPECT_TRUE(read("opened") == text);
            }
        }
}

TEST_F(CmsEnvelope, OpensWhatOpensslCloses) {
    issue("eve", "-newkey ec -pkeyopt ec_paramgen_curve:P-256");
    for (const char* options :
         {"-aes256 ada.pem bob.pem", "-aes128 -stream ada.pem", "-des3 -keyid ada.pem bob.pem",
          "-aes192 -recip ada.pem -keyopt rsa_padding_mode:oaep",
          "-aes256 -recip ada.pem -keyopt rsa_padding_mode:oaep -keyopt rsa_oaep_md:sha256 -keyopt rsa_mgf1_md:sha384",
          // Others may be opened with another kind of key or a password.
          "-aes256 -pwri_password secret -recip eve.pem -recip ada.pem"}) {
        SCOPED_TRACE(options);
        ASSERT_TRUE(succeeds(std::string("cms -encrypt -binary -outform DER -in text -out message.der ") + options))
            << lastOutput;
        EXPECT_TRUE(open(bytes("message.der"), "ada"));
        EXPECT_TRUE(content.text() == text);

        SystemCerts store;
        store.addCertificate(load("ada"), log);
        DataBuffer certificateDer;
        bool notExportable = true;
        Pkcs7 loaded;
        ASSERT_TRUE(loaded.loadPkcs7Der(bytes("message.der"), Pkcs7::envelopedDataType, &store, log));
        EXPECT_TRUE(loaded.unEnvelopeEncrypted(store, content, certificateDer, notExportable, log));
        EXPECT_TRUE(content.text() == text && !notExportable && certificateDer.getSize() == load("ada")->getDerSize());
        SystemCerts empty;
        EXPECT_FALSE(loaded.unEnvelopeEncrypted(empty, content, certificateDer, notExportable, log));
    }
    ASSERT_TRUE(succeeds("cms -encrypt -binary -outform DER -in text -out message.der eve.pem"));
    EXPECT_FALSE(open(bytes("message.der"), "ada"));
}

TEST_F(CmsEnvelope, RefusesWhatCannotBeRead) {
    issue("eve", "-newkey ec -pkeyopt ec_paramgen_curve:P-256");
    EXPECT_FALSE(envelop({load("ada"), load("eve")}, {}));
    EXPECT_TRUE(message.isEmpty());

    // The key that was given counts, even when the message names somebody else's certificate.
    ASSERT_TRUE(envelop({load("ada")}, {}));
    succeeds("x509 -in ada.pem -signkey ada.key -out renewed.pem -set_serial 5");
    write("renewed.key", read("ada.key"));
    EXPECT_TRUE(open(message, "renewed"));
    EXPECT_FALSE(open(message, "bob"));

    // Wrong padding is a failure, never a longer text.
    DataBuffer damaged(message);
    damaged.getData()[damaged.getSize() - 17] ^= 0x55;
    EXPECT_FALSE(open(damaged, "ada"));
    EXPECT_TRUE(content.isEmpty());
    for (size_t size = 0; size < 700; size += 3) EXPECT_FALSE(open(DataBuffer(message.bytes().first(size)), "ada"));
}
