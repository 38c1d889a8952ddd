#include <gtest/gtest.h>

#include "NodeJudge.h"
#include "TempFolder.h"
#include "core/LogBase.h"
#include "core/XString.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/RsaEngine.h"

using namespace quarvel;

namespace {

struct Errors : LogBase {
    void LogError(TextView error) override { text.append(error.view()).append("\n"); }
    bool has(const char* error) const { return text.find(error) != std::string::npos; }
    std::string text;
};

DataBuffer unhex(const std::string& text) {
    DataBuffer out;
    out.appendEncoded(text, "hex");
    return out;
}

std::string hex(const DataBuffer& bytes) {
    StringBuffer text;
    bytes.toHexSb(text);
    return text.getString();
}

DataBuffer digest(int hashId, TextView message) {
    DataBuffer out;
    doHashToDb(message.data(), message.size(), out, hashId);
    return out;
}

rsa_key keyFrom(const std::vector<std::string>& numbers) {
    rsa_key key;
    size_t i = 0;
    for (MpInt* number : {&key.n, &key.e, &key.d, &key.p, &key.q, &key.dP, &key.dQ, &key.qInv})
        EXPECT_TRUE(mpIntFromHex(numbers.at(i++), *number));
    key.isPrivate = true;
    return key;
}

// Keys of the judge's, also of sizes that fill no byte or no whole number of words.
constexpr int keySizes[] = {512, 1025, 1027, 2048, 3000};
const std::vector<std::vector<std::string>>& judgesKeys() {
    static const auto keys = askNode(R"(
        for (const [modulusLength] of lines) {
            const jwk = crypto.generateKeyPairSync('rsa', { modulusLength: +modulusLength }).privateKey.export({ format: 'jwk' });
            print(...['n', 'e', 'd', 'p', 'q', 'dp', 'dq', 'qi'].map((name) => Buffer.from(jwk[name], 'base64url')));
        })",
                                     "512\n1025\n1027\n2048\n3000\n");
    return keys;
}
std::string line(const std::vector<std::string>& words) {
    std::string text;
    for (const std::string& word : words) text += word + " ";
    return text;
}
// Puts such a line's key into "key", the rest into "rest".
const std::string readKeys = R"(
    const keyOf = (words) => {
        const jwk = { kty: 'RSA' };
        for (const name of ['n', 'e', 'd', 'p', 'q', 'dp', 'dq', 'qi']) jwk[name] = hex(words.shift()).toString('base64url');
        return crypto.createPrivateKey({ key: jwk, format: 'jwk' });
    };
    const pss = crypto.constants.RSA_PKCS1_PSS_PADDING, oaep = crypto.constants.RSA_PKCS1_OAEP_PADDING;
    const v15 = crypto.constants.RSA_PKCS1_PADDING, auto = crypto.constants.RSA_PSS_SALTLEN_AUTO;
    for (const words of lines) {
        const key = keyOf(words), rest = words;
)";

constexpr std::pair<int, const char*> hashes[] = {{HashId::md5, "md5"},
                                                  {HashId::sha1, "sha1"},
                                                  {HashId::sha256, "sha256"},
                                                  {HashId::sha384, "sha384"},
                                                  {HashId::sha512, "sha512"}};

