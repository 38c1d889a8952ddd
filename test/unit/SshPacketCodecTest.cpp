#include "ssh/transport/SshPacketCodec.h"

#include <gtest/gtest.h>

#include "compress/Deflate.h"
#include "crypto/random/Random.h"

namespace quarvel {
namespace {

using Result = SshPacketReader::Result;

SshProtection protection(const char* cipher, const char* mac, SshCompression compression = SshCompression::none) {
    SshProtection out;
    out.cipher = findSshCipher(cipher);
    out.mac = findSshMac(mac);
    out.compression = compression;
    for (SecretBytes* key : {&out.key, &out.iv, &out.macKey}) {
        const size_t size = key == &out.key  ? out.cipher->keySize
                            : key == &out.iv ? out.cipher->ivSize
                                             : out.mac->keySize;
        for (size_t i = 0; i < size; ++i) key->appendChar(uint8_t(7 * i + 1));
    }
    return out;
}

struct SshPacketCodecTest : testing::Test {
    std::optional<SshPacketWriter> writer{std::in_place};
    std::optional<SshPacketReader> reader{std::in_place};
    DataBuffer wire;
    LogNull log;

    void install(const char* cipher, const char* mac, SshCompression compression = SshCompression::none) {
        writer.emplace();
        reader.emplace();
        ASSERT_TRUE(writer->install(protection(cipher, mac, compression), log));
        ASSERT_TRUE(reader->install(protection(cipher, mac, compression), log));
    }
    // How long the packet is.
    size_t write(std::string_view payload) {
        wire.clear();
        EXPECT_TRUE(writer->write({reinterpret_cast<const uint8_t*>(payload.data()), payload.size()}, wire, log));
        return wire.getSize();
    }
    Result read(std::string& payload) {
        ByteReader in(wire.bytes());
        SshPacketReader::Bytes bytes;
        const Result result = reader->read(in, bytes, log);
        if (result == Result::packet) payload.assign(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        return result;
    }
};

TEST_F(SshPacketCodecTest, PadsToWholeBlocks) {
    EXPECT_EQ(write(""), 16u);
    EXPECT_EQ(wire.byteAt(4), 11);
    install("aes128-ctr", "none");
    EXPECT_EQ(write("1"), 16u);
    EXPECT_EQ(write("123456789012"), 32u);
    install("chacha20-poly1305@openssh.com", "none");
    EXPECT_EQ(write("1"), 12u + 16u);
}

// One packet after the other, and each byte by byte. No changed byte goes unseen.
TEST_F(SshPacketCodecTest, ReadsWhatItWritesAndNothingElse) {
    const std::pair<const char*, const char*> suites[] = {
        {"aes256-cbc", "hmac-sha1"},         {"aes192-ctr", "hmac-md5"},
        {"twofish256-cbc", "hmac-sha2-256"}, {"twofish128-cbc", "hmac-sha1"},
        {"blowfish-cbc", "hmac-sha2-512"},   {"3des-cbc", "hmac-ripemd160"},
        {"arcfour256", "hmac-sha1-96"},      {"chacha20-poly1305@openssh.com", "none"},
    };
    for (auto& [cipher, mac] : suites) {
        SCOPED_TRACE(cipher);
        install(cipher, mac);
        for (size_t size : {1, 15, 16, 17, 1000, 32768}) {
            const std::string sent(size, 'x');
            std::string received;
            write(sent);
            ByteReader in;
            SshPacketReader::Bytes payload;
            size_t taken = 0;
            for (size_t arrived = 0; arrived < wire.getSize(); ++arrived) {
                in = ByteReader(wire.bytes().subspan(taken, arrived - taken));
                ASSERT_EQ(reader->read(in, payload, log), Result::incomplete);
                taken = arrived - in.left();
            }
            in = ByteReader(wire.bytes().subspan(taken));
            ASSERT_EQ(reader->read(in, payload, log), Result::packet);
            EXPECT_TRUE(std::ranges::equal(payload, sent));
        }
        for (size_t at = 0; at < 100; ++at) {
            install(cipher, mac);
            write(std::string(50, 'x'));
            if (at >= wire.getSize()) break;
            wire.getData()[at] ^= 1;
            std::string received;
            EXPECT_NE(read(received), Result::packet) << at;
        }
    }
}

TEST_F(SshPacketCodecTest, RefusesLengthsThatNoPacketHas) {
    const auto readsLength = [&](uint32_t length) {
        SshPacketReader fresh;
        wire.clear();
        wire.appendUint32BE(length);
        wire.appendCharN(4, 4);
        ByteReader in(wire.bytes());
        SshPacketReader::Bytes payload;
        return fresh.read(in, payload, log) != Result::broken;
    };
    EXPECT_TRUE(readsLength(36860));
    for (uint32_t length : {0u, 3u, 4u, 13u, 36868u, 0xFFFFFFFCu}) EXPECT_FALSE(readsLength(length)) << length;
}

TEST_F(SshPacketCodecTest, CompressesWhatShrinksAndInflatesWithinBounds) {
    install("aes128-ctr", "hmac-sha1", SshCompression::zlib);
    std::string random(1000, 0), received;
    ASSERT_TRUE(fillRandomBytes(random.size(), random.data()));
    const std::string zeros(1000, 0);
    EXPECT_LT(write(zeros), 200u);
    EXPECT_EQ(read(received), Result::packet);
    EXPECT_EQ(received, zeros);
    EXPECT_GT(write(random), 1000u);
    EXPECT_EQ(read(received), Result::packet);
    for (int i = 0; i < 17; ++i) {  // the next 16 are stored
        EXPECT_EQ(write(zeros) > 1000, i < 16) << i;
        EXPECT_EQ(read(received), Result::packet);
        EXPECT_EQ(received, zeros);
    }
    write(std::string(longestSshPayload, 0));
    EXPECT_EQ(read(received), Result::packet);
    write(std::string(longestSshPayload + 1, 0));
    EXPECT_EQ(read(received), Result::broken);
}

}  // namespace
}  // namespace quarvel
