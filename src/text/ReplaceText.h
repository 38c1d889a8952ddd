#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

// Replaces a text by another in the bytes of a charset, both given in that charset. Only whole characters match:
// the end of one and the start of the next may look like the text, in UTF-16 and in the charsets of East Asia.
// Returns how often.
size_t replaceText(DataBuffer& data, int codePage, const DataBuffer& from, const DataBuffer& to);

}  // namespace quarvel
