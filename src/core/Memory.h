#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "core/TextView.h"

namespace quarvel {

class ExtPtrArraySb;
class StringBuffer;

// Numbers in bytes, of either order. The caller has checked that the bytes are there.
template <class T, std::endian order>
inline T readUInt(const void* at) {
    T value;
    std::memcpy(&value, at, sizeof value);
    if constexpr (order == std::endian::native || sizeof value == 1)
        return value;
    else if constexpr (sizeof value == 2)
        return __builtin_bswap16(value);
    else if constexpr (sizeof value == 4)
        return __builtin_bswap32(value);
    else
        return __builtin_bswap64(value);
}
template <std::endian order, class T>
inline void writeUInt(T value, void* at) {
    value = readUInt<T, order>(&value);
    std::memcpy(at, &value, sizeof value);
}

inline uint16_t readUInt16(bool littleEndian, const void* at) {
    return littleEndian ? readUInt<uint16_t, std::endian::little>(at) : readUInt<uint16_t, std::endian::big>(at);
}
inline uint32_t readUInt32(bool littleEndian, const void* at) {
    return littleEndian ? readUInt<uint32_t, std::endian::little>(at) : readUInt<uint32_t, std::endian::big>(at);
}
inline uint64_t readUInt64(bool littleEndian, const void* at) {
    return littleEndian ? readUInt<uint64_t, std::endian::little>(at) : readUInt<uint64_t, std::endian::big>(at);
}
inline void writeUInt16(bool littleEndian, uint16_t value, void* at) {
    littleEndian ? writeUInt<std::endian::little>(value, at) : writeUInt<std::endian::big>(value, at);
}
inline void writeUInt32(bool littleEndian, uint32_t value, void* at) {
    littleEndian ? writeUInt<std::endian::little>(value, at) : writeUInt<std::endian::big>(value, at);
}
inline void writeUInt64(bool littleEndian, uint64_t value, void* at) {
    littleEndian ? writeUInt<std::endian::little>(value, at) : writeUInt<std::endian::big>(value, at);
}

// Numbers in text. Each reader skips blanks and tabs, reads up to the first byte that does not belong, or to
// the maximum of characters, and tells how many it passed over. A number beyond 32 bits wraps round, save a
// hexadecimal one, which stops at 4294967295.
int32_t parseDecimalInt(TextView text);
int32_t parseDecimalIntEx(TextView text, size_t& consumed);
int32_t parseDecimalIntN(TextView text, size_t max, size_t& consumed);
uint32_t parseDecimalUInt(TextView text);
uint32_t parseDecimalUIntEx(TextView text, size_t& consumed);
uint32_t parseDecimalUIntN(TextView text, size_t max, size_t& consumed);  // digits alone, no sign
uint32_t hexToUInt32(TextView text);
uint32_t hexToUInt32Ex(TextView text, size_t& consumed);
// The next characters, 8 at most, as a field of hexadecimal digits: all of them are passed over.
uint32_t hexToUInt32N(TextView text, size_t count, size_t& consumed);
uint32_t octalToUInt32(TextView text);
uint32_t octalToUInt32Ex(TextView text, size_t& consumed);

// Octal digits, filled up with zeros to the width; both at most 11.
void uint32ToOctal(uint32_t value, size_t width, StringBuffer& out);
// Whether a field holds nothing but octal digits, blanks and zero bytes.
bool isOctalField(const void* bytes, size_t count);
// Cuts off after at most 4 decimals, without rounding.
void doubleToFixed(double value, int decimals, StringBuffer& out);

// Wildcards: "*" stands for any run of bytes, every other byte for itself.
bool matchesWildcard(TextView text, TextView pattern, bool caseSensitive);
bool matchesAnyWildcard(TextView text, const ExtPtrArraySb& patterns, bool caseSensitive);

// Protocol versions as callers write them ("TLS 1.2 or higher") and the numbers that stand for them.
void tlsVersionName(int code, StringBuffer& out);
int tlsVersionCode(TextView text);

}  // namespace quarvel
