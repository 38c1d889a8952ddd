#include <gtest/gtest.h>

#include "NodeJudge.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/pk/DhEngine.h"
#include "crypto/pk/MpInt.h"

using namespace quarvel;

namespace {

DataBuffer unhex(const std::string& text) {
    DataBuffer out;
    out.appendEncoded(text, "hex");
    return out;
}

QuarvelBignum number(const std::string& text) {
    QuarvelBignum out;
    EXPECT_TRUE(out.loadBigEndian(unhex(text).bytes()));
    return out;
}

std::string hex(const QuarvelBignum& value) {
    DataBuffer bytes;
    StringBuffer text;
    value.appendBigEndian(bytes);
    bytes.toHexSb(text);
    text.toLowerCase();
    return text.getString();
}

TEST(Bignum, ByteForms) {
    struct Case {
        const char *in, *plain, *mpi, *ssh;
        uint32_t bits;
    };
    for (const Case& c : {Case{"00", "00", "000100", "", 1}, Case{"0000000001", "01", "000101", "01", 1},
                          Case{"7F", "7f", "00077F", "7F", 7}, Case{"80", "80", "000880", "0080", 8},
                          Case{"8000000000", "8000000000", "00288000000000", "008000000000", 40}}) {
        const QuarvelBignum value = number(c.in);
        DataBuffer mpi, ssh;
        QuarvelBignum back;
        EXPECT_EQ(hex(value), c.plain);
        EXPECT_EQ(value.bitLength(), c.bits);
        EXPECT_TRUE(value.appendMpi(mpi) && mpi.equals(unhex(c.mpi))) << c.in;
        EXPECT_TRUE(value.appendSshMpintBody(ssh) && ssh.equals(unhex(c.ssh))) << c.in;
        EXPECT_TRUE(back.loadMpi(mpi.bytes()) && QuarvelBignum::compare(back, value) == 0);
    }
    QuarvelBignum none;
    EXPECT_FALSE(none.loadBigEndian({}) || none.loadMpi(unhex("000901").bytes()) ||
                 none.loadMpi(unhex("0000").bytes()) || none.loadMpi(unhex("00").bytes()) || none.setUInt32(0) ||
                 none.fromMpInt(MpInt()) || none.allocZero(0));
    EXPECT_EQ(hex(none), "00");
}

TEST(Bignum, Bits) {
    QuarvelBignum value = number("123456789ABCDEF0"), out;
    EXPECT_TRUE(value.shiftRightInto(4, out) && hex(out) == "0123456789abcdef");
    EXPECT_TRUE(value.shiftRightInto(36, out) && hex(out) == "01234567");
    EXPECT_TRUE(value.shiftRightInto(60, out) && out.toUInt32() == 1);
    EXPECT_FALSE(value.shiftRightInto(61, out));
    EXPECT_TRUE(out.setAllOnesMask(value) && hex(out) == "1fffffffffffffff");
    EXPECT_TRUE(out.setAllOnesMask(number("80000000")) && hex(out) == "ffffffff");
    EXPECT_TRUE(out.setPowerOfTwo(33) && hex(out) == "0200000000");
    EXPECT_TRUE(out.setBit(0, true) && out.setBit(33, false) && !out.setBit(64, true));
    EXPECT_EQ(QuarvelBignum::compare(out, number("01")), 0);
    EXPECT_EQ(QuarvelBignum::compare(number("0100000000"), number("FFFFFFFF")), 1);
    EXPECT_EQ(value.getByte(1), 0xDE);
    EXPECT_EQ(value.getByte(8), 0);
}

TEST(Dh, GroupsAreTheStandardsAndSecretsAgreeWithTheHost) {
    const char* names[] = {"modp1", "modp2", "modp5", "modp14", "modp15", "modp16", "modp17", "modp18"};
    QuarvelDh sides[8];
    LogNull log;
    std::string questions;
    for (int i = 0; i < 8; ++i) {
        ASSERT_TRUE(sides[i].useKnownPrime(i + 1, log) && sides[i].create_E(i % 2 ? 256 : 60000, log));
        EXPECT_EQ(sides[i].x.bitLength(), i % 2 ? 257 : sides[i].x.bitLength());
        questions += std::string(names[i]) + " " + hex(sides[i].E) + "\n";
    }
    const auto answers = askNode(R"(
        for (const [name, e] of lines) {
            const dh = crypto.getDiffieHellman(name);
            print(dh.getPrime(), dh.generateKeys(), dh.computeSecret(hex(e)));
        })",
                                 questions);
    ASSERT_EQ(answers.size(), 8u);
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(hex(sides[i].p), answers[i].at(0));
        EXPECT_TRUE(sides[i].find_K(number(answers[i].at(1))));
        EXPECT_EQ(hex(sides[i].K), hex(number(answers[i].at(2))));
    }
    QuarvelDh other;
    EXPECT_TRUE(other.useKnownPrime(9, log) && other.p.bitLength() == 1024);
    EXPECT_TRUE(other.useModpGroup(14, log) && other.p.bitLength() == 2048);
}

