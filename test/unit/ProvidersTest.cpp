#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "core/Logger.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/SystemHash.h"
#include "pki/x509/CertificateFile.h"
#include "pki/x509/CertificateSearch.h"
#include "pki/x509/DeviceSigning.h"
#include "tokens/providers/KeyFolder.h"
#include "tokens/providers/ProviderKey.h"
#include "tokens/providers/SmartcardProviders.h"

using namespace quarvel;

namespace {

CertificateFile load(const char* name) {
    CertificateFile file;
    LogNull log;
    EXPECT_TRUE(file.loadFile(std::string(TEST_DATA "/certificates/") + name, nullptr, log));
    return file;
}

std::string textOf(_qvLogger& log) {
    StringBuffer text;
    log.LastErrorText(text);
    return std::string(text.view());
}

}  // namespace

TEST(Providers, areNotAskedWhereAFunctionIsMissing) {
    _qvLogger log;
    NcryptApi api;
    const KeyStorageFunctionOverride missing("NCryptCreatePersistedKey");
    EXPECT_FALSE(api.load(log));
    EXPECT_FALSE(api.load(log));
    const std::string text = textOf(log);
    constexpr std::string_view reason = "NCryptCreatePersistedKey function not found.";
    EXPECT_NE(text.find(reason), text.npos);
    EXPECT_EQ(text.find(reason), text.rfind(reason));
}

namespace {

// A key "a" in a folder of the test's own, and the certificate that it belongs to.
class KeptKeys : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(mkdtemp(folder));
        setenv("XDG_CONFIG_HOME", folder, 1);
        keep("client.key");
        ASSERT_TRUE(certificate->getCertPublicKey(key, quiet));
        key.getKeyModulus(publicKey);
    }
    void TearDown() override { std::filesystem::remove_all(folder); }

    void keep(const char* file) {
        KeptKey kept;
        kept.name = "a";
        kept.algorithm = "RSA";
        ASSERT_TRUE(load(file).keys.front()->key.toPrivKeyDer(false, kept.pkcs8, quiet));
        ASSERT_TRUE(KeyFolder::ofUser().store(kept, true));
    }
    Ref<ProviderKey> link(const char* provider, uint32_t type) {
        KeyProviderInfo info;
        info.providerName = provider;
        info.containerName = "a";
        info.providerType = type;
        auto linked = makeRef<ProviderKey>(info, publicKey);
        certificate->linkToProvider(linked);
        return linked;
    }

    char folder[32] = "/tmp/providers-XXXXXX";
    LogNull quiet;
    _qvPublicKey key;
    StringBuffer publicKey;
    Ref<Certificate> certificate = load("client.pem").certificates.front();
};

}  // namespace

TEST_F(KeptKeys, signWithTheDigestsOfTheirProvider) {
    const auto sign = [&](const char* provider, int hashId, LogBase& log) {
        DataBuffer hash, signature;
        link(provider, 1);
        doHashToDb("hello", 5, hash, hashId);
        return signWithDevice(*certificate, hash, signature, {.hashId = hashId}, log);
    };
    _qvLogger log;
    EXPECT_TRUE(sign(enhancedProvider, HashId::sha1, quiet));
    EXPECT_FALSE(sign(enhancedProvider, HashId::sha256, log));
    EXPECT_NE(textOf(log).find("The Microsoft CSP does not support SHA256"), std::string::npos);
    EXPECT_TRUE(sign(enhancedAesProvider, HashId::sha256, quiet));

    // Another key under the name is not the certificate's.
    link(softwareKeyStorageProvider, 0);
    EXPECT_EQ(findCertByKeyContainer({certificate}, "a"), certificate);
    keep("server.key");
    EXPECT_FALSE(certificate->hasPrivateKey(quiet));
    EXPECT_FALSE(sign(enhancedAesProvider, HashId::sha256, quiet));
}

