#include <gtest/gtest.h>

#include <unistd.h>

#include <fstream>
#include <functional>
#include <memory>

#include "core/Crc32.h"
#include "core/DataBufferView.h"
#include "core/StringBuffer.h"
#include "core/XString.h"
#include "crypto/Oid.h"
#include "crypto/hash/Bcrypt.h"
#include "crypto/hash/BlockFunctions.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Haval.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/PasswordKeys.h"
#include "crypto/hash/Poly1305.h"
#include "crypto/hash/WithDigest.h"
#include "crypto/hash/ZipCrcEngine.h"
#include "io/DataSource.h"

using namespace quarvel;

namespace {

std::string hex(const uint8_t* bytes, size_t count) {
    StringBuffer text;
    _qvMd5::toHexLower(bytes, count, text);
    return text.getString();
}

DataBuffer unhex(const char* text) {
    DataBuffer out;
    StringBuffer::hexDecodeToDb(text, out);
    return out;
}

const DataBuffer& message() {
    static const DataBuffer bytes = [] {
        DataBuffer out;
        for (int i = 0; i < 5000; ++i) out.appendChar(uint8_t(i * 167 + (i >> 8)));
        return out;
    }();
    return bytes;
}

struct Errors : LogBase {
    void LogError(TextView error) override { text.append(error.view()).append("\n"); }
    std::string text;
};

struct DigestCase {
    const char* name;
    std::function<std::unique_ptr<Digest>()> make;
    const char* expected;
};

template <class T, class... Arguments>
std::function<std::unique_ptr<Digest>()> make(Arguments... arguments) {
    return [=] { return std::make_unique<T>(arguments...); };
}

std::unique_ptr<Digest> keyedBlake2b() {
    auto digest = std::make_unique<_qvBlake2b>();
    EXPECT_TRUE(digest->initialize(20, message().getData(), 32));
    return digest;
}

// The digest of all digests of the message's first 0 to 300 bytes and of the whole message, as other programs
// (PHP's hash, Python's hashlib) give it.
const DigestCase digests[] = {
    {"MD2", make<_qvMd2>(), "b443137fc0da74a1109c28c8c2992238"},
    {"MD4", make<_qvMd4>(), "118ca55f2ca2477566c8651a7b9a6b0a"},
    {"MD5", make<_qvMd5>(), "ab0ecde10c6849be79ee54c0a07cba09"},
    {"SHA-1", make<_qvSha1>(), "c067d19e9689beb03f95c9a204d70b49a7adcef9"},
    {"SHA-256", make<_qvSha2>(256), "e171194d3b42700185ab4f4b5493134b148c61743dc2e86ce14309d576a76c84"},
    {"SHA-384", make<_qvSha2>(384),
     "320b6141a25cf2868eededc2e2726c58e701ed6bff438c6ef78eb4df900198403dd86b932e9268b1f2e92788a00a019a"},
    {"SHA-512", make<_qvSha2>(512),
     "5ab864f537495f2d78b065014c210e51c0f3174255d91aec5ed71339be9b3c254ac0083bdcc7ca427d6d2706be8e05654e504785ccef875b6"
     "6260a61eea0fff5"},
    {"SHA3-224", make<_qvSha3>(224), "ce01f4ff1cf1f524921b588d38d5a7604a4493dcf7bdf9c011c56151"},
    {"SHA3-256", make<_qvSha3>(256), "46a4da01ef7bf0d39d65a698c507a80af5c76ed3a6bfa941d96b365ef1e6eb6a"},
    {"SHA3-384", make<_qvSha3>(384),
     "6b483b3bfdb326b4ac917741c37438374469f2a230178144349eb3f3b1af0f3e6732136f5f48c6bbfc1e7c6770fe7deb"},
    {"SHA3-512", make<_qvSha3>(512),
     "1ff1afffc1d226978c89411713ed929d6e39aa16cb75079d999369435412e5709eefb21cc286794e8c4d1861eb5b8cce718da3080eb92833d"
     "3a051ec1420cc0d"},
    {"RIPEMD-128", make<Ripemd128>(), "c927415479837b73c52f5a18b410e623"},
    {"RIPEMD-160", make<Ripemd160>(), "a60962a33e7831e61d9c06fe7469684c8b4e2946"},
    {"RIPEMD-256", make<Ripemd256>(), "8611acd7a1b01ba3f75222e19063170ce2fd74caa7782b618de289a5c0ecf08a"},
    {"RIPEMD-320", make<Ripemd320>(),
     "1d0daaa80df90fced18651660d2cb2483d9a4aed4a49229273fd422c0a2cef817675199c734162a7"},
    {"HAVAL 128/3", make<Haval2>(128, 3), "c418eb5249da40e6d5c5486180d1101c"},
    {"HAVAL 160/4", make<Haval2>(160, 4), "249276f647a7b836b48e81c31c5a050a3f09a39e"},
    {"HAVAL 192/5", make<Haval2>(192, 5), "1596bd780c463f1b1b080490d8c939f43b7b1bffaec9d6e3"},
    {"HAVAL 224/3", make<Haval2>(224, 3), "9de5eb365b15bb333565ac79e895b291b5bc4fa4cc67bba2d5ec8059"},
    {"HAVAL 256/4", make<Haval2>(256, 4), "fcb6a45f8661c3e52054032eb8373d2e92801feed26f74bf0bbc2bb442139661"},
    {"HAVAL 256/5", make<Haval2>(256, 5), "e3be8c6ef625d626ad9530ba8dc785e6a84f27ded5c245490d251f038cb4b299"},
    {"BLAKE2b-512", make<_qvBlake2b>(size_t(64)),
     "af9a971aa7b1d1a805f2fa769e6b0c2d703e71f8ca82a85269f6d01c0b777d913d6ec2b180b3d379b55de68f2279239e5ddd9dd15b70ab0e2"
     "25af90c67fed01b"},
    {"BLAKE2b-224", make<_qvBlake2b>(size_t(28)), "67676565a3676867f8ec97b36c2a249c8caa6530eeed4c15297b578e"},
    {"BLAKE2b-160 with a key", keyedBlake2b, "e6170c4b6fcf168c7df37d270ac306861bc5ba48"},
};

}  // namespace

