#pragma once

namespace quarvel::platform {

// Says that a large block from malloc will soon be written from end to end. The system then maps it in large pages
// where it has them: the first write to a block costs more than the copying otherwise.
void expectFullUse(void* block);

}  // namespace quarvel::platform
