#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace quarvel {

// Letter case for A to Z alone; every other byte stands for itself.
constexpr uint8_t asciiLower(uint8_t c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }
constexpr uint8_t asciiUpper(uint8_t c) { return c >= 'a' && c <= 'z' ? c - 32 : c; }

int compareIgnoringCase(std::string_view a, std::string_view b);
inline bool equalIgnoringCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && compareIgnoringCase(a, b) == 0;
}
// The offset of the first place where the needle stands, or npos.
size_t findIgnoringCase(std::string_view hay, std::string_view needle, size_t start = 0);

}  // namespace quarvel
