#pragma once

#include "core/ProgressMonitor.h"
#include "platform/Resolver.h"

namespace quarvel {

class StringBuffer;

// The system's resolver answers when it likes. So it is asked on a thread of its own, and who waits looks at the clock
// and for an abort. A thread that nobody waits for any more ends by itself.
//
// A time-out of 0 is hours.
struct ResolveOutcome {
    bool aborted = false;
    bool timedOut = false;
};

// The first IPv4 address, as text. A name may be a URL; its host counts. The DNS cache is asked first, and learns.
bool resolveIpv4(TextView host, StringBuffer& address, ResolveOutcome& outcome, uint32_t timeoutMs,
                 ProgressMonitor* monitor, LogBase& log);
// All addresses. The cache is the caller's affair.
bool resolveHostname6(TextView host, int port, platform::ResolvedHost& out, ResolveOutcome& outcome, uint32_t timeoutMs,
                      ProgressMonitor* monitor, LogBase& log);
// What the system knows of a name, at most this long. It tries the name without what does not belong there, and a name
// of two parts with "www." before it.
bool qv_gethostbyname(TextView host, platform::ResolvedHost& out, uint32_t timeoutMs, LogBase& log);

// A host name without blanks, quotes, brackets and the like, in small letters.
void cleanHostname(TextView host, StringBuffer& out);

// Asks the system. Tests put a slow one here.
extern int (*systemResolver)(const std::string& name, platform::AddressFamily family, platform::ResolvedHost& out);

}  // namespace quarvel