TEST(Rsa, SignaturesGoBothWays) {
    ASSERT_EQ(judgesKeys().size(), std::size(keySizes));
    std::string questions;
    std::vector<RsaSignature> cases;
    LogNull log;
    for (const auto& numbers : judgesKeys()) {
        const rsa_key key = keyFrom(numbers);
        ASSERT_TRUE(Rsa2::rsaVerifyKey(key, log));
        for (const auto& [hashId, name] : hashes)
            for (int padding : {RsaPadding::pkcs1, RsaPadding::pss}) {
                const RsaSignature settings{.padding = padding, .hashId = hashId, .mgfHash = hashId};
                DataBuffer signature;
                const bool fits =
                    key.getModulusBitLen() > 512 || hashLen(hashId) < (padding == RsaPadding::pss ? 64 : 48);
                ASSERT_EQ(Rsa2::padAndSignHash(digest(hashId, "message").bytes(), key, RsaHalf::privateKey, signature,
                                               settings, log),
                          fits)
                    << name << " " << padding << " " << key.getModulusBitLen();
                if (!fits) continue;
                ASSERT_EQ(signature.getSize(), key.getModulusByteLen());
                questions +=
                    line(numbers) + name + (padding == RsaPadding::pss ? " pss " : " v15 ") + hex(signature) + "\n";
                cases.push_back(settings);
            }
    }
    const auto answers = askNode(readKeys + R"(
            const [hash, padding, signature] = rest, how = { key, padding: padding === 'pss' ? pss : v15, saltLength: auto };
            const message = Buffer.from('message');
            print(crypto.verify(hash, message, how, hex(signature)), crypto.sign(hash, message, { ...how, saltLength: 7 }));
        })",
                                 questions);
    ASSERT_EQ(answers.size(), cases.size());
    std::istringstream asked(questions);
    for (size_t i = 0; i < answers.size(); ++i) {
        std::vector<std::string> words(11);
        for (std::string& word : words) asked >> word;
        const std::string what = words[8] + " " + words[9] + " " + std::to_string(words[0].size() * 4) + " bits";
        EXPECT_EQ(answers[i].at(0), "true") << what;
        const rsa_key key = keyFrom(words);
        bool valid = false;
        const DataBuffer signature = unhex(answers[i].at(1));
        EXPECT_TRUE(Rsa2::verifyHash(signature.bytes(), digest(cases[i].hashId, "message").bytes(), key,
                                     RsaHalf::publicKey, valid, cases[i], log) &&
                    valid)
            << what;
        EXPECT_TRUE(Rsa2::verifyHash(signature.bytes(), digest(cases[i].hashId, "massage").bytes(), key,
                                     RsaHalf::publicKey, valid, cases[i], log) &&
                    !valid)
            << what;
    }
}

TEST(Rsa, EncryptionGoesBothWays) {
    std::string questions;
    std::vector<RsaEncryption> cases;
    LogNull log;
    const DataBuffer label = unhex("6C6162656C"), message = unhex("00010203FF00");
    for (size_t k = 1; k < std::size(keySizes); ++k)
        for (int hashId : {0, int(HashId::sha1), int(HashId::sha256)}) {
            const rsa_key key = keyFrom(judgesKeys()[k]);
            RsaEncryption settings;
            if (hashId)
                settings = {.padding = RsaPadding::oaep, .oaepHash = hashId, .mgfHash = hashId, .label = label.bytes()};
            DataBuffer encrypted;
            ASSERT_TRUE(Rsa2::rsaEncrypt(message.bytes(), key, RsaHalf::publicKey, encrypted, settings, log));
            questions += line(judgesKeys()[k]) +
                         (hashId == 0              ? "none "
                          : hashId == HashId::sha1 ? "sha1 "
                                                   : "sha256 ") +
                         hex(encrypted) + "\n";
            cases.push_back(settings);
        }
    // The host refuses to decrypt PKCS#1 v1.5: there it gives the block.
    const auto answers = askNode(readKeys + R"(
            const [hash, encrypted] = rest, message = hex('00010203FF00');
            const how = hash === 'none' ? { key, padding: v15 } : { key, padding: oaep, oaepHash: hash, oaepLabel: Buffer.from('label') };
            const none = { key, padding: crypto.constants.RSA_NO_PADDING };
            const opened = hash === 'none' ? crypto.privateDecrypt(none, hex(encrypted)) : crypto.privateDecrypt(how, hex(encrypted));
            print(opened.subarray(-6).equals(message) && (hash !== 'none' || opened[1] === 2), crypto.publicEncrypt(how, message));
        })",
                                 questions);
    ASSERT_EQ(answers.size(), cases.size());
    for (size_t i = 0; i < answers.size(); ++i) {
        const rsa_key key = keyFrom(judgesKeys()[1 + i / 3]);
        EXPECT_EQ(answers[i].at(0), "true") << i;
        DataBuffer decrypted, otherHash;
        const DataBuffer encrypted = unhex(answers[i].at(1));
        EXPECT_TRUE(Rsa2::rsaDecrypt(encrypted.bytes(), key, RsaHalf::privateKey, decrypted, cases[i], log));
        EXPECT_TRUE(decrypted.equals(message)) << i;
        // Whoever names other digests than the sender used gets the message all the same.
        cases[i].oaepHash = HashId::sha512;
        EXPECT_TRUE(Rsa2::rsaDecrypt(encrypted.bytes(), key, RsaHalf::privateKey, otherHash, cases[i], log));
        EXPECT_TRUE(otherHash.equals(message)) << i;
    }
}

