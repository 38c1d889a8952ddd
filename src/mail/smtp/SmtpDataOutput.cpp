#include "mail/smtp/SmtpDataOutput.h"

#include <cstring>

namespace quarvel {

static constexpr size_t pieceSize = 65536;

bool SmtpDataOutput::flush(const _qvIoParams& io, LogBase& log) {
    if (m_waiting.isEmpty()) return true;
    const bool success = m_connection.writeSb(m_waiting, io, log);
    m_waiting.weakClear();
    return success;
}

bool SmtpDataOutput::emit(std::string_view bytes, const _qvIoParams& io, LogBase& log) {
    if (m_waiting.getSize() + bytes.size() < pieceSize) return m_waiting.append(bytes);
    return flush(io, log) && m_connection.writeBytes(bytes.data(), bytes.size(), io, log);
}

bool SmtpDataOutput::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    const char *at = static_cast<const char*>(bytes), *const end = at + count, *good = at;
    auto insert = [&](std::string_view what) {
        const bool success = emit({good, size_t(at - good)}, io, log) && emit(what, io, log);
        good = at;
        return success;
    };
    while (at < end) {
        if (m_afterCr) {
            m_afterCr = false;
            m_atLineStart = true;
            if (*at == '\n') {
                ++at;
                continue;
            }
            if (!insert("\n")) return false;
        }
        if (m_atLineStart && *at == '.' && !insert(".")) return false;
        m_atLineStart = false;
        const char* const lineFeed = static_cast<const char*>(memchr(at, '\n', size_t(end - at)));
        const char* const lineEnd = lineFeed ? lineFeed : end;
        const char* const carriageReturn = static_cast<const char*>(memchr(at, '\r', size_t(lineEnd - at)));
        if (carriageReturn) {
            at = carriageReturn + 1;
            m_afterCr = true;
        } else if (lineFeed) {
            at = lineFeed;
            if (!insert("\r")) return false;
            ++at;
            m_atLineStart = true;
        } else {
            at = end;
        }
    }
    return emit({good, size_t(end - good)}, io, log);
}

bool SmtpDataOutput::end(const _qvIoParams& io, LogBase& log) {
    const char* const lineEnd = m_afterCr ? "\n" : m_atLineStart ? "" : "\r\n";
    return emit(lineEnd, io, log) && emit(".\r\n", io, log) && flush(io, log);
}

}  // namespace quarvel
