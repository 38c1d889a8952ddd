#include "io/Buffered.h"

#include <algorithm>

namespace quarvel {

void BufferedSource::setSource(_qvDataSource* source) {
    if (source != m_source) m_failed = m_ended = false;
    m_source = source;
}

bool BufferedSource::fill(const _qvIoParams& io, LogBase& log) {
    m_index = m_held = 0;
    bool end = false;
    m_failed = m_failed || !m_source || !m_source->readSource(m_block, sizeof m_block, m_held, end, io, 0, log);
    if (m_failed) m_held = 0;
    m_ended = m_held == 0;
    return !m_ended;
}

bool BufferedSource::read(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io, LogBase& log) {
    count = 0;
    end = false;
    if (!buffer) return false;
    const size_t held = std::min(m_held - m_index, size);
    std::copy_n(m_block + m_index, held, buffer);
    m_index += held;
    count = held;
    if (count == size) return true;
    if (!m_source) return false;
    size_t more = 0;
    if (!m_source->readSource(buffer + held, size - held, more, end, io, 0, log)) m_failed = true;
    count += more;
    return !m_failed;
}

void BufferedOutput::setOutput(_qvOutput* output) {
    if (output != m_output) m_failed = false;
    m_output = output;
}

size_t BufferedOutput::writeItems(const void* items, size_t itemSize, size_t count, const _qvIoParams& io,
                                  LogBase& log) {
    return count && itemSize && writeBytesRaw(items, itemSize * count, io, log) ? count : 0;
}

bool BufferedOutput::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    if (count > sizeof m_block - m_held) {
        if (!flush(io, log)) return false;
        if (count >= sizeof m_block) {
            if (m_output && !m_output->writeBytes(bytes, count, io, log)) m_failed = true;
            return !m_failed;
        }
    }
    std::copy_n(static_cast<const uint8_t*>(bytes), count, m_block + m_held);
    m_held += count;
    return !m_failed;
}

bool BufferedOutput::flush(const _qvIoParams& io, LogBase& log) {
    const size_t held = std::exchange(m_held, 0);
    if (!m_failed && m_output && !m_output->writeBytes(m_block, held, io, log)) m_failed = true;
    return !m_failed;
}

}  // namespace quarvel
