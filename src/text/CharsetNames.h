#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

// Charsets are numbered as Windows code pages. Numbers from 1 to 99, but 37, stand for encodings of bytes as
// text, such as 1 for base64, which the same names lead to.
namespace codepage {
constexpr int utf16 = 1200, utf16BE = 1201, utf32 = 12000, utf32BE = 12001, ascii = 20127, latin1 = 28591, gsm = 55000,
              utf7 = 65000, utf8 = 65001, windows1252 = 1252, shiftJis = 932, korean = 949;
// What "ansi" and "oem" mean: the same everywhere, so that a program gives the same bytes on every machine.
constexpr int ansi = utf8, oem = 437;
}  // namespace codepage

// The code page to suppose for single-byte text that names none.
constexpr int legacyCodePage() { return codepage::windows1252; }

// The code page of a name in any of its spellings, 0 when unknown. The name is left as it was looked up.
int charsetNameToCodePage(StringBuffer& name);
int charsetNameToCodePageStr(TextView name);
inline bool isKnownCharset(TextView name) { return charsetNameToCodePageStr(name) != 0; }
inline bool isKnownCharsetSb(StringBuffer& name) { return charsetNameToCodePage(name) != 0; }
// The name that is written for a code page; false and an empty name when it has none.
bool codePageToCharsetName(int codePage, StringBuffer& name);

}  // namespace quarvel
