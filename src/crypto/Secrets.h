#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

// Keys, passwords and other bytes that are wiped whenever their memory is given up, whatever was moved into them.
class SecretBytes : public DataBuffer {
public:
    SecretBytes() { setSecure(true); }
    SecretBytes(SecretBytes&& other) : SecretBytes() { takeDb(other); }
    SecretBytes& operator=(SecretBytes&& other) { return *this = static_cast<DataBuffer&&>(other); }
    SecretBytes& operator=(DataBuffer&& other) { return (takeDb(other), *this); }
};

// Whether secrets are equal, in a time that tells only their length: for MACs, password hashes and keys.
inline bool equalInConstantTime(const uint8_t* a, const uint8_t* b, size_t count) {
    uint8_t different = 0;
    for (size_t i = 0; i < count; ++i) different |= a[i] ^ b[i];
    return different == 0;
}

// Overwrites what functions that have returned left of keys and passwords on the stack.
[[gnu::noinline]] inline void wipeStack() {
    uint8_t below[4096];
    wipeMemory(below, sizeof below);
}

}  // namespace quarvel