TEST(Dh, RefusesWhatGivesTheSecretAway) {
    LogNull log;
    QuarvelDh dh;
    ASSERT_TRUE(dh.useKnownPrime(1, log));
    EXPECT_FALSE(dh.find_K(number("05")));  // there is no x yet
    EXPECT_FALSE(dh.create_E(0, log) || dh.create_E(60001, log));
    ASSERT_TRUE(dh.create_E(160, log));
    QuarvelBignum last;
    ASSERT_TRUE(last.copyFrom(dh.p) && last.setBit(0, false));
    for (const QuarvelBignum& bad :
         {QuarvelBignum(), number("00"), number("01"), last, dh.p, number(hex(dh.p) + "00")}) {
        EXPECT_FALSE(dh.find_K(bad));
        EXPECT_EQ(hex(dh.K), "00");
    }
    EXPECT_TRUE(dh.find_K(number("02")));

    // Groups of careless peers
    for (const char* p : {"00", "01", "03", "05", "0100"}) {
        ASSERT_EQ(dh.setPG(number(p), number("02")), std::string(p) > "01") << p;
        EXPECT_FALSE(dh.create_E(160, log)) << p;
    }
    ASSERT_TRUE(dh.setPG(number(std::string(2502, 'F')), number("02")));
    EXPECT_FALSE(dh.create_E(160, log));  // that would take seconds
    ASSERT_TRUE(dh.setPG(number("17"), number("05")) && dh.create_E(160, log));
    EXPECT_TRUE(QuarvelBignum::compare(dh.x, dh.q) < 0 && dh.x.toUInt32() > 1);
}

TEST(Dh, NewGroups) {
    LogNull log;
    for (const auto& [bits, generator, modulus, remainder] :
         {std::tuple{256, 2, 24, 11}, {256, 5, 10, 3}, {257, 7, 24, 11}, {9, 5, 10, 3}, {8, 2, 24, 11}}) {
        QuarvelDh dh;
        ASSERT_TRUE(dh.genPG(bits, generator));
        MpInt p, q;
        mp_digit rest;
        mp_bool isPrime = MP_NO;
        ASSERT_TRUE(dh.p.toMpInt(p) && dh.q.toMpInt(q));
        EXPECT_EQ(p.bitCount(), bits);
        EXPECT_TRUE(mp_prime_is_prime(p, 8, &isPrime) == MP_OKAY && isPrime);
        EXPECT_TRUE(mp_prime_is_prime(q, 8, &isPrime) == MP_OKAY && isPrime);
        EXPECT_TRUE(mp_mod_d(p, mp_digit(modulus), &rest) == MP_OKAY && rest == mp_digit(remainder));
        EXPECT_EQ(dh.g.toUInt32(), generator == 5 ? 5u : 2u);
    }
    QuarvelDh dh;
    EXPECT_FALSE(dh.genPG(7, 2) || dh.genPG(10001, 2) || dh.genPG(8, 5));  // no such prime has 8 bits
}

}  // namespace
