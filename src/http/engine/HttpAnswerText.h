#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

class HttpControl;
class HttpResponseHeader;
class LogBase;
class ProgressMonitor;

// Inflates a body that came compressed. One that is damaged or cut off fails, and stays as it was; so does one that
// holds more than the options let into memory.
bool checkUngzipResponse(const HttpResponseHeader& header, DataBuffer& body, const HttpControl& options,
                         ProgressMonitor* monitor, LogBase& log);
// The same for the beginning of a body, of which this much is wanted.
void ungzipBeginning(const HttpResponseHeader& header, DataBuffer& body, size_t most);
// Turns a body into UTF-8 text: by the charset that the header names, or the document itself. Without any, valid UTF-8
// is UTF-8 and everything else code page 1252. Zero bytes become blanks. The text replaces the output, and the body's
// memory may go with it.
void convertResponseBodyToUtf8(const HttpResponseHeader& header, DataBuffer& body, StringBuffer& out, LogBase& log);

}  // namespace quarvel
