#pragma once

#include <string_view>

#include "core/DataBuffer.h"
#include "pdf/PdfKind.h"

namespace quarvel {

// Reading the notation of PDF where it stands.
//
// A function is given a text and a position in it, which moves behind what was read. When it fails, the position is
// where it stopped.

size_t skipWs(std::string_view text, size_t at);
size_t skipDigits(std::string_view text, size_t at);
size_t skipWsAndComments(std::string_view text, size_t at);

// A number that is too large is the largest one.
bool parseUIntToken(std::string_view text, size_t& at, uint32_t& out);
// Between the two stand white space or points.
bool parseTwoUInts(std::string_view text, size_t& at, uint32_t& first, uint32_t& second);
// The number and generation with which a reference begins.
bool parseRef(std::string_view text, size_t& at, PdfRef& out);

// Whether two numbers stand there, with which an object begins.
bool isObjHeaderStart(std::string_view text, size_t at);
// Whether a reference stands there: "12 0 R".
bool isReference(std::string_view text, size_t at);
bool startsWithAt(std::string_view text, size_t at, std::string_view word);

// The last place of a word between white space, or npos.
size_t findKeywordBackward(std::string_view text, std::string_view word);

// What kind of object a text begins with; none for what is no object. It goes by the first bytes alone.
PdfKind kindOfObject(std::string_view text, size_t at);

// Passes over one object, which stands right there. In the outermost dictionary it notes the value of /Length.
bool scanDirectObject(std::string_view text, size_t& at, LogBase& log, std::string_view* lengthValue = nullptr);

// Appends the bytes of a string, which is given with its marks.
bool decodePdfString(std::string_view token, DataBuffer& out, LogBase& log);
// Appends bytes as they stand between the parentheses of a string. The strict form has nothing but printable ASCII.
enum class PdfEscapes { needed, strict };
void escapeLiteralString(std::string_view bytes, PdfEscapes escapes, StringBuffer& out);

}  // namespace quarvel
