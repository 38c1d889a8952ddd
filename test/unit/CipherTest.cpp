#include <gtest/gtest.h>

#include <random>

#include "CipherJudge.h"
#include "core/SecureData.h"
#include "core/StringBuffer.h"
#include "core/XString.h"
#include "crypto/cipher/ChaCha20.h"
#include "crypto/cipher/CryptAes.h"
#include "crypto/hash/Poly1305.h"
#include "io/DataSource.h"
#include "io/Output.h"
#include "platform/Cpu.h"

using namespace quarvel;

namespace {

std::string hex(std::span<const uint8_t> bytes) {
    StringBuffer text;
    text.appendHexBytes(bytes.data(), bytes.size(), false);
    text.toLowerCase();
    return text.getString();
}
std::string hex(const DataBuffer& data) { return hex(data.bytes()); }

DataBuffer someBytes(size_t count, unsigned seed) {
    std::mt19937 random(seed);
    DataBuffer out;
    while (count--) out.appendChar(uint8_t(random()));
    return out;
}

DataBuffer bytesOf(TextView hexText) {
    DataBuffer out;
    StringBuffer::hexDecodeToDb(hexText, out);
    return out;
}

struct Cipher {
    const char* judgeName;
    int id, mode, keyBytes, ivBytes;
};

constexpr Cipher ciphers[] = {
    {"aes-128-cbc", CipherId::aes, CipherMode::cbc, 16, 16},
    {"aes-192-cbc", CipherId::aes, CipherMode::cbc, 24, 16},
    {"aes-256-cbc", CipherId::aes, CipherMode::cbc, 32, 16},
    {"aes-256-ecb", CipherId::aes, CipherMode::ecb, 32, 0},
    {"aes-128-cfb", CipherId::aes, CipherMode::cfb, 16, 16},
    {"aes-128-ofb", CipherId::aes, CipherMode::ofb, 16, 16},
    {"aes-192-ctr", CipherId::aes, CipherMode::ctr, 24, 16},
    {"aes-128-gcm", CipherId::aes, CipherMode::gcm, 16, 12},
    {"aes-256-gcm", CipherId::aes, CipherMode::gcm, 32, 12},
    {"aes-256-gcm", CipherId::aes, CipherMode::gcm, 32, 8},
    {"aes-256-gcm", CipherId::aes, CipherMode::gcm, 32, 60},
    {"chacha20-poly1305", CipherId::chacha, CipherMode::aead, 32, 12},
    {"chacha20", CipherId::chacha, CipherMode::ctr, 32, 12},
    {"des-cbc", CipherId::des, CipherMode::cbc, 8, 8},
    {"des-ede-cbc", CipherId::des, CipherMode::cbc, 16, 8},
    {"des-ede3-cbc", CipherId::tripleDes, CipherMode::cbc, 24, 8},
    {"des-ede3-ofb", CipherId::des, CipherMode::ofb, 24, 8},
    {"des-ede3-cfb", CipherId::des, CipherMode::cfb, 24, 8},
    {"bf-cbc", CipherId::blowfish, CipherMode::cbc, 16, 8},
    {"rc2-cbc", CipherId::rc2, CipherMode::cbc, 16, 8},
    {"rc2-40-cbc", CipherId::rc2, CipherMode::cbc, 5, 8},
    {"rc4", CipherId::arc4, CipherMode::cbc, 16, 0},
};

}  // namespace

