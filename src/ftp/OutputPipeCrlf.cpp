#include "ftp/OutputPipeCrlf.h"

namespace quarvel {

bool OutputPipeCrlf::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    if (!m_next) return false;
    if (!bytes || count == 0) return true;
    if (m_mode < toCrlf || m_mode > toCr) return m_next->writeBytes(bytes, count, io, log);
    const std::string_view lineEnd = m_mode == toCrlf ? "\r\n" : m_mode == toLf ? "\n" : "\r";
    const char* at = static_cast<const char*>(bytes);
    const char* const end = at + count;
    DataBuffer out;
    // A line end is written at its first byte. The LF of a pair is then passed over.
    while (at < end) {
        if (m_afterCr && *at == '\n') ++at;
        m_afterCr = false;
        const char* const start = at;
        while (at < end && *at != '\r' && *at != '\n') ++at;
        out.append(start, size_t(at - start));
        if (at == end) break;
        m_afterCr = *at++ == '\r';
        out.append(lineEnd.data(), lineEnd.size());
    }
    return out.isEmpty() || m_next->writeDb(out, io, log);
}

}  // namespace quarvel
