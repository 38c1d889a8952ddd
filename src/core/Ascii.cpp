#include "core/Ascii.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace quarvel {

int compareIgnoringCase(std::string_view a, std::string_view b) {
    for (size_t i = 0, n = std::min(a.size(), b.size()); i < n; ++i) {
        int difference = asciiLower(uint8_t(a[i])) - asciiLower(uint8_t(b[i]));
        if (difference) return difference;
    }
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

static size_t sameIgnoringCase(const char* a, const char* b, size_t most) {
    size_t count = 0;
    while (count < most && asciiLower(uint8_t(a[count])) == asciiLower(uint8_t(b[count]))) ++count;
    return count;
}

// Takes as long for every text, but copies it.
static size_t findInCopies(std::string_view hay, std::string_view needle, size_t start) {
    auto lowered = [](std::string_view text) {
        std::string copy(text);
        for (char& c : copy) c = char(asciiLower(uint8_t(c)));
        return copy;
    };
    const std::string text = lowered(hay.substr(start)), wanted = lowered(needle);
    auto at = static_cast<const char*>(memmem(text.data(), text.size(), wanted.data(), wanted.size()));
    return at ? start + size_t(at - text.data()) : std::string_view::npos;
}

size_t findIgnoringCase(std::string_view hay, std::string_view needle, size_t start) {
    if (start > hay.size() || needle.size() > hay.size() - start) return std::string_view::npos;
    if (needle.empty()) return start;
    const size_t last = hay.size() - needle.size();
    const char lower = char(asciiLower(uint8_t(needle[0]))), upper = char(asciiUpper(uint8_t(needle[0])));
    // Each case of the first letter has its own next candidate, so that memchr does the walking: block by block, since
    // whoever looks for all places would else walk to the end each time for a case that never comes.
    constexpr size_t blockSize = 4096;
    size_t compared = 0;
    for (size_t block = start, end; block <= last; block = end) {
        end = std::min(last + 1, block + blockSize);
        auto next = [&](char c, size_t from) {
            auto at = static_cast<const char*>(std::memchr(hay.data() + from, c, end - from));
            return at ? size_t(at - hay.data()) : end;
        };
        size_t low = next(lower, block), up = lower == upper ? end : next(upper, block);
        while (std::min(low, up) < end) {
            size_t at = std::min(low, up);
            const size_t same = sameIgnoringCase(hay.data() + at, needle.data(), needle.size());
            if (same == needle.size()) return at;
            compared += same;
            if (compared / 8 > hay.size()) return findInCopies(hay, needle, at + 1);
            if (at == low) low = next(lower, at + 1);
            if (at == up) up = next(upper, at + 1);
        }
    }
    return std::string_view::npos;
}

}  // namespace quarvel
