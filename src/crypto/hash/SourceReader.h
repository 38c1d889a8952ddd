#pragma once

#include <vector>

#include "core/DataBuffer.h"
#include "core/ProgressMonitor.h"
#include "io/DataSource.h"

namespace quarvel {

// Reads a source to its end in full pieces; only the last may be shorter.
class SourceReader {
public:
    SourceReader(_qvDataSource& source, size_t pieceSize, ProgressMonitor* monitor, DataBuffer* copy)
        : m_source(source), m_monitor(monitor), m_copy(copy), m_buffer(pieceSize) {}

    // The next piece; false at the end, and when a read failed.
    bool next(LogBase& log) {
        m_size = 0;
        while (!m_end && m_size < m_buffer.size()) {
            size_t count = 0;
            if (!m_source.readSource(m_buffer.data() + m_size, m_buffer.size() - m_size, count, m_end, m_monitor, 0,
                                     log)) {
                m_failed = true;
                return false;
            }
            if (m_copy && count) m_copy->append(m_buffer.data() + m_size, count);
            m_size += count;
        }
        return m_size > 0;
    }
    std::span<const uint8_t> piece() const { return {m_buffer.data(), m_size}; }
    bool failed() const { return m_failed; }

    // Reports the piece as done. True: the caller's application wants no more.
    bool stopped(const char* message, LogBase& log) {
        if (!m_monitor || !m_monitor->consumeProgress(int64_t(m_size), log)) return false;
        log.LogError(message);
        return true;
    }

private:
    _qvDataSource& m_source;
    ProgressMonitor* m_monitor;
    DataBuffer* m_copy;
    std::vector<uint8_t> m_buffer;
    size_t m_size = 0;
    bool m_end = m_source.endOfStream();
    bool m_failed = false;
};

}  // namespace quarvel