TEST_F(KeptKeys, takeAPinOnceAndAreOpenedAgainWhenTheCardWasAway) {
    static int numPins, numSignatures;
    numPins = numSignatures = 0;
    const auto setProperty = +[](SystemHandle, const char16_t*, const uint8_t* value, uint32_t, uint32_t) -> uint32_t {
        ++numPins;
        return std::u16string_view(reinterpret_cast<const char16_t*>(value)) == u"1234" ? 0 : 0x8010006B;
    };
    const auto signHash = +[](SystemHandle, const SignaturePadding*, const uint8_t*, uint32_t, uint8_t*, uint32_t,
                              uint32_t* count, uint32_t) -> uint32_t {
        *count = 256;
        return ++numSignatures == 1 ? KeyStatus::cardUnexpected : KeyStatus::done;
    };
    {
        const KeyStorageFunctionOverride pins("NCryptSetProperty", reinterpret_cast<SystemFunction>(setProperty));
        const KeyStorageFunctionOverride signatures("NCryptSignHash", reinterpret_cast<SystemFunction>(signHash));
        NcryptApi::ofProcess().forget();
        const auto kept = link(softwareKeyStorageProvider, 0);
        const uint8_t bytes[32] = {};
        const DataBuffer hash(bytes);
        DataBuffer signature;
        const auto sign = [&] {
            return kept->msCngSignWithCert(*certificate, hash, signature, {.hashId = HashId::sha256}, quiet);
        };
        EXPECT_EQ(kept->msCngCheckSmartCardPin(*certificate, quiet), -1);
        certificate->setSmartCardPin("0000");
        EXPECT_EQ(kept->msCngCheckSmartCardPin(*certificate, quiet), 0);
        certificate->setSmartCardNoDialog(true);
        EXPECT_FALSE(sign());
        EXPECT_EQ(numSignatures, 0);
        certificate->setSmartCardPin("1234");
        EXPECT_TRUE(sign());
        EXPECT_EQ(signature.getSize(), 256);
        EXPECT_EQ(kept->msCngCheckSmartCardPin(*certificate, quiet), -1);
        EXPECT_EQ(numPins, 3);
        EXPECT_EQ(numSignatures, 3);
    }
    NcryptApi::ofProcess().forget();
}

