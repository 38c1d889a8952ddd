#pragma once

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// Numbers in text. Each reader skips blanks and tabs, reads up to the first byte that does not belong, or to
// the maximum of characters, and tells how many it passed over. A number beyond 32 bits wraps round, save a
// hexadecimal one, which stops at 4294967295.
int32_t parseDecimalInt(TextView text);
int32_t parseDecimalIntEx(TextView text, size_t& consumed);
int32_t parseDecimalIntN(TextView text, size_t max, size_t& consumed);
uint32_t parseDecimalUInt(TextView text);
uint32_t parseDecimalUIntEx(TextView text, size_t& consumed);
uint32_t parseDecimalUIntN(TextView text, size_t max, size_t& consumed);  // digits alone, no sign
uint32_t hexToUInt32(TextView text);
uint32_t hexToUInt32Ex(TextView text, size_t& consumed);
// The next characters, 8 at most, as a field of hexadecimal digits: all of them are passed over.
uint32_t hexToUInt32N(TextView text, size_t count, size_t& consumed);
uint32_t octalToUInt32(TextView text);
uint32_t octalToUInt32Ex(TextView text, size_t& consumed);

// Octal digits, filled up with zeros to the width; both at most 11.
void uint32ToOctal(uint32_t value, size_t width, StringBuffer& out);
// Whether a field holds nothing but octal digits, blanks and zero bytes.
bool isOctalField(const void* bytes, size_t count);
// Cuts off after at most 4 decimals, without rounding.
void doubleToFixed(double value, int decimals, StringBuffer& out);

}  // namespace quarvel
