#pragma once

#include <string_view>

#include "core/TextView.h"

namespace quarvel {

class LogBase;

// The code page of a header's text, guessed from what the header, the text around it and the caller know. 0: none,
// which is all that plain ASCII needs. A known code page (0: none) and a charset's name (or nothing) are clues.
int findHeaderCodePage(std::string_view header, std::string_view wholeText, int knownCodePage, TextView charsetClue,
                       LogBase& log);

// Whether a code page has all characters of a text, and others read them there. Windows has added characters to some
// charsets, and kept their names.
bool holdsText(int codePage, TextView utf8);
// The code page for encoded words of a text: the wanted one, where it holds the text.
int codePageOfWords(int wanted, TextView utf8);

// "?Q?" or "?B?", by which encoded words are known.
bool hasEncodedWordMark(std::string_view text);

}  // namespace quarvel
