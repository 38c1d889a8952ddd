#pragma once

#include <memory>

#include "io/IoParams.h"

namespace quarvel {

class PerformanceMon;

// Where bytes go: a file, memory, a connection, a Stream. A plain output takes everything and keeps nothing;
// it serves to run a source through its counters.
//
// A failed write sets the failed flag, and it stays set: a lost block never ends in success.
class _qvOutput {
public:
    _qvOutput() = default;
    virtual ~_qvOutput() = default;
    _qvOutput(const _qvOutput&) = delete;
    _qvOutput& operator=(const _qvOutput&) = delete;

    virtual bool writeBytesRaw(const void* /*bytes*/, size_t /*count*/, const _qvIoParams&, LogBase&) { return true; }
    virtual bool seekToEnd(LogBase&) { return true; }
    virtual bool seekAbsolute(int64_t /*position*/, LogBase&) { return true; }
    virtual int64_t getPosition() { return 0; }
    virtual bool resetOutput(LogBase&) { return true; }

    // The write of every producer: through the transform, counted, watched for an abort.
    [[nodiscard]] bool writeBytes(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool writeDb(const DataBuffer& data, const _qvIoParams& io, LogBase& log) {
        return writeBytes(data.getData(), data.getSize(), io, log);
    }
    [[nodiscard]] bool writeSb(const StringBuffer& text, const _qvIoParams& io, LogBase& log) {
        return writeString(text, io, log);
    }
    [[nodiscard]] bool writeString(TextView text, const _qvIoParams& io, LogBase& log) {
        return writeBytes(text.data(), text.size(), io, log);
    }
    [[nodiscard]] bool writeUInt16LE(uint16_t value, const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool writeUInt32LE(uint32_t value, const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool writeUInt64LE(uint64_t value, const _qvIoParams& io, LogBase& log);

    void setTransform(std::unique_ptr<_qvTransform> transform) { m_transform = std::move(transform); }
    // Gives the transform back to the caller.
    std::unique_ptr<_qvTransform> detachTransform() { return std::move(m_transform); }

    uint64_t getBytesWritten() const { return m_bytesWritten; }
    bool hasFailed() const { return m_failed; }
    uint32_t getAdler32() const { return m_adler; }

    // Figures that the caller keeps and each write brings up to date. Those that are null are not wanted.
    struct Throughput {
        uint64_t* bytes = nullptr;
        uint32_t* bytesPerSecond = nullptr;
        uint32_t* percent = nullptr;  // of the expected total
        uint64_t expectedTotal = 0;
        PerformanceMon* monitor = nullptr;
        uint32_t startTick = 0;
    };
    Throughput throughput;
    void resetTotals(ProgressMonitor* monitor);
    void endPerformanceChunk(ProgressMonitor* monitor);

    bool computeAdler = false;
    bool progressByCount = false;  // amounts are reported as done; else the writes only ask whether to stop

protected:
    bool m_failed = false;

private:
    void measure(size_t count, const _qvIoParams& io);
    bool writePiece(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log);

    std::unique_ptr<_qvTransform> m_transform;
    uint64_t m_bytesWritten = 0;
    uint32_t m_adler = 1;
};

// Writes into a DataBuffer of the caller, behind what it holds or, after a seek, over it.
class OutputDataBuffer final : public _qvOutput {
public:
    // A write fails that would make the target larger than most.
    explicit OutputDataBuffer(DataBuffer& target, uint64_t most = UINT64_MAX)
        : m_target(target), m_index(target.getSize()), m_most(most) {}

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;
    bool seekToEnd(LogBase& log) override;
    bool seekAbsolute(int64_t position, LogBase& log) override;
    int64_t getPosition() override { return int64_t(m_index); }
    bool resetOutput(LogBase& log) override;
    bool reserve(size_t capacity) { return m_target.ensureBuffer(capacity); }
    DataBuffer& getTarget() { return m_target; }

private:
    DataBuffer& m_target;
    size_t m_index;
    const uint64_t m_most;
};

}  // namespace quarvel
