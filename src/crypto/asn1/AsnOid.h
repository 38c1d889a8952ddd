#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

// Object identifiers of any length between their octets and dotted text. Each appends, or fails and appends nothing:
// what is no identifier, or has an arc of more than 64 octets, stays binary.
bool oidToDotted(std::span<const uint8_t> content, StringBuffer& out);
bool oidFromDotted(TextView dotted, DataBuffer& out);

}  // namespace quarvel
