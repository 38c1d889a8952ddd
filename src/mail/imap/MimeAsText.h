#pragma once

#include "core/DataBuffer.h"
#include "core/XString.h"

namespace quarvel {

// A whole mail as a string, for programs that have no bytes. One whose content is 8-bit text is read in the charset
// that it names first, all others are UTF-8. Replaces the output.
void mimeToText(const DataBuffer& mime, XString& out, LogBase& log);
// The bytes that are read so: in that charset where they can be, else in UTF-8.
DataBuffer textToMime(const XString& text, LogBase& log);

}  // namespace quarvel
