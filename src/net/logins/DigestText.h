#pragma once

#include <initializer_list>

#include "core/StringBuffer.h"

namespace quarvel {

// The MD5 of texts with colons between them, as 32 small hexadecimal digits: what digest logins are made of.
StringBuffer md5Text(std::initializer_list<TextView> texts);
// Appends name="value", with escapes for what would end the value.
void appendDirective(const char* name, TextView value, StringBuffer& out);

}  // namespace quarvel
