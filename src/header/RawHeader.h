#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

// Finds one field in header text that nobody has parsed, and appends its value as it stands: with its continuation
// lines and all line ends.
bool findMimeHeaderField(TextView header, TextView name, StringBuffer& out);

// The same for text that begins at a field's name.
void copyRawFieldValue(TextView field, StringBuffer& out);

}  // namespace quarvel
