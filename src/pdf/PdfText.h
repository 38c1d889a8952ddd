#pragma once

#include "core/DataBuffer.h"
#include "core/XString.h"

namespace quarvel {

// Texts that people read in a document, such as names and reasons.

// Their bytes are UTF-16 with its mark, UTF-8, or else code page 1252.
StringBuffer pdfTextToUtf8(std::string_view bytes);

// A text as a string of a document, with its parentheses. All readers know ASCII and UTF-16, which has its mark;
// Latin-1 stands for itself where it is allowed.
enum class PdfCharset { ascii, latin1 };
StringBuffer utf8ToPdfString(TextView text, PdfCharset charset);
// The same in a charset of the caller's choice, whatever readers make of it.
StringBuffer utf8ToPdfString(TextView text, TextView charsetName);

}  // namespace quarvel
