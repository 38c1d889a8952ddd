#include "io/DataSource.h"

#include <algorithm>
#include <vector>

#include "core/Crc32.h"
#include "io/Output.h"

namespace quarvel {

namespace {

constexpr size_t chunkSize = 65536;

}  // namespace

bool _qvDataSource::readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams& io, size_t maxBytes,
                                   uint32_t timeoutMs, LogBase& log) {
    size_t wanted = std::clamp<size_t>(maxBytes, 1, chunkSize), count = 0;
    if (!readSourceChunk(out.getAppendPtr(wanted), wanted, count, end, io, timeoutMs, log)) return false;
    out.addToSize(count);
    return true;
}

bool _qvDataSource::skipBytes(uint64_t count, const _qvIoParams& io, LogBase& log) {
    std::vector<uint8_t> buffer(size_t(std::min<uint64_t>(count, chunkSize)));
    while (count > 0 && !endOfStream()) {
        size_t got = 0;
        bool end = false;
        size_t wanted = size_t(std::min<uint64_t>(count, buffer.size()));
        if (!readSourceChunk(buffer.data(), wanted, got, end, io, 0, log)) return false;
        count -= got;
        if (end) break;
        if (got == 0) return false;
    }
    return true;
}

bool _qvDataSource::deliver(uint8_t* bytes, size_t count, LogBase& log) {
    m_byteCount += count;
    if (computeCrc) m_crc = crc32(m_crc, bytes, count);
    return !m_consumer || m_consumer->decryptInPlace(bytes, count, log);
}

bool _qvDataSource::stopAfter(size_t count, const _qvIoParams& io, LogBase& log) const {
    if (!io.monitor()) return false;
    return progressByCount ? io.monitor()->consumeProgress(int64_t(count), log) : io.monitor()->abortCheck(log);
}

bool _qvDataSource::readSource(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                               uint32_t timeoutMs, LogBase& log) {
    if (!readSourceChunk(buffer, size, count, end, io, timeoutMs, log)) return false;
    if (count == 0) return true;
    if (!deliver(buffer, count, log)) return false;
    if (!stopAfter(count, io, log)) return true;
    log.LogError("Source read aborted by application callback.");
    return false;
}

size_t _qvDataSource::readSourceBytes(uint8_t* buffer, size_t size, const _qvIoParams& io, uint32_t timeoutMs,
                                      LogBase& log) {
    size_t count = 0;
    bool end = false;
    if (!readSourceChunk(buffer, size, count, end, io, timeoutMs, log) || count == 0) return 0;
    if (!deliver(buffer, count, log)) return 0;
    if (!stopAfter(count, io, log)) return count;
    log.LogError("Read source bytes aborted by application callback.");
    return 0;
}

bool _qvDataSource::copyNToOutput(_qvOutput& out, int64_t count, const _qvIoParams& io, uint32_t timeoutMs,
                                  LogBase& log) {
    if (count <= 0) return count == 0;
    std::vector<uint8_t> buffer(size_t(std::min<int64_t>(count, chunkSize)));
    while (count > 0) {
        size_t got = 0;
        bool end = false;
        size_t wanted = size_t(std::min<int64_t>(count, int64_t(buffer.size())));
        if (!readSourceChunk(buffer.data(), wanted, got, end, io, timeoutMs, log)) break;
        if (got) {
            count -= int64_t(got);
            if (!deliver(buffer.data(), got, log)) return false;
            if (!out.writeBytes(buffer.data(), got, io, log)) {
                log.LogError("Failed to write data to output.");
                return false;
            }
            if (stopAfter(got, io, log)) {
                log.LogError("Input aborted by application callback.");
                return false;
            }
        }
        if (end || (got == 0 && endOfStream())) break;
    }
    if (count == 0) return true;
    log.LogError("Data source did not contain the full amount expected.");
    return false;
}

bool _qvDataSource::copyToOutput(_qvOutput& out, uint64_t& total, const _qvIoParams& io, uint32_t timeoutMs,
                                 LogBase& log) {
    total = 0;
    std::vector<uint8_t> buffer(chunkSize);
    for (bool end = endOfStream(); !end;) {
        size_t got = 0;
        if (!readSourceChunk(buffer.data(), buffer.size(), got, end, io, timeoutMs, log)) {
            log.LogError("Failed to read more from data source.");
            return false;
        }
        total += got;
        if (got) {
            if (!deliver(buffer.data(), got, log)) return false;
            if (!out.writeBytes(buffer.data(), got, io, log)) {
                log.LogError("Failed to write data to output.");
                return false;
            }
        }
        if (stopAfter(got, io, log)) {
            log.LogError("Copy-to-output aborted in application event callback.");
            return false;
        }
    }
    return true;
}

bool _qvDataSource::computeCrc32ToEnd(uint32_t& crc, uint64_t& total, ProgressMonitor* monitor, LogBase& log) {
    crc = 0;
    total = 0;
    std::vector<uint8_t> buffer(chunkSize);
    uint32_t running = 0;
    for (bool end = endOfStream(); !end;) {
        size_t got = 0;
        if (!readSourceChunk(buffer.data(), buffer.size(), got, end, monitor, 0, log)) return false;
        if (monitor && monitor->isAborted(log)) return false;
        total += got;
        running = crc32(running, buffer.data(), got);
    }
    crc = running;
    return true;
}

void _qvMemoryDataSource::initializeMemSource(const void* bytes, size_t size) {
    m_data.borrowData(bytes, size);
    m_position = 0;
}

void _qvMemoryDataSource::takeDataBuffer(DataBuffer& data) {
    m_data.takeDb(data);
    m_position = 0;
}

void _qvMemoryDataSource::takeStringBuffer(StringBuffer& text) {
    m_data.takeSb(text);
    m_position = 0;
}

void _qvMemoryDataSource::releaseSourceData() {
    m_data.clearWithDeallocate();
    m_position = 0;
}

bool _qvMemoryDataSource::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams&,
                                          uint32_t, LogBase&) {
    count = 0;
    end = false;
    if (!buffer || size == 0) return false;
    count = std::min(size, m_data.getSize() - m_position);
    if (count) std::copy_n(std::as_const(m_data).getData() + m_position, count, buffer);
    m_position += count;
    end = endOfStream();
    return true;
}

bool _qvMemoryDataSource::readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams&, size_t maxBytes, uint32_t,
                                         LogBase&) {
    size_t count = std::min(maxBytes ? maxBytes : 1024, m_data.getSize() - m_position);
    out.append(m_data.bytes().subspan(m_position, count));
    m_position += count;
    end = endOfStream();
    return true;
}

bool _qvMemoryDataSource::seekAbsolute(int64_t position, LogBase&) {
    m_position = size_t(std::clamp<int64_t>(position, 0, int64_t(m_data.getSize())));
    return true;
}

bool _qvMemoryDataSource::seekRelative(int64_t offset, LogBase& log) {
    int64_t here = int64_t(m_position), size = int64_t(m_data.getSize());
    return seekAbsolute(offset > size - here ? size : here + offset, log);
}

bool _qvMemoryDataSource::skipBytes(uint64_t count, const _qvIoParams&, LogBase&) {
    m_position += size_t(std::min<uint64_t>(count, m_data.getSize() - m_position));
    return true;
}

bool _qvMemoryDataSource::scanForUInt32(uint32_t value, LogBase&) {
    uint8_t pattern[4] = {uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16), uint8_t(value >> 24)};
    bool found = false;
    size_t at = m_data.findBytesIdx(pattern, 4, found, m_position);
    m_position = found ? at + 4 : m_data.getSize();
    return found;
}

}  // namespace quarvel
