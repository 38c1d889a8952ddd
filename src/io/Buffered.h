#pragma once

#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

// Gives a source's bytes one by one, and reads it in blocks.
class BufferedSource {
public:
    // A source other than the one before clears the flags. It stays the caller's.
    void setSource(_qvDataSource* source);
    // The next byte, or -1 at the end and after a failure; the flags tell them apart.
    int getByte(const _qvIoParams& io, LogBase& log) {
        return m_index < m_held || fill(io, log) ? int((++m_consumed, m_block[m_index++])) : -1;
    }
    // What is held first, then straight from the source.
    [[nodiscard]] bool read(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                            LogBase& log);
    bool hasEnded() const { return m_ended; }
    bool hasFailed() const { return m_failed; }
    uint64_t getConsumed() const { return m_consumed; }  // by getByte

private:
    bool fill(const _qvIoParams& io, LogBase& log);

    uint8_t m_block[4096];
    size_t m_index = 0, m_held = 0;
    _qvDataSource* m_source = nullptr;
    uint64_t m_consumed = 0;
    bool m_ended = false, m_failed = false;
};

// Takes bytes one by one, and passes them on in blocks. Whoever uses it flushes it in the end.
class BufferedOutput final : public _qvOutput {
public:
    // An output other than the one before clears the failed flag. It stays the caller's.
    void setOutput(_qvOutput* output);
    [[nodiscard]] bool putByte(uint8_t byte, const _qvIoParams& io, LogBase& log) {
        if (m_held == sizeof m_block && !flush(io, log)) return false;
        m_block[m_held++] = byte;
        return m_held < sizeof m_block ? !m_failed : flush(io, log);
    }
    // The number of items, or 0 when they were lost.
    size_t writeItems(const void* items, size_t itemSize, size_t count, const _qvIoParams& io, LogBase& log);
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;
    [[nodiscard]] bool flush(const _qvIoParams& io, LogBase& log);

private:
    uint8_t m_block[4096];
    size_t m_held = 0;
    _qvOutput* m_output = nullptr;
};

}  // namespace quarvel
