#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "HexBytes.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/EccCurveFacts.h"
#include "crypto/pk/EccKey.h"
#include "crypto/pk/P256Field.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/SshWire.h"
#include "platform/Cpu.h"
#include "xml/api/Xml.h"

using namespace quarvel;

using Bytes = std::span<const uint8_t>;

namespace {

constexpr const char* curves[] = {"secp256r1",       "secp384r1",       "secp521r1",       "secp256k1",
                                  "secp192r1",       "secp224r1",       "brainpoolp256r1", "brainpoolp160r1",
                                  "brainpoolp192r1", "brainpoolp224r1", "brainpoolp320r1", "brainpoolp384r1",
                                  "brainpoolp512r1"};

struct Errors : LogBase {
    void LogError(TextView error) override { text.append(error.view()).append("\n"); }
    void LogData(TextView tag, TextView value) override {
        text.append(tag.view()).append(": ").append(value.view()).append("\n");
    }
    std::string take() { return std::exchange(text, {}); }
    std::string text;
};

// Gives the same bytes again and again.
struct Repeating final : _qvPrng {
    explicit Repeating(const char* hexadecimal) : given(unhex(hexadecimal)) {}
    bool genRandom(size_t count, DataBuffer& out, LogBase&) override {
        ++drawings;
        return count == given.getSize() && out.appendDb(given);
    }
    bool initialize(LogBase&) override { return true; }
    bool addEntropy(const void*, size_t, LogBase&) override { return true; }
    bool reseed(LogBase&) override { return true; }
    bool importEntropy(TextView, LogBase&) override { return true; }
    bool exportEntropy(StringBuffer&, LogBase&) override { return true; }
    DataBuffer given;
    int drawings = 0;
};

DataBuffer hashOf(const char* text, int hashId) {
    DataBuffer out;
    doHashToDb(text, std::strlen(text), out, hashId);
    return out;
}

_qvEccKey newKey(const char* curve) {
    _qvPrngR250 prng;
    _qvEccKey key;
    Errors log;
    EXPECT_TRUE(key.generateNewKey_ecc(curve, prng, log)) << log.text;
    return key;
}

}  // namespace

TEST(Ecc, KnowsCurvesByAllTheirNames) {
    static constexpr const char* names[][2] = {{"P-256", "secp256r1"},
                                               {" Prime256V1\r\n", "secp256r1"},
                                               {"ECDSA-SHA2-NISTP521", "secp521r1"},
                                               {"1.3.132.0.10", "secp256k1"},
                                               {" 1.3.132.0.10", ""},
                                               {"BrainpoolP256r1", "brainpoolp256r1"},
                                               {"my bp320r1 key", "brainpoolp320r1"},
                                               {"prime256v2", ""},
                                               {"", ""}};
    for (auto [name, expected] : names) {
        Errors log;
        _qvEccCurve curve;
        EXPECT_EQ(curve.loadCurveByName(name, log), *expected != 0) << name;
        EXPECT_EQ(std::string(curve.name()), expected);
        EXPECT_EQ(log.text, *expected ? "" : "Unsupported ECDSA curve.\nUnsupported ECC curve..\n");
    }
}

