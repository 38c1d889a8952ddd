#pragma once

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// The addresses of host names, as texts, for the whole process. It holds nothing until Global.EnableDnsCaching
// turns it on. At most 1,600 names are kept: the oldest go.
void dnsCacheInsert(TextView hostname, TextView address);
// These replace the output.
bool dnsCacheLookup(TextView hostname, StringBuffer& address);
// The same, where a name that is a numeric IPv4 address is its own.
bool dnsCacheLookupOrLiteral(TextView hostname, StringBuffer& address);
void dnsCacheClear();

}  // namespace quarvel