// Pieces of all sizes, so that every length of a block is met with every way to fill it.
TEST(Hash, DigestsOfAllLengthsInPieces) {
    for (const DigestCase& test : digests) {
        const auto digest = test.make(), all = test.make();
        uint8_t out[Digest::maxDigestSize];
        for (size_t size = 0; size <= 301; ++size) {
            const auto bytes = message().bytes().first(size == 301 ? 5000 : size);
            const size_t piece = 1 + size * 7 % 200;
            digest->initialize();
            for (size_t at = 0; at < bytes.size(); at += piece)
                digest->update(bytes.subspan(at, std::min(piece, bytes.size() - at)));
            digest->final(out);
            all->update(out, digest->digestSize());
        }
        all->final(out);
        EXPECT_EQ(hex(out, all->digestSize()), test.expected) << test.name;
    }
}

// What runs where the processor has no instructions of its own, beside what runs here.
TEST(Hash, PortableFormsAgree) {
    auto agree = [](auto portable, auto native, auto word, size_t blockSize) {
        if (!native) return;
        for (size_t count = 1; count < 10; ++count) {
            decltype(word) a[8] = {1, 2, 3, 4, 5, 6, 7, 8}, b[8] = {1, 2, 3, 4, 5, 6, 7, 8};
            portable(a, message().getData() + count, count);
            native(b, message().getData() + count, count);
            EXPECT_TRUE(std::equal(a, a + 8, b)) << blockSize << " " << count;
        }
    };
    agree(sha1Portable, sha1Native(), uint32_t(), 64);
    agree(sha256Portable, sha256Native(), uint32_t(), 64);
    agree(sha512Portable, sha512Native(), uint64_t(), 128);
    if (keccakNative()) {
        uint64_t a[25] = {1}, b[25] = {1};
        keccakPortable(a, message().getData(), 9, 136);
        keccakNative()(b, message().getData(), 9, 136);
        EXPECT_TRUE(std::equal(a, a + 25, b));
    }
    for (size_t size : {7, 63, 64, 200, 1023, 1024, 1290, 4900})
        EXPECT_EQ(crc32(99, message().getData() + 3, size), crc32Portable(99, message().getData() + 3, size)) << size;
}

