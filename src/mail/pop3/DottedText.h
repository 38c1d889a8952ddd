#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

// A text that ends with a line of a single dot; other lines that begin with a dot have one more. It comes in pieces,
// which are appended to a buffer, and becomes there what it was.
class DottedText {
public:
    explicit DottedText(DataBuffer& text) : m_text(text) {}

    // After each piece. True: the end was there. It is gone then, and what came behind it is in the other buffer.
    bool readOn(DataBuffer& behind);

private:
    DataBuffer& m_text;
    size_t m_done = 0;  // the text up to here is what it was
};

}  // namespace quarvel
