#pragma once

#include <string>
#include <vector>

#include "core/TextView.h"

namespace quarvel {

class LogBase;
class StringBuffer;

// Records that mail needs, from the system's name server. They wait as long as the system's resolver does.

struct MxRecord {
    int preference;  // the lowest first, for whoever sends
    std::string exchange;
};
bool dnsQueryMx(TextView domain, std::vector<MxRecord>& out, LogBase& log);
// Each record is one text, however many strings it came in.
bool dnsQueryTxt(TextView domain, std::vector<std::string>& out, LogBase& log);
// All texts of a name, run together: where keys of mail signatures stand.
bool domainKeyDnsLookup(TextView domain, StringBuffer& out, LogBase& log);

}  // namespace quarvel