TEST(Hash, Crc32) {
    ZipCRC crc;
    for (char c : std::string("123456789")) crc.moreData(&c, 1);
    EXPECT_EQ(crc.endStream(), 0xCBF43926);
    crc.beginStream();
    EXPECT_EQ(crc.endStream(), 0U);
    EXPECT_EQ(ZipCRC::bufferCRC("123456789", 9), 0xCBF43926);

    Errors log;
    XString path;
    const std::string file = testing::TempDir() + "hash-test-" + std::to_string(getpid());
    std::ofstream(file, std::ios::binary) << "123456789";
    path.setFromUtf8(file.c_str());
    uint32_t ofFile;
    EXPECT_TRUE(ZipCRC::fileCRC(path, ofFile, nullptr, log));
    EXPECT_EQ(ofFile, 0xCBF43926);
    std::remove(file.c_str());
    path.setFromUtf8("/nowhere/at/all");
    EXPECT_FALSE(ZipCRC::fileCRC(path, ofFile, nullptr, log));
    EXPECT_NE(log.text.find("Failed to open file data source."), std::string::npos) << log.text;

    uint16_t verdict = 7;
    ZipCRC::bufferCRC("", 0, &verdict);
    EXPECT_EQ(verdict, 7);
    ZipCRC::bufferCRC((std::string(80, 'a') + std::string(20, '\0')).data(), 100, &verdict);
    EXPECT_EQ(verdict, 0);
    ZipCRC::bufferCRC((std::string(80, 'a') + std::string(21, '\xFF')).data(), 101, &verdict);
    EXPECT_EQ(verdict, 1);
}

TEST(Hash, TreeHash) {
    constexpr size_t leaf = 1 << 20;
    const std::string data = std::string(2 * leaf, 'a') + "end";
    uint8_t parts[96], tree[32], expected[32];
    for (size_t i = 0; i < 3; ++i)
        _qvSha2::sha256Bytes(&data[i * leaf], std::min(leaf, data.size() - i * leaf), parts + 32 * i);
    _qvSha2::sha256Bytes(parts, 64, parts);
    std::copy_n(parts + 64, 32, parts + 32);
    _qvSha2::sha256Bytes(parts, 64, expected);
    ASSERT_TRUE(_qvSha2::sha256TreeHash(data.data(), data.size(), tree));
    EXPECT_EQ(hex(tree, 32), hex(expected, 32));

    LogNull log;
    DataBuffer copy;
    _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>(data.data()), data.size()});
    ASSERT_TRUE(_qvSha2::sha256TreeHashSource(source, tree, &copy, nullptr, log));
    EXPECT_EQ(hex(tree, 32), hex(expected, 32));
    EXPECT_EQ(copy.text(), data);

    _qvMemoryDataSource empty;
    EXPECT_FALSE(_qvSha2::sha256TreeHashSource(empty, tree, nullptr, nullptr, log));
    EXPECT_FALSE(_qvSha2::sha256TreeCombine(parts, 48, tree));
    _qvSha2::sha256Bytes("x", 1, expected);
    EXPECT_TRUE(_qvSha2::sha256TreeHash("x", 1, tree));
    EXPECT_EQ(hex(tree, 32), hex(expected, 32));
}

TEST(Hash, Sha1FoldsForOneTimePasswords) {
    // The first step of RFC 2289's example: seed "TeSt" in lower case, pass phrase "This is a test.".
    _qvSha1 sha1;
    uint8_t key[8];
    sha1.process("testThis is a test.", 19);
    sha1.finalDigest(key, true);
    EXPECT_EQ(hex(key, 8), "bb9e6ae1979d8ff4");
}

