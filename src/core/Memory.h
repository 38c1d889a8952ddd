#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace quarvel {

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

}  // namespace quarvel
