#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// Bytes as one unsigned number, in digits of another base. Both have the most significant first, and no zeros in
// front. The work grows with the square of the length; so many digits as fit 32 bits are handled at a time.

namespace quarvel {

template <uint32_t base>
struct Radix {
    static std::vector<uint8_t> digitsOf(std::span<const uint8_t> bytes) {
        std::vector<uint32_t> chunks;  // least significant first
        for (size_t i = 0; i < bytes.size();) {
            size_t take = i == 0 && bytes.size() % 4 ? bytes.size() % 4 : 4;
            uint64_t carry = 0;
            for (size_t k = 0; k < take; ++k) carry = carry << 8 | bytes[i + k];
            i += take;
            for (uint32_t& one : chunks) {
                carry += uint64_t(one) << (8 * take);
                one = uint32_t(carry % chunk);
                carry /= chunk;
            }
            for (; carry; carry /= chunk) chunks.push_back(uint32_t(carry % chunk));
        }
        std::vector<uint8_t> digits(chunks.size() * chunkDigits);
        size_t at = digits.size();
        for (uint32_t one : chunks)
            for (size_t k = 0; k < chunkDigits; ++k, one /= base) digits[--at] = uint8_t(one % base);
        return withoutZeros(digits);
    }

    static std::vector<uint8_t> bytesOf(std::span<const uint8_t> digits) {
        std::vector<uint32_t> limbs;  // least significant first
        for (size_t i = 0; i < digits.size();) {
            uint64_t scale = 1, carry = 0;
            for (; scale < chunk && i < digits.size(); ++i, scale *= base) carry = carry * base + digits[i];
            for (uint32_t& limb : limbs) {
                carry += limb * scale;
                limb = uint32_t(carry);
                carry >>= 32;
            }
            if (carry) limbs.push_back(uint32_t(carry));
        }
        std::vector<uint8_t> bytes;
        for (size_t i = limbs.size(); i--;)
            for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(uint8_t(limbs[i] >> shift));
        return withoutZeros(bytes);
    }

private:
    static constexpr size_t chunkDigits = [] {
        size_t digits = 0;
        for (uint64_t value = base; value <= UINT32_MAX; value *= base) ++digits;
        return digits;
    }();
    static constexpr uint32_t chunk = [] {
        uint32_t value = 1;
        for (size_t i = 0; i < chunkDigits; ++i) value *= base;
        return value;
    }();

    static std::vector<uint8_t> withoutZeros(std::vector<uint8_t>& number) {
        size_t zeros = 0;
        while (zeros < number.size() && number[zeros] == 0) ++zeros;
        return {number.begin() + ptrdiff_t(zeros), number.end()};
    }
};

}  // namespace quarvel