// RFC 6979, A.2: signatures of "sample" with a known nonce.
TEST(Ecc, GivesThePublishedSignatures) {
    static constexpr struct {
        const char *curve, *key, *nonce, *r, *s;
        int hashId;
    } cases[] = {{"P-256", "C9AFA9D845BA75166B5C215767B1D6934E50C3DB36E89B127B8A622B120F6721",
                  "A6E3C57DD01ABE90086538398355DD4C3B17AA873382B0F24D6129493D8AAD60",
                  "00efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716",
                  "00f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff4064dc4ab2f843acda8", HashId::sha256},
                 {"P-521",
                  "00FAD06DAA62BA3B25D2FB40133DA757205DE67F5BB0018FEE8C86E1B68C7E75CAA896EB32F1F47C70855836A6D16FCC1466"
                  "F6D8FBEC67D"
                  "B89EC0C08B0E996B83538",
                  "01DAE2EA071F8110DC26882D4D5EAE0621A3256FC8847FB9022E2B7D28E6F10198B1574FDD03A9053C08A1854A168AA5A574"
                  "70EC97DD5CE"
                  "090124EF52A2F7ECBFFD3",
                  "00c328fafcbd79dd77850370c46325d987cb525569fb63c5d3bc53950e6d4c5f174e25a1ee9017b5d450606add152b534931"
                  "d7d4e8455cc"
                  "91f9b15bf05ec36e377fa",
                  "617cce7cf5064806c467f678d3b4080d6f1cc50af26ca209417308281b68af282623eaa63e5b5c0723d8b8c37ff0777b1a20"
                  "f8ccb1dccc4"
                  "3997f1ee0e44da4a67a",
                  HashId::sha512}};
    for (const auto& c : cases) {
        Errors log;
        _qvEccKey key;
        Repeating nonce(c.nonce);
        DataBuffer signature, expected;
        ASSERT_TRUE(key.generateNewKey2_ecc(c.curve, c.key, "hex", log)) << log.text;
        ASSERT_TRUE(key.eccSignHash_forSsh(hashOf("sample", c.hashId).bytes(), nonce, signature, log)) << log.text;
        for (const char* number : {c.r, c.s}) {
            expected.appendUint32BE(uint32_t(std::strlen(number) / 2));
            expected.appendDb(unhex(number));
        }
        EXPECT_EQ(hex(signature.bytes()), hex(expected.bytes())) << c.curve;
    }
}

// The largest scalar gives the generator's opposite, and so do others on the way there.
TEST(Ecc, MultipliesWithoutExceptions) {
    Errors log;
    for (const char* name : curves) {
        MpInt scalar;
        StringBuffer half, largest;
        _qvEccKey one, two, halfKey, last;
        ASSERT_TRUE(one.generateNewKey2_ecc(name, "01", "hex", log)) << log.text;
        ASSERT_TRUE(two.generateNewKey2_ecc(name, "02", "hex", log));
        ASSERT_TRUE(mpIntFromHex(one.curve.facts()->order, scalar) && mp_sub_d(scalar, 1, scalar) == MP_OKAY);
        mpIntToHexSb(scalar, largest);
        ASSERT_EQ(mp_div_2(scalar, scalar), MP_OKAY);
        mpIntToHexSb(scalar, half);
        ASSERT_TRUE(last.generateNewKey2_ecc(name, largest, "hex", log)) << name;
        ASSERT_TRUE(halfKey.generateNewKey2_ecc(name, half, "hex", log));
        EXPECT_EQ(mp_cmp(last.publicPoint.x, one.publicPoint.x), MP_EQ) << name;
        EXPECT_EQ(mp_cmp(last.publicPoint.y, one.publicPoint.y) == MP_EQ, false);

        DataBuffer x, secret;
        mpIntToDbPadded(one.publicPoint.x, size_t(one.curve.size()), x);
        const _qvEccKey* pairs[][2] = {
            {&one, &last}, {&last, &one}, {&last, &last}, {&two, &halfKey}, {&halfKey, &two}};
        for (auto [own, peer] : pairs) {
            ASSERT_TRUE(own->sharedSecret(*peer, secret, log)) << log.text;
            EXPECT_EQ(hex(secret.bytes()), hex(x.bytes())) << name;
        }
    }
}

TEST(Ecc, ComputesOnP256TheSameWithAndWithoutAdx) {
    if (!platform::cpu().adx) GTEST_SKIP();
    const P256Field::Element p = {~uint64_t(0), 0xFFFFFFFF, 0, 0xFFFFFFFF00000001};
    const MontgomeryField<4> plain(p);
    std::mt19937_64 random(1);
    P256Field::Element a = {p[0] - 1, p[1], p[2], p[3]}, b = a;
    for (int i = 0; i < 20000; ++i) {
        ASSERT_EQ(P256Field::multiply(a, b), plain.multiply(a, b)) << i;
        b = a;
        // Many words are all ones or zero, where carries go wrong.
        for (uint64_t& word : a) word = random() % 3 ? random() : random() % 2 ? ~uint64_t(0) : 0;
        a = plain.leave(plain.enter(a));
    }
}

