#pragma once

#include "core/TextView.h"

namespace quarvel {

class StringBuffer;

// Protocol versions as callers write them ("TLS 1.2 or higher") and the numbers that stand for them.
void tlsVersionName(int code, StringBuffer& out);
int tlsVersionCode(TextView text);

}  // namespace quarvel
