#pragma once

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// One form for the URLs under which a site offers the same page: its start page has no name, and an alias of the host
// gives way to the official name, for which the DNS is asked. Replaces the output.
void canonicalizeUrl(TextView url, StringBuffer& out);

}  // namespace quarvel