TEST(Ecc, SignsInEveryForm) {
    _qvPrngR250 prng;
    Errors log;
    DataBuffer hash = hashOf("text", HashId::sha256);
    for (const char* name : curves) {
        const _qvEccKey key = newKey(name);
        const size_t size = size_t(key.curve.size());
        const bool isSecp256k1 = key.curve.isSecp256k1();
        for (int i = 0; i < 8; ++i) {
            DataBuffer der, raw;
            bool valid = false;
            ASSERT_TRUE(key.eccSignHash(hash.bytes(), prng, der, _qvEccKey::Form::der, log)) << log.text;
            ASSERT_TRUE(key.eccSignHash(hash.bytes(), prng, raw, _qvEccKey::Form::raw, log)) << log.text;
            EXPECT_TRUE(key.eccVerifyHash(der.bytes(), hash.bytes(), valid, log) && valid) << name << log.text;
            EXPECT_TRUE(key.eccVerifyHash(raw.bytes(), size, hash.bytes(), valid, log) && valid) << name;
            EXPECT_EQ(raw.getSize(), 2 * size);
            // No number has a zero in front.
            if (!isSecp256k1) {
                EXPECT_LE(der.getSize(), 2 * size + (size < 64 ? 6 : 7));
                EXPECT_NE(der.byteAt(der.byteAt(1) == 0x81 ? 5 : 4), 0);
            } else {
                EXPECT_LT(raw.byteAt(32), 0x80);
            }
            hash.getData()[0] ^= 1;
            EXPECT_TRUE(key.eccVerifyHash(der.bytes(), hash.bytes(), valid, log) && !valid);
            hash.getData()[0] ^= 1;
        }
    }
}

TEST(Ecc, DrawsAndTakesOnlyValidScalars) {
    Errors log;
    _qvEccKey key;
    const std::string zeros(64, '0'), ones(64, 'f');
    for (const std::string& bytes : {zeros, ones}) {
        Repeating prng(bytes.c_str());
        EXPECT_FALSE(key.generateNewKey_ecc("P-256", prng, log));
        EXPECT_EQ(log.take(), "Failed to generate random private key.\n");
        EXPECT_TRUE(!key.isPrivate && !key.curve.size());
        DataBuffer signature;
        EXPECT_FALSE(newKey("P-256").eccSignHash(hashOf("", HashId::sha256).bytes(), prng, signature,
                                                 _qvEccKey::Form::der, log));
        EXPECT_EQ(log.take(), "Failed to generate random nonce.\n");
        EXPECT_TRUE(signature.isEmpty());
    }
    // A scalar that the caller gives is reduced, save on secp256k1.
    _qvEccKey one;
    ASSERT_TRUE(one.generateNewKey2_ecc("P-256", "01", "hex", log));
    std::string order(one.curve.facts()->order), more = order;
    more.back() += 1;
    EXPECT_TRUE(key.generateNewKey2_ecc("P-256", more, "hex", log));
    EXPECT_EQ(mp_cmp_d(key.k, 1), MP_EQ);
    EXPECT_FALSE(key.generateNewKey2_ecc("P-256", order, "hex", log));
    EXPECT_FALSE(key.generateNewKey2_ecc("P-256", "00", "hex", log));
    EXPECT_FALSE(key.generateNewKey2_ecc("secp256k1", ones, "hex", log));
    EXPECT_FALSE(key.generateNewKey2_ecc("P-256", "", "hex", log));
}