TEST(Rsa, OtherFormsOfEncryption) {
    const rsa_key key = keyFrom(judgesKeys()[3]);
    const DataBuffer message = unhex("0102030405");
    Errors log;
    // Groups of four bytes turned round; a number without its leading zero byte; a private key that encrypts
    RsaEncryption swapped;
    swapped.bigEndian = false;
    for (int i = 0; i < 300; ++i) {
        DataBuffer encrypted, decrypted;
        ASSERT_TRUE(Rsa2::rsaEncrypt(message.bytes(), key, RsaHalf::publicKey, encrypted, {}, log));
        if (encrypted.firstByte() != 0 && i < 299) continue;
        if (encrypted.firstByte() == 0) encrypted.removeHead(1);
        EXPECT_TRUE(Rsa2::rsaDecrypt(encrypted.bytes(), key, RsaHalf::privateKey, decrypted, {}, log) &&
                    decrypted.equals(message));
        break;
    }
    DataBuffer little, big, decrypted, fromPrivate, opened;
    ASSERT_TRUE(Rsa2::rsaEncrypt(message.bytes(), key, RsaHalf::publicKey, little, swapped, log));
    ASSERT_TRUE(Rsa2::rsaDecrypt(little.bytes(), key, RsaHalf::privateKey, decrypted, swapped, log));
    EXPECT_TRUE(decrypted.equals(message));
    ASSERT_TRUE(Rsa2::rsa_pad_and_sign(message.bytes(), key, RsaHalf::privateKey, fromPrivate, log));
    ASSERT_TRUE(Rsa2::rsaDecrypt(fromPrivate.bytes(), key, RsaHalf::publicKey, opened, {}, log));
    EXPECT_TRUE(opened.equals(message));
    EXPECT_EQ(log.text, "");

    // Too long for the key, or for nothing at all
    DataBuffer none;
    const DataBuffer tooLong = unhex(std::string(2 * 246, '1'));
    EXPECT_FALSE(Rsa2::rsaEncrypt(tooLong.bytes(), key, RsaHalf::publicKey, none, {}, log));
    EXPECT_TRUE(log.has("PKCS v1.5 message length too large"));
    rsa_key small;
    small.n = MpInt(77);
    small.e = MpInt(3);
    for (int padding : {RsaPadding::pkcs1, RsaPadding::oaep})
        EXPECT_FALSE(Rsa2::rsaEncrypt({}, small, RsaHalf::publicKey, none, {.padding = padding}, log));
    for (int padding : {RsaPadding::pkcs1, RsaPadding::pss})
        EXPECT_FALSE(Rsa2::padAndSignHash(message.bytes(), small, RsaHalf::publicKey, none, {.padding = padding}, log));
    EXPECT_TRUE(none.isEmpty());
}

TEST(Rsa, EncryptsForAKeyInDer) {
    const rsa_key key = keyFrom(judgesKeys()[3]);
    const DataBuffer message = unhex("0102030405");
    Errors log;
    DataBuffer publicDer, privateDer;
    ASSERT_TRUE(key.toRsaPkcs8PublicKeyDer(publicDer, log) && key.toRsaPkcs1PrivateKeyDer(privateDer, log));
    for (int padding : {RsaPadding::pkcs1, RsaPadding::oaep}) {
        DataBuffer encrypted, decrypted;
        EXPECT_TRUE(Rsa2::simpleEncrypt(publicDer, message, encrypted, {.padding = padding}, log));
        EXPECT_TRUE(Rsa2::simpleDecrypt(privateDer, encrypted, decrypted, {.padding = padding}, log));
        EXPECT_TRUE(decrypted.equals(message));
    }
    EXPECT_EQ(log.text, "");
    DataBuffer none;
    EXPECT_FALSE(Rsa2::simpleEncrypt(message, message, none, {}, log) ||
                 Rsa2::simpleDecrypt(publicDer, message, none, {}, log));
    EXPECT_TRUE(none.isEmpty() && log.has("Invalid public key."));
}

