#pragma once

#include <bit>
#include <cstdint>

#include "core/Memory.h"

namespace quarvel {

// A residue modulo p = 2^255 - 19, in five words of 51 bits, in a time that does not depend on its value.
//
// The words have room for more: a product is below 2^52 in each, and what goes into a product may be below 2^54. So
// sums and differences of a few products need no carries. What is subtracted may be the sum of two products.
class FieldElem25519 {
public:
    constexpr FieldElem25519() = default;
    constexpr explicit FieldElem25519(uint64_t small) : m_words{small} {}
    // 32 bytes, little-endian. The top bit is left out, and a number of p or more is its residue.
    explicit FieldElem25519(const uint8_t* bytes) {
        uint64_t in[4];
        for (int i = 0; i < 4; ++i) in[i] = readUInt<uint64_t, std::endian::little>(bytes + 8 * i);
        m_words[0] = in[0] & mask;
        m_words[1] = (in[0] >> 51 | in[1] << 13) & mask;
        m_words[2] = (in[1] >> 38 | in[2] << 26) & mask;
        m_words[3] = (in[2] >> 25 | in[3] << 39) & mask;
        m_words[4] = in[3] >> 12 & mask;
    }
    // The one number below p.
    void toBytes(uint8_t* bytes) const {
        FieldElem25519 a = *this;
        for (int pass = 0; pass < 2; ++pass) a.carry();
        // 19 more passes 2^255 just when the number is p or more.
        uint64_t over = (a.m_words[0] + 19) >> 51;
        for (int i = 1; i < 5; ++i) over = (a.m_words[i] + over) >> 51;
        a.m_words[0] += 19 * over;
        for (int i = 0; i < 4; ++i) {
            a.m_words[i + 1] += a.m_words[i] >> 51;
            a.m_words[i] &= mask;
        }
        a.m_words[4] &= mask;
        for (int i = 0; i < 4; ++i)
            writeUInt<std::endian::little>(a.m_words[i] >> (13 * i) | a.m_words[i + 1] << (51 - 13 * i), bytes + 8 * i);
    }

    friend constexpr FieldElem25519 operator+(const FieldElem25519& a, const FieldElem25519& b) {
        FieldElem25519 sum;
        for (int i = 0; i < 5; ++i) sum.m_words[i] = a.m_words[i] + b.m_words[i];
        return sum;
    }
    friend constexpr FieldElem25519 operator-(const FieldElem25519& a, const FieldElem25519& b) {
        FieldElem25519 difference;  // 4p in front, so that no word falls below zero
        for (int i = 0; i < 5; ++i) difference.m_words[i] = a.m_words[i] + 4 * (i ? mask : mask - 18) - b.m_words[i];
        return difference;
    }
    constexpr FieldElem25519 operator-() const { return FieldElem25519() - *this; }

