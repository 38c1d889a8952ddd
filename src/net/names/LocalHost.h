#pragma once

namespace quarvel {

class LogBase;
class StringBuffer;

// This machine's name, as others know it. Asked once; false when it has none, and is "localhost".
bool getLocalHostname(StringBuffer& out, LogBase& log);
// The address under which others reach it
bool myIpAddress(StringBuffer& out);

}  // namespace quarvel
