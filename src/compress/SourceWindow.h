#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace quarvel {

class LogBase;
class _qvDataSource;
class _qvIoParams;

// The part of a source that a decoder looks at. What the decoder leaves unread stays in front of what comes next,
// and zero bytes follow the last one, so that a fast loop may look a little too far.
class SourceWindow {
public:
    static constexpr size_t size = 65536, slack = 64;
    static constexpr uint32_t usualTimeoutMs = 30000;

    SourceWindow(_qvDataSource& source, const _qvIoParams& io, LogBase& log, uint32_t timeoutMs = usualTimeoutMs);

    SourceWindow(_qvDataSource&, const _qvIoParams&&, LogBase&, uint32_t = 0) = delete;  // io must stay

    // Reads on until something comes or the source has ended. False when the source fails, keeps silent for too long
    // or the caller is told to stop.
    bool readMore();
    bool ended() const { return m_ended; }
    bool failed() const { return m_failed; }

    std::span<const uint8_t> unread() const { return {m_buffer.get() + m_start, m_end - m_start}; }
    // Leaves only the rest of what unread() gave.
    void keep(std::span<const uint8_t> rest) { m_start = m_end - rest.size(); }

private:
    _qvDataSource& m_source;
    const _qvIoParams& m_io;
    LogBase& m_log;
    uint32_t m_timeoutMs;
    std::unique_ptr<uint8_t[]> m_buffer;
    size_t m_start = 0, m_end = 0;
    bool m_ended, m_failed = false;
};

}  // namespace quarvel