TEST(Hash, NamesAndIdentifiers) {
    const std::pair<const char*, int> lenient[] = {{" SHA_256 Digest", 7},
                                                   {"SHA-384", 2},
                                                   {"sha3_224", 19},
                                                   {"sha3", 20},
                                                   {"SHA3-384", 21},
                                                   {"blake2b", 25},
                                                   {"SHA256 tree-hash", 17},
                                                   {"sha256-tree-combine", 18},
                                                   {"NONE ", 0},
                                                   {"", 1},
                                                   {"haval", 1},
                                                   {"sha1-96", 1},
                                                   {"GOST R 34.11-94", 13},
                                                   {"RIPEMD-320", 12},
                                                   {"md5WithRSA", 5},
                                                   {"whirlpool", 1}};
    for (auto [name, id] : lenient) EXPECT_EQ(hashNameToIdLenient(name), id) << name;
    const std::pair<const char*, int> strict[] = {{"SHA-256", 7}, {"haval", 6}, {"blake2b-128", 23}, {"sha 256", 1}};
    for (auto [name, id] : strict) EXPECT_EQ(hashNameToId(name), id) << name;
    for (auto [name, isKnown] :
         {std::pair{"SHA", true}, {"", true}, {"none", true}, {"haval", false}, {"sha 265", false}}) {
        bool found;
        hashNameToIdLenient(name, &found);
        EXPECT_EQ(found, isKnown) << name;
    }

    for (int id = 0; id < 30; ++id) {
        StringBuffer name, oid;
        if (hashIdToName(id, name))
            EXPECT_EQ(hashNameToId(name), id);
        else
            EXPECT_TRUE(name.equals("sha1"));
        Oid arcs;
        if (hashIdToOidArcs(id, arcs)) {
            arcs.appendDotted(oid);
            EXPECT_EQ(hashOidToId(oid), id);
        }
        EXPECT_EQ(oid.isEmpty(), id == 0 || id == 6 || (id > 7 && id < 19) || id > 22) << id;
    }
    StringBuffer text;
    hashNameToOidText("gost", text);
    EXPECT_STREQ(text.getString(), "1.2.643.2.2.9");
    hashIdToDisplayNameNoDash(27, text);
    EXPECT_STREQ(text.getString(), "Blake2b512");
    EXPECT_EQ(macNameToId("Poly-1305"), MacId::poly1305);
    EXPECT_EQ(macNameToId("cmac"), MacId::hmac);
}

TEST(Hash, Md4OfAnNtlmPassword) {
    XString password;
    password.setFromUtf8("Password");
    DataBuffer out;
    _qvMd4().digestUtf16(password, out);
    EXPECT_EQ(hex(out.getData(), out.getSize()), "a4f49c406510bdcab6824ee7c30fd852");
}

