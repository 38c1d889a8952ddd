#include "text/Punycode.h"

#include <algorithm>

namespace quarvel {

namespace {

constexpr uint32_t base = 36, tMin = 1, tMax = 26, skew = 38, damp = 700, initialBias = 72, initialN = 128;

uint32_t adapt(uint32_t delta, uint32_t points, bool first) {
    delta = first ? delta / damp : delta / 2;
    delta += delta / points;
    uint32_t k = 0;
    for (; delta > (base - tMin) * tMax / 2; k += base) delta /= base - tMin;
    return k + (base - tMin + 1) * delta / (delta + skew);
}

uint32_t threshold(uint32_t k, uint32_t bias) { return k <= bias ? tMin : k >= bias + tMax ? tMax : k - bias; }

}  // namespace

bool punycodeEncode(const XString& text, XString& out) {
    std::u32string points = text.getUtf32();
    std::string encoded;
    for (char32_t c : points)
        if (c < 0x80) encoded += char(c);
    auto handled = uint32_t(encoded.size());
    const uint32_t basic = handled;
    if (basic) encoded += '-';
    uint64_t delta = 0;
    uint32_t n = initialN, bias = initialBias;
    while (handled < points.size()) {
        uint32_t next = UINT32_MAX;
        for (char32_t c : points)
            if (c >= n) next = std::min(next, uint32_t(c));
        delta += uint64_t(next - n) * (handled + 1);
        n = next;
        for (char32_t c : points) {
            if (c < n) ++delta;
            if (delta > UINT32_MAX) return false;
            if (c != n) continue;
            auto q = uint32_t(delta);
            for (uint32_t k = base;; k += base) {
                uint32_t t = threshold(k, bias);
                uint32_t digit = q < t ? q : t + (q - t) % (base - t);
                encoded += char(digit < 26 ? 'a' + digit : '0' + digit - 26);
                if (q < t) break;
                q = (q - t) / (base - t);
            }
            bias = adapt(uint32_t(delta), handled + 1, handled == basic);
            delta = 0;
            ++handled;
        }
        ++delta;
        ++n;
    }
    return out.appendUtf8(encoded);
}

bool punycodeDecode(const XString& text, XString& out) {
    std::string_view all = text.view();
    size_t delimiter = all.rfind('-');
    if (delimiter == std::string_view::npos || delimiter == 0) delimiter = 0;
    std::u32string points(all.begin(), all.begin() + ptrdiff_t(delimiter));
    uint32_t n = initialN, bias = initialBias;
    uint64_t i = 0;
    for (size_t at = delimiter ? delimiter + 1 : 0; at < all.size();) {
        uint64_t old = i, weight = 1;
        for (uint32_t k = base;; k += base) {
            if (at == all.size()) return false;
            char c = all[at++];
            uint32_t digit = c >= '0' && c <= '9'   ? uint32_t(c - '0' + 26)
                             : c >= 'a' && c <= 'z' ? uint32_t(c - 'a')
                             : c >= 'A' && c <= 'Z' ? uint32_t(c - 'A')
                                                    : base;
            if (digit == base) return false;
            i += digit * weight;
            uint32_t t = threshold(k, bias);
            if (i > UINT32_MAX) return false;
            if (digit < t) break;
            weight *= base - t;
            if (weight > UINT32_MAX) return false;
        }
        auto size = uint32_t(points.size() + 1);
        bias = adapt(uint32_t(i - old), size, old == 0);
        uint64_t next = n + i / size;
        if (next > 0x10FFFF) return false;
        n = uint32_t(next);
        i %= size;
        points.insert(size_t(i++), 1, char32_t(n));
    }
    XString decoded;
    decoded.appendUtf32N(points.data(), points.size());
    out.takeX(decoded);
    return true;
}

}  // namespace quarvel
