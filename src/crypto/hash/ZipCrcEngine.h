#pragma once

#include <span>

#include "core/Crc32.h"

namespace quarvel {

class LogBase;
class ProgressMonitor;
class XString;

// The CRC-32 of zip, gzip and PNG: running, of bytes in one call, or of a file.
class ZipCRC {
public:
    void beginStream() { m_crc = 0; }
    void moreData(const void* data, size_t size) {
        if (data) m_crc = crc32(m_crc, data, size);
    }
    // The CRC so far. More data may follow.
    uint32_t endStream() const { return m_crc; }

    // The verdict is 1 for what looks like binary data and 0 for text, as zip notes it; it stays as it was when
    // there are no bytes.
    static uint32_t bufferCRC(const void* data, size_t size, uint16_t* verdict = nullptr);
    [[nodiscard]] static bool fileCRC(const XString& path, uint32_t& crc, ProgressMonitor* monitor, LogBase& log);

private:
    uint32_t m_crc = 0;
};

}  // namespace quarvel
