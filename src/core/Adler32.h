#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel {

// The Adler-32 of zlib streams, continued over more bytes. It starts at 1.
uint32_t adler32(uint32_t adler, const uint8_t* bytes, size_t count);

}  // namespace quarvel
