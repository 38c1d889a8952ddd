#pragma once

#include "core/DataBuffer.h"
#include "core/LogBase.h"

namespace quarvel {

// What is sent to a card must be whole: half a command means another one, and half a PIN costs an attempt.
inline bool readHex(TextView text, DataBuffer& out, LogBase& log) {
    size_t digits = 0;
    bool others = false;
    for (const char c : text.view()) {
        const bool isDigit = isxdigit(uint8_t(c));
        digits += isDigit;
        others = others || (!isDigit && isalnum(uint8_t(c)));
    }
    if (digits % 2 || others) return fail(log, "The text is not hexadecimal, two digits a byte.");
    return out.appendEncoded(text, "hex");
}

}  // namespace quarvel
