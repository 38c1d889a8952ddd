#include "net/transport/BandwidthThrottle.h"

#include <algorithm>

#include "net/transport/SocketParams.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

constexpr uint64_t windowMs = 5000, bucketMs = 1000, longestWaitMs = 10000;

}  // namespace

uint64_t (*BandwidthThrottle::clock)() = platform::tickCount64;
void (*BandwidthThrottle::sleep)(uint32_t) = platform::sleepMs;

BandwidthThrottle::Recent BandwidthThrottle::recent() const {
    const uint64_t now = clock();
    Recent recent{0, now};
    for (const Bucket& bucket : m_buckets) {
        if (!bucket.start || bucket.bytes <= 0 || now - bucket.start > windowMs) continue;
        recent.bytes += uint64_t(bucket.bytes);
        recent.since = std::min(recent.since, bucket.start);
    }
    return recent;
}

uint64_t BandwidthThrottle::recentRate() const {
    const auto [bytes, since] = recent();
    return bytes * 1000 / std::max<uint64_t>(clock() - since, 20);
}

// One for each second; the oldest makes room.
BandwidthThrottle::Bucket& BandwidthThrottle::bucketOf(uint64_t now) {
    Bucket* oldest = &m_buckets[0];
    for (Bucket& bucket : m_buckets) {
        if (bucket.start && now - bucket.start <= bucketMs) return bucket;
        if (bucket.start < oldest->start) oldest = &bucket;
    }
    *oldest = {now, 0};
    return *oldest;
}

bool BandwidthThrottle::throttle(uint32_t bytes, const SocketParams& io, LogBase& log) {
    const int64_t limit = m_limit;
    if (limit <= 0 || bytes == 0) return false;
    const uint64_t now = clock();
    const auto [before, since] = recent();
    Bucket& bucket = bucketOf(now);
    bucket.bytes += bytes;
    m_current = size_t(&bucket - m_buckets.data());
    if (before == 0) return false;

    const uint64_t required = (before + bytes) * 1000 / uint64_t(limit);
    uint64_t wait = std::min(required - std::min(required, now - since), longestWaitMs);
    for (constexpr uint64_t step = 50; wait > 0;) {
        const uint64_t slice = std::min(wait, step);
        sleep(uint32_t(slice));
        if (io.queryAbort(log)) return true;
        wait -= slice;
    }
    return false;
}

void BandwidthThrottle::adjustCurrent(int64_t bytes) {
    if (m_limit <= 0) return;
    int64_t& count = m_buckets[m_current].bytes;
    count = std::max<int64_t>(count + bytes, 0);
}

}  // namespace quarvel
