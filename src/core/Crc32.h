#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel {

// The CRC-32 of zip, gzip and PNG, continued over more bytes. It starts at 0.
uint32_t crc32(uint32_t crc, const void* bytes, size_t count);

// The same from tables, eight bytes at a time: what the fast form ends with, and what other processors use.
uint32_t crc32Portable(uint32_t crc, const void* bytes, size_t count);

}  // namespace quarvel
