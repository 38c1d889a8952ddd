#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

// UTF-7 (RFC 2152) and the form that mailbox names have in IMAP (RFC 3501), to and from UTF-16 in the host's byte
// order. Decoding gives what it can and says whether the input was well formed.
bool utf16ToUtf7(const DataBuffer& utf16, DataBuffer& out);
bool utf7ToUtf16(const DataBuffer& utf7, DataBuffer& out);
bool utf16ToModifiedUtf7(const DataBuffer& utf16, DataBuffer& out);
bool modifiedUtf7ToUtf16(const DataBuffer& utf7, DataBuffer& out);

}  // namespace quarvel
