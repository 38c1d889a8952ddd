#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "core/Crc32.h"
#include "core/DataBufferView.h"
#include "core/StringBuffer.h"
#include "crypto/hash/Compress.h"
#include "crypto/hash/Md5.h"
#include "crypto/hash/Sha1.h"
#include "crypto/hash/Sha2.h"
#include "crypto/hash/ZipCrc.h"
#include "io/DataSource.h"

using namespace quarvel;

namespace {

std::string hex(const uint8_t* bytes, size_t count) {
    StringBuffer text;
    _qvMd5::toHexLower(bytes, count, text);
    return text.getString();
}

const DataBuffer& message() {
    static const DataBuffer bytes = [] {
        DataBuffer out;
        for (int i = 0; i < 5000; ++i) out.appendChar(uint8_t(i * 167 + (i >> 8)));
        return out;
    }();
    return bytes;
}

struct DigestCase {
    const char* name;
    std::function<std::unique_ptr<Digest>()> make;
    const char* expected;
};

template <class T, class... Arguments>
std::function<std::unique_ptr<Digest>()> make(Arguments... arguments) {
    return [=] { return std::make_unique<T>(arguments...); };
}

// The digest of all digests of the message's first 0 to 300 bytes and of the whole message, as other programs
// (PHP's hash, Python's hashlib) give it.
const DigestCase digests[] = {
    {"MD5", make<_qvMd5>(), "ab0ecde10c6849be79ee54c0a07cba09"},
    {"SHA-1", make<_qvSha1>(), "c067d19e9689beb03f95c9a204d70b49a7adcef9"},
    {"SHA-256", make<_qvSha2>(256), "e171194d3b42700185ab4f4b5493134b148c61743dc2e86ce14309d576a76c84"},
    {"SHA-384", make<_qvSha2>(384),
     "320b6141a25cf2868eededc2e2726c58e701ed6bff438c6ef78eb4df900198403dd86b932e9268b1f2e92788a00a019a"},
    {"SHA-512", make<_qvSha2>(512),
     "5ab864f537495f2d78b065014c210e51c0f3174255d91aec5ed71339be9b3c254ac0083bdcc7ca427d6d2706be8e05654e504785ccef875b6"
     "6260a61eea0fff5"},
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
    ASSERT_TRUE(_qvSha2::sha256TreeHashSource(source, tree, nullptr, log, &copy));
    EXPECT_EQ(hex(tree, 32), hex(expected, 32));
    EXPECT_EQ(copy.text(), data);

    _qvMemoryDataSource empty;
    EXPECT_FALSE(_qvSha2::sha256TreeHashSource(empty, tree, nullptr, log));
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
