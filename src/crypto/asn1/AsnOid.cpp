/*
 * Converts object identifiers between content octets and dotted text. An arc may be larger than
 * any built-in integer, so both directions calculate on vectors of small digits, lowest first.
 * Results or checked arcs are gathered locally before the first append, which is why a failure
 * leaves the output as it was.
 */
#include "crypto/asn1/AsnOid.h"

#include <algorithm>
#include <string>
#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

namespace {

// The time to convert an arc grows with the square of its length. A UUID takes 19 octets.
constexpr size_t maxArcOctets = 64, maxArcDigits = 135;

// Seven bits in each octet, the highest first.
void appendArcDecimal(std::span<const uint8_t> arc, std::string& out) {
    // Each octet multiplies the number by 128 and adds its seven bits: 86 48 gives 6 * 128 + 72 =
    // 840.
    constexpr uint64_t limbBase = 1'000'000'000;
    std::vector<uint32_t> limbs{0};  // the lowest first
    for (uint8_t octet : arc) {
        uint64_t carry = octet & 0x7F;
        for (uint32_t& limb : limbs) {
            carry += uint64_t(limb) << 7;
            limb = uint32_t(carry % limbBase);
            carry /= limbBase;
        }
        if (carry) limbs.push_back(uint32_t(carry));
    }
    out += std::to_string(limbs.back());
    for (size_t i = limbs.size() - 1; i-- > 0;) {
        const std::string digits = std::to_string(limbs[i]);
        // Limbs below the highest need their leading zeros: 1 and 5 make 1000000005.
        out.append(9 - digits.size(), '0') += digits;
    }
}

void appendArcOctets(std::string_view digits, DataBuffer& out) {
    // The reverse, times ten plus a digit in base 128: 840 leaves 72 and 6, written as 86 48.
    // Leading zeros in the text add no octets.
    std::vector<uint8_t> septets{0};  // the lowest first
    for (char digit : digits) {
        uint32_t carry = uint32_t(digit - '0');
        for (uint8_t& septet : septets) {
            carry += septet * 10u;
            septet = carry & 0x7F;
            carry >>= 7;
        }
        if (carry) septets.push_back(uint8_t(carry));
    }
    for (size_t i = septets.size(); i-- > 0;) out.appendChar(septets[i] | (i ? 0x80 : 0));
}

bool isArc(std::string_view digits) {
    // 64 octets of seven bits hold numbers of up to 135 digits.
    return !digits.empty() && digits.size() <= maxArcDigits &&
           std::all_of(digits.begin(), digits.end(), [](char c) { return c >= '0' && c <= '9'; });
}

}  // namespace

bool oidToDotted(std::span<const uint8_t> content, StringBuffer& out) {
    // The search for the end of an arc has no bound of its own: it stops inside the content
    // because the last octet has its top bit clear.
    if (content.empty() || content.back() & 0x80) return false;
    std::string text;
    while (!content.empty()) {
        size_t length = 1;
        while (content[length - 1] & 0x80) ++length;
        const auto arc = content.first(length);
        // A first octet of 0x80 adds only a leading zero, which dotted text could not bring back.
        if (arc[0] == 0x80 || length > maxArcOctets) return false;
        if (!text.empty()) {
            text += '.';
            appendArcDecimal(arc, text);
        } else {
            // The first two arcs are one number.
            uint64_t both = 0;
            // Eight octets are 56 bits, which fit.
            if (length > 8) return false;
            for (uint8_t octet : arc) both = both << 7 | (octet & 0x7F);
            // 42 is 1.2. From 80 on the first arc is 2, however large the rest: 1079 is 2.999.
            const uint64_t first = std::min<uint64_t>(both / 40, 2);
            text = std::to_string(first) + '.' + std::to_string(both - first * 40);
        }
        content = content.subspan(length);
    }
    return out.append(text);
}

bool oidFromDotted(TextView dotted, DataBuffer& out) {
    std::vector<std::string_view> arcs;
    for (std::string_view rest = dotted;;) {
        const size_t dot = rest.find('.');
        arcs.push_back(rest.substr(0, dot));
        // Two dots in a row, or one at either end, give an empty arc and fail here.
        if (!isArc(arcs.back())) return false;
        if (dot == rest.npos) break;
        rest.remove_prefix(dot + 1);
    }
    // Fifteen digits keep the conversion and the sum below within 64 bits.
    if (arcs.size() < 2 || arcs[0].size() != 1 || arcs[0][0] > '2' || arcs[1].size() > 15) return false;
    const uint64_t first = uint64_t(arcs[0][0] - '0'), second = std::stoull(std::string(arcs[1]));
    // 1.40 would get the number 80, which is that of 2.0.
    if (first < 2 && second >= 40) return false;
    appendArcOctets(std::to_string(first * 40 + second), out);
    for (size_t i = 2; i < arcs.size(); ++i) appendArcOctets(arcs[i], out);
    return true;
}

}  // namespace quarvel
