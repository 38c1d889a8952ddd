#pragma once

#include "core/DataBuffer.h"
#include "core/XString.h"

namespace quarvel {

// A whole mail as a string, for programs that have no bytes. Each 8-bit text in it is read in its own charset; what
// names none, as headers, in that of the first. Replaces the output.
void mimeToText(const DataBuffer& mime, XString& out, LogBase& log);
// The bytes that are read so: in those charsets where they can be, else in UTF-8.
DataBuffer textToMime(const XString& text);

}  // namespace quarvel
