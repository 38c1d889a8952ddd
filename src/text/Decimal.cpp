/*
 * Turns a big-endian byte string into decimal digits, and decimal digits back into bytes, by long
 * multiplication on vectors of 32-bit limbs. Each step multiplies the number so far by the weight
 * of the next group of input and adds that group, with a 64-bit carry that is wide enough for the
 * product of a limb and the weight. The two functions share only the limit of nine digits to a
 * step.
 */
#include "text/Decimal.h"

#include <algorithm>
#include <cstdio>
#include <vector>

namespace quarvel {

namespace {

// Numbers in limbs, least significant first. A chunk of nine decimal digits is handled at a time.
constexpr uint32_t chunk = 1000000000;

}  // namespace

void bytesToDecimal(std::span<const uint8_t> bytes, StringBuffer& out) {
    std::vector<uint32_t> chunks;
    for (size_t i = 0; i < bytes.size();) {
        // The odd bytes go first, so that each later group is a full four: 5 bytes are taken as 1
        // and then 4.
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
    if (chunks.empty()) chunks.push_back(0);
    out.appendUInt32(chunks.back());
    for (size_t i = chunks.size() - 1; i--;) {
        char text[16];
        // Chunks below the top one must keep their zeros: 1000000005 is held as 5 and 1, and is
        // written as 1 and 000000005.
        snprintf(text, sizeof text, "%09u", chunks[i]);
        out.append(text);
    }
}

bool decimalToBytes(TextView digits, DataBuffer& out) {
    std::string_view text = digits;
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    std::vector<uint32_t> limbs;
    size_t i = 0;
    while (i < text.size() && text[i] >= '0' && text[i] <= '9') {
        uint64_t scale = 1, carry = 0;
        for (; scale < chunk && i < text.size() && text[i] >= '0' && text[i] <= '9'; ++i, scale *= 10)
            carry = carry * 10 + uint64_t(text[i] - '0');
        for (uint32_t& limb : limbs) {
            carry += limb * scale;
            limb = uint32_t(carry);
            carry >>= 32;
        }
        if (carry) limbs.push_back(uint32_t(carry));
    }
    if (i == 0) return false;
    bool leading = true;
    for (size_t k = limbs.size(); k--;)
        for (int shift = 24; shift >= 0; shift -= 8) {
            auto byte = uint8_t(limbs[k] >> shift);
            // Zero bytes are dropped until the first other byte, so "0" succeeds but appends
            // nothing.
            leading = leading && byte == 0;
            if (!leading) out.appendChar(byte);
        }
    return true;
}

}  // namespace quarvel
