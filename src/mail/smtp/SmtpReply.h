#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

// A whole reply, of one or more lines.
struct SmtpReply {
    int code = 0;       // 0: none came
    StringBuffer text;  // its lines, each with CR LF

    bool isPositive() const { return code >= 200 && code <= 299; }
    bool wantsMore() const { return code == 334 || code == 354; }
    bool isServerClosing() const { return code == 421; }
    // What stands behind the code, of a reply of one line.
    StringBuffer value() const {
        StringBuffer value(text.view().substr(text.getSize() < 4 ? text.getSize() : 4));
        value.trim();
        return value;
    }
};

}  // namespace quarvel
