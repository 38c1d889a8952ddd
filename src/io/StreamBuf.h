#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

#include "core/DataBuffer.h"
#include "core/Ref.h"
#include "io/IoParams.h"

namespace quarvel {

// A pipe that writers fill and one reader drains, on threads of their own. A reader far behind holds the writers up,
// for two seconds at each write at most.
class _qvStreamBuf final : public RefCountedObject {
public:
    // Asked several times a second while a thread waits.
    using StopQuestion = std::function<bool()>;

    [[nodiscard]] bool appendBytes(const void* bytes, size_t count, const StopQuestion& isStopped);
    [[nodiscard]] bool appendDb(const DataBuffer& data, const StopQuestion& isStopped) {
        return appendBytes(data.getData(), data.getSize(), isStopped);
    }

    enum class Wait { data, end, timedOut, stopped, occupied };
    // Waits for unread bytes and appends them, all or this many at most (0: all).
    Wait waitForStreamData(uint32_t timeoutMs, size_t max, DataBuffer& out, const StopQuestion& isStopped);
    // Appends every unread byte, without waiting.
    void takeAll(DataBuffer& out);

    // There will be no more: what was written can still be read.
    void markClosed();
    bool isAtEnd() const;
    bool hasUnread() const;
    size_t getHeapSize() const;
    void setThrottle(bool throttle);

private:
    void take(size_t max, DataBuffer& out);
    size_t unread() const { return m_bytes.getSize() - m_position; }

    mutable std::mutex m_mutex;
    std::condition_variable m_filled, m_drained;
    DataBuffer m_bytes;
    size_t m_position = 0;
    bool m_closed = false;
    bool m_readerWaits = false;
    bool m_throttle = true;
};

// Where a stream keeps the pipe that it shares with another stream or thread.
class _qvStreamBufHolder {
public:
    Ref<_qvStreamBuf> getStreamBuf() const {
        CritSecExitor lock(m_lock);
        return m_buffer;
    }
    // Makes one when there is none.
    Ref<_qvStreamBuf> createStreamBuf() {
        CritSecExitor lock(m_lock);
        if (!m_buffer) m_buffer = makeRef<_qvStreamBuf>();
        return m_buffer;
    }
    void setStreamBuf(Ref<_qvStreamBuf> buffer) {
        CritSecExitor lock(m_lock);
        m_buffer = std::move(buffer);
    }
    void clearStreamBuf() { setStreamBuf(nullptr); }
    explicit operator bool() const { return bool(getStreamBuf()); }

private:
    QuarvelCritSec m_lock;
    Ref<_qvStreamBuf> m_buffer;
};

}  // namespace quarvel
