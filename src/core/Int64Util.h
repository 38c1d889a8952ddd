#pragma once

#include <cstdint>

#include "core/TextView.h"

namespace quarvel::Int64Util {

constexpr uint64_t fromHalves(uint32_t low, uint32_t high) { return uint64_t(high) << 32 | low; }
constexpr void toHalves(uint64_t value, uint32_t& low, uint32_t& high) {
    low = uint32_t(value);
    high = uint32_t(value >> 32);
}

// For sizes that go to an interface of 32 bits
constexpr bool exceedsInt32(uint64_t value) { return value > INT32_MAX; }
constexpr bool exceedsUInt32(uint64_t value) { return value > UINT32_MAX; }
constexpr int32_t toInt32OrZero(int64_t value) {
    return value >= -INT32_MAX && value <= INT32_MAX ? int32_t(value) : 0;
}
constexpr uint32_t clampToUInt32(uint64_t value) { return exceedsUInt32(value) ? UINT32_MAX : uint32_t(value); }

// The number at the start of a text, after white space; one beyond 64 bits stops at the last that fits.
int64_t parseCrt(TextView text);
// The octal number of an archive header's field: blanks, digits up to the first other byte.
uint64_t parseOctalField(TextView text);

}  // namespace quarvel::Int64Util