TEST(Rsa, SignaturesInReverseOrder) {
    const rsa_key key = keyFrom(judgesKeys()[3]);
    const DataBuffer hash = digest(HashId::sha256, "message"), other = digest(HashId::sha256, "other");
    for (int padding : {RsaPadding::pkcs1, RsaPadding::pss}) {
        const RsaSignature settings{.padding = padding};
        LogNull log;
        // Read as they are, some reversed signatures are larger than the modulus and some are not. The key is new in
        // each run: the closer its modulus is to 2^2048, the fewer are larger.
        bool sawLarger = false, sawSmaller = false;
        for (int i = 0; i < 5000 && !(sawLarger && sawSmaller); ++i) {
            DataBuffer signature, nonce;
            const DataBuffer signedHash = digest(HashId::sha256, std::to_string(i));
            ASSERT_TRUE(Rsa2::padAndSignHash(signedHash.bytes(), key, RsaHalf::privateKey, signature, settings, log));
            bool valid = false, retry = true;
            ASSERT_TRUE(Rsa2::verifyHashReportOnly(signature.bytes(), signedHash.bytes(), key, RsaHalf::publicKey,
                                                   valid, retry, settings, log));
            ASSERT_TRUE(valid && !retry);
            signature.reverseBytes();
            ASSERT_TRUE(Rsa2::verifyHash(signature.bytes(), signedHash.bytes(), key, RsaHalf::publicKey, valid,
                                         settings, log) &&
                        valid);
            ASSERT_TRUE(
                Rsa2::verifyHash(signature.bytes(), other.bytes(), key, RsaHalf::publicKey, valid, settings, log) &&
                !valid);
            MpInt number;
            mpIntFromBytes(signature.bytes(), number);
            const bool larger = mp_cmp(number, key.n) == MP_GT;
            (larger ? sawLarger : sawSmaller) = true;
            const bool read = Rsa2::verifyHashReportOnly(signature.bytes(), signedHash.bytes(), key, RsaHalf::publicKey,
                                                         valid, retry, settings, log);
            EXPECT_TRUE(larger ? read && valid && !retry : !read && !valid && retry);
        }
        EXPECT_TRUE(sawLarger && sawSmaller);
    }
}

TEST(Rsa, OnlyAnExactDigestInfoIsASignature) {
    const rsa_key key = keyFrom(judgesKeys()[3]);
    const DataBuffer hash = digest(HashId::sha1, "message");
    const std::string h = hex(hash);
    const struct {
        const char* what;
        std::string info;
        bool accepted;
    } cases[] = {
        {"plain", "3021300906052B0E03021A05000414" + h, true},
        {"without NULL", "301F300706052B0E03021A0414" + h, true},
        {"other digest named",
         "302030080606608648016503040502"
         "0414" +
             h,
         false},
        {"something after it", "3021300906052B0E03021A05000414" + h + "00", false},
        {"something inside", "3024300C06052B0E03021A05000401000414" + h, false},
        {"parameters with content", "3023300B06052B0E03021A050201010414" + h, false},
        {"long length", "308121300906052B0E03021A05000414" + h, false},
        {"short digest", "3020300906052B0E03021A05000413" + h.substr(0, 38), false},
        {"the bare digest", h, false},
    };
    for (const auto& c : cases) {
        LogNull log;
        DataBuffer signature;
        bool valid = false;
        ASSERT_TRUE(Rsa2::rsa_pad_and_sign(unhex(c.info).bytes(), key, RsaHalf::privateKey, signature, log));
        const RsaSignature settings{.hashId = HashId::sha1};
        EXPECT_EQ(
            Rsa2::verifyHash(signature.bytes(), hash.bytes(), key, RsaHalf::publicKey, valid, settings, log) && valid,
            c.accepted)
            << c.what;
        EXPECT_EQ(Rsa2::verifyHashSsh(signature.bytes(), hash.bytes(), key, valid, log) && valid, c.accepted) << c.what;
    }
}