TEST(Ecc, SaysWhatIsWrongWithForeignBytes) {
    Errors log;
    bool valid = true;
    _qvEccKey key = newKey("P-256"), other = newKey("P-384"), bitcoin = newKey("secp256k1");
    const DataBuffer hash = hashOf("", HashId::sha256);
    DataBuffer out;
    EXPECT_FALSE(key.sharedSecret(other, out, log));
    EXPECT_NE(log.take().find("ECC curves are different"), std::string::npos);

    other = key;
    other.publicPoint.y = other.publicPoint.x;
    EXPECT_FALSE(key.sharedSecret(other, out, log));
    EXPECT_EQ(log.take(), "The public key is not a point of its curve.\n");
    EXPECT_FALSE(key.sharedSecret(_qvEccKey(), out, log));

    const std::string r(64, '1'), zero(64, '0'), large(64, 'f');
    for (const std::string& signature : {r + zero, zero + r, r + large}) {
        EXPECT_FALSE(key.eccVerifyHash(unhex(signature).bytes(), hash.bytes(), valid, log));
        EXPECT_NE(log.take().find("EccVerifyError: 1"), std::string::npos);
        EXPECT_TRUE(bitcoin.eccVerifyHash(unhex(signature).bytes(), hash.bytes(), valid, log) && !valid);
    }
    EXPECT_FALSE(key.eccVerifyHash(unhex(std::string(112, '1')).bytes(), hash.bytes(), valid, log));
    EXPECT_NE(log.take().find("Unexpected size for R,S signature."), std::string::npos);
    _qvPrngR250 prng;
    EXPECT_FALSE(bitcoin.eccSignHash(hash.bytes().first(20), prng, out, _qvEccKey::Form::der, log));
    EXPECT_EQ(log.take(), "secp256k1 must use SHA256\n");

    static constexpr const char* points[][2] = {{"", "dbX963 is empty."},
                                                {"04", "Invalid ANSI X9.63 ECC point."},
                                                {"0401", "Invalid ANSI X9.63 ECC point."},
                                                {"020101", "First byte of ECC point is invalid."}};
    for (auto [point, error] : points) {
        EXPECT_FALSE(key.publicPoint.loadEccPoint(unhex(point).bytes(), log));
        EXPECT_NE(log.take().find(error), std::string::npos) << point;
    }
}

// Forms

TEST(EccKeyForms, WritesWhatOldReadersWant) {
    Errors log;
    _qvEccKey key, back;
    ASSERT_TRUE(key.generateNewKey2_ecc("P-256", "0102", "hex", log));
    DataBuffer der;
    for (const char* name : curves) {
        const _qvEccKey some = newKey(name);
        EXPECT_TRUE(some.toPublicKeyDer(der, log) && back.loadEccDer(der, log)) << name << log.text;
        EXPECT_TRUE(back.curve == some.curve && mp_cmp(back.publicPoint.y, some.publicPoint.y) == MP_EQ);
    }
    key.toPublicKeyDer(der, log);
    EXPECT_EQ(der.getSize(), 335u);
    key.toPublicKeyDer_shortFmt(der, log);
    EXPECT_EQ(der.getSize(), 91u);
    // As openssl writes it: GnuTLS wants the point, and others the zeros in front of the scalar
    EXPECT_TRUE(key.toEccPkcs1PrivateKeyDer(der, log));
    EXPECT_EQ(hex(der.bytes()),
              "30770201010420" + std::string(60, '0') +
                  "0102a00a06082a8648ce3d030107a14403420004bb5ea3db0af5021109c7d19522dfb7a7749065d4e590859a6ee298ba48"
                  "c456d266b0480492c847751edc3f83606fafa8a0410c2951c6bbce9eee1699420b34af");
}

