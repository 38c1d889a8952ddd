#include "io/Output.h"

#include <algorithm>

#include "core/Adler32.h"
#include "io/PerformanceMon.h"

namespace quarvel {

void _qvOutput::resetTotals(ProgressMonitor* monitor) {
    throughput.startTick = ProgressMonitor::clock();
    if (throughput.monitor && monitor) throughput.monitor->beginPerformanceChunk();
    if (throughput.bytes) *throughput.bytes = 0;
    if (throughput.bytesPerSecond) *throughput.bytesPerSecond = 0;
    if (throughput.percent) *throughput.percent = 0;
}

void _qvOutput::endPerformanceChunk(ProgressMonitor* monitor) {
    if (throughput.monitor) throughput.monitor->endPerformanceChunk(monitor);
}

void _qvOutput::measure(size_t count, const _qvIoParams& io) {
    if (throughput.monitor && io.monitor()) throughput.monitor->updatePerformance32(count, io.monitor());
    if (!throughput.bytes) return;
    const uint64_t bytes = *throughput.bytes += count;
    const uint32_t elapsed = ProgressMonitor::clock() - throughput.startTick;
    if (!throughput.bytesPerSecond || elapsed == 0) return;
    *throughput.bytesPerSecond = uint32_t(double(bytes) * 1000 / elapsed);
    if (throughput.percent)
        *throughput.percent =
            throughput.expectedTotal ? uint32_t(double(bytes) * 100 / double(throughput.expectedTotal)) : 0;
}

bool _qvOutput::writePiece(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    measure(count, io);
    if (computeAdler) m_adler = adler32(m_adler, static_cast<const uint8_t*>(bytes), count);
    if (!writeBytesRaw(bytes, count, io, log)) {
        log.LogError(m_transform ? "Failed to write encoded bytes." : "Failed to write bytes.");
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
    if (!m_transform) return writePiece(bytes, count, io, log);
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
        if (!writePiece(piece, size, io, log)) return false;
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

bool OutputDataBuffer::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) {
    if (m_failed) return false;
    if (count > m_most - std::min<uint64_t>(m_index, m_most)) return fail(log, "The result is too large for memory.");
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
