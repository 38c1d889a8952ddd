#include "net/transport/BulkSendBehavior.h"

#include <algorithm>

#include "net/transport/SocketParams.h"

namespace quarvel {

namespace {

constexpr uint64_t freeBytes = 65'536;     // that go out as they come
constexpr uint64_t gentleBytes = 262'144;  // up to here a cloud's host gets a slow start
constexpr int64_t leastPace = 10'485'760;  // bytes per second
constexpr uint64_t windowMs = 5000;

}  // namespace

void BulkSendBehavior::setBulkSendBehavior(bool on, bool cloudHost) {
    if (m_on == on) return;
    if (on) m_sent = m_start = m_window = m_blocked = 0;
    m_cloudHost = cloudHost;
    m_on = on;
}

uint64_t BulkSendBehavior::bytesPerMs() const {
    return m_sent / std::max<uint64_t>(BandwidthThrottle::clock() - m_start, 1);
}

bool BulkSendBehavior::pace(uint32_t bytes, const SocketParams& io, LogBase& log) {
    if (!m_on) return false;
    const uint64_t now = BandwidthThrottle::clock();
    if (m_sent == 0) m_start = now;
    if (m_sent <= freeBytes) return false;
    if (m_sent <= gentleBytes && m_blocked == 0 && m_cloudHost) {
        if (now == m_start || bytesPerMs() > 2048) BandwidthThrottle::sleep(1);
        return false;
    }
    const int64_t limit = m_throttle.limit();
    if (limit == 0) return false;
    if (m_window == 0) m_window = now;
    if (now - m_window >= windowMs) {
        m_throttle.setLimit(std::max(limit * 60 / 59, leastPace));
        m_window = now;
    }
    return m_throttle.throttle(bytes, io, log);
}

void BulkSendBehavior::wouldBlock() {
    if (!m_on) return;
    ++m_blocked;
    const uint64_t now = BandwidthThrottle::clock();
    if (m_sent < freeBytes || now == m_start || bytesPerMs() <= 128) return;
    m_throttle.setLimit(std::max(int64_t(bytesPerMs()) * 972, leastPace));
    m_window = now;
}

}  // namespace quarvel
