/*
 * Hands SshKeyExchange the messages of a server directly, with no connection between them. begin()
 * creates a new exchange, lets it make our KEXINIT and usually gives it the server's, built from
 * an SshOffer with the methods a test names. receive() passes in one more message, and what the
 * client would send back gathers in answers. The tests check the choice of methods, the form of
 * requests, the limits on groups and the refusal of damaged messages.
 */
#include "ssh/transport/SshKeyExchange.h"

#include <gtest/gtest.h>

#include "core/Logger.h"
#include "crypto/pk/SshWire.h"
#include "crypto/random/Random.h"
#include "ssh/transport/SshMessages.h"
#include "ssh/transport/SshSessionLog.h"

namespace quarvel {
namespace {

// Plays a server up to where it could prove its host key. Real servers judge the rest.
struct SshKeyExchangeTest : testing::Test {
    SshSettings settings;
    SshSessionLog sessionLog;
    _qvLogger log;
    std::unique_ptr<SshKeyExchange> exchange;
    std::vector<SshKeyExchange::Message> answers;

    // Kept outside begin() so that a test can cut or change it and send it itself.
    DataBuffer serverKexInit;

    // Both KEXINITs, or ours alone. The server's has these methods.
    bool begin(const char* kexMethod, const char* compressions = "none", bool takesTheServers = true) {
        exchange = std::make_unique<SshKeyExchange>(settings, "SSH-2.0-Test", SshKeyExchange::Bytes(), sessionLog, log);
        // lastAnswer() and answers.back() must not find a message from an earlier exchange.
        answers.clear();
        SshKeyExchange::Bytes ours;
        // Starts from the client's settings, but the lists below are then replaced. A cipher
        // forced in the settings thus narrows the client's offer and not the server's.
        SshOffer offer(settings, "SSH-2.0-Test", log);
        offer.kexMethods = kexMethod;
        offer.ciphers = "aes256-cbc,aes256-ctr";
        offer.compressions = compressions;
        return exchange->begin(ours, log) && offer.build_kexInit(serverKexInit, log) &&
               (!takesTheServers || exchange->receive(serverKexInit.bytes(), answers, log));
    }
    bool receive(const DataBuffer& message) { return exchange->receive(message.bytes(), answers, log); }
    // Needs at least one answer, so call it only after a begin() that succeeded.
    std::string lastAnswer() {
        StringBuffer hex;
        answers.back().payload.toHexSb(hex);
        return hex.getString();
    }
};

TEST_F(SshKeyExchangeTest, AsksForAGroupInBothForms) {
    ASSERT_TRUE(begin("diffie-hellman-group-exchange-sha256"));
    // Type 0x22, then the smallest, preferred and largest size in bits: 0x400 = 1024, 0x1000 =
    // 4096 and 0x2000 = 8192.
    EXPECT_EQ(lastAnswer(), "22000004000000100000002000");
    settings.useOldGexRequest = true;
    ASSERT_TRUE(begin("diffie-hellman-group-exchange-sha1"));
    // The old form is type 0x1E with the preferred size alone, 0x800 = 2048.
    EXPECT_EQ(lastAnswer(), "1E00000800");
}

// None where both can do without.
TEST_F(SshKeyExchangeTest, OffersCompressionWhenKeysAreRenewed) {
    settings.compressesLater = true;
    EXPECT_EQ(SshOffer(settings, "", log).compressions, "none");
    EXPECT_EQ(SshOffer(settings, "", log, false).compressions, "none,zlib,zlib@openssh.com");
}

TEST_F(SshKeyExchangeTest, TakesTheLargerGroup) {
    // group1 is named first but has 1024 bits, so its public value takes about 128 bytes. More
    // than 200 can only come from group14 with its 2048.
    ASSERT_TRUE(begin("diffie-hellman-group1-sha1,diffie-hellman-group14-sha1"));
    EXPECT_GT(answers.back().payload.getSize(), 200u);
}

TEST_F(SshKeyExchangeTest, TakesSafeGroupsAlone) {
    DataBuffer prime;
    ASSERT_TRUE(genRandomBytes(256, prime, log));
    // The top bit makes the number exactly 2048 bits long.
    prime.getData()[0] |= 0x80;
    prime.getData()[255] |= 1;
    // Drops the first bytes, fills up in front to the wanted size and sets the last byte, which
    // decides between odd and even. An empty generator stands for p - 1.
    const auto takes = [&](size_t first, size_t size, uint8_t last, std::vector<uint8_t> generator) {
        EXPECT_TRUE(begin("diffie-hellman-group-exchange-sha256"));
        DataBuffer p(prime.bytes().subspan(first)), message;
        for (uint8_t fill = 0x81; p.getSize() < size; fill = 0x81) p.insertAt(0, &fill, 1);
        p.getData()[p.getSize() - 1] = last;
        message.appendChar(31);
        packSshMpintBytes(p.bytes(), message);
        if (generator.empty()) {  // p - 1
            // The last byte is odd here, so taking one from it, 0x17 to 0x16, needs no borrow.
            p.getData()[p.getSize() - 1] = last - 1;
            packSshMpintBytes(p.bytes(), message);
        } else {
            packSshMpintBytes(generator, message);
        }
        return receive(message);
    };
    EXPECT_TRUE(takes(0, 256, 0x17, {2}));
    EXPECT_FALSE(takes(0, 256, 0x18, {2}));  // even
    // Powers of 1 are always 1, and those of p - 1 only 1 and p - 1, so the shared secret would be
    // known beforehand.
    EXPECT_FALSE(takes(0, 256, 0x17, {1}));
    EXPECT_FALSE(takes(0, 256, 0x17, {}));
    EXPECT_FALSE(takes(192, 64, 0x17, {2}));  // 512 bits
    EXPECT_FALSE(takes(0, 1025, 0x17, {2}));  // 8200 bits
    EXPECT_TRUE(exchange->wantsOtherGexRequest);
}

TEST_F(SshKeyExchangeTest, RefusesWhatComesOutOfTurn) {
    const uint8_t newKeys[] = {SshMessage::newKeys};
    ASSERT_TRUE(begin("curve25519-sha256@libssh.org"));
    EXPECT_FALSE(receive(DataBuffer(newKeys)));
    // A key of 31 bytes
    DataBuffer reply;
    reply.appendChar(SshMessage::kexDhReply);
    packSshCString("no host key", reply);
    // Curve25519 public keys have 32 bytes. The exchange still reads this reply after refusing the
    // message before, as the logged error shows.
    packSshCString("0123456789012345678901234567890", reply);
    packSshCString("no signature", reply);
    EXPECT_FALSE(receive(reply));
    StringBuffer text;
    log.LastErrorText(text);
    EXPECT_TRUE(text.contains("Invalid server public key."));
}

// Cut and changed at any place
TEST_F(SshKeyExchangeTest, SurvivesAnyMessage) {
    for (const char* method : {"curve25519-sha256@libssh.org", "ecdh-sha2-nistp256", "diffie-hellman-group14-sha1",
                               "diffie-hellman-group-exchange-sha256"}) {
        SCOPED_TRACE(method);
        ASSERT_TRUE(begin(method));
        // A copy, because each begin() in the loop builds serverKexInit anew.
        DataBuffer kexInit(serverKexInit.bytes()), reply;
        reply.appendChar(SshMessage::kexDhReply);
        for (int i = 0; i < 3; ++i) packSshMpintBytes(std::vector<uint8_t>(32, 0x55), reply);
        for (const DataBuffer* whole : {&kexInit, &reply})
            for (size_t at = 0; at < whole->getSize(); at += whole == &reply ? 1 : 7) {
                // The cut message has at bytes, from none to one less than the whole, and so is
                // never complete.
                DataBuffer cut(whole->bytes().first(at)), changed(whole->bytes());
                changed.getData()[at] = uint8_t(randomUint32());
                for (const DataBuffer* message : {&cut, &changed}) {
                    // The reply only makes sense after the server's KEXINIT. When the KEXINIT
                    // itself is tested, the exchange must not have one yet.
                    ASSERT_TRUE(begin(method, "none", whole == &reply));
                    // A changed name may be one that we don't want anyway; the last four bytes mean nothing.
                    const bool mayPass = whole == &kexInit && (message == &changed || at + 4 >= whole->getSize());
                    EXPECT_TRUE(!receive(*message) || mayPass) << at;
                }
            }
    }
}

TEST_F(SshKeyExchangeTest, SaysWhatIsMissing) {
    // The server offers only zlib and the client none, so they share nothing. The flag tells the
    // caller that offering compression would help.
    EXPECT_FALSE(begin("curve25519-sha256@libssh.org", "zlib"));
    EXPECT_TRUE(exchange->wantsCompression);
    EXPECT_FALSE(begin("no-such-method"));
    EXPECT_FALSE(exchange->wantsCompression);
    // The server has aes256-cbc and aes256-ctr: forcing the latter leaves a match, forcing
    // aes128-ctr leaves none.
    settings.forceCipher.setString("aes256-ctr");
    EXPECT_TRUE(begin("ecdh-sha2-nistp256"));
    settings.forceCipher.setString("aes128-ctr");
    EXPECT_FALSE(begin("ecdh-sha2-nistp256"));
}

}  // namespace
}  // namespace quarvel