TEST(EccKeyForms, HasTheFormsOfSsh) {
    Errors log;
    _qvEccKey key, back;
    StringBuffer text, privateHex, publicHex;
    DataBuffer point, entry;
    ASSERT_TRUE(key.generateNewKey2_ecc("P-521", "0102", "hex", log));
    // As ssh-keygen -l -E md5 gives it
    EXPECT_TRUE(key.getSshFingerprint(text, log));
    EXPECT_STREQ(text.getString(), "ecdsa-sha2-nistp521 528 9e:12:4d:f6:7e:59:58:af:24:ae:7c:92:02:9a:d4:02");
    text.clear();
    EXPECT_TRUE(key.curve.getPpkType(text, log) && text.equals("ecdsa-sha2-nistp521"));

    key = newKey("P-521");
    ASSERT_TRUE(key.exportPublicPoint(point, log) && key.getRawHex(privateHex, publicHex, log));
    EXPECT_EQ(privateHex.getSize(), 132u);
    EXPECT_EQ(hex(point.bytes()), publicHex.getString());
    DataBuffer mpint;
    packSshMpint(key.k, mpint);
    for (const char* part : {"ecdsa-sha2-nistp521", "nistp521"}) packSshCString(part, entry);
    packSshString(point, entry);
    entry.appendDb(mpint);
    using Form = _qvEccKey::SshPrivateForm;
    for (auto [form, bytes] : {std::pair(Form::putty, &mpint), {Form::openSsh, &entry}}) {
        EXPECT_TRUE(back.loadPrivateFromPuttySsh("nistp521", point.bytes(), bytes->bytes(), form, log)) << log.text;
        EXPECT_TRUE(back.isPrivate && mp_cmp(back.k, key.k) == MP_EQ);
        EXPECT_FALSE(back.loadPrivateFromPuttySsh("nistp521", point.bytes(), bytes->bytes().first(30), form, log));
        EXPECT_EQ(back.curve.size(), 0);
    }
    EXPECT_TRUE(back.loadPrivateFromPuttySsh("nistp521", point.bytes(), {}, Form::putty, log) && !back.isPrivate);
}

TEST(EccKeyForms, TellsTheCurveOfRawBytesByTheirSize) {
    Errors log;
    for (const char* name : {"secp256r1", "secp384r1", "secp521r1", "secp256k1"}) {
        const _qvEccKey key = newKey(name);
        _qvEccKey back;
        DataBuffer scalar, point;
        mpIntToDbPadded(key.k, size_t(key.curve.size()), scalar);
        key.exportPublicPoint(point, log);
        EXPECT_TRUE(back.loadEccPrivateRaw(scalar.bytes(), key.curve.isSecp256k1(), log)) << log.text;
        EXPECT_TRUE(back.curve == key.curve && mp_cmp(back.publicPoint.x, key.publicPoint.x) == MP_EQ);
        EXPECT_EQ(back._loadEccPublicRaw(point.bytes(), log) && back.curve == key.curve, !key.curve.isSecp256k1());
        EXPECT_FALSE(back.loadEccPrivateRaw(scalar.bytes().subspan(1), false, log));
        EXPECT_FALSE(back._loadEccPublicRaw(point.bytes().subspan(1), log));
        EXPECT_EQ(back.curve.size(), 0);
    }
}

TEST(EccKeyForms, WritesKeysForXmlSignatures) {
    Errors log;
    _qvEccKey key, back;
    StringBuffer xml;
    ASSERT_TRUE(key.generateNewKey2_ecc("P-256", "01", "hex", log) && key.toEccPublicKeyXmlDSig(xml, log));
    EXPECT_STREQ(xml.getString(),
                 "<ECKeyValue xmlns=\"http://www.w3.org/2009/xmldsig11#\">"
                 "<NamedCurve URI=\"urn:oid:1.2.840.10045.3.1.7\" /><PublicKey>"
                 "BGsX0fLhLEJH+Lzm5WOkQPJ3A32BLeszoPShOUXYmMKWT+NC4v4af5uO5+tKfA+eFivOM1drMV7Oy7ZAaDe/UfU="
                 "</PublicKey></ECKeyValue>");
    auto read = ClsXml::createNewCls();
    EXPECT_TRUE(read->loadXmlSb(xml, false, log) && back.loadAnyXml(*read, log)) << log.text;
    EXPECT_EQ(mp_cmp(back.publicPoint.y, key.publicPoint.y), MP_EQ);
}
