#include <node.h>

#include "frame/Frame.h"
#include "platform/Heap.h"

NODE_MODULE_INIT(/* exports, module, context */) {
    [[maybe_unused]] static const bool once = (quarvel::platform::giveBackLargeBlocks(), true);
    quarvel::frame::setUp(exports, context);
}
