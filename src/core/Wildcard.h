#pragma once

#include "core/TextView.h"

namespace quarvel {

class ExtPtrArraySb;

// Wildcards: "*" stands for any run of bytes, every other byte for itself.
bool matchesWildcard(TextView text, TextView pattern, bool caseSensitive);
bool matchesAnyWildcard(TextView text, const ExtPtrArraySb& patterns, bool caseSensitive);

}  // namespace quarvel
