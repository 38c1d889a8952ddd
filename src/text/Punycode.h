#pragma once

#include "core/XString.h"

namespace quarvel {

// Punycode (RFC 3492) of a whole text, without the "xn--" that host names put in front.
bool punycodeEncode(const XString& text, XString& out);
bool punycodeDecode(const XString& text, XString& out);

}  // namespace quarvel
