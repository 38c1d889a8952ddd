#include <gtest/gtest.h>

#include "Program.h"
#include "TempFolder.h"
#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/pk/EncryptedPkcs8.h"

using namespace quarvel;

namespace {

DataBuffer bytesOf(const std::string& text) {
    DataBuffer out;
    out.append(text.data(), text.size());
    return out;
}

DataBuffer unhex(const char* text) {
    DataBuffer out;
    StringBuffer::hexDecodeToDb(text, out);
    return out;
}

struct Messages : LogBase {
    void LogError(TextView error) override { text.append(error.view()).append("\n"); }
    std::string text;
};

class EncryptedPkcs8 : public TempFolder {};

const std::string longPassword = "a password of more than thirty-two characters, Gr\u00fc\u00dfe";

bool open(const std::string& der, TextView password, DataBuffer& out, LogBase& log) {
    const auto root = DecodeToAsn(bytesOf(der).bytes(), nullptr, log);
    return root && pkcs8_decrypt(*root, password, out, nullptr, nullptr, log);
}

}  // namespace

TEST_F(EncryptedPkcs8, OpensWhatOpensslProtects) {
    const std::string key = folder + "key.pem";
    runProgram("openssl ecparam -name prime256v1 -genkey -noout -out " + key);
    const std::string plain = runProgram("openssl pkcs8 -topk8 -nocrypt -outform DER -in " + key);
    ASSERT_FALSE(plain.empty());
    for (const char* how :
         {"-v2 aes-128-cbc", "-v2 aes-192-cbc -v2prf hmacWithSHA1", "-v2 aes-256-cbc -v2prf hmacWithSHA512 -iter 1",
          "-v2 des3 -v2prf hmacWithSHA384", "-v2 des", "-v2 rc2", "-v2 rc2-40-cbc", "-v2 rc2-64-cbc", "-v1 PBE-MD5-DES",
          "-v1 PBE-SHA1-DES", "-v1 PBE-MD5-RC2-64", "-v1 PBE-SHA1-RC2-64", "-v1 PBE-SHA1-3DES", "-v1 PBE-SHA1-2DES",
          "-v1 PBE-SHA1-RC4-128", "-v1 PBE-SHA1-RC4-40", "-v1 PBE-SHA1-RC2-128", "-v1 PBE-SHA1-RC2-40"}) {
        const std::string sealed = runProgram("openssl pkcs8 -provider legacy -provider default -topk8 -outform DER " +
                                              std::string(how) + " -passout 'pass:" + longPassword + "' -in " + key);
        ASSERT_FALSE(sealed.empty()) << how;
        Messages log;
        DataBuffer opened;
        EXPECT_TRUE(open(sealed, longPassword, opened, log)) << how << "\n" << log.text;
        EXPECT_EQ(opened.text(), plain) << how;
        // A file with many keys has one allowance for all of them.
        PasswordWork work;
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(work.take(maxPasswordRounds, "sha1", 20, log));
        const auto root = DecodeToAsn(bytesOf(sealed).bytes(), nullptr, log);
        EXPECT_FALSE(pkcs8_decrypt(*root, longPassword, opened, nullptr, nullptr, work, log)) << how;
        EXPECT_FALSE(open(sealed, "wrong", opened, log)) << how;
        EXPECT_TRUE(opened.isEmpty()) << how;
        EXPECT_EQ(log.text, "Too many rounds for a password.\nPassword may be incorrect.\n") << how;
    }
}

TEST_F(EncryptedPkcs8, ProtectsWhatOpensslOpens) {
    Messages log;
    const std::string plain = runProgram("openssl genpkey -algorithm ed25519 -outform DER");
    for (const KeyEncryption how : {KeyEncryption{CipherId::des, 192, 8},
                                    {CipherId::aes, 128, 16},
                                    {CipherId::aes, 192, 16},
                                    {CipherId::aes, 256, 16}}) {
        DataBuffer sealed, opened;
        ASSERT_TRUE(getPkcs8Encrypted(bytesOf(plain), longPassword, sealed, how, log));
        ASSERT_TRUE(sealed.saveToFileUtf8(folder + "sealed.der", log));
        EXPECT_EQ(runProgram("openssl pkcs8 -nocrypt -topk8 -inform DER -outform DER -in " + (folder + "sealed.der") +
                             " -passin 'pass:" + longPassword + "'"),
                  plain);
        EXPECT_TRUE(open(std::string(sealed.text()), longPassword, opened, log));
        EXPECT_EQ(opened.text(), plain);
    }
    EXPECT_EQ(log.text, "");
}

