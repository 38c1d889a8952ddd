#pragma once

#include "core/DataBuffer.h"
#include "core/XString.h"

namespace quarvel {

// Decodes a hash, a signature or a key, and appends it. Text that is not wholly in its encoding is refused: where
// other data may lose a stray character, half a hash must not be signed.
bool decodeWholeText(const XString& text, const XString& encoding, DataBuffer& out);

}  // namespace quarvel
