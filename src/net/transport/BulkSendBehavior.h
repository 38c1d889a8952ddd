#pragma once

#include "net/transport/BandwidthThrottle.h"

namespace quarvel {

// Paces the sending of much data to servers that punish a sender which fills every buffer on the way: a little slower
// than what went through when the buffers were full first.
class BulkSendBehavior {
public:
    void setBulkSendBehavior(bool on, bool cloudHost);
    // Before a piece is sent. True: stop.
    bool pace(uint32_t bytes, const SocketParams& io, LogBase& log);
    void wouldBlock();
    void sent(size_t bytes) { m_sent += m_on ? bytes : 0; }

private:
    uint64_t bytesPerMs() const;

    std::atomic<bool> m_on{false}, m_cloudHost{false};
    uint64_t m_sent = 0;
    uint64_t m_start = 0;   // of the first byte
    uint64_t m_window = 0;  // since when the pace is the same
    uint32_t m_blocked = 0;
    BandwidthThrottle m_throttle;
};

}  // namespace quarvel
