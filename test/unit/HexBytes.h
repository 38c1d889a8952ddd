#pragma once

#include <span>
#include <string>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

// Bytes as known answers are written down: lower-case hexadecimal.
inline quarvel::DataBuffer unhex(quarvel::TextView text) {
    quarvel::DataBuffer out;
    quarvel::StringBuffer::hexDecodeToDb(text, out);
    return out;
}

inline std::string hex(std::span<const uint8_t> bytes) {
    std::string text;
    for (uint8_t byte : bytes)
        for (int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
    return text;
}