TEST(Rsa, SignaturesOfBareData) {
    const rsa_key key = keyFrom(judgesKeys()[1]);
    const DataBuffer data = unhex(std::string(72, '5')), shorter = unhex(std::string(70, '5'));
    Errors log;
    DataBuffer signature, content;
    bool valid = false;
    ASSERT_TRUE(Rsa2::signSslSig(data.bytes(), key, signature, log));
    EXPECT_TRUE(Rsa2::verifySslSig(signature.bytes(), data.bytes(), key, valid, log) && valid);
    EXPECT_TRUE(Rsa2::rsa_unsign(signature.bytes(), key, RsaHalf::publicKey, content, log) && content.equals(data));
    EXPECT_TRUE(Rsa2::unsignSslSig(signature.bytes(), {}, key, RsaPadding::pkcs1, 0, content, log) &&
                content.equals(data));
    EXPECT_EQ(log.text, "");
    EXPECT_FALSE(Rsa2::verifySslSig(signature.bytes(), shorter.bytes(), key, valid, log) || valid);
    EXPECT_TRUE(log.has("Decoded length is incorrect."));
}

// A stranger chooses them, and a certificate or a mail has room for many.
TEST(Rsa, NumbersThatWouldTakeMinutesAreRefused) {
    const auto numberOfBits = [](int bits, MpInt& out) {
        return mp_2expt(out, bits - 1) == MP_OKAY && mp_incr(out) == MP_OKAY;
    };
    for (auto [modulusBits, exponentBits, accepted] : {std::tuple{16384, 64, true},
                                                       {16385, 17, false},
                                                       {3073, 64, true},
                                                       {3073, 65, false},
                                                       {3072, 3072, true},
                                                       {512, 513, false}}) {
        rsa_key key;
        ASSERT_TRUE(numberOfBits(modulusBits, key.n) && numberOfBits(exponentBits, key.e));
        Errors log;
        DataBuffer out;
        EXPECT_EQ(Rsa2::rsaExptMod(unhex("05").bytes(), key, RsaHalf::publicKey, true, out, log), accepted)
            << modulusBits;
        EXPECT_EQ(log.has("too large"), !accepted);
    }
}

// One wrong result of the private operation gives the primes away.
TEST(Rsa, AFaultyPrivateKeySignsNothing) {
    const DataBuffer hash = digest(HashId::sha256, "message");
    for (MpInt rsa_key::*number : {&rsa_key::dP, &rsa_key::dQ, &rsa_key::p, &rsa_key::q, &rsa_key::qInv, &rsa_key::e}) {
        rsa_key key = keyFrom(judgesKeys()[3]);
        ASSERT_EQ(mp_add_d(key.*number, 2, key.*number), MP_OKAY);
        Errors log;
        DataBuffer signature;
        EXPECT_FALSE(Rsa2::padAndSignHash(hash.bytes(), key, RsaHalf::privateKey, signature, {}, log));
        EXPECT_TRUE(signature.isEmpty() && !log.text.empty());
        EXPECT_FALSE(Rsa2::rsaVerifyKey(key, log));
    }
}

TEST(Rsa, RandomBytesFailWithAReason) {
    const rsa_key key = keyFrom(judgesKeys()[3]);
    const DataBuffer hash = digest(HashId::sha256, "message");
    for (size_t size : {0, 1, 255, 256, 257, 1000}) {
        DataBuffer noise, out;
        noise.appendCharN(0x5A, size);
        bool valid = true;
        for (int padding : {RsaPadding::pkcs1, RsaPadding::pss}) {
            Errors log;
            EXPECT_FALSE(Rsa2::verifyHash(noise.bytes(), hash.bytes(), key, RsaHalf::publicKey, valid,
                                          {.padding = padding}, log) ||
                         valid);
            EXPECT_NE(log.text, "");
        }
        for (int padding : {RsaPadding::pkcs1, RsaPadding::oaep}) {
            Errors log;
            EXPECT_EQ(Rsa2::rsaDecrypt(noise.bytes(), key, RsaHalf::privateKey, out, {.padding = padding}, log),
                      size == 0);
            EXPECT_EQ(log.text.empty(), size == 0);
        }
        EXPECT_TRUE(out.isEmpty());
    }
}

