#include "crypto/hash/ZipCrc.h"

namespace quarvel {

uint32_t ZipCRC::bufferCRC(const void* data, size_t size, uint16_t* verdict) {
    if (!data || size == 0) return 0;
    if (verdict) {
        size_t text = 0;
        for (uint8_t byte : std::span(static_cast<const uint8_t*>(data), size)) text += byte >= 7 && byte < 128;
        *verdict = size - text > text / 4;
    }
    return crc32(0, data, size);
}

}  // namespace quarvel
