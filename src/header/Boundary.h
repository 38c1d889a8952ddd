#pragma once

namespace quarvel {

class StringBuffer;

// Replaces the text by a new boundary for the parts of a message: 36 characters that no text is likely to hold.
void generateMimeBoundary(StringBuffer& out);

}  // namespace quarvel
