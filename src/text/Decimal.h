#pragma once

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

// Bytes as one unsigned number, most significant first, in decimal digits, and back.
void bytesToDecimal(std::span<const uint8_t> bytes, StringBuffer& out);
bool decimalToBytes(TextView digits, DataBuffer& out);

}  // namespace quarvel