TEST(Rsa, NewKeys) {
    Errors log;
    rsa_key key, copy;
    EXPECT_FALSE(Rsa2::rsaGenerateKey(63, 65537, key, log) || Rsa2::rsaGenerateKey(1025, 65537, key, log));
    EXPECT_TRUE(log.has("invalid modulus size"));
    EXPECT_FALSE(Rsa2::rsaGenerateKey(128, 4, key, log) || Rsa2::rsaGenerateKey(128, 1, key, log));
    EXPECT_TRUE(log.has("invalid exponent"));
    for (uint32_t size : {64, 125})
        for (uint32_t exponent : {3u, 65537u, 4294967291u}) {
            ASSERT_TRUE(Rsa2::rsaGenerateKey(size, exponent, key, log));
            EXPECT_EQ(key.getModulusBitLen(), int(8 * size));
            EXPECT_TRUE(Rsa2::rsaVerifyKey(key, log));
        }
    ASSERT_TRUE(copy.copyFrom(key) && Rsa2::rsaKeysEqual(key, copy, log));

    // d modulo the least common multiple, as others write it, is as good.
    MpInt p1(key.p), q1(key.q), lcm;
    ASSERT_TRUE(mp_decr(p1) == MP_OKAY && mp_decr(q1) == MP_OKAY && mp_lcm(p1, q1, lcm) == MP_OKAY);
    ASSERT_EQ(mp_invmod(key.e, lcm, copy.d), MP_OKAY);
    EXPECT_TRUE(Rsa2::rsaVerifyKey(copy, log));
    copy.e = MpInt(3);
    EXPECT_FALSE(Rsa2::rsaKeysEqual(key, copy, log));
    EXPECT_TRUE(log.has("Exponent is different."));
}

TEST(Rsa, Fingerprint) {
    const auto answer = askNode(readKeys + R"(
            const path = require('os').tmpdir() + '/fingerprint-' + process.pid;
            require('fs').writeFileSync(path, key.export({ type: 'pkcs1', format: 'pem' }), { mode: 0o600 });
            print(require('child_process').execFileSync('ssh-keygen', ['-l', '-E', 'md5', '-f', path]).toString().trim());
            require('fs').unlinkSync(path);
        })",
                                line(judgesKeys()[3]));
    StringBuffer text;
    EXPECT_TRUE(Rsa2::rsaSshFingerprint(keyFrom(judgesKeys()[3]), text));
    ASSERT_EQ(answer.size(), 1u);
    EXPECT_EQ(text.getString(), "ssh-rsa " + answer[0].at(0) + " " + answer[0].at(1).substr(4));
}

using RsaFiles = TempFolder;
TEST_F(RsaFiles, StrongNames) {
    // A key of 64 bits: its numbers are 8 and 4 bytes long.
    const std::string start = "0702000000240000", numbers =
                                                      "400000000100010008070605040302010C0B0A09100F0E0D141312111817161"
                                                      "51C1B1A192827262524232221";
    const std::string modulus = "<RSAKeyValue><Modulus>AQIDBAUGBwg=</Modulus><Exponent>AQAB</Exponent>";
    const struct {
        std::string file, xml;
    } cases[] = {
        {start + "52534132" + numbers,
         modulus + "<P>CQoLDA==</P><Q>DQ4PEA==</Q><DP>ERITFA==</DP><DQ>FRYXGA==</DQ><InverseQ>GRobHA==</InverseQ>"
                   "<D>ISIjJCUmJyg=</D></RSAKeyValue>"},
        {"002400000480000094000000" + start + "52534131" + numbers, modulus + "</RSAKeyValue>"},
        {start + "52534132" + numbers.substr(0, numbers.size() - 2), ""},
        {start + "5253", ""},
    };
    for (const auto& c : cases) {
        const std::string path = folder + "key.snk";
        StringBuffer xml;
        ASSERT_TRUE(unhex(c.file).saveToFileUtf8(path, log));
        EXPECT_EQ(Rsa2::snkToXml(XString(path), xml, log), !c.xml.empty());
        EXPECT_EQ(xml.getString(), c.xml);
    }
    Errors errors;
    StringBuffer xml;
    EXPECT_FALSE(Rsa2::snkToXml(XString("key.PEM"), xml, errors));
    EXPECT_TRUE(errors.has("This is a PEM file, not a .snk file."));
}

}  // namespace
