#include "platform/LargePages.h"

#include <sys/mman.h>

#include <cstdint>

namespace quarvel::platform {

void expectFullUse(void* memory, size_t size) {
    constexpr uintptr_t page = 2 << 20;
    uintptr_t from = (reinterpret_cast<uintptr_t>(memory) + page - 1) & ~(page - 1);
    uintptr_t to = (reinterpret_cast<uintptr_t>(memory) + size) & ~(page - 1);
    if (from < to) madvise(reinterpret_cast<void*>(from), to - from, MADV_HUGEPAGE);
}

}  // namespace quarvel::platform
