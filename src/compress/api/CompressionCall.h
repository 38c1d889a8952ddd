#pragma once

#include "compress/api/Compression.h"
#include "core/MethodFrame.h"

namespace quarvel {

// The frame of its methods, which work with the settings as they are when the call begins.
class ClsCompression::Call : public MethodFrame {
public:
    Call(ClsCompression& object, TextView method);
};

}  // namespace quarvel
