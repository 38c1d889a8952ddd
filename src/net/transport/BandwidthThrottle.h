#pragma once

#include <array>
#include <atomic>
#include <cstdint>

namespace quarvel {

class LogBase;
class SocketParams;

// Keeps one direction of a connection at a rate, measured over the last five seconds. For one thread at a time; the
// limit may be set by any.
class BandwidthThrottle {
public:
    void setLimit(int64_t bytesPerSecond) { m_limit = bytesPerSecond; }
    int64_t limit() const { return m_limit; }
    // Counts bytes that are about to pass and sleeps as long as they are too many, at most ten seconds. True: stop.
    bool throttle(uint32_t bytes, const SocketParams& io, LogBase& log);
    // Where fewer or more passed than were counted.
    void adjustCurrent(int64_t bytes);
    uint64_t recentRate() const;

    // Tests script them.
    static uint64_t (*clock)();
    static void (*sleep)(uint32_t ms);

private:
    struct Bucket {
        uint64_t start = 0;  // 0: free
        int64_t bytes = 0;
    };
    struct Recent {
        uint64_t bytes, since;
    };
    Recent recent() const;
    Bucket& bucketOf(uint64_t now);

    std::atomic<int64_t> m_limit{0};
    std::array<Bucket, 5> m_buckets;
    size_t m_current = 0;
};

}  // namespace quarvel
