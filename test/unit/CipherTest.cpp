#include <gtest/gtest.h>

#include <random>

#include "CipherJudge.h"
#include "core/StringBuffer.h"
#include "crypto/cipher/CryptAes.h"
#include "io/DataSource.h"
#include "io/Output.h"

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

struct Cipher {
    const char* judgeName;
    int id, mode, keyBytes, ivBytes;
};

constexpr Cipher ciphers[] = {
    {"aes-128-cbc", CipherId::aes, CipherMode::cbc, 16, 16}, {"aes-192-cbc", CipherId::aes, CipherMode::cbc, 24, 16},
    {"aes-256-cbc", CipherId::aes, CipherMode::cbc, 32, 16}, {"aes-256-ecb", CipherId::aes, CipherMode::ecb, 32, 0},
    {"aes-128-cfb", CipherId::aes, CipherMode::cfb, 16, 16}, {"aes-128-ofb", CipherId::aes, CipherMode::ofb, 16, 16},
    {"aes-192-ctr", CipherId::aes, CipherMode::ctr, 24, 16}, {"aes-128-gcm", CipherId::aes, CipherMode::gcm, 16, 12},
    {"aes-256-gcm", CipherId::aes, CipherMode::gcm, 32, 12}, {"aes-256-gcm", CipherId::aes, CipherMode::gcm, 32, 8},
    {"aes-256-gcm", CipherId::aes, CipherMode::gcm, 32, 60},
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
            Message& m = messages.emplace_back(cipher);
            const DataBuffer iv = someBytes(size_t(cipher.ivBytes), ++seed);
            m.settings.cipherMode = cipher.mode;
            m.settings.key = someBytes(size_t(cipher.keyBytes), ++seed);
            m.settings.keyLength = cipher.keyBytes * 8;
            m.settings.setIV(iv);
            m.text = someBytes(size, ++seed);
            if (m.settings.isGcmOrAead()) m.settings.aad = someBytes(size % 50, ++seed);
            judge.ask(cipher.judgeName, hex(m.settings.key), hex(iv), hex(m.text), true, hex(m.settings.aad));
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
