#include <gtest/gtest.h>

#include "HexBytes.h"
#include "crypto/hash/HashNames.h"
#include "net/transport/tls/TlsKeySchedule.h"

namespace quarvel {
namespace {

using Bytes = std::span<const uint8_t>;

TEST(TlsKeySchedule, KnownAnswers) {
    uint8_t out[32];
    tlsPrf(TlsVersion::tls12, HashId::sha256, unhex("9bbe436ba940f017b17652849a71db35").bytes(), "test label",
           unhex("a0ba9f936cda311827a6f796ffd5198c").bytes(), out);
    EXPECT_EQ(hex(out), "e3f229ba727be17b8d122620557cd453c2aab21d07c3d495329b52d4e61edb5a");

    Tls13Secrets secrets(HashId::sha256);
    secrets.deriveHandshakeSecret(unhex("8bd4054fb55b9d63fdfbacf9f04b9f0d35e6d63f537563efd46272900f89492d").bytes(),
                                  {});
    EXPECT_EQ(hex(secrets.secret().bytes()), "1dc826e93606aa6fdc0aadc12f741b01046aa6b99f691ed221a9f0ca043fbeac");
    secrets.deriveMasterSecret({});
    EXPECT_EQ(hex(secrets.secret().bytes()), "18df06843d13a08bf2a449844c5f8a478001bc4d4c627984d5a41da8d0402919");
}

// Both directions' protection of one suite, made from any master secret.
struct Direction {
    Direction(TlsVersion version, const TlsCipherSuite& suite) {
        LogNull log;
        for (auto* params : {&writing, &reading}) {
            TlsKeys client, server;
            if (version == TlsVersion::tls13) {
                Tls13Secrets secrets(suite.prfHash);
                secrets.deriveHandshakeSecret({}, {});
                client = secrets.keys(TlsSide::client, suite);
            } else {
                SecretBytes master;
                master.appendCharN(7, 48);
                derive_keys(version, suite, master, {}, client, server);
            }
            *params = TlsSecurityParams::create(params == &writing, version, suite, std::move(client), log);
        }
    }
    DataBuffer encrypt(Bytes text) {
        LogNull log;
        DataBuffer record;
        EXPECT_TRUE(writing->encryptRecord(TlsContentType::applicationData, TlsVersion::none, text, record, log));
        return record;
    }
    bool decrypt(const DataBuffer& record, DataBuffer& out) {
        LogNull log;
        TlsContentType type;
        return reading->decryptRecord(record.bytes(), type, out, log) && type == TlsContentType::applicationData;
    }
    std::unique_ptr<TlsSecurityParams> writing, reading;
};

TEST(TlsSecurityParams, EverySuiteGivesBackWhatItProtectsAndNoticesEveryChange) {
    DataBuffer text;
    for (int i = 0; i < 300; ++i) text.appendChar(uint8_t(i * 7));
    for (int version = 0x0300; version <= 0x0304; ++version)
        for (const TlsCipherSuite& suite : tlsCipherSuites()) {
            if (!suite.fits(TlsVersion(version))) continue;
            SCOPED_TRACE(std::string(suite.name) + " " + std::string(tlsVersionName(TlsVersion(version))));
            Direction direction(TlsVersion(version), suite);
            ASSERT_TRUE(direction.reading && direction.writing);
            // Chaining, numbering and every length of padding
            for (size_t size : {0, 1, 15, 16, 27, 28, 63, 64, 65, 300}) {
                DataBuffer out;
                EXPECT_TRUE(direction.decrypt(direction.encrypt(text.bytes().first(size)), out)) << size;
                EXPECT_TRUE(out.equalsBytes(text.getData(), size)) << size;
            }
            // One flipped bit. The header's length is the reader's to follow, and an explicit nonce comes with the
            // record; all the rest counts.
            const DataBuffer record = direction.encrypt(text.bytes().first(40));
            for (size_t at : {size_t(0), record.getSize() / 2, record.getSize() - 1}) {
                if (at == 0 && TlsVersion(version) == TlsVersion::tls13) continue;
                Direction fresh(TlsVersion(version), suite);
                DataBuffer changed(fresh.encrypt(text.bytes().first(40))), out;
                changed.getData()[at] ^= 1;
                out.appendStr("kept");
                EXPECT_FALSE(fresh.decrypt(changed, out)) << at;
                EXPECT_EQ(out.getSize(), 4u);
            }
        }
}

TEST(TlsSecurityParams, RecordsAreNumbered) {
    Direction direction(TlsVersion::tls13, *findCipherSuiteById(0x1301));
    const DataBuffer first = direction.encrypt({});
    DataBuffer out;
    EXPECT_FALSE(direction.decrypt(direction.encrypt({}), out)) << "out of order";
    EXPECT_TRUE(direction.decrypt(first, out));
    EXPECT_FALSE(direction.decrypt(first, out)) << "twice";
}

}  // namespace
}  // namespace quarvel