TEST(Providers, areChosenForSmartCardsByTheirNames) {
    LogNull log;
    ExtPtrArraySb installed;
    for (const char* name :
         {"Gemalto One", "Safenet A", "Safenet B", "Luna Cryptographic Services for Microsoft Windows",
          "Microsoft Software Key Storage Provider"})
        installed.appendString(name);
    const struct {
        const char *wish, *legacy, *storage;
    } cases[] = {
        {" ", "Gemalto One", "Gemalto One"},
        {"safenet", "Safenet B", "Safenet B"},
        {"SAFENET a", "Safenet A", "Safenet A"},
        {"Luna 7", "Luna Cryptographic Services for Microsoft Windows",
         "Luna Cryptographic Services for Microsoft Windows"},
        {"my luna", "Microsoft Base Smart Card Crypto Provider", "Microsoft Smart Card Key Storage Provider"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(chooseSmartcardProvider(installed, each.wish, true, log).view(), each.legacy) << each.wish;
        EXPECT_EQ(chooseSmartcardProvider(installed, each.wish, false, log).view(), each.storage) << each.wish;
    }
}

TEST(Providers, nameTheirAlgorithms) {
    const struct {
        uint32_t algId, bits;
        const char *name, *oid;
        bool isKnown;
    } cases[] = {
        {0x6610, 256, "AES 256", "2.16.840.1.101.3.4.1.42", true},
        {0x6610, 0, "aes", "2.16.840.1.101.3.4.1.42", true},
        {0x6801, 128, "RC4", "1.2.840.113549.3.4", true},
        {0x6603, 168, "My 3DES", "1.2.840.113549.3.2", false},
        {0x800C, 256, "SHA-256", "2.16.840.1.101.3.4.2.1", true},
        {0x2400, 2048, "RSA_SIGN", "", false},
    };
    for (const auto& each : cases) {
        StringBuffer oid;
        EXPECT_EQ(CryptoAlg(each.algId, each.bits, each.name).getOid(oid), each.isKnown) << each.name;
        EXPECT_EQ(oid.view(), each.oid) << each.name;
    }
}

TEST(Providers, certificatesAreFoundByWhatTheySay) {
    LogNull log;
    CertificateIndex::List all;
    for (const char* name : {"server.pem", "expired.pem", "client.pem", "root.pem"})
        all.push_back(load(name).certificates.front());
    const CertificateSearch search(all);
    const Certificate& client = *all[2];
    XString serial, thumbprint, issuer;
    client.getSerialNumber(serial, log);
    client.getSha1ThumbprintHex(thumbprint, log);
    client.getIssuerDN(issuer, log);
    StringBuffer lower(serial), keyId;
    lower.toLowerCase();
    client.x509()->getSubjectKeyIdentifier(keyId, log);
    uint8_t md5[16];
    doHash(client.x509()->der().data(), client.x509()->der().size(), md5, HashId::md5);

    EXPECT_EQ(search.findCertByCommonName("Test Client", log), all[2]);
    EXPECT_EQ(search.findCertByCommonName("Test", log), nullptr);
    EXPECT_EQ(search.findCertBySubject("Quarvel Tests", log), all[0]);
    EXPECT_EQ(search.findCertBySubjectPart("O", "Quarvel Tests", CertificateSearch::expired, false, log), all[1]);
    EXPECT_EQ(search.findCertBySerial(lower), all[2]);
    EXPECT_EQ(search.findCertBySerialAndIssuerCN(serial, "Test Root", log), all[2]);
    EXPECT_EQ(search.findCertBySerialAndIssuerCN(serial, issuer, log), all[2]);
    EXPECT_EQ(search.findCertBySerialAndIssuerCN(serial, "Root", log), nullptr);
    EXPECT_EQ(search.findCertBySha1Thumbprint(thumbprint, log), all[2]);
    EXPECT_EQ(search.findCertBySubjectKeyId(keyId, true, log), all[2]);
    EXPECT_EQ(search.msFindCertByHash(md5, log), all[2]);
    EXPECT_EQ(search.msFindCertByHash({md5, 15}, log), nullptr);
    EXPECT_EQ(search.msFindIssuer(client, log), all[3]);
}

// A system that has digests, with one function missing at first.

namespace {

bool isComplete = false;

template <class Function>
BcryptFunction any(Function* function) {
    return reinterpret_cast<BcryptFunction>(function);
}

BcryptFunction findFunction(TextView name) {
    using Status = int32_t;
    using Handle = uint64_t;
    const std::string_view text = name;
    if (text == "BCryptOpenAlgorithmProvider")
        return any(+[](Handle* algorithm, const char16_t* id, const char16_t*, uint32_t) -> Status {
            *algorithm = 1;
            return std::u16string_view(id) == u"SHA256" ? 0 : -1;
        });
    if (text == "BCryptCloseAlgorithmProvider") return any(+[](Handle, uint32_t) -> Status { return 0; });
    if (text == "BCryptGetProperty")
        return any(+[](Handle, const char16_t*, uint8_t* out, uint32_t, uint32_t*, uint32_t) -> Status {
            return (*out = 8, 0);
        });
    if (text == "BCryptCreateHash")
        return any(+[](Handle, Handle* hash, uint8_t*, uint32_t, const uint8_t*, uint32_t, uint32_t) -> Status {
            return (*hash = 2, 0);
        });
    if (text == "BCryptHashData") return any(+[](Handle, const uint8_t*, uint32_t, uint32_t) -> Status { return 0; });
    if (text == "BCryptFinishHash")
        return any(+[](Handle, uint8_t* out, uint32_t size, uint32_t) -> Status { return (memset(out, 7, size), 0); });
    if (text == "BCryptDestroyKey" && !isComplete) return nullptr;
    return any(+[](Handle) -> Status { return 0; });
}

}  // namespace

TEST(Providers, digestsAreTheSystemsWhereItHasThem) {
    const auto digest = [](int hashId) {
        DataBuffer out;
        doHashToDb("a", 1, out, hashId);
        return out;
    };
    const DataBuffer own256 = digest(HashId::sha256), own384 = digest(HashId::sha384);
    findBcryptFunction = findFunction;
    EXPECT_TRUE(digest(HashId::sha256).equals(own256));
    isComplete = true;
    const DataBuffer theirs = digest(HashId::sha256);
    EXPECT_EQ(theirs.getSize(), 32);
    EXPECT_EQ(theirs.firstByte(), 7);
    EXPECT_TRUE(digest(HashId::sha384).equals(own384));
    findBcryptFunction = nullptr;
    EXPECT_TRUE(digest(HashId::sha256).equals(own256));
}
