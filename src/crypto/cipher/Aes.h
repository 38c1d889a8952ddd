#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace quarvel {

// The expanded key, in the form of the code that made it.
struct AesKey {
    int rounds = 10;
    union {
        uint64_t planes[15][8] = {};
        struct {
            uint8_t encrypt[15][16];
            uint8_t decrypt[15][16];
        } rows;
    };
};

// One way to run AES. Blocks are independent of each other, save in CBC encryption, whose chain is the last
// block of ciphertext. Input and output may be the same memory.
struct AesCode {
    void (*expandKey)(AesKey& key, std::span<const uint8_t> bytes);
    void (*encryptBlocks)(const AesKey& key, const uint8_t* in, uint8_t* out, size_t count);
    void (*decryptBlocks)(const AesKey& key, const uint8_t* in, uint8_t* out, size_t count);
    void (*encryptCbc)(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t count);
};

// Everywhere, in a time that depends on no secret.
extern const AesCode portableAes;
// With the processor's own instructions: null where it has none.
const AesCode* nativeAes();

// AES under one key, ready in both directions.
class Aes {
public:
    Aes() : Aes(nativeAes() ? *nativeAes() : portableAes) {}
    explicit Aes(const AesCode& code) : m_code(code) {}
    ~Aes();

    // The key has 16, 24 or 32 bytes.
    void setKey(std::span<const uint8_t> key) { m_code.expandKey(m_key, key); }
    void encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) const {
        m_code.encryptBlocks(m_key, in, out, count);
    }
    void decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) const {
        m_code.decryptBlocks(m_key, in, out, count);
    }
    void encryptCbc(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t count) const {
        m_code.encryptCbc(m_key, chain, in, out, count);
    }

private:
    const AesCode& m_code;
    AesKey m_key;
};

// FIPS 197's key expansion into round keys of 16 bytes. Words are little-endian; subWord puts the four bytes
// of one through the S-box. Returns the count of rounds.
template <class SubWord>
int expandAesKey(std::span<const uint8_t> key, uint8_t (*roundKeys)[16], SubWord subWord) {
    const size_t words = key.size() / 4, rounds = words + 6;
    uint8_t* const all = roundKeys[0];
    __builtin_memcpy(all, key.data(), words * 4);
    uint8_t constant = 1;
    for (size_t i = words; i < 4 * (rounds + 1); ++i) {
        uint32_t word, before;
        __builtin_memcpy(&word, all + 4 * (i - 1), 4);
        __builtin_memcpy(&before, all + 4 * (i - words), 4);
        if (i % words == 0) {
            word = subWord(word >> 8 | word << 24) ^ constant;
            constant = uint8_t(constant << 1 ^ (constant >> 7) * 0x1B);
        } else if (words == 8 && i % words == 4) {
            word = subWord(word);
        }
        word ^= before;
        __builtin_memcpy(all + 4 * i, &word, 4);
    }
    return int(rounds);
}

}  // namespace quarvel
