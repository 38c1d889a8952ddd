#include <gtest/gtest.h>

#include <random>

#include "core/Logger.h"
#include "crypto/hash/HashNames.h"
#include "crypto/hash/Hmac.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "pki/keystores/JavaKeyFile.h"
#include "pki/keystores/Pkcs12.h"
#include "pki/x509/CertificateFile.h"

using namespace quarvel;

namespace {

constexpr const char* longPassword = "a password that is longer than 32 characters";

// A client with its key, and the authority above it.
DataBuffer writePfx(TextView password, const Pkcs12Algorithms& algorithms = {}) {
    LogNull log;
    CertificateFile root, client, key;
    EXPECT_TRUE(root.loadFile(TEST_DATA "/certificates/root.pem", nullptr, log));
    EXPECT_TRUE(client.loadFile(TEST_DATA "/certificates/client.pem", nullptr, log));
    EXPECT_TRUE(key.loadFile(TEST_DATA "/certificates/client.key", nullptr, log));
    Pkcs12 content;
    EXPECT_TRUE(content.addKeyWithChain(std::move(key.keys[0]), {client.certificates[0], root.certificates[0]}, log));
    DataBuffer file;
    EXPECT_TRUE(content.pkcs12ToDb(password, file, algorithms, log));
    return file;
}

Asn1* macAt(Asn1& pfx, std::initializer_list<int> path) {
    Asn1* part = pfx.getAsnPart(2);
    for (int index : path) part = part->getAsnPart(index);
    return part;
}

}  // namespace

// Some programs cut long passwords, for the MAC at least.
TEST(KeyStores, ReadAPfxWhosePasswordWasCut) {
    LogNull log;
    auto pfx = DecodeToAsn(writePfx(longPassword).bytes(), nullptr, log);
    DataBuffer salt, content, key, mac, file;
    macAt(*pfx, {1})->getAsnContent(salt);
    pfx->getAsnPartByPath("221")->getAsnContent(content);
    deriveKey_pfx(longPassword, Pkcs12Password::cut, salt, Pkcs12KeyId::mac, 2000, "sha1", 20, key);
    Hmac::doHmacToDb(content.getData(), content.getSize(), key.getData(), key.getSize(), HashId::sha1, mac);
    macAt(*pfx, {0, 1})->setContent(mac);
    pfx->EncodeToDer(file, log);
    Pkcs12 read;
    EXPECT_TRUE(read.pkcs12FromDb(file, longPassword, log));
    EXPECT_EQ(read.numKeys(), 1);
    EXPECT_FALSE(read.pkcs12FromDb(file, "a password that is longer than 3", log));
}

TEST(KeyStores, RefuseToComputeForHours) {
    LogNull log;
    auto pfx = DecodeToAsn(writePfx("secret").bytes(), nullptr, log);
    DataBuffer rounds, file;
    for (uint8_t byte : {0x7F, 0xFF, 0xFF, 0xFF}) rounds.appendChar(byte);
    macAt(*pfx, {2})->setContent(rounds);
    pfx->EncodeToDer(file, log);
    EXPECT_FALSE(Pkcs12().pkcs12FromDb(file, "secret", log));
}

// The same identifier may stand at several certificates; a key goes to its own.
TEST(KeyStores, GiveAKeyToItsOwnCertificate) {
    LogNull log;
    CertificateFile client, other, key;
    ASSERT_TRUE(client.loadFile(TEST_DATA "/certificates/client.pem", nullptr, log));
    ASSERT_TRUE(other.loadFile(TEST_DATA "/certificates/server.pem", nullptr, log));
    ASSERT_TRUE(key.loadFile(TEST_DATA "/certificates/client.key", nullptr, log));
    Pkcs12 content, read;
    for (auto* file : {&other, &client}) {
        file->certificates[0]->bagAttributes().localKeyId.appendChar(1);
        content.addCertIfNew(file->certificates[0], log);
    }
    key.keys[0]->attributes().localKeyId.appendChar(1);
    content.addKeyIfNew(std::move(key.keys[0]));
    DataBuffer file;
    ASSERT_TRUE(content.pkcs12ToDb("secret", file, {}, log));
    ASSERT_TRUE(read.pkcs12FromDb(file, "secret", log));
    EXPECT_FALSE(read.getCert(0)->hasPrivateKey(log));
    EXPECT_TRUE(read.getCert(1)->hasPrivateKey(log));
    EXPECT_EQ(read.getPrimaryCert(log), read.getCert(1));
}

// Cut and changed in every way, a key store is refused with a reason or read, never more. The sanitizers watch.
TEST(KeyStores, SurviveDamage) {
    struct Errors : LogBase {
        void LogError(TextView) override { ++count; }
        int count = 0;
    } log;
    std::mt19937 random(1);
    const auto damage = [&](const DataBuffer& file, auto read) {
        EXPECT_TRUE(read(file));
        for (int i = 0; i < 900; ++i) {
            DataBuffer damaged(file);
            if (i % 3 == 0) damaged.shorten(1 + random() % damaged.getSize());
            for (int changes = i % 3; changes > 0; --changes)
                damaged.getData()[random() % damaged.getSize()] = uint8_t(random());
            log.count = 0;
            const bool ok = read(damaged);
            EXPECT_TRUE(ok || log.count > 0) << i;
        }
    };
    // Without a check of the whole, damage reaches every part.
    Pkcs12Algorithms algorithms;
    algorithms.keyEncryption.setString("pbes2");
    log.setOptions("LegacyOrder");
    for (const bool isPbes2 : {false, true})
        damage(writePfx("", isPbes2 ? algorithms : Pkcs12Algorithms()),
               [&](const DataBuffer& file) { return Pkcs12().pkcs12FromDb(file, R"({"privKeys":""})", log); });
    for (const char* name : {"java.jks", "java.jceks"}) {
        DataBuffer file;
        ASSERT_TRUE(file.loadFileUtf8(std::string(TEST_DATA "/keystores/") + name, log));
        damage(file, [&](const DataBuffer& bytes) {
            JavaKeyFile store;
            const bool ok = store.loadJksBinary(bytes, "", JavaKeyFile::DigestCheck::optional, log);
            for (auto& entry : store.trustedCerts) entry.certificate.get(log);
            DataBuffer out;
            return store.jksToDb("", out, log) && ok;
        });
    }
}
