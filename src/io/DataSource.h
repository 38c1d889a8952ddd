#pragma once

#include <memory>

#include "io/IoParams.h"

namespace quarvel {

class _qvOutput;

// Where bytes come from: a file, a block of memory, an archive's window, a connection, a Stream.
//
// A read ends in one of three ways, which stay apart: data; the end of the data (true, a count of 0 and the
// end flag); failure (false, with the reason in the log). A source that waits may also bring nothing yet:
// true, a count of 0, no end flag. A time-out matters only to sources that wait.
class _qvDataSource {
public:
    _qvDataSource() = default;
    virtual ~_qvDataSource() = default;
    _qvDataSource(const _qvDataSource&) = delete;
    _qvDataSource& operator=(const _qvDataSource&) = delete;

    virtual bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                                 uint32_t timeoutMs, LogBase& log) = 0;
    // Appends at most this many bytes.
    virtual bool readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams& io, size_t maxBytes, uint32_t timeoutMs,
                                LogBase& log);
    virtual bool endOfStream() = 0;
    virtual bool seekAbsolute(int64_t /*position*/, LogBase&) { return false; }
    virtual bool seekRelative(int64_t /*offset*/, LogBase&) { return false; }
    virtual int64_t getPosition64() { return 0; }
    virtual void rewindSource() {}
    // Moves behind the next place where these four bytes stand, least significant first.
    virtual bool scanForUInt32(uint32_t /*value*/, LogBase&) { return false; }
    virtual bool skipBytes(uint64_t count, const _qvIoParams& io, LogBase& log);
    virtual void releaseSourceData() {}

    // The reads below count what they deliver, feed the CRC-32 and the transform, and watch for an abort.
    [[nodiscard]] bool readSource(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                                  uint32_t timeoutMs, LogBase& log);
    size_t readSourceBytes(uint8_t* buffer, size_t size, const _qvIoParams& io, uint32_t timeoutMs, LogBase& log);
    // Copies exactly this many bytes.
    [[nodiscard]] bool copyNToOutput(_qvOutput& out, int64_t count, const _qvIoParams& io, uint32_t timeoutMs,
                                     LogBase& log);
    // Copies everything up to the end.
    [[nodiscard]] bool copyToOutput(_qvOutput& out, uint64_t& total, const _qvIoParams& io, uint32_t timeoutMs,
                                    LogBase& log);
    [[nodiscard]] bool computeCrc32ToEnd(uint32_t& crc, uint64_t& total, ProgressMonitor* monitor, LogBase& log);

    uint64_t getByteCount() const { return m_byteCount; }
    uint32_t getCrc32() const { return m_crc; }
    void setConsumer(std::unique_ptr<_qvTransform> transform) { m_consumer = std::move(transform); }

    bool computeCrc = false;
    bool progressByCount = false;  // amounts are reported as done; else the reads only ask whether to stop

protected:
    // Counts delivered bytes and passes them through the transform.
    bool deliver(uint8_t* bytes, size_t count, LogBase& log);
    bool stopAfter(size_t count, const _qvIoParams& io, LogBase& log) const;

private:
    std::unique_ptr<_qvTransform> m_consumer;
    uint64_t m_byteCount = 0;
    uint32_t m_crc = 0;
};

// A block of memory, borrowed or taken over.
class _qvMemoryDataSource final : public _qvDataSource {
public:
    _qvMemoryDataSource() = default;
    explicit _qvMemoryDataSource(std::span<const uint8_t> bytes) { initializeMemSource(bytes.data(), bytes.size()); }

    // Reads the caller's memory, which must stay.
    void initializeMemSource(const void* bytes, size_t size);
    void takeDataBuffer(DataBuffer& data);
    void takeStringBuffer(StringBuffer& text);

    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                         uint32_t timeoutMs, LogBase& log) override;
    bool readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams& io, size_t maxBytes, uint32_t timeoutMs,
                        LogBase& log) override;
    bool endOfStream() override { return m_position >= m_data.getSize(); }
    bool seekAbsolute(int64_t position, LogBase& log) override;
    bool seekRelative(int64_t offset, LogBase& log) override;
    int64_t getPosition64() override { return int64_t(m_position); }
    void rewindSource() override { m_position = 0; }
    bool scanForUInt32(uint32_t value, LogBase& log) override;
    bool skipBytes(uint64_t count, const _qvIoParams& io, LogBase& log) override;
    void releaseSourceData() override;

private:
    DataBuffer m_data;
    size_t m_position = 0;
};

}  // namespace quarvel
