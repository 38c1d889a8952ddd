#pragma once

#include <string_view>

#include "core/TextView.h"

namespace quarvel {

class LogBase;

// The code page of a header's text, guessed from what the header, the text around it and the caller know. 0: none,
// which is all that plain ASCII needs. A known code page (0: none) and a charset's name (or nothing) are clues.
int findHeaderCodePage(std::string_view header, std::string_view wholeText, int knownCodePage, TextView charsetClue,
                       LogBase& log);

// "?Q?" or "?B?", by which encoded words are known.
bool hasEncodedWordMark(std::string_view text);

}  // namespace quarvel