    friend constexpr FieldElem25519 operator*(const FieldElem25519& a, const FieldElem25519& b) {
        const uint64_t a0 = a.m_words[0], a1 = a.m_words[1], a2 = a.m_words[2], a3 = a.m_words[3], a4 = a.m_words[4];
        const uint64_t b0 = b.m_words[0], b1 = b.m_words[1], b2 = b.m_words[2], b3 = b.m_words[3], b4 = b.m_words[4];
        // 2^255 is 19 here.
        const uint64_t c1 = 19 * b1, c2 = 19 * b2, c3 = 19 * b3, c4 = 19 * b4;
        return reduce(Wide(a0) * b0 + Wide(a1) * c4 + Wide(a2) * c3 + Wide(a3) * c2 + Wide(a4) * c1,
                      Wide(a0) * b1 + Wide(a1) * b0 + Wide(a2) * c4 + Wide(a3) * c3 + Wide(a4) * c2,
                      Wide(a0) * b2 + Wide(a1) * b1 + Wide(a2) * b0 + Wide(a3) * c4 + Wide(a4) * c3,
                      Wide(a0) * b3 + Wide(a1) * b2 + Wide(a2) * b1 + Wide(a3) * b0 + Wide(a4) * c4,
                      Wide(a0) * b4 + Wide(a1) * b3 + Wide(a2) * b2 + Wide(a3) * b1 + Wide(a4) * b0);
    }
    // As small as a product.
    constexpr FieldElem25519 reduced() const {
        FieldElem25519 a = *this;
        a.carry();
        return a;
    }
    constexpr FieldElem25519 times(uint32_t small) const {
        return reduce(Wide(m_words[0]) * small, Wide(m_words[1]) * small, Wide(m_words[2]) * small,
                      Wide(m_words[3]) * small, Wide(m_words[4]) * small);
    }
    constexpr FieldElem25519 squared() const {
        const uint64_t a0 = m_words[0], a1 = m_words[1], a2 = m_words[2], a3 = m_words[3], a4 = m_words[4];
        const uint64_t twice0 = 2 * a0, twice1 = 2 * a1, c3 = 19 * a3, c4 = 19 * a4, twice4 = 2 * c4;
        return reduce(Wide(a0) * a0 + Wide(a1) * twice4 + Wide(2 * a2) * c3,
                      Wide(twice0) * a1 + Wide(a2) * twice4 + Wide(a3) * c3,
                      Wide(twice0) * a2 + Wide(a1) * a1 + Wide(a3) * twice4,
                      Wide(twice0) * a3 + Wide(twice1) * a2 + Wide(a4) * c4,
                      Wide(twice0) * a4 + Wide(twice1) * a3 + Wide(a2) * a2);
    }
    constexpr FieldElem25519 squared(int times) const {
        FieldElem25519 a = *this;
        while (times-- > 0) a = a.squared();
        return a;
    }
    // a^(p - 2): 0 for 0.
    constexpr FieldElem25519 inverse() const {
        FieldElem25519 a11;
        return powerOfOnes250(a11).squared(5) * a11;
    }
    // a^((p - 5) / 8), from which a square root comes.
    constexpr FieldElem25519 rootPower() const {
        FieldElem25519 a11;
        return powerOfOnes250(a11).squared(2) * *this;
    }

    // The conditions are all ones or zero.
    void replaceIf(uint64_t condition, const FieldElem25519& other) {
        for (int i = 0; i < 5; ++i) m_words[i] ^= condition & (m_words[i] ^ other.m_words[i]);
    }
    static void swapIf(uint64_t condition, FieldElem25519& a, FieldElem25519& b) {
        for (int i = 0; i < 5; ++i) {
            const uint64_t change = condition & (a.m_words[i] ^ b.m_words[i]);
            a.m_words[i] ^= change;
            b.m_words[i] ^= change;
        }
    }

private:
    using Wide = unsigned __int128;
    static constexpr uint64_t mask = (uint64_t(1) << 51) - 1;

    constexpr void carry() {
        for (int i = 0; i < 4; ++i) {
            m_words[i + 1] += m_words[i] >> 51;
            m_words[i] &= mask;
        }
        m_words[0] += 19 * (m_words[4] >> 51);
        m_words[4] &= mask;
    }
    static constexpr FieldElem25519 reduce(Wide r0, Wide r1, Wide r2, Wide r3, Wide r4) {
        FieldElem25519 out;
        r1 += uint64_t(r0 >> 51);
        r2 += uint64_t(r1 >> 51);
        r3 += uint64_t(r2 >> 51);
        r4 += uint64_t(r3 >> 51);
        out.m_words[0] = (uint64_t(r0) & mask) + 19 * uint64_t(r4 >> 51);
        out.m_words[1] = (uint64_t(r1) & mask) + (out.m_words[0] >> 51);
        out.m_words[0] &= mask;
        out.m_words[2] = uint64_t(r2) & mask;
        out.m_words[3] = uint64_t(r3) & mask;
        out.m_words[4] = uint64_t(r4) & mask;
        return out;
    }
    // a^(2^250 - 1), and a^11 on the way.
    constexpr FieldElem25519 powerOfOnes250(FieldElem25519& a11) const {
        const FieldElem25519 a2 = squared(), a9 = a2.squared(2) * *this;
        a11 = a9 * a2;
        const FieldElem25519 ones5 = a11.squared() * a9, ones10 = ones5.squared(5) * ones5,
                             ones20 = ones10.squared(10) * ones10, ones40 = ones20.squared(20) * ones20,
                             ones50 = ones40.squared(10) * ones10, ones100 = ones50.squared(50) * ones50,
                             ones200 = ones100.squared(100) * ones100;
        return ones200.squared(50) * ones50;
    }

    uint64_t m_words[5] = {};
};

}  // namespace quarvel
