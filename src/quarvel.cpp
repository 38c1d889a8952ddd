#include <node.h>

#include "frame/Frame.h"

NODE_MODULE_INIT(/* exports, module, context */) { quarvel::frame::setUp(exports, context); }
