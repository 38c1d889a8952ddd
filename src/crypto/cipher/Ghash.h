#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel {

// Powers of GCM's hash key, from the sixteenth down to the key itself. They are kept as RFC 8452 does for POLYVAL,
// little-endian and multiplied by x: a product then needs no shift, only its reduction.
struct GhashKey {
    uint64_t powers[16][2] = {};
};

// One way to multiply.
struct GhashCode {
    void (*expandKey)(GhashKey& key, const uint8_t* hashKey);
    // Takes in whole blocks of 16 bytes: sum = (sum + block) * key, for each.
    void (*absorb)(const GhashKey& key, uint8_t* sum, const uint8_t* blocks, size_t count);
};

// Everywhere, in a time that depends on no secret.
extern const GhashCode portableGhash;
// With carry-less multiplication: null where the processor has none.
const GhashCode* nativeGhash();

// GHASH (SP 800-38D) under one key.
class Ghash {
public:
    Ghash() : Ghash(nativeGhash() ? *nativeGhash() : portableGhash) {}
    explicit Ghash(const GhashCode& code) : m_code(&code) {}
    ~Ghash();

    void setKey(const uint8_t* hashKey) { m_code->expandKey(m_key, hashKey); }
    void absorb(uint8_t* sum, const uint8_t* blocks, size_t count) const { m_code->absorb(m_key, sum, blocks, count); }

private:
    const GhashCode* m_code;
    GhashKey m_key;
};

// The hash key in the form of GhashKey: turned round and multiplied by x, modulo x^128 + x^127 + x^126 + x^121 + 1.
inline void loadGhashKey(const uint8_t* hashKey, uint64_t* out) {
    uint64_t high, low;
    __builtin_memcpy(&high, hashKey, 8);
    __builtin_memcpy(&low, hashKey + 8, 8);
    high = __builtin_bswap64(high);
    low = __builtin_bswap64(low);
    const uint64_t carry = 0 - (high >> 63);
    out[1] = (high << 1 | low >> 63) ^ (carry & 0xC200000000000000);
    out[0] = low << 1 ^ (carry & 1);
}

}  // namespace quarvel
