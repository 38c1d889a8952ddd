#pragma once

#include <atomic>
#include <cstdint>

#include "core/TextView.h"

namespace quarvel {

class DataBuffer;
class LogBase;

// The system's own digests, where it has any. They are functions that are found by their names; this pointer gives
// them, and is null where there are none, as on this system.
using BcryptFunction = void (*)();
extern constinit std::atomic<BcryptFunction (*)(TextView name)> findBcryptFunction;

// The functions that are used of it. A status below 0 is a failure.
struct BcryptFunctions {
    using Status = int32_t;
    using Handle = uint64_t;
    Status (*closeAlgorithmProvider)(Handle algorithm, uint32_t flags);
    Status (*openAlgorithmProvider)(Handle* algorithm, const char16_t* name, const char16_t* implementation,
                                    uint32_t flags);
    Status (*getProperty)(Handle object, const char16_t* name, uint8_t* out, uint32_t room, uint32_t* size,
                          uint32_t flags);
    Status (*createHash)(Handle algorithm, Handle* hash, uint8_t* object, uint32_t objectSize, const uint8_t* secret,
                         uint32_t secretSize, uint32_t flags);
    Status (*hashData)(Handle hash, const uint8_t* data, uint32_t size, uint32_t flags);
    Status (*destroyHash)(Handle hash);
    Status (*finishHash)(Handle hash, uint8_t* out, uint32_t size, uint32_t flags);
};

// SHA-1, SHA-256, SHA-384 and SHA-512; false for other digests, and where the system fails: then the library's own
// ones serve. Appends.
bool msCngHash(int hashId, const void* data, size_t size, DataBuffer& out, LogBase& log);

}  // namespace quarvel
