#include "platform/Heap.h"

#include <malloc.h>

namespace quarvel::platform {

void giveBackLargeBlocks() { ::mallopt(M_MMAP_THRESHOLD, 1 << 20); }

}  // namespace quarvel::platform
