#include "core/Ascii.h"

#include <algorithm>
#include <cstring>

namespace quarvel {

int compareIgnoringCase(std::string_view a, std::string_view b) {
    for (size_t i = 0, n = std::min(a.size(), b.size()); i < n; ++i) {
        int difference = asciiLower(uint8_t(a[i])) - asciiLower(uint8_t(b[i]));
        if (difference) return difference;
    }
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

size_t findIgnoringCase(std::string_view hay, std::string_view needle, size_t start) {
    if (start > hay.size() || needle.size() > hay.size() - start) return std::string_view::npos;
    if (needle.empty()) return start;
    const size_t last = hay.size() - needle.size();
    const char lower = char(asciiLower(uint8_t(needle[0]))), upper = char(asciiUpper(uint8_t(needle[0])));
    // Each case of the first letter has its own next candidate, so that memchr does the walking.
    auto next = [&](char c, size_t from) {
        if (from > last) return last + 1;
        auto at = static_cast<const char*>(std::memchr(hay.data() + from, c, last + 1 - from));
        return at ? size_t(at - hay.data()) : last + 1;
    };
    size_t low = next(lower, start), up = lower == upper ? last + 1 : next(upper, start);
    while (std::min(low, up) <= last) {
        size_t at = std::min(low, up);
        if (equalIgnoringCase(hay.substr(at, needle.size()), needle)) return at;
        if (at == low) low = next(lower, at + 1);
        if (at == up) up = next(upper, at + 1);
    }
    return std::string_view::npos;
}

}  // namespace quarvel
