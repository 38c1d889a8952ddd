#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

// A whole reply, of one or more lines.
struct FtpReply {
    int status = 0;  // 0: none came
    StringBuffer text;

    bool isPreliminary() const { return status >= 100 && status <= 199; }
    bool isPositive() const { return status >= 200 && status <= 299; }
    bool wantsMore() const { return status >= 300 && status <= 399; }
    // From 400 on a server refuses.
    bool isRefusal() const { return status >= 400; }
    // What stands behind the status code
    StringBuffer value() const;
};

}  // namespace quarvel