TEST_F(EncryptedPkcs8, DerivesThePublishedKeys) {
    struct {
        const char *password, *salt;
        Pkcs12KeyId id;
        uint32_t rounds;
        const char* key;
    } const cases[] = {
        {"smeg", "0A58CF64530D823F", Pkcs12KeyId::key, 1, "8AAAE6297B6CB04642AB5B077851284EB7128F1A2A7FBCA3"},
        {"smeg", "0A58CF64530D823F", Pkcs12KeyId::iv, 1, "79993DFE048D3B76"},
        {"queeg", "05DEC959ACFF72F7", Pkcs12KeyId::key, 1000, "ED2034E36328830FF09DF1E1A07DD357185DAC0D4F9EB3D4"}};
    for (auto& each : cases) {
        const DataBuffer wanted = unhex(each.key);
        DataBuffer key;
        EXPECT_TRUE(deriveKey_pfx(each.password, Pkcs12Password::whole, unhex(each.salt), each.id, each.rounds, "sha1",
                                  wanted.getSize(), key));
        EXPECT_TRUE(key.equals(wanted)) << each.password;
    }
    // No password is another one than the empty password.
    DataBuffer none, empty;
    deriveKey_pfx(nullptr, Pkcs12Password::whole, unhex("01"), Pkcs12KeyId::mac, 1, "sha256", 40, none);
    deriveKey_pfx("", Pkcs12Password::whole, unhex("01"), Pkcs12KeyId::mac, 1, "sha256", 40, empty);
    EXPECT_FALSE(none.equals(empty));
}

// Some writers end a password after 32 characters.
TEST_F(EncryptedPkcs8, OpensKeysUnderACutPassword) {
    Messages log;
    auto key = Asn1::newSequence();
    key->appendPart(Asn1::newOctetString(bytesOf("the key").bytes()));
    DataBuffer plain, sealed, der, opened;
    ASSERT_TRUE(key->EncodeToDer(plain, log));

    const DataBuffer salt = unhex("0102030405060708");
    const auto cipher = createNewCrypt(CipherId::des);
    _qvSymSettings settings;
    settings.setKeyLength(192, CipherId::des);
    SecretBytes iv;
    deriveKey_pfx(longPassword, Pkcs12Password::cut, salt, Pkcs12KeyId::key, 5, "sha1", 24, settings.key);
    deriveKey_pfx(longPassword, Pkcs12Password::cut, salt, Pkcs12KeyId::iv, 5, "sha1", 8, iv);
    settings.setIV(iv);
    ASSERT_TRUE(cipher->encryptAll(settings, plain, sealed, log));

    auto parameters = Asn1::newSequence();
    parameters->appendPart(Asn1::newOctetString(salt.bytes()));
    parameters->appendPart(Asn1::newInteger(5));
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid("1.2.840.113549.1.12.1.3"));
    algorithm->appendPart(std::move(parameters));
    auto root = Asn1::newSequence();
    root->appendPart(std::move(algorithm));
    root->appendPart(Asn1::newOctetString(sealed.bytes()));
    EXPECT_TRUE(pkcs8_decrypt(*root, longPassword, opened, nullptr, nullptr, log)) << log.text;
    EXPECT_TRUE(opened.equals(plain));
}

TEST_F(EncryptedPkcs8, GuardsKeysLikeJava) {
    Messages log;
    DataBuffer sealed, opened;
    const DataBuffer key = bytesOf("0123456789abcdef!");
    EXPECT_FALSE(jksEncrypt(bytesOf("0123456789abcdef"), "secret", sealed, log));
    ASSERT_TRUE(jksEncrypt(key, "secret", sealed, log));
    EXPECT_EQ(sealed.getSize(), key.getSize() + 40);
    EXPECT_TRUE(jksDecrypt(sealed, "secret", opened, log));
    EXPECT_TRUE(opened.equals(key));
    EXPECT_FALSE(jksDecrypt(sealed, "Secret", opened, log));
    EXPECT_TRUE(opened.isEmpty());
    EXPECT_EQ(log.text, "Password is incorrect.\n");
}