// By number, over bytes, over pieces and over a source.
TEST(Hash, DigestsByNumber) {
    const std::pair<int, const char*> expected[] = {
        {HashId::sha1, "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {HashId::sha1_96, "a9993e364706816aba3e2571"},
        {HashId::haval, "a9993e364706816aba3e25717850c26c"},
        {HashId::md4, "a448017aaf21d8525fc10ae87aa6729d"},
        {HashId::sha256TreeHash, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {HashId::sha3_224, "e642824c3f8cf24ad09234ee7d3c766fc9a3a5168d0c94ad73b46fdf"},
        {HashId::blake2b256, "bddd813c634239723171ef3fee98579b94964e3bb1cb3e427262c8c068d52319"}};
    LogNull log;
    for (auto [id, digest] : expected) {
        DataBuffer direct, fromSource, copy;
        doHashToDb("abc", 3, direct, id);
        EXPECT_EQ(hex(direct.getData(), direct.getSize()), digest);
        _qvBufferSet set;
        set.add("a", 1);
        set.add("", 0);
        set.add("bc", 2);
        uint8_t pieces[Digest::maxDigestSize];
        doHashBufferSet(set, pieces, id);
        EXPECT_EQ(hex(pieces, hashLen(id)), digest);
        _qvMemoryDataSource source({reinterpret_cast<const uint8_t*>("abc"), 3});
        const bool refused = id == HashId::haval || id == HashId::blake2b256;
        EXPECT_EQ(hashDataSource(source, fromSource, &copy, id, nullptr, log), !refused);
        EXPECT_EQ(hex(fromSource.getData(), fromSource.getSize()), refused ? "" : digest);
        EXPECT_EQ(copy.getSize(), refused ? 0U : 3U);
    }
}

TEST(Hash, AbortsWithAMessage) {
    struct Stopper : ProgressEvent {
        void PercentDone(int, bool& abort) override { abort = true; }
    } stopper;
    ProgressMonitor monitor(&stopper, 0, 100, 5'000);
    Errors log;
    DataBuffer out;
    _qvMemoryDataSource source(message().bytes());
    EXPECT_FALSE(hashDataSource(source, out, nullptr, HashId::md5, &monitor, log));
    EXPECT_EQ(log.text, "Digest MD5 aborted by application\n");
    EXPECT_TRUE(out.isEmpty());
}

// RFC 2202 and 4231, and keys around the length of a block, as Node's crypto has them.
TEST(Hash, Hmac) {
    const std::string twenty(20, '\x0b'), long131(131, '\xaa');
    const struct {
        int id;
        std::string key, message;
        const char* expected;
    } cases[] = {
        {HashId::md5, twenty, "Hi There", "5ccec34ea9656392457fa1ac27f08fbc"},
        {HashId::sha1, twenty, "Hi There", "b617318655057264e28bc0b6fb378c8ef146be00"},
        {HashId::sha256, twenty, "Hi There", "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7"},
        {HashId::sha384, twenty, "Hi There",
         "afd03944d84895626b0825f4ab46907f15f9dadbe4101ec682aa034c7cebc59cfaea9ea9076ede7f4af152e8b2fa9cb6"},
        {HashId::sha512, twenty, "Hi There",
         "87aa7cdea5ef619d4ff0b4241a1d6cb02379f4e2ce4ec2787ad0b30545e17cdedaa833b7d6b8a702038b274eaea3f4e4be9d914eeb61f"
         "1702e696c203a126854"},
        {HashId::sha3_256, twenty, "Hi There", "ba85192310dffa96e2a3a40e69774351140bb7185e1202cdcc917589f95e16bb"},
        {HashId::sha256, long131, "Hi There", "59ba1905fc8de5590cdea645f741312c20dbe6eff55bc4c8e66aaa97d3cfe114"},
        {HashId::sha512, long131, "Hi There",
         "99635ea99c1b5fedb74477836d88565c11692a32cdd1a35c556c3be62fa62db2d30241a8c90707eba27817cd7f42b9514e178dc089729"
         "48fefd80a4ce56f5b99"},
        {HashId::sha3_256, long131, "Hi There", "3c76b1e9c874ffd52bd89b45c26e337535c03feb01dda3a9a0ef1929149ed0b1"},
        {HashId::blake2b512, long131, "Hi There",
         "72ee500af5dca2c5ed9805bcdfc28da6986676623c19642160c20286a741a3039990ee27a638aa72869acd7ec0fbd74b7dae7663e1e56"
         "7daeaf71f90ec44f72c"},
        {HashId::sha256, std::string(64, 'k'), "", "83026a325aaee70e36cfe607536aa1054104ad1077c36134810d4ccded1ccd3b"},
        {HashId::sha256, std::string(65, 'k'), "", "41f1c4cc3107cd5b8d92460f61032902bfdb06484eef17e861b83a5012d3b7f3"},
        {HashId::sha256, "", "", "b613679a0814d9ec772f95d778c35fc5ff1697c493715653c6c712144292c5ad"},
    };
    for (const auto& test : cases) {
        uint8_t mac[Digest::maxDigestSize];
        ASSERT_TRUE(
            Hmac::doHmac(test.message.data(), test.message.size(), test.key.data(), test.key.size(), test.id, mac));
        EXPECT_EQ(hex(mac, hashLen(test.id)), test.expected) << test.id << " " << test.key.size();
    }
    uint8_t mac[20];
    Hmac::hmacSha1("key", 3, "message", 7, mac);
    EXPECT_EQ(hex(mac, 20), "2088df74d5f2146b48146caf4965377e9d0be3a4");
}

// RFC 6070, and other digests as Node's crypto has them.
TEST(Hash, KeysFromPasswords) {
    const struct {
        const char *hash, *password, *salt;
        int rounds;
        size_t length;
        const char* expected;
    } cases[] = {
        {"sha1", "password", "salt", 1, 20, "0c60c80f961f0e71f3a9b524af6012062fe037a6"},
        {"sha1", "password", "salt", 4096, 20, "4b007901b765489abead49d926f721d065a429c1"},
        {"sha1", "passwordPASSWORDpassword", "saltSALTsaltSALTsaltSALTsaltSALTsalt", 4096, 25,
         "3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038"},
        {"sha384", "p", "s", 3, 100,
         "e2eafe8b2d81f9b97ff3a848c07fd78e6238c01c0d17379bc3cc02b5982d4b6935a10b63e1934dadf2f9a59662bda08895e6ed4316721"
         "928e17f1978b072675e450016db158615966515b49c299da367a41799c97f527207e9b5f64d0ce9af9df01c841c"},
        {"sha256", "", "s", 2, 32, "dec72eebccd6734375f39d022c49b61527675741ebb6d63467409be9e9521da7"},
        {"sha3-512", "p", "s", 3, 10, "06929aa5a426a0ae914e"},
        {"sha384", "p", "s", 3, 0, ""},
    };
    LogNull log;
    DataBuffer key;
    for (const auto& test : cases) {
        DataBuffer salt;
        salt.appendStr(test.salt);
        ASSERT_TRUE(pbkdf2Str(test.password, salt, key, test.hash, test.rounds, test.length, log));
        EXPECT_EQ(hex(key.getData(), key.getSize()), test.expected) << test.hash;
    }

    // No more than the digest has; no rounds are one.
    Pbkdf1("pass", DataBuffer(), key, "md5", 0, 20);
    EXPECT_EQ(hex(key.getData(), key.getSize()), "1a1dc91c907325c69271ddf0c944bc72");
    Pbkdf1("pass", DataBuffer(), key, "md5", 2, 8);
    EXPECT_EQ(hex(key.getData(), key.getSize()), "656c4377bae52c3c");

    md5KeyMaterialFromCStr("secret", key);
    EXPECT_EQ(hex(key.getData(), key.getSize()), "5ebe2294ecd0e0f08eab7690d2a6ee699e9962d184ac052cd8cc4bac9633c848");
}

// RFC 8439, in pieces of all sizes; and sums that reach the modulus, from the RFC's appendix.
TEST(Hash, Poly1305) {
    const DataBuffer key = unhex("85d6be7857556d337f4452fe42d506a80103808afb0db2fd4abff6af4149f51b");
    const std::string text = "Cryptographic Forum Research Group";
    for (size_t piece = 1; piece <= text.size(); ++piece) {
        _qvPoly1305 mac;
        uint8_t tag[16];
        mac.initialize(key.getData());
        for (size_t at = 0; at < text.size(); at += piece) mac.update(&text[at], std::min(piece, text.size() - at));
        ASSERT_TRUE(mac.finish(tag));
        EXPECT_EQ(hex(tag, 16), "a8061dc1305136c6c22b8baf0c0127a9") << piece;
    }
    // Long messages go another way, which short pieces don't. Ones make the largest carries.
    DataBuffer ones;
    ones.appendCharN(0xFF, 5000);
    for (const DataBuffer* data : {&message(), &std::as_const(ones)})
        for (size_t size = 100; size <= 5000; size += 50 + size / 4) {
            uint8_t whole[16], pieces[16];
            _qvPoly1305::poly1305(ones.getData(), data->getData(), size, whole);
            _qvPoly1305 mac;
            mac.initialize(ones.getData());
            for (size_t at = 0; at < size; at += 10) mac.update(data->getDataAt(at), std::min<size_t>(10, size - at));
            mac.finish(pieces);
            EXPECT_EQ(hex(whole, 16), hex(pieces, 16)) << size;
        }

    const char* cases[][3] = {
        {"0200000000000000000000000000000000000000000000000000000000000000", "ffffffffffffffffffffffffffffffff",
         "03000000000000000000000000000000"},
        {"02000000000000000000000000000000ffffffffffffffffffffffffffffffff", "02000000000000000000000000000000",
         "03000000000000000000000000000000"},
        {"0100000000000000000000000000000000000000000000000000000000000000",
         "fffffffffffffffffffffffffffffffff0ffffffffffffffffffffffffffffff11000000000000000000000000000000",
         "05000000000000000000000000000000"},
        {"0100000000000000000000000000000000000000000000000000000000000000",
         "fffffffffffffffffffffffffffffffffbfefefefefefefefefefefefefefefe01010101010101010101010101010101",
         "00000000000000000000000000000000"},
        {"0200000000000000000000000000000000000000000000000000000000000000", "fdffffffffffffffffffffffffffffff",
         "faffffffffffffffffffffffffffffff"}};
    for (auto [keyText, message, expected] : cases) {
        uint8_t tag[16];
        const DataBuffer bytes = unhex(message);
        ASSERT_TRUE(_qvPoly1305::poly1305(unhex(keyText).getData(), bytes.getData(), bytes.getSize(), tag));
        EXPECT_EQ(hex(tag, 16), expected);
    }
}

// The expected texts come from the crypt function of Linux and from Python's bcrypt.
TEST(Hash, Bcrypt) {
    const std::pair<std::string, std::string> hashes[] = {
        {"", "$2a$06$DCq7YPn5Rq63x1Lad4cll.TV4S6ytwfsfvkgY8jIucDrjc8deX1s."},
        {"a", "$2b$05$m0CrhHm10qJ3lXRY.5zDGOAqUKnMTrSF75QMUJt86UyYZb08DKhIq"},
        {"\u00e4\u20ac passphrase", "$2a$04$abcdefghijklmnopqrstuuUWhNzglRDEeBoX0/4hUDkd2/NxzK1VK"},
        {std::string(80, 'x'), "$2b$04$abcdefghijklmnopqrstuubzadhGtS2zEF.gu0yd0opP6cVzb.e0i"},
    };
    _qvBcrypt bcrypt;
    Errors log;
    StringBuffer out;
    for (const auto& [password, hash] : hashes) {
        EXPECT_TRUE(bcrypt.hashWithSalt(password, hash, out, log));
        EXPECT_EQ(out.view(), hash);
        EXPECT_TRUE(bcrypt.hashWithSalt("wrong", hash, out, log));
        EXPECT_NE(out.view(), hash);
    }
    bcrypt.prefix.setString("$2b$");
    EXPECT_TRUE(bcrypt.hashWithCost("secret", 4, out, log));
    EXPECT_TRUE(out.beginsWith("$2b$04$")) << out.getString();
    StringBuffer again;
    EXPECT_TRUE(bcrypt.hashWithSalt("secret", out, again, log));
    EXPECT_TRUE(again.equalsSb(out));
    EXPECT_EQ(log.text, "");

    const std::pair<const char*, const char*> refused[] = {
        {"$2a$10$", "salt is too short."},
        {"$1a$10$abcdefghijklmnopqrstuu", "The salt version is invalid.  Must begin with $2"},
        {"$2x$10$abcdefghijklmnopqrstuu", "The salt revision version is invalid.  Must equal 'a' or 'b'"},
        {"$2a$100abcdefghijklmnopqrstuu", "The number of rounds is missing."},
        {"$2a$10$abcdefghij", "salt is too short.."},
        {"$2a$03$abcdefghijklmnopqrstuu", "Number of rounds must be between 4 and 31 inclusive."},
        {"$2a$32$abcdefghijklmnopqrstuu", "Number of rounds must be between 4 and 31 inclusive."},
        {"$2a$04$abcdefgh*jklmnopqrstuu", "Salt must be 16 bytes."}};
    for (auto [salt, message] : refused) {
        log.text.clear();
        EXPECT_FALSE(bcrypt.hashWithSalt("secret", salt, out, log));
        EXPECT_EQ(log.text, message + std::string("\n"));
        EXPECT_TRUE(out.isEmpty());
    }
}

TEST(Hash, BcryptKeys) {
    auto bytes = [](const char* text) { return DataBuffer({reinterpret_cast<const uint8_t*>(text), strlen(text)}); };
    LogNull log;
    DataBuffer key;
    _qvBcrypt bcrypt;
    ASSERT_TRUE(bcrypt.bcryptPbkdf(bytes("password").bytes(), bytes("0123456789abcdef").bytes(), 16, 48, key, log));
    EXPECT_EQ(hex(key.getData(), key.getSize()),
              "1786dd836bae0c7d790395706127ea944cd61b842e83ab23911e0bc792e32db3c3688a7b5a9022ddea38db2aea275f69");
    ASSERT_TRUE(bcrypt.bcryptPbkdf(bytes("p").bytes(), bytes("s").bytes(), 2, 100, key, log));
    EXPECT_EQ(hex(key.getData(), key.getSize()),
              "11f1415475a1ffdcd3d8baf2a0193a4b767015b1cff44186741d7266878b3d5c3dc501230d10fc5ef81b1406c72d661176d320b3"
              "94ea63f2001146071f02ac7c1c161291dbb8f98fbd8fb839846654288157ae44d80d23c8db8221c7c9ffa493927dd982");
    EXPECT_FALSE(bcrypt.bcryptPbkdf(bytes("p").bytes(), bytes("s").bytes(), 2, 1025, key, log));
}
