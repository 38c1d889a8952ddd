#pragma once

#include "core/XString.h"

namespace quarvel {

class LogBase;
class _qvPublicKey;

// PuTTY's private key files.

// Versions 2 and 3, encrypted or not.
bool loadPuttyKey(TextView text, TextView password, _qvPublicKey& key, XString& comment, LogBase& log);
// Version 2. An empty password leaves the key in the clear. Without a comment the file gets one of type and date.
bool writePuttyKey(const _qvPublicKey& key, TextView password, const XString& comment, StringBuffer& out, LogBase& log);

}  // namespace quarvel
