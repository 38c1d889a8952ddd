#include "http/rest/ContentWriter.h"

#include <charconv>

#include "core/LogBase.h"

namespace quarvel {

bool ContentWriter::write(std::span<const uint8_t> bytes) {
    constexpr size_t mostHeld = 65536;
    if (bytes.empty()) return true;
    if (m_inChunks) {
        char size[18];
        char* const end = std::to_chars(size, size + 16, bytes.size(), 16).ptr;
        end[0] = '\r';
        end[1] = '\n';
        m_held.append(size, size_t(end + 2 - size));
    }
    if (m_held.getSize() + bytes.size() <= mostHeld) {
        m_held.append(bytes);
    } else if (!flush() || !m_out.writeBytes(bytes.data(), bytes.size(), m_io, m_log)) {
        return false;
    }
    if (m_inChunks) m_held.appendStr("\r\n");
    return true;
}

bool ContentWriter::flush() {
    const bool written = m_held.isEmpty() || m_out.writeDb(m_held, m_io, m_log);
    m_held.clear();
    m_sent |= written;
    return written;
}

bool ContentWriter::finish() {
    if (m_inChunks) m_held.appendStr("0\r\n\r\n");
    return flush();
}

}  // namespace quarvel
