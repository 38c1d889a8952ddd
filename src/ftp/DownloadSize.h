#pragma once

#include <optional>

#include "core/StringBuffer.h"

namespace quarvel {

// What a server announces before it sends a file: "150 Opening BINARY mode data connection for a.txt (1234 bytes)."
struct AnnouncedSize {
    std::optional<uint64_t> bytes;
    bool isExact = true;  // else it serves for percentages alone
};

// Some servers are known for figures that are wrong.
struct ServerManner {
    StringBuffer greeting, syst;
    bool ignoreSizes = false;
    bool isOpenVms = false;
};
AnnouncedSize parseIntermediateRetrReply(const StringBuffer& reply, const ServerManner& server);

// How a download went, for the one decision whether the file is complete.
struct DownloadEnd {
    enum Data { closed, timedOut, aborted, broken, notWritten, notInflated } data = closed;
    uint64_t received = 0;
    std::optional<uint64_t> expected;  // none where the size is not known, or not to be trusted
    int lastStatus = 0;                // of the last reply; 0: none came
    bool endsUnsigned = false;         // TLS ended without its own word: somebody on the way may have cut it
};
// Null when it is complete, else why it is not.
const char* whyIncomplete(const DownloadEnd& end);

}  // namespace quarvel
