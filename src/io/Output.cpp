#include "io/Output.h"

#include <algorithm>

#include "core/Adler32.h"

namespace quarvel {

bool _qvOutput::writePiece(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    if (computeAdler) m_adler = adler32(m_adler, static_cast<const uint8_t*>(bytes), count);
    if (!writeBytesRaw(bytes, count, io, log)) {
        m_failed = true;
        return false;
    }
    m_bytesWritten += count;
    if (!io.monitor()) return true;
    bool stop = progressByCount ? io.monitor()->consumeProgress(int64_t(count), log) : io.monitor()->abortCheck(log);
    if (!stop) return true;
    log.LogError("Output aborted by application callback.");
    m_failed = true;
    return false;
}

bool _qvOutput::writeBytes(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    if (!bytes || count == 0) return true;
    if (!m_transform) {
        if (writePiece(bytes, count, io, log)) return true;
        log.LogError("Failed to write bytes.");
        return false;
    }
    uint8_t piece[4096];
    auto from = static_cast<const uint8_t*>(bytes);
    while (count) {
        size_t size = std::min(count, sizeof piece);
        std::copy_n(from, size, piece);
        if (!m_transform->encryptInPlace(piece, size, log)) {
            log.LogError("transform/encode failed.");
            m_failed = true;
            return false;
        }
        if (!writePiece(piece, size, io, log)) {
            log.LogError("Failed to write encoded bytes.");
            return false;
        }
        from += size;
        count -= size;
    }
    return true;
}

bool _qvOutput::writeUInt16LE(uint16_t value, const _qvIoParams& io, LogBase& log) {
    uint8_t bytes[2] = {uint8_t(value), uint8_t(value >> 8)};
    return writeBytes(bytes, sizeof bytes, io, log);
}

bool _qvOutput::writeUInt32LE(uint32_t value, const _qvIoParams& io, LogBase& log) {
    uint8_t bytes[4];
    for (int i = 0; i < 4; ++i) bytes[i] = uint8_t(value >> (8 * i));
    return writeBytes(bytes, sizeof bytes, io, log);
}

bool _qvOutput::writeUInt64LE(uint64_t value, const _qvIoParams& io, LogBase& log) {
    uint8_t bytes[8];
    for (int i = 0; i < 8; ++i) bytes[i] = uint8_t(value >> (8 * i));
    return writeBytes(bytes, sizeof bytes, io, log);
}

bool OutputDataBuffer::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase&) {
    if (m_failed) return false;
    size_t size = m_target.getSize();
    if (m_index > size) m_target.appendCharN(0, m_index - size);
    m_target.store().replace(m_index, count, bytes, count);
    m_index += count;
    return true;
}

bool OutputDataBuffer::seekToEnd(LogBase&) {
    m_index = m_target.getSize();
    return true;
}

bool OutputDataBuffer::seekAbsolute(int64_t position, LogBase&) {
    if (m_failed || position < 0) return false;
    m_index = size_t(position);
    return true;
}

bool OutputDataBuffer::resetOutput(LogBase&) {
    m_target.clear();
    m_index = 0;
    return true;
}

}  // namespace quarvel