// Every cipher and mode, on whole buffers and in chunks, agrees with the host's own.
TEST(Cipher, AgreesWithTheHost) {
    struct Message {
        const Cipher& cipher;
        _qvSymSettings settings;
        DataBuffer text, aad;
    };
    std::vector<Message> messages;
    CipherJudge judge;
    unsigned seed = 0;
    for (const Cipher& cipher : ciphers)
        for (size_t size : {0, 1, 16, 31, 64, 1000, 20'000}) {
            Message& m = messages.emplace_back(Message{cipher, {}, {}, {}});
            DataBuffer iv = someBytes(size_t(cipher.ivBytes), ++seed);
            if (size == 1000) std::ranges::fill(iv.bytesRw(), 0xFF);  // counters pass their end
            m.settings.cipherMode = cipher.mode;
            m.settings.key = someBytes(size_t(cipher.keyBytes), ++seed);
            m.settings.keyLength = cipher.keyBytes * 8;
            m.settings.rc2EffectiveKeyLength = cipher.keyBytes * 8;
            m.settings.setIV(iv);
            m.text = someBytes(size, ++seed);
            if (m.settings.isGcmOrAead()) m.settings.aad = someBytes(size % 50, ++seed);
            const bool countsFromIv = cipher.judgeName == std::string("chacha20");
            if (countsFromIv) m.settings.initialCount = 7;
            judge.ask(cipher.judgeName, hex(m.settings.key), (countsFromIv ? "07000000" : "") + hex(iv), hex(m.text),
                      true, hex(m.settings.aad));
        }
    const auto answers = judge.answers();
    ASSERT_EQ(answers.size(), messages.size());

    LogNull log;
    for (size_t i = 0; i < messages.size(); ++i) {
        auto& [cipher, settings, text, aad] = messages[i];
        SCOPED_TRACE(std::string(cipher.judgeName) + " " + std::to_string(text.getSize()));
        auto crypt = createNewCrypt(cipher.id);
        DataBuffer encrypted, decrypted, pieces;
        ASSERT_TRUE(crypt->encryptAll(settings, text, encrypted, log));
        EXPECT_EQ(hex(encrypted) + hex(settings.authTag), answers[i]);
        ASSERT_TRUE(crypt->decryptAll(settings, encrypted, decrypted, log));
        EXPECT_EQ(hex(decrypted), hex(text));

        for (bool encrypting : {true, false}) {
            const DataBuffer &in = encrypting ? text : encrypted, &expected = encrypting ? encrypted : text;
            _qvCryptContext context;
            pieces.clear();
            ASSERT_TRUE(crypt->beginMessage(encrypting, settings, context, log));
            size_t at = 0;
            for (size_t size = 7; at < in.getSize(); size = size * 2 + 1) {
                auto piece = in.bytes().subspan(at, std::min(size, in.getSize() - at));
                ASSERT_TRUE(encrypting ? crypt->encryptChunk(context, settings, false, piece, pieces, log)
                                       : crypt->decryptChunk(context, settings, false, piece, pieces, log));
                at += piece.size();
            }
            ASSERT_TRUE(encrypting ? crypt->encryptChunk(context, settings, true, {}, pieces, log)
                                   : crypt->decryptChunk(context, settings, true, {}, pieces, log));
            EXPECT_EQ(hex(pieces), hex(expected));
        }
    }
}

// Published answers where the host has no cipher to ask.
TEST(Cipher, GivesTheKnownAnswers) {
    struct {
        int id, keyLength, effective;
        const char *key, *plain, *encrypted;
    } const cases[] = {
        // The ends of the chained tests in the Twofish paper
        {CipherId::twofish, 128, 0, "BCA724A54533C6987E14AA827952F921", "6B459286F3FFD28D49F15B1581B08E42",
         "5D9D4EEFFA9151575524F115815A12E0"},
        {CipherId::twofish, 192, 0, "FB66522C332FCC4C042ABE32FA9E902FDEA4F3DA75EC7A8E",
         "F0AB73301125FA21EF70BE5385FB76B6", "E75449212BEEF9F4A390BD860A640941"},
        {CipherId::twofish, 256, 0, "248A7F3528B168ACFDD1386E3F51E30C2E2158BC3E5FC714C1EEECA0EA696D48",
         "431058F4DBC7F734DA4F02F04CC4F459", "37FE26FF1CF66175F5DDF4C33B97A205"},
        // RFC 2268
        {CipherId::rc2, 64, 63, "0000000000000000", "0000000000000000", "EBB773F993278EFF"},
        {CipherId::rc2, 8, 64, "88", "0000000000000000", "61A8A244ADACCCF0"},
        {CipherId::rc2, 264, 129, "88BCA90E90875A7F0F79C384627BAFB216F80A6F85920584C42FCEB0BE255DAF1E",
         "0000000000000000", "5B78D3A43DFFF1F1"},
        // Schneier's Blowfish vectors, and the same with the bytes of each word turned round
        {CipherId::blowfish, 64, 0, "0123456789ABCDEF", "1111111111111111", "61F9C3802281B096"},
        {CipherId::oldBlowfish, 64, 0, "0123456789ABCDEF", "1111111111111111", "80C3F96196B08122"},
        // RFC 6229: the key stream from byte 1536 on
        {CipherId::arc4, 128, 0, "0102030405060708090A0B0C0D0E0F10", "00000000000000000000000000000000",
         "FFA0B514647EC04F6306B892AE661181"},
    };
    LogNull log;
    for (auto& c : cases) {
        SCOPED_TRACE(c.key);
        _qvSymSettings settings;
        settings.cipherMode = CipherMode::ecb;
        settings.paddingScheme = CipherPadding::zeros;
        settings.keyLength = c.keyLength;
        settings.rc2EffectiveKeyLength = c.effective;
        settings.arc4Drop1536 = true;
        settings.key = bytesOf(c.key);
        DataBuffer encrypted, decrypted;
        ASSERT_TRUE(createNewCrypt(c.id)->encryptAll(settings, bytesOf(c.plain), encrypted, log));
        EXPECT_EQ(hex(encrypted), hex(bytesOf(c.encrypted)));
        ASSERT_TRUE(createNewCrypt(c.id)->decryptAll(settings, encrypted, decrypted, log));
        EXPECT_EQ(hex(decrypted), hex(bytesOf(c.plain)));
    }
}

TEST(Cipher, PadsAndUnpads) {
    struct {
        int id, scheme;
        size_t size, encryptedSize, decryptedSize;
    } const cases[] = {
        {CipherId::aes, CipherPadding::pkcs7, 0, 16, 0},
        {CipherId::aes, CipherPadding::countAfterRandom, 16, 32, 16},
        {CipherId::des, CipherPadding::countAfterRandom, 5, 8, 5},
        {CipherId::aes, CipherPadding::random, 5, 16, 16},
        {CipherId::aes, CipherPadding::zeros, 16, 16, 16},
        {CipherId::aes, CipherPadding::blanks, 17, 32, 32},
        {CipherId::oldBlowfish, CipherPadding::pkcs7, 8, 16, 8},
        {CipherId::oldBlowfish, CipherPadding::pkcs7, 16, 32, 16},
        {CipherId::oldBlowfish, CipherPadding::pkcs7, 13, 16, 13},
        {CipherId::none, CipherPadding::pkcs7, 5, 5, 5},
    };
    LogNull log;
    for (auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.id) + " " + std::to_string(c.size));
        _qvSymSettings settings;
        settings.paddingScheme = c.scheme;
        settings.key = someBytes(32, 1);
        const DataBuffer text = someBytes(c.size, 2);
        auto crypt = createNewCrypt(c.id);
        DataBuffer encrypted, decrypted, pieces;
        ASSERT_TRUE(crypt->encryptAll(settings, text, encrypted, log));
        EXPECT_EQ(encrypted.getSize(), c.encryptedSize);
        ASSERT_TRUE(crypt->decryptAll(settings, encrypted, decrypted, log));
        ASSERT_EQ(decrypted.getSize(), c.decryptedSize);
        EXPECT_TRUE(decrypted.beginsWith(text.getData(), text.getSize()));

        _qvCryptContext context;
        ASSERT_TRUE(crypt->beginMessage(false, settings, context, log));
        for (uint8_t byte : encrypted.bytes())
            ASSERT_TRUE(crypt->decryptChunk(context, settings, false, {&byte, 1}, pieces, log));
        ASSERT_TRUE(crypt->decryptChunk(context, settings, true, {}, pieces, log));
        EXPECT_EQ(hex(pieces), hex(decrypted));
    }
}

