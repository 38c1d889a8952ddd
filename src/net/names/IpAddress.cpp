#include "net/names/IpAddress.h"

#include <algorithm>

#include "core/StringBuffer.h"

namespace quarvel {

namespace {

using Groups = std::array<uint16_t, 8>;

Groups groupsOf(const platform::NetworkAddress& address) {
    Groups groups;
    for (size_t i = 0; i < 8; ++i) groups[i] = uint16_t(address.bytes[2 * i] << 8 | address.bytes[2 * i + 1]);
    return groups;
}

void appendDotted(const uint8_t* bytes, StringBuffer& out) {
    for (int i = 0; i < 4; ++i) {
        if (i) out.appendChar('.');
        out.appendInt(bytes[i]);
    }
}

void appendGroups(const uint16_t* groups, size_t count, StringBuffer& out) {
    constexpr char digits[] = "0123456789abcdef";
    for (size_t i = 0; i < count; ++i) {
        if (i) out.appendChar(':');
        int shift = 12;
        while (shift && !(groups[i] >> shift)) shift -= 4;
        for (; shift >= 0; shift -= 4) out.appendChar(digits[groups[i] >> shift & 15]);
    }
}

// The longest run of zero groups, the first of equals.
std::pair<size_t, size_t> longestZeros(const Groups& groups) {
    size_t start = 0, count = 0;
    for (size_t i = 0; i < groups.size(); ++i) {
        size_t end = i;
        while (end < groups.size() && groups[end] == 0) ++end;
        if (end - i > count) (start = i, count = end - i);
        i = std::max(i, end);
    }
    return {start, count};
}

// Reads groups up to the end of the text; an address in dots may be the last two.
bool parseGroups(std::string_view text, Groups& groups, size_t& count) {
    count = 0;
    if (text.empty()) return true;
    for (;;) {
        const size_t colon = text.find(':');
        const std::string_view part = text.substr(0, colon);
        platform::NetworkAddress dotted;
        if (colon == text.npos && count <= 6 && parseIpv4(part, dotted)) {
            groups[count++] = uint16_t(dotted.bytes[0] << 8 | dotted.bytes[1]);
            groups[count++] = uint16_t(dotted.bytes[2] << 8 | dotted.bytes[3]);
            return true;
        }
        if (part.empty() || part.size() > 4 || count == 8) return false;
        uint16_t value = 0;
        for (char c : part) {
            const int digit = c >= '0' && c <= '9'                 ? c - '0'
                              : (c | 32) >= 'a' && (c | 32) <= 'f' ? (c | 32) - 'a' + 10
                                                                   : -1;
            if (digit < 0) return false;
            value = uint16_t(value << 4 | digit);
        }
        groups[count++] = value;
        if (colon == text.npos) return true;
        text.remove_prefix(colon + 1);
    }
}

}  // namespace

void ipAddressToText(const platform::NetworkAddress& address, StringBuffer& out) {
    if (!address.ipv6) return appendDotted(address.bytes.data(), out);
    const Groups groups = groupsOf(address);
    const auto [start, count] = longestZeros(groups);
    const bool compatible = start == 0 && count == 6;
    if (compatible || (start == 0 && count == 5 && groups[5] == 0xFFFF)) {
        out.append(compatible ? "::" : "::ffff:");
        return appendDotted(address.bytes.data() + 12, out);
    }
    if (count == 0) return appendGroups(groups.data(), 8, out);
    appendGroups(groups.data(), start, out);
    out.append("::");
    appendGroups(groups.data() + start + count, 8 - start - count, out);
}

bool parseIpv4(TextView text, platform::NetworkAddress& out) {
    out = {};
    std::string_view rest = text;
    for (int part = 0; part < 4; ++part) {
        size_t digits = 0, value = 0;
        for (; digits < rest.size() && rest[digits] >= '0' && rest[digits] <= '9' && digits < 4; ++digits)
            value = value * 10 + size_t(rest[digits] - '0');
        if (!digits || value > 255) return false;
        out.bytes[size_t(part)] = uint8_t(value);
        rest.remove_prefix(digits);
        if (part == 3) return rest.empty();
        if (!rest.starts_with('.')) return false;
        rest.remove_prefix(1);
    }
    return false;
}

bool parseIpv6(TextView text, platform::NetworkAddress& out) {
    out = {};
    out.ipv6 = true;
    Groups head{}, tail{};
    size_t headCount = 0, tailCount = 0;
    const std::string_view all = text;
    const size_t gap = all.find("::");
    if (!parseGroups(all.substr(0, gap), head, headCount)) return false;
    if (gap == all.npos) {
        if (headCount != 8) return false;
    } else {
        const std::string_view before = all.substr(0, gap);
        if (before.find('.') != before.npos || !parseGroups(all.substr(gap + 2), tail, tailCount) ||
            headCount + tailCount > 7)
            return false;
        std::copy_n(tail.begin(), tailCount, head.end() - ptrdiff_t(tailCount));
    }
    for (size_t i = 0; i < 8; ++i) (out.bytes[2 * i] = uint8_t(head[i] >> 8), out.bytes[2 * i + 1] = uint8_t(head[i]));
    return true;
}

bool isDottedIpv4(TextView text) {
    platform::NetworkAddress address;
    return parseIpv4(text, address);
}

bool isPrivateIpv4(TextView text) {
    platform::NetworkAddress address;
    if (!parseIpv4(text, address)) return false;
    const auto& bytes = address.bytes;
    return text.view() == "127.0.0.1" || bytes[0] == 10 || (bytes[0] == 192 && bytes[1] == 168) ||
           (bytes[0] == 172 && bytes[1] >= 16 && bytes[1] <= 31);
}

}  // namespace quarvel
