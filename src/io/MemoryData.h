#pragma once

#include "core/Lock.h"
#include "io/DataSource.h"
#include "io/RandomAccessFile.h"

namespace quarvel {

// Bytes at any address, out of memory or out of a file that may be far larger. What it gives is valid until the next
// call: who shares it with other threads holds its lock meanwhile.
class MemoryData : public QuarvelCritSec {
public:
    // The caller's memory, which must stay; or a buffer's, taken over.
    void setData(const void* bytes, size_t count);
    void takeData(DataBuffer& data);
    [[nodiscard]] bool setDataFromFileUtf8(TextView path, LogBase& log);
    void clear();

    // Exactly this many bytes, or null.
    const uint8_t* getMemData64(uint64_t address, size_t count, LogBase& log);
    // Up to this many; null and 0 at the end.
    const uint8_t* getBytesAt(uint64_t address, size_t most, size_t& count, LogBase& log);
    uint64_t getSize64() const;
    bool isInMemory() const { return !m_file.isOpen(); }
    // The next place, from an address on, where these four bytes stand, the lowest first.
    const uint8_t* findUInt32(uint64_t& address, uint32_t value);

private:
    DataBuffer m_data;  // all of it, or what was read last
    FileAccess m_file;
    uint64_t m_address = 0;  // of what was read last
};

// A part of a MemoryData, which must outlive it, as a source.
class MemDataObjSource final : public _qvDataSource {
public:
    void setWindow(MemoryData& data, uint64_t start, uint64_t length);

    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                         uint32_t timeoutMs, LogBase& log) override;
    bool endOfStream() override { return m_position >= m_length; }
    bool seekAbsolute(int64_t position, LogBase& log) override;
    bool seekRelative(int64_t offset, LogBase& log) override;
    int64_t getPosition64() override { return int64_t(m_position); }
    void rewindSource() override { m_position = 0; }
    bool scanForUInt32(uint32_t value, LogBase& log) override;
    bool skipBytes(uint64_t count, const _qvIoParams& io, LogBase& log) override;

private:
    MemoryData* m_data = nullptr;
    uint64_t m_start = 0, m_length = 0, m_position = 0;
};

}  // namespace quarvel
