/*
 * Runs the Ed25519 signature functions and the X25519 key agreement against published vectors,
 * then against input that they must refuse. A seed gives the public key, seed and public key
 * together sign, and the public key verifies, so the calls depend on that order. The hex helpers
 * turn the vectors into bytes and the results back into text, which keeps a mismatch readable.
 * Failure is reported by returning false, and some checks also look at what a failed call leaves
 * in its output.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "HexBytes.h"
#include "crypto/pk/Ed25519.h"

using namespace quarvel;

using Bytes = std::span<const uint8_t>;

// RFC 8032, section 7.1.
TEST(Ed25519, GivesThePublishedKeysAndSignatures) {
    static constexpr struct {
        const char *seed, *publicKey, *message, *signature;
    } cases[] = {{"9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
                  "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
                  "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25b"
                  "f5f0595bbe"
                  "24655141438e7a100b"},
                 {"c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7",
                  "fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025", "af82",
                  "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac18ff9b538d16f290ae67f760984dc6594a7c"
                  "15e9716ed2"
                  "8dc027beceea1ec40a"}};
    for (const auto& c : cases) {
        const DataBuffer seed = unhex(c.seed), message = unhex(c.message);
        uint8_t publicKey[32], signature[64];
        // ASSERT ends the test here, since the later steps need the key that this call writes.
        ASSERT_TRUE(ed25519KeyPairFromSeed(seed.bytes(), publicKey));
        EXPECT_EQ(hex(publicKey), c.publicKey);
        ASSERT_TRUE(ed25519Sign(message.bytes(), seed.bytes(), publicKey, signature));
        EXPECT_EQ(hex(signature), c.signature);
        EXPECT_TRUE(ed25519Verify(signature, message.bytes(), publicKey));
    }
}

TEST(Ed25519, RefusesWhatWasNotSigned) {
    const DataBuffer seed = unhex("c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7");
    const uint8_t message[] = {1, 2, 3};
    uint8_t key[32], signature[64];
    ed25519KeyPairFromSeed(seed.bytes(), key);
    ASSERT_TRUE(ed25519Sign(message, seed.bytes(), key, signature));

    // Steps of 37 give 14 positions from 0 to 481, seven in each 32-byte half of the signature.
    // Bit 37, for example, is bit 5 of byte 4.
    for (size_t bit = 0; bit < 512; bit += 37) {
        signature[bit / 8] ^= 1 << bit % 8;
        EXPECT_FALSE(ed25519Verify(signature, message, key)) << bit;
        // Flipping the same bit again restores the signature, so each round has one wrong bit and
        // the checks after the loop start from a valid signature.
        signature[bit / 8] ^= 1 << bit % 8;
    }
    EXPECT_FALSE(ed25519Verify(signature, Bytes(message).first(2), key));
    EXPECT_FALSE(ed25519Verify(Bytes(signature).first(63), message, key));
    EXPECT_FALSE(ed25519Verify(signature, message, Bytes(key).first(31)));

    // S + L would do as well as S, so that anybody could make a second signature.
    const DataBuffer order = unhex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010");
    // Adds the order to S, the second half of the signature, as little-endian numbers: a sum of
    // 0x10d stores 0x0d and carries 1. S is below the order, which is a little over 2^252, so the
    // sum fits in 32 bytes and no carry is left over.
    for (int i = 0, carry = 0; i < 32; ++i) {
        carry += signature[32 + i] + order.byteAt(size_t(i));
        signature[32 + i] = uint8_t(carry);
        carry >>= 8;
    }
    EXPECT_FALSE(ed25519Verify(signature, message, key));
}

TEST(Ed25519, JoinsMessagesAndSignatures) {
    const DataBuffer seed = unhex("c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7");
    const uint8_t message[] = {1, 2, 3};
    uint8_t key[32];
    ed25519KeyPairFromSeed(seed.bytes(), key);
    DataBuffer joined;
    ASSERT_TRUE(ed25519SignAttached(message, seed.bytes(), key, joined));
    Bytes found;
    EXPECT_TRUE(ed25519Open(joined.bytes(), key, found));
    EXPECT_TRUE(std::ranges::equal(found, message));
    // The buffer holds 64 + 3 = 67 bytes, and this changes the last one.
    joined.getData()[66] ^= 1;
    EXPECT_FALSE(ed25519Open(joined.bytes(), key, found));
    // The successful call above had set this to the message, so a failed call has to empty it.
    EXPECT_TRUE(found.empty());
    // 63 bytes are too few for a signature, even with an empty message.
    EXPECT_FALSE(ed25519Open(joined.bytes().first(63), key, found));
}

// RFC 7748, section 5.2. The second u has its top bit set, which does not count.
TEST(X25519, GivesThePublishedSecrets) {
    static constexpr const char* cases[][3] = {{"a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4",
                                                "e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c",
                                                "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552"},
                                               {"4b66e9d4d1b4673c5ad22691957d6af5c11b6421e0ea01d42ca4169e7918ba0d",
                                                "e5210f12786811d3f4b7959d0538ae2c31dbe7106fc03c3efc4cd549c715a493",
                                                "95cbde9476e8907d7aade45cb4b873f88b595a68799fa152e6f8f7647aac7957"}};
    uint8_t secret[32];
    for (auto [scalar, point, expected] : cases) {
        ASSERT_TRUE(x25519SharedSecret(unhex(scalar).bytes(), unhex(point).bytes(), secret));
        EXPECT_EQ(hex(secret), expected);
    }

    // Each result is the next scalar, and the scalar before it the next point.
    uint8_t scalar[32] = {9}, point[32] = {9};
    for (int i = 0; i < 1000; ++i) {
        ASSERT_TRUE(x25519SharedSecret(scalar, point, secret));
        // The old scalar has to be saved as the point before the secret overwrites it.
        std::copy_n(scalar, 32, point);
        std::copy_n(secret, 32, scalar);
    }
    EXPECT_EQ(hex(scalar), "684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51");

    uint8_t publicKey[32];
    const uint8_t base[32] = {9};
    // A public key is the shared secret with the base point, u = 9 in little-endian order, so both
    // calls must agree.
    ASSERT_TRUE(x25519PublicKey(scalar, publicKey));
    ASSERT_TRUE(x25519SharedSecret(scalar, base, secret));
    EXPECT_EQ(hex(publicKey), hex(secret));
}

TEST(X25519, RefusesPointsThatGiveEverybodyOneSecret) {
    const uint8_t scalar[32] = {1, 2, 3};
    // These are 0, 1 and p - 1 for p = 2^255 - 19, little-endian. X25519 makes the scalar a
    // multiple of 8, which takes points of such small order to zero whatever the scalar was.
    for (const char* point : {"0000000000000000000000000000000000000000000000000000000000000000",
                              "0100000000000000000000000000000000000000000000000000000000000000",
                              "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"}) {
        // Starts with a 1, so the zeros expected below show that the refusing call cleared the
        // buffer.
        uint8_t secret[32] = {1};
        EXPECT_FALSE(x25519SharedSecret(scalar, unhex(point).bytes(), secret));
        EXPECT_EQ(hex(secret), std::string(64, '0'));
    }
    uint8_t secret[32];
    EXPECT_FALSE(x25519SharedSecret(scalar, Bytes(scalar).first(31), secret));
}
