#pragma once

#include <cstddef>

namespace quarvel::platform {

// Says that a large block will soon be written from end to end. The system then maps it in large pages where it has
// them: the first write to a block costs more than the copying otherwise.
void expectFullUse(void* memory, size_t size);

}  // namespace quarvel::platform
