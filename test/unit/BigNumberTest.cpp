/*
 * Tests conversions of large numbers to octets and text, and then modular arithmetic. For the
 * arithmetic, random operands are brought into Montgomery form, worked on and brought back, and
 * libtommath's result for the same operands is the expected value. This is done for moduli of any
 * length, for fields of a fixed number of words and for two powers computed together.
 */
#include <gtest/gtest.h>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"
#include "crypto/pk/Montgomery.h"
#include "crypto/pk/MontgomeryField.h"
#include "crypto/pk/MpInt.h"

using namespace quarvel;

namespace {

// A failed expectation here marks the test as failed but doesn't stop it.
MpInt fromHex(const char* text) {
    MpInt number;
    EXPECT_TRUE(mpIntFromHex(text, number));
    return number;
}

std::string toHex(const mp_int& number) {
    StringBuffer text;
    mpIntToHexSb(number, text);
    return text.getString();
}

MpInt random(size_t bytes) {
    MpInt number;
    EXPECT_TRUE(mpIntRandomBytes(bytes, number));
    return number;
}

TEST(MpInt, Bytes) {
    // plain is the shortest form, which for zero is empty. positive gets a 00 in front when the
    // top bit is set, so that a signed reader doesn't take it for negative, and padded is always
    // three octets here.
    struct Case {
        uint32_t value;
        const char *plain, *positive, *padded;
    };
    for (const Case& c :
         {Case{0, "", "", "000000"}, Case{0x7F, "7F", "7F", "00007F"}, Case{0xFF, "FF", "00FF", "0000FF"},
          Case{0x10000, "010000", "010000", "010000"}, Case{0x80FFFF, "80FFFF", "0080FFFF", "80FFFF"}}) {
        const MpInt number(c.value);
        DataBuffer plain, positive, padded, tooShort;
        EXPECT_TRUE(mpIntToDb(number, plain) && mpIntToPositiveDb(number, positive));
        EXPECT_TRUE(mpIntToDbPadded(number, 3, padded));
        // A number that doesn't fit the width must be refused, not cut: two octets hold values up
        // to 0xFFFF.
        EXPECT_EQ(mpIntToDbPadded(number, 2, tooShort), c.value < 0x10000);
        StringBuffer text;
        plain.toHexSb(text);
        text.appendChar(' ');
        positive.toHexSb(text);
        text.appendChar(' ');
        padded.toHexSb(text);
        EXPECT_EQ(text.getString(), std::string(c.plain) + " " + c.positive + " " + c.padded);
    }
    // Digits of libtommath and words have different sizes: every length, there and back.
    for (size_t length = 1; length <= 70; ++length) {
        DataBuffer bytes, back;
        // A5 has its top bit set, so the number is exactly as long as the buffer and no leading
        // zero can be lost.
        bytes.appendCharN(0xA5, length);
        MpInt number;
        mpIntFromBytes(bytes.bytes(), number);
        EXPECT_EQ(number.byteCount(), length);
        EXPECT_TRUE(mpIntToDb(number, back) && back.equals(bytes));
    }
}

TEST(MpInt, Texts) {
    const MpInt number = fromHex("01 00 FB FF 3E");
    StringBuffer out;
    // The outputs are appended to one buffer. The number's five octets give AQD7/z4= and, in the
    // URL alphabet without padding, AQD7_z4; widened to six by a leading zero they give AAEA-_8-.
    EXPECT_TRUE(mpIntToBase64(number, 0, false, out));
    EXPECT_TRUE(mpIntToBase64Url(number, out));
    EXPECT_TRUE(mpIntToBase64UrlPadded(number, 6, out));
    EXPECT_STREQ(out.getString(), "AQD7/z4=AQD7_z4AAEA-_8-");
    // Zero has no octets in its shortest form and is refused, even when a width is given.
    EXPECT_FALSE(mpIntToBase64(MpInt(), 4, false, out) || mpIntToBase64Url(MpInt(), out));

    out.clear();
    // 0x8001 in three octets is 00 80 01, or AIAB. With true the zero is left out despite the
    // width, and 80 01 gives gAE=.
    mpIntToBase64(MpInt(0x8001), 3, false, out);
    mpIntToBase64(MpInt(0x8001), 3, true, out);
    EXPECT_STREQ(out.getString(), "AIABgAE=");

    MpInt read(77);
    EXPECT_TRUE(mpIntFromBase64Url(" AQD7_z4\r\n", read));
    EXPECT_EQ(mp_cmp(read, number), MP_EQ);
    // Text that can't be read must leave the number as it was, which the next line confirms.
    EXPECT_FALSE(mpIntFromBase64("", read) || mpIntFromBase64Url("  ", read) || mpIntFromBase64("!", read));
    EXPECT_EQ(mp_cmp(read, number), MP_EQ);

    out.clear();
    MpInt negative;
    ASSERT_EQ(mp_neg(MpInt(1234), negative), MP_OKAY);
    EXPECT_EQ(mpIntToRadixSb(negative, 10, out), MP_OKAY);
    EXPECT_EQ(mpIntToRadixSb(MpInt(), 10, out), MP_OKAY);
    // The digits for 62 and 63 are + and /. The two invalid bases after this, 1 and 65, must
    // append nothing.
    EXPECT_EQ(mpIntToRadixSb(MpInt(64 * 62 + 63), 64, out), MP_OKAY);
    EXPECT_EQ(mpIntToRadixSb(MpInt(1), 1, out), MP_VAL);
    EXPECT_EQ(mpIntToRadixSb(MpInt(1), 65, out), MP_VAL);
    // Zero is written as 00 in hex, and 1 padded to four octets as 00000001; together they make
    // the ten digits at the end of the expected text.
    mpIntToHexSb(MpInt(), out);
    mpIntToHexSbPadded(MpInt(1), 4, out);
    EXPECT_STREQ(out.getString(), "-12340+/0000000001");
}

TEST(MpInt, RandomBelowALimit) {
    // Zero must not be drawn, while 1 to 4 must each turn up. In 200 draws the chance to miss a
    // given one of them is 0.75 to the power of 200, practically nil.
    bool seen[5] = {};
    for (int i = 0; i < 200; ++i) {
        MpInt number;
        ASSERT_TRUE(mpIntRandomBelow(MpInt(5), number));
        ASSERT_LT(mp_get_u32(number), 5u);
        seen[mp_get_u32(number)] = true;
    }
    EXPECT_TRUE(!seen[0] && seen[1] && seen[2] && seen[3] && seen[4]);
    MpInt none;
    // No number lies above 0 and below 1, so this has to fail instead of drawing forever.
    EXPECT_FALSE(mpIntRandomBelow(MpInt(1), none));
}

// libtommath computes the same in its own way.
void compareWithLibtommath(const MpInt& modulus) {
    Montgomery residues;
    ASSERT_TRUE(residues.setModulus(modulus));
    const size_t bytes = modulus.byteCount();
    for (int round = 0; round < 8; ++round) {
        // Longer than the modulus, as long, tiny and zero
        const MpInt a = round == 0 ? MpInt() : random(round < 4 ? 2 * bytes + 3 : bytes),
                    b = random(round == 4 ? 1 : bytes);
        const Words ra = residues.enter(a), rb = residues.enter(b);
        MpInt expected, found;
        // expected is captured by reference and has to be computed before each call.
        const auto check = [&](const char* what, const Words& result) {
            residues.leave(result, found);
            EXPECT_EQ(toHex(found), toHex(expected)) << what << " modulo " << toHex(modulus);
        };
        ASSERT_EQ(mp_addmod(a, b, modulus, expected), MP_OKAY);
        check("add", residues.add(ra, rb));
        ASSERT_EQ(mp_submod(a, b, modulus, expected), MP_OKAY);
        check("subtract", residues.subtract(ra, rb));
        ASSERT_EQ(mp_mulmod(a, b, modulus, expected), MP_OKAY);
        check("multiply", residues.multiply(ra, rb));
        ASSERT_EQ(mp_exptmod(a, b, modulus, expected), MP_OKAY);
        // The exponent gets one word more than it needs; the zero word in front must not change
        // the result.
        check("power", residues.power(ra, wordsFromMpInt(b, wordsForBits(8 * bytes) + 1)));
        check("powerPublic", residues.powerPublic(ra, b));
        // Where no inverse exists, as for zero or for multiples of 3 modulo 9, invert() has to
        // return zero.
        if (mp_invmod(a, modulus, expected) != MP_OKAY) expected.clear();
        check("invert", residues.invert(ra));
    }
}

TEST(Montgomery, AnyOddModulus) {
    for (uint32_t small : {3u, 5u, 9u, 255u, 65537u}) compareWithLibtommath(MpInt(small));
    // The sizes lie on and just beside word limits: 8 octets fill one 64-bit word, and 9 need a
    // second.
    for (size_t bytes : {8, 9, 16, 20, 32, 33, 66, 100, 128, 129, 192, 256, 300, 384, 512}) {
        MpInt modulus = random(bytes);
        // Montgomery reduction works only for odd moduli, so the lowest bit is set.
        modulus.get().dp[0] |= 1;
        compareWithLibtommath(modulus);
    }
    // All ones, and a one at either end: the largest carries
    compareWithLibtommath(fromHex("FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF"));
    compareWithLibtommath(fromHex("8000000000000000000000000000000000000000000000000000000000000001"));

    Montgomery residues;
    // Zero, one and even numbers have to be refused.
    EXPECT_FALSE(residues.setModulus(MpInt(0)) || residues.setModulus(MpInt(1)) || residues.setModulus(MpInt(10)));
}

// The same comparison for elements of exactly N words. Operands are random over all 64 * N bits
// and so can be far above a modulus that doesn't fill its words, such as the one of 160 bits in
// 192.
template <size_t N>
void compareFieldWithLibtommath(const MpInt& modulus) {
    using Field = MontgomeryField<N>;
    using Element = typename Field::Element;
    const auto element = [](const mp_int& number) {
        Element out;
        // Asks for N words, with zeros in front where needed, because an element has a fixed size.
        const Words words = wordsFromMpInt(number, N);
        std::copy(words.begin(), words.end(), out.begin());
        return out;
    };
    const Field field(element(modulus));
    for (int round = 0; round < 20; ++round) {
        const MpInt a = random(8 * N), b = round == 0 ? MpInt() : random(8 * N);
        const Element ra = field.enter(element(a)), rb = field.enter(element(b));
        MpInt expected, found;
        const auto check = [&](const char* what, const Element& result) {
            wordsToMpInt(field.leave(result), found);
            EXPECT_EQ(toHex(found), toHex(expected)) << what << " modulo " << toHex(modulus);
        };
        ASSERT_EQ(mp_addmod(a, b, modulus, expected), MP_OKAY);
        check("add", field.add(ra, rb));
        ASSERT_EQ(mp_submod(a, b, modulus, expected), MP_OKAY);
        check("subtract", field.subtract(ra, rb));
        ASSERT_EQ(mp_mulmod(a, b, modulus, expected), MP_OKAY);
        check("multiply", field.multiply(ra, rb));
        ASSERT_EQ(mp_exptmod(a, b, modulus, expected), MP_OKAY);
        // The exponent is passed as a plain number, not in Montgomery form.
        check("power", field.power(ra, element(b)));
        if (mp_invmod(b, modulus, expected) != MP_OKAY) expected.clear();
        // Here b is inverted, which is zero in round 0, so the case without an inverse is always
        // covered.
        check("invert", field.invert(rb));
    }
}

TEST(Montgomery, FieldsOfAFixedWidth) {
    compareFieldWithLibtommath<4>(fromHex("FFFFFFFF00000001000000000000000000000000FFFFFFFFFFFFFFFFFFFFFFFF"));
    compareFieldWithLibtommath<4>(fromHex("FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFEBAAEDCE6AF48A03BBFD25E8CD0364141"));
    compareFieldWithLibtommath<4>(fromHex("FFFFFFFFFFFFFFFFFFFFFFFFFFFF16A2E0B8F03E13DD29455C5C2A3D"));  // 224 bits
    compareFieldWithLibtommath<3>(fromHex("E95E4A5F737059DC60DF5991D45029409E60FC09"));                  // 160 bits
    MpInt large;
    // 2^521 - 1 takes nine words and leaves 55 bits of the highest one unused.
    ASSERT_EQ(mp_2expt(large, 521), MP_OKAY);
    ASSERT_EQ(mp_decr(large), MP_OKAY);
    compareFieldWithLibtommath<9>(large);
}

}  // namespace

