#include "platform/LargePages.h"

#include <malloc.h>
#include <sys/mman.h>

#include <cstdint>

namespace quarvel::platform {

// The advice is for all pages of the block. Were some left out, the system would keep the block in several mappings,
// and realloc could no longer move it without a copy.
void expectFullUse(void* block) {
    constexpr uintptr_t page = 4096;
    const uintptr_t memory = reinterpret_cast<uintptr_t>(block);
    const uintptr_t from = memory & ~(page - 1);
    const uintptr_t to = (memory + malloc_usable_size(block) + page - 1) & ~(page - 1);
    madvise(reinterpret_cast<void*>(from), to - from, MADV_HUGEPAGE);
}

}  // namespace quarvel::platform
