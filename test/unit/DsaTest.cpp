#include <gtest/gtest.h>

#include "HexBytes.h"
#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/DsaEngine.h"

using namespace quarvel;

namespace {

struct Errors : LogBase {
    void LogError(TextView error) override { text.append(error.view()).append("\n"); }
    void LogData(TextView tag, TextView value) override {
        text.append(tag.view()).append(": ").append(value.view()).append("\n");
    }
    std::string take() { return std::exchange(text, {}); }
    std::string text;
};

const dsa_key& key() {
    static const dsa_key made = [] {
        Errors log;
        dsa_key out;
        EXPECT_TRUE(dsaGenerateKey(20, 128, out, log)) << log.text;
        return out;
    }();
    return made;
}

DataBuffer hashOf(TextView text, int hashId) {
    DataBuffer out;
    doHashToDb(text.data(), text.size(), out, hashId);
    return out;
}

}  // namespace

TEST(Dsa, ReadsSignaturesOfSsh) {
    Errors log;
    bool valid = false;
    const std::string_view text = "exchange";
    const std::span message(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    const DataBuffer hash = hashOf(text, HashId::sha1);
    DataBuffer body, blob = unhex("000000077373682d64737300000028"), wrong = unhex("000000077373682d72736100000028");
    ASSERT_TRUE(dsaSignHashSsh(hash.bytes(), key(), body, log));
    ASSERT_EQ(body.getSize(), 40u);
    blob.appendDb(body);
    wrong.appendDb(body);
    for (const DataBuffer* signature : {&body, &blob}) {
        EXPECT_TRUE(dssVerifySig(signature->bytes(), message, DssData::message, key(), valid, log) && valid);
        EXPECT_TRUE(dssVerifySig(signature->bytes(), hash.bytes(), DssData::hash, key(), valid, log) && valid);
        EXPECT_TRUE(dssVerifySig(signature->bytes(), message.first(3), DssData::message, key(), valid, log) && !valid);
    }
    EXPECT_FALSE(dssVerifySig(wrong.bytes(), message, DssData::message, key(), valid, log));
    EXPECT_EQ(log.take(), "Expected ssh-dss\n");
    EXPECT_FALSE(dssVerifySig(blob.bytes().first(50), message, DssData::message, key(), valid, log));
    EXPECT_EQ(log.take(), "Failed to get r/s\n");
}

// Old signatures of hashes longer than q took all of them.
TEST(Dsa, AcceptsSignaturesOfWholeHashes) {
    Errors log;
    const DataBuffer hash = hashOf("text", HashId::sha256);
    MpInt whole, reduced, r, s;
    mpIntFromBytes(hash.bytes(), whole);
    ASSERT_EQ(mp_mod(whole, key().q, reduced), MP_OKAY);
    DataBuffer asNumber;
    ASSERT_TRUE(mpIntToDbPadded(reduced, 20, asNumber));
    bool valid = false;
    ASSERT_TRUE(dsaSignHashRaw(asNumber.bytes(), key(), r, s, log));
    EXPECT_TRUE(dsaVerifyHashRaw(r, s, hash.bytes(), key(), valid, log) && valid);
}

TEST(Dsa, RefusesKeysThatCannotBeRight) {
    Errors log;
    const DataBuffer hash = hashOf("", HashId::sha1);
    MpInt r, s;
    const auto signs = [&](const dsa_key& bad) { return dsaSignHashRaw(hash.bytes(), bad, r, s, log); };
    dsa_key bad;
    EXPECT_FALSE(signs(bad));
    EXPECT_EQ(log.take(), "Must use a private key to create DSA signature.\n");
    bad.isPrivate = true;
    for (uint32_t q : {0, 1, 2, 3, 4}) {
        bad = key();
        bad.q = MpInt(q);
        EXPECT_FALSE(signs(bad)) << q;
        EXPECT_FALSE(dsaVerifyKey(bad, log));
        EXPECT_NE(log.take(), "");
    }
    for (MpInt dsa_key::*number : {&dsa_key::p, &dsa_key::q}) {  // each signature would take seconds
        bad = key();
        ASSERT_EQ(mp_mul_2d(bad.*number, number == &dsa_key::p ? 9000 : 400, bad.*number), MP_OKAY);
        ASSERT_EQ(mp_incr(bad.*number), MP_OKAY);
        EXPECT_FALSE(signs(bad) || dsaVerifyKey(bad, log));
        EXPECT_NE(log.take().find("The numbers of the DSA key are too large."), std::string::npos);
    }
    bad = key();
    ASSERT_EQ(mp_incr(bad.p), MP_OKAY);
    EXPECT_FALSE(signs(bad));
    EXPECT_EQ(log.take(), "The numbers of the DSA key are not valid.\n");

    const auto testFailed = [&](const dsa_key& some) {
        log.take();
        EXPECT_FALSE(dsaVerifyKey(some, log));
        return log.text.substr(0, 13);
    };
    bad = key();
    bad.g = MpInt(1);
    EXPECT_EQ(testFailed(bad), "TestFailed: 1");
    bad.g = MpInt(2);
    EXPECT_EQ(testFailed(bad), "TestFailed: 5");
    bad = key();
    bad.isPrivate = false;
    bad.y = MpInt(1);
    EXPECT_EQ(testFailed(bad), "TestFailed: 3");
    bad.y = MpInt(2);
    EXPECT_EQ(testFailed(bad), "TestFailed: 6");
    ASSERT_TRUE(mpIntFromHex("FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFD1", bad.q));  // a prime
    EXPECT_EQ(testFailed(bad), "TestFailed: 4");

    for (auto [group, modulus] : {std::pair(16, 16), {15, 128}, {65, 128}, {20, 532}}) {
        EXPECT_FALSE(dsaGenerateKey(group, modulus, bad, log));
        EXPECT_NE(log.take().find("Invalid group size / modulus size"), std::string::npos);
    }
    // The cofactor has so few values that most groups have no prime.
    EXPECT_TRUE(dsaGenerateKey(16, 17, bad, log) && dsaVerifyKey(bad, log)) << log.text;
}

TEST(Dsa, ReadsPrivateNumbersOfOldFiles) {
    Errors log;
    DataBuffer der;
    ASSERT_TRUE(key().toDsaPkcs8PrivateKeyDer(der, log));
    const auto root = DecodeToAsn(der.bytes(), nullptr, log);
    dsa_key back;
    EXPECT_TRUE(back.loadDsaPkcs8Asn(*root, log) && mp_cmp(back.x, key().x) == MP_EQ);

    DataBuffer bare;
    mpIntToDbPadded(key().x, 20, bare);
    const auto old = Asn1::newSequence();
    old->appendPart(Asn1::newInteger(0));
    der.clear();
    root->getAsnPart(1)->EncodeToDer(der, log);
    old->appendPart(DecodeToAsn(der.bytes(), nullptr, log));
    old->appendPart(Asn1::newOctetString(bare.bytes()));
    EXPECT_TRUE(back.loadDsaPkcs8Asn(*old, log) && mp_cmp(back.x, key().x) == MP_EQ);
    EXPECT_EQ(mp_cmp(back.y, key().y), MP_EQ);
}
