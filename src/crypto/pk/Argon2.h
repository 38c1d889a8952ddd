#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

class LogBase;

struct Argon2Settings {
    enum Type : uint32_t { argon2d = 0, argon2i = 1, argon2id = 2 };
    uint32_t type = argon2id;
    uint32_t memoryKb = 0;  // at least 8 for each lane
    uint32_t passes = 0;
    uint32_t lanes = 0;
    uint32_t tagLength = 32;
};

// Argon2 (RFC 9106), version 0x13, without a secret or associated data. Replaces the output. Up to 4 GB of memory are
// taken as they are asked for; what would take hours is refused before anything is computed or reserved.
bool argon2(std::span<const uint8_t> password, std::span<const uint8_t> salt, DataBuffer& out,
            const Argon2Settings& settings, LogBase& log);

}  // namespace quarvel
