#pragma once

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// A mailbox's name as it stands between the quotes of a command: escaped, and in modified UTF-7 (RFC 3501, 5.1.3)
// where it has other characters than ASCII. The separator stays as it is. Replaces the output.
void encodeMailboxName(TextView name, TextView separator, StringBuffer& out);
// Of a name that a server has listed, without its quotes and their backslashes. One "/" at its end falls away.
void decodeMailboxName(TextView listed, StringBuffer& out);

}  // namespace quarvel
