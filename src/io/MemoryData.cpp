#include "io/MemoryData.h"

#include <algorithm>

namespace quarvel {

void MemoryData::clear() {
    m_file.closeFile();
    m_data.clearWithDeallocate();
    m_address = 0;
}

void MemoryData::setData(const void* bytes, size_t count) {
    clear();
    m_data.borrowData(bytes, count);
}

void MemoryData::takeData(DataBuffer& data) {
    clear();
    m_data.takeDb(data);
}

bool MemoryData::setDataFromFileUtf8(TextView path, LogBase& log) {
    clear();
    if (m_file.openForReadUtf8(path, log)) return true;
    log.LogError("Failed to set MemoryData from file.");
    log.LogData("filePath", path);
    return false;
}

uint64_t MemoryData::getSize64() const {
    return m_file.isOpen() ? uint64_t(std::max<int64_t>(m_file.getFileSize64(), 0)) : m_data.getSize();
}

const uint8_t* MemoryData::getMemData64(uint64_t address, size_t count, LogBase& log) {
    if (!m_file.isOpen()) {
        const uint64_t size = m_data.getSize();
        if (address < size && count <= size - address) return std::as_const(m_data).getData() + address;
        if (address < size) {
            log.LogError("Not enough bytes remaining to fulfill memory-data request.");
        } else {
            log.LogError("Address is beyond data length");
            log.LogDataInt64("addr64", int64_t(address));
            log.LogDataInt64("dataLen", int64_t(size));
        }
        return nullptr;
    }
    const bool isHeld = address == m_address && count <= m_data.getSize();
    if (!isHeld && !m_file.readExact(address, count, m_data, log)) {
        m_data.clear();
        return nullptr;
    }
    m_address = address;
    return std::as_const(m_data).getData();
}

const uint8_t* MemoryData::getBytesAt(uint64_t address, size_t most, size_t& count, LogBase& log) {
    count = 0;
    if (!m_file.isOpen()) {
        if (address >= m_data.getSize()) return nullptr;
        count = std::min<uint64_t>(m_data.getSize() - address, most);
        return std::as_const(m_data).getData() + address;
    }
    const bool isHeld = address == m_address && most <= m_data.getSize();
    if (!isHeld && !m_file.readAtMost(address, most, m_data, log)) {
        m_data.clear();
        return nullptr;
    }
    m_address = address;
    count = std::min(most, m_data.getSize());
    return std::as_const(m_data).getData();
}

const uint8_t* MemoryData::findUInt32(uint64_t& address, uint32_t value) {
    LogNull log;
    if (m_file.isOpen()) return m_file.scanForUInt32(address, value) ? getMemData64(address, 4, log) : nullptr;
    const uint8_t wanted[] = {uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16), uint8_t(value >> 24)};
    if (address >= m_data.getSize()) return nullptr;
    bool found;
    const size_t at = m_data.findBytesIdx(wanted, sizeof wanted, found, size_t(address));
    if (!found) return nullptr;
    address = at;
    return std::as_const(m_data).getData() + at;
}

void MemDataObjSource::setWindow(MemoryData& data, uint64_t start, uint64_t length) {
    m_data = &data;
    m_start = start;
    m_length = std::min(length, uint64_t(INT64_MAX) - std::min<uint64_t>(start, INT64_MAX));
    m_position = 0;
}

bool MemDataObjSource::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams&,
                                       uint32_t, LogBase& log) {
    count = 0;
    end = endOfStream();
    if (end) return true;
    if (!buffer || size == 0) {
        log.LogError("Internal error: No output buffer provided.");
        return false;
    }
    const uint64_t at = m_start + m_position;
    const uint8_t* bytes = m_data->getBytesAt(at, size_t(std::min<uint64_t>(size, m_length - m_position)), count, log);
    if (!bytes || count == 0) {
        log.LogError(bytes ? "Number of bytes received at current index was 0."
                           : "Failed to get bytes at current index.");
        log.LogDataInt64("curIndex", int64_t(at));
        count = 0;
        return false;
    }
    std::copy_n(bytes, count, buffer);
    m_position += count;
    end = endOfStream();
    return true;
}

bool MemDataObjSource::seekAbsolute(int64_t position, LogBase&) {
    m_position = std::min(uint64_t(std::max<int64_t>(position, 0)), m_length);
    return true;
}

bool MemDataObjSource::seekRelative(int64_t offset, LogBase& log) {
    const int64_t rest = int64_t(m_length - m_position);
    return seekAbsolute(getPosition64() + std::min(offset, rest), log);
}

bool MemDataObjSource::skipBytes(uint64_t count, const _qvIoParams&, LogBase&) {
    m_position += std::min(count, m_length - m_position);
    return true;
}

bool MemDataObjSource::scanForUInt32(uint32_t value, LogBase&) {
    uint64_t address = m_start + m_position;
    const bool found = m_data && m_data->findUInt32(address, value) && address + 4 <= m_start + m_length;
    m_position = found ? address + 4 - m_start : m_length;
    return found;
}

}  // namespace quarvel