// A wrong tag leaves nothing of the text, and the log does not say what the right one were.
TEST(Cipher, GivesNothingOfATextWhoseTagIsWrong) {
    for (auto [id, mode] : {std::pair(CipherId::aes, CipherMode::gcm), std::pair(CipherId::chacha, CipherMode::aead)})
        for (size_t size : {100, 200'000}) {
            SCOPED_TRACE(size);
            LogNull log;
            auto crypt = createNewCrypt(id);
            _qvSymSettings settings;
            settings.cipherMode = mode;
            settings.key = someBytes(32, 1);
            settings.setIV(someBytes(12, 2));
            const DataBuffer text = someBytes(size, 3);
            DataBuffer encrypted, out;
            ASSERT_TRUE(crypt->encryptAll(settings, text, encrypted, log));
            encrypted.getData()[size / 2] ^= 1;
            out.appendStr("before");
            EXPECT_FALSE(crypt->decryptAll(settings, encrypted, out, log));
            EXPECT_EQ(out.text(), "before");

            _qvMemoryDataSource source(encrypted.bytes());
            out.clear();
            OutputDataBuffer output(out);
            EXPECT_FALSE(crypt->decryptSourceToOutput(settings, source, size, output, nullptr, log));
            EXPECT_TRUE(out.isEmpty());

            encrypted.getData()[size / 2] ^= 1;
            settings.authTag.shorten(6);  // too short to prove anything
            EXPECT_FALSE(crypt->decryptAll(settings, encrypted, out, log));
        }
}

TEST(Cipher, EncryptsABufferInItsPlace) {
    LogNull log;
    const DataBuffer key = someBytes(32, 1), iv = someBytes(12, 2);
    DataBuffer aad, text, tag;
    text.appendStr("attack at dawn");
    ASSERT_TRUE(aesGcmEncrypt(key, iv, aad, text, text, tag, log));
    EXPECT_EQ(text.getSize(), 14u);
    EXPECT_NE(text.text(), "attack at dawn");
    ASSERT_TRUE(aesGcmDecrypt(key, iv, aad, text, tag, text, log));
    EXPECT_EQ(text.text(), "attack at dawn");
    EXPECT_FALSE(aesGcmDecrypt(key, iv, aad, text, tag, text, log));
    EXPECT_TRUE(text.isEmpty());
}

// Under an IV of no length, the tag of an empty text is the very key that protects all tags.
TEST(Cipher, TakesZerosForAnIvThatNobodySet) {
    LogNull log;
    DataBuffer out;
    std::string tags[3];
    for (int i = 0; i < 3; ++i) {
        _qvSymSettings settings;
        settings.cipherMode = CipherMode::gcm;
        settings.key = someBytes(32, 1);
        const uint8_t zeros[12] = {};
        if (i) settings.setIvBytes(zeros, i == 1 ? 0 : 12);
        ASSERT_TRUE(createNewCrypt(CipherId::aes)->encryptAll(settings, out, out, log));
        tags[i] = hex(settings.authTag);
    }
    EXPECT_EQ(tags[0], tags[2]);
    EXPECT_EQ(tags[1], tags[2]);
}

// The counter of blocks must not come round: the same key stream twice gives both texts away.
TEST(Cipher, RefusesTextsThatAreTooLongForTheirMode) {
    LogNull log;
    auto aes = createNewCrypt(CipherId::aes);
    _qvSymSettings settings;
    settings.cipherMode = CipherMode::gcm;
    _qvCryptContext context;
    DataBuffer out;
    ASSERT_TRUE(aes->beginMessage(true, settings, context, log));
    context.gcm.textSize = (uint64_t(1) << 36) - 64;
    EXPECT_TRUE(aes->encryptSegment(context, settings, someBytes(32, 1).bytes(), out, log));
    EXPECT_FALSE(aes->encryptSegment(context, settings, someBytes(1, 1).bytes(), out, log));
    EXPECT_EQ(out.getSize(), 32u);
}

// Sources of any size give what the whole buffer gives. A large file that was once written with its tag behind the
// text is read as well, with the tag given or not.
TEST(Cipher, RunsFromSourceToOutput) {
    LogNull log;
    for (auto [id, mode] : {std::pair(CipherId::aes, CipherMode::cbc), std::pair(CipherId::aes, CipherMode::gcm),
                            std::pair(CipherId::chacha, CipherMode::aead), std::pair(CipherId::arc4, CipherMode::cbc)})
        for (size_t size : {0, 5, 64'000, 64'001, 192'000}) {
            SCOPED_TRACE(std::to_string(id) + " " + std::to_string(mode) + " " + std::to_string(size));
            auto crypt = createNewCrypt(id);
            _qvSymSettings settings;
            settings.cipherMode = mode;
            settings.key = someBytes(32, 1);
            settings.setIV(someBytes(16, 2));
            const DataBuffer text = someBytes(size, 3);
            DataBuffer whole, encrypted, decrypted;
            if (size) {
                ASSERT_TRUE(crypt->encryptAll(settings, text, whole, log));
            }
            _qvMemoryDataSource plain(text.bytes());
            OutputDataBuffer encryptedOutput(encrypted), decryptedOutput(decrypted);
            ASSERT_TRUE(crypt->encryptSourceToOutput(settings, plain, size, encryptedOutput, nullptr, log));
            EXPECT_TRUE(encrypted.equals(whole));

            for (bool tagGiven : {true, false}) {
                _qvMemoryDataSource source(encrypted.bytes());
                decryptedOutput.resetOutput(log);
                ASSERT_TRUE(
                    crypt->decryptSourceToOutput(settings, source, encrypted.getSize(), decryptedOutput, nullptr, log));
                EXPECT_TRUE(decrypted.equals(text));
                if (mode != CipherMode::aead || size <= 64'000) break;
                if (tagGiven) encrypted.appendDb(settings.authTag);
                if (!tagGiven) break;
                _qvMemoryDataSource older(encrypted.bytes());
                decryptedOutput.resetOutput(log);
                ASSERT_TRUE(
                    crypt->decryptSourceToOutput(settings, older, encrypted.getSize(), decryptedOutput, nullptr, log));
                EXPECT_TRUE(decrypted.equals(text));
                settings.authTag.clear();
                // The tag that was found is not kept for the next message.
                older.rewindSource();
                decryptedOutput.resetOutput(log);
                ASSERT_TRUE(
                    crypt->decryptSourceToOutput(settings, older, encrypted.getSize(), decryptedOutput, nullptr, log));
                EXPECT_TRUE(settings.authTag.isEmpty());
            }
        }
}

TEST(Cipher, WrapsKeys) {
    struct {
        const char *kek, *key, *wrapped;
    } const cases[] = {
        // RFC 3394
        {"000102030405060708090A0B0C0D0E0F", "00112233445566778899AABBCCDDEEFF",
         "1FA68B0A8112B447AEF34BD8FB5A7B829D3E862371D2CFE5"},
        {"000102030405060708090A0B0C0D0E0F101112131415161718191A1B1C1D1E1F",
         "00112233445566778899AABBCCDDEEFF000102030405060708090A0B0C0D0E0F",
         "28C9F404C4B810F4CBCCB35CFB87F8263F5786E2D80ED326CBC7F0E71A99F43BFB988B9B7A02DD21"},
    };
    LogNull log;
    DataBuffer out;
    for (auto& c : cases) {
        ASSERT_TRUE(aesKeyWrap(bytesOf(c.kek), bytesOf(c.key), out, log));
        EXPECT_EQ(hex(out), hex(bytesOf(c.wrapped)));
        ASSERT_TRUE(aesKeyUnwrap(bytesOf(c.kek), bytesOf(c.wrapped), out, log));
        EXPECT_EQ(hex(out), hex(bytesOf(c.key)));
        EXPECT_TRUE(aesKeyWrap(bytesOf(c.kek), out, out, log));
        EXPECT_EQ(hex(out), hex(bytesOf(c.wrapped)));
        EXPECT_FALSE(aesKeyUnwrap(bytesOf("00"), out, out, log));
        EXPECT_TRUE(out.isEmpty());
    }
    EXPECT_FALSE(aesKeyWrap(bytesOf("00"), someBytes(12, 1), out, log));
    EXPECT_FALSE(aesKeyUnwrap(bytesOf("00"), someBytes(8, 1), out, log));
}

// The portable forms give what the processor's own instructions give.
TEST(Cipher, HasPortableFormsThatAgree) {
    const DataBuffer key = someBytes(32, 1), in = someBytes(16 * 21, 2);
    uint8_t fast[16 * 21], portable[16 * 21];
    if (nativeAes())
        for (size_t keySize : {16, 24, 32}) {
            Aes a(*nativeAes()), b(portableAes);
            a.setKey(key.bytes().first(keySize));
            b.setKey(key.bytes().first(keySize));
            a.encryptBlocks(in.getData(), fast, 21);
            b.encryptBlocks(in.getData(), portable, 21);
            EXPECT_EQ(hex(fast), hex(portable));
            b.decryptBlocks(portable, portable, 21);
            EXPECT_EQ(hex(portable), hex(in));
            uint8_t chainA[16] = {}, chainB[16] = {};
            a.encryptCbc(chainA, in.getData(), fast, 21);
            b.encryptCbc(chainB, in.getData(), portable, 21);
            EXPECT_EQ(hex(fast), hex(portable));
        }
    if (nativeGhash()) {
        Ghash a(*nativeGhash()), b(portableGhash);
        a.setKey(key.getData());
        b.setKey(key.getData());
        uint8_t sumA[16] = {1}, sumB[16] = {1};
        a.absorb(sumA, in.getData(), 21);
        b.absorb(sumB, in.getData(), 21);
        EXPECT_EQ(hex(sumA), hex(sumB));
    }
    // Poly1305 takes the wide form for long pieces only. The largest numbers show a lost carry.
    for (uint8_t fill : {0xFF, 0x5A}) {
        const std::vector<uint8_t> ones(4000, fill);
        uint8_t tagA[16], tagB[16];
        _qvPoly1305::poly1305(ones.data(), ones.data(), ones.size(), tagA);
        _qvPoly1305 mac;
        mac.initialize(ones.data());
        for (size_t i = 0; i < ones.size(); i += 100) mac.update(&ones[i], 100);
        mac.finish(tagB);
        EXPECT_EQ(hex(tagA), hex(tagB));
    }
    std::vector<ChaCha20> forms{chachaXorPortable};
    if (platform::cpu().avx2) forms.push_back(chachaXorAvx2);
    if (platform::cpu().avx512) forms.push_back(chachaXorAvx512);
    const DataBuffer text = someBytes(5000, 3);
    std::string expected;
    for (auto form : forms) {
        uint32_t state[16] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 0xFFFFFFF0, 14, 15, 16};
        DataBuffer out;
        out.appendDb(text);
        form(state, out.getData(), out.getData(), out.getSize());
        const std::string now = hex(out) + std::to_string(state[12]) + " " + std::to_string(state[13]);
        if (expected.empty()) expected = now;
        EXPECT_EQ(now, expected);
    }
}

TEST(Cipher, RefusesWhatItCannotUse) {
    LogNull log;
    DataBuffer out;
    const DataBuffer text = someBytes(33, 1);
    struct {
        int id, mode, keyBytes, ivBytes;
    } const cases[] = {
        {CipherId::des, CipherMode::gcm, 24, 8},      {CipherId::chacha, CipherMode::gcm, 32, 12},
        {CipherId::aes, CipherMode::aead, 32, 12},    {CipherId::chacha, CipherMode::aead, 16, 12},
        {CipherId::chacha, CipherMode::ctr, 31, 12},  {CipherId::chacha, CipherMode::ctr, 32, 8},
        {CipherId::twofish, CipherMode::cbc, 16, 16},
    };
    for (auto& c : cases) {
        _qvSymSettings settings;
        settings.cipherMode = c.mode;
        settings.key = someBytes(size_t(c.keyBytes), 2);
        settings.setIV(someBytes(size_t(c.ivBytes), 3));
        EXPECT_FALSE(createNewCrypt(c.id)->encryptAll(settings, text, out, log)) << c.id << " " << c.mode;
        EXPECT_TRUE(out.isEmpty());
    }
    for (int id : {0, 1, 10, 11, 13}) EXPECT_EQ(createNewCrypt(id), nullptr);
}

TEST(Cipher, KnowsNamesAndLengths) {
    struct {
        const char* name;
        int id;
        bool found;
    } const names[] = {{" Triple-DES ", 7, true},
                       {"rijndael", 2, true},
                       {"chacha20-poly1305", 12, true},
                       {"arcfour128", 9, true},
                       {"RC4", 9, true},
                       {"Blowfish_Old", 3, true},
                       {"blowfish", 13, true},
                       {"aes-128", 2, true},
                       {"camellia", 2, false},
                       {"", 2, true}};
    for (auto& n : names) {
        bool found;
        EXPECT_EQ(cryptAlgorithmNameToId(n.name, &found), n.id) << n.name;
        EXPECT_EQ(found, n.found) << n.name;
    }
    StringBuffer name;
    EXPECT_TRUE(cryptAlgorithmIdToName(6, name));
    EXPECT_FALSE(cryptAlgorithmIdToName(777, name));
    EXPECT_EQ(name.view(), "blowfish");

    constexpr int lengths[][3] = {{100, 2, 128}, {129, 2, 192}, {193, 4, 256}, {-5, 2, 128},    {500, 6, 448},
                                  {20, 3, 32},   {45, 6, 40},   {111, 7, 56},  {112, 777, 112}, {200, 7, 168}};
    for (auto& [bits, id, used] : lengths) EXPECT_EQ(_qvSymSettings::usedKeyLength(bits, id), used) << bits;

    _qvSymSettings settings;
    settings.setKeyFromPassword("secret");  // MD5 of "secret" and of "c2VjcmV0"
    EXPECT_EQ(hex(settings.key), "5ebe2294ecd0e0f08eab7690d2a6ee699e9962d184ac052cd8cc4bac9633c848");
}

TEST(SecureData, KeepsSecretsEnciphered) {
    LogNull log;
    DataBuffer key, other = someBytes(32, 1);
    qvSecureString secret;
    XString out;
    ASSERT_TRUE(secret.setSecString(key, "pa\xC3\x9Fwort", log));
    EXPECT_EQ(key.getSize(), 32u);
    ASSERT_TRUE(secret.getSecString(key, out, log));
    EXPECT_EQ(out.view(), "pa\xC3\x9Fwort");
    secret.getSecString(other, out, log);
    EXPECT_NE(out.view(), "pa\xC3\x9Fwort");
    ASSERT_TRUE(secret.setSecString(key, "", log));
    EXPECT_TRUE(secret.isEmpty());
    ASSERT_TRUE(secret.getSecString(key, out, log));
    EXPECT_TRUE(out.isEmpty());
}
