#include <gtest/gtest.h>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/cipher/PasswordEncryption.h"
#include "crypto/cipher/SymSettings.h"

using namespace quarvel;

namespace {

DataBuffer unhex(const char* text) {
    DataBuffer out;
    StringBuffer::hexDecodeToDb(text, out);
    return out;
}

std::string hex(const DataBuffer& data) {
    StringBuffer text;
    data.toHexSb(text);
    text.toLowerCase();
    return text.getString();
}

struct Messages : LogBase {
    void LogError(TextView error) override { text.append(error.view()); }
    void LogInfo(TextView info) override { text.append(info.view()); }
    std::string text;
};

const DataBuffer salt = unhex("0102030405060708");

}  // namespace

// The expected bytes come from Node's crypto, whose parts were put together by hand.
TEST(PasswordEncryption, AgreesWithOthersBothWays) {
    Messages log;
    DataBuffer message, iv, out, back;
    message.appendStr("attack at dawn, or not");
    iv.appendCharN(7, 16);

    EXPECT_TRUE(Pbes1Encrypt(message, out, "secret", "md5", CipherId::des, salt, 5, log));
    EXPECT_EQ(hex(out), "33439e32036902713ed8ef82052e6b0c873c192635ff36b5");
    EXPECT_TRUE(Pbes1Decrypt(out, back, "secret", "md5", CipherId::des, 0, salt, 5, log));
    EXPECT_EQ(back.text(), message.text());
    EXPECT_EQ(log.text, "");

    // Any other cipher means RC2.
    EXPECT_TRUE(Pbes1Encrypt(message, out, "secret", "sha1", CipherId::aes, salt, 5, log));
    EXPECT_EQ(hex(out), "eb064924b7662175da2a97592a535408b42f2111b56637fa");
    EXPECT_EQ(log.text, "Using RC2.  Underlying decryption algorithm for PBES1 must be either DES or RC2.");

    EXPECT_TRUE(Pbes2Encrypt(message, out, "secret", "sha256", CipherId::aes, 256, 0, salt, 5, iv, log));
    EXPECT_EQ(hex(out), "b1b6b4959f92eddc68ad906b656894c1ca449f8f851800afcd1ed5a7a6275768");
    EXPECT_TRUE(Pbes2Decrypt(out, out, "secret", "sha256", CipherId::aes, 256, 0, salt, 5, iv, log));
    EXPECT_EQ(out.text(), message.text());

    DataBuffer key;
    key.appendStr("0123456789abcdef");
    EXPECT_TRUE(Pbes2Encrypt(key, out, "secret", "sha256", aesKeyWrapCipher, 128, 0, salt, 5, iv, log));
    EXPECT_EQ(hex(out), "27a8078e9504bb2bd924efa051f1033c166266eb990d25e8");
    EXPECT_TRUE(Pbes2Decrypt(out, back, "secret", "sha256", aesKeyWrapCipher, 128, 0, salt, 5, iv, log));
    EXPECT_EQ(back.text(), key.text());
    EXPECT_FALSE(Pbes2Decrypt(out, back, "wrong", "sha256", aesKeyWrapCipher, 128, 0, salt, 5, iv, log));
    EXPECT_TRUE(back.isEmpty());

    log.text.clear();
    EXPECT_FALSE(Pbes2Encrypt(message, out, "secret", "sha256", 99, 128, 0, salt, 5, iv, log));
    EXPECT_EQ(log.text, "Encryption algorithm ID is invalid for PBES2 encrypt");
}

TEST(PasswordEncryption, AsJavaDoesIt) {
    Messages log;
    DataBuffer message, out;
    message.appendStr("attack at dawn, or not");
    const std::pair<const char*, const char*> cases[] = {
        {"0102030405060708", "29c724435eb5e115b73d7a42c8ae13aa691cbb410bb6e2bc"},
        {"0102030401020304", "edd51d63af61acd2f9721ae90bbbc9bc775cc8ce9ecda335"}};
    for (auto [saltText, expected] : cases) {
        EXPECT_TRUE(PBEWithMD5AndTripleDES_decrypt(message, out, true, "secret", unhex(saltText), 5, log));
        EXPECT_EQ(hex(out), expected);
        EXPECT_TRUE(PBEWithMD5AndTripleDES_decrypt(out, out, false, "secret", unhex(saltText), 5, log));
        EXPECT_EQ(out.text(), message.text());
    }
    EXPECT_EQ(log.text, "");
    EXPECT_FALSE(PBEWithMD5AndTripleDES_decrypt(message, out, true, "secret", salt, 0, log));
    log.text.clear();
    EXPECT_FALSE(PBEWithMD5AndTripleDES_decrypt(message, out, true, "secret", unhex("01020304050607"), 5, log));
    EXPECT_EQ(log.text, "Salt must be 8 bytes.");
}
