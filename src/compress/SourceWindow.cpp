#include "compress/SourceWindow.h"

#include <chrono>
#include <cstring>

#include "io/DataSource.h"

namespace quarvel {

SourceWindow::SourceWindow(_qvDataSource& source, const _qvIoParams& io, LogBase& log, uint32_t timeoutMs)
    : m_source(source),
      m_io(io),
      m_log(log),
      m_timeoutMs(timeoutMs),
      m_buffer(std::make_unique_for_overwrite<uint8_t[]>(size + slack)),
      m_ended(source.endOfStream()) {
    std::memset(m_buffer.get(), 0, slack);
}

bool SourceWindow::readMore() {
    std::memmove(m_buffer.get(), m_buffer.get() + m_start, m_end - m_start);
    m_end -= m_start;
    m_start = 0;

    const auto start = std::chrono::steady_clock::now();
    size_t count = 0;
    while (!m_ended && count == 0) {
        m_failed = !m_source.readSource(m_buffer.get() + m_end, size - m_end, count, m_ended, m_io, m_timeoutMs, m_log);
        if (!m_failed && (count || m_ended)) break;
        const auto silence = std::chrono::steady_clock::now() - start;
        m_failed = m_failed || m_io.checkAborted(m_log) || silence > std::chrono::milliseconds(m_timeoutMs);
        if (m_failed) return false;
    }
    m_end += count;
    std::memset(m_buffer.get() + m_end, 0, slack);
    return true;
}

}  // namespace quarvel
