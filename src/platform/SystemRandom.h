#pragma once

#include <cstddef>

namespace quarvel::platform {

// Fills memory from the system's source of random bytes, fit for keys. False when there is none.
[[nodiscard]] bool randomBytes(void* out, size_t size);

// Stirs bytes into the system's source. They can only add to what is unpredictable in it.
bool mixRandomSource(const void* bytes, size_t size);

}  // namespace quarvel::platform