// Processors with 52-bit multiplication take another way for larger numbers.
TEST(Montgomery, powersOfTwoNumbersTogetherAreThoseOfEach) {
    // The two numbers differ in size in most pairs, with the larger one first in some and second
    // in others, so neither half may rely on the other's length.
    for (auto [bitsA, bitsB] :
         {std::pair(512, 520), {1000, 1024}, {1536, 1528}, {2048, 2048}, {3300, 3328}, {4096, 4000}}) {
        MpInt modulus[2], base[2], exponent[2], expected;
        Montgomery residues[2];
        Words entered[2], words[2];
        for (int i = 0; i < 2; ++i) {
            const int bits = i ? bitsB : bitsA;
            // mp_rand() counts in whole digits, so the division rounds down: with digits of 60
            // bits, 512 gives 8 digits, or 480 bits.
            for (mp_int* number : {&modulus[i].get(), &base[i].get(), &exponent[i].get()})
                ASSERT_EQ(mp_rand(number, bits / MP_DIGIT_BIT), MP_OKAY);
            if (mp_iseven(modulus[i])) {
                ASSERT_EQ(mp_add_d(modulus[i], 1, modulus[i]), MP_OKAY);
            }
            ASSERT_TRUE(residues[i].setModulus(modulus[i]));
            entered[i] = residues[i].enter(base[i]);
            // Both exponents get the word count of the larger side, so they can be worked through
            // in step: for 512 and 520 bits that is (520 + 63) / 64 = 9 words each.
            words[i] = wordsFromMpInt(exponent[i], size_t(std::max(bitsA, bitsB) + 63) / 64);
        }
        const auto both =
            Montgomery::powerOfBoth({residues[0], entered[0], words[0]}, {residues[1], entered[1], words[1]});
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(mp_exptmod(base[i], exponent[i], modulus[i], expected), MP_OKAY);
            MpInt got, alone;
            residues[i].leave(i ? both.second : both.first, got);
            // The same power computed alone has to agree too, which shows whether an error lies in
            // the joint path or in the inputs.
            residues[i].leave(residues[i].power(entered[i], words[i]), alone);
            EXPECT_EQ(mp_cmp(got, expected), MP_EQ);
            EXPECT_EQ(mp_cmp(alone, expected), MP_EQ);
        }
    }
}
