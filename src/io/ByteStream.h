#pragma once

#include "core/Guarded.h"
#include "core/ProgressMonitor.h"
#include "io/FileDataSource.h"
#include "io/OutputFile.h"
#include "io/ReadUntilMatch.h"
#include "io/StreamBuf.h"

namespace quarvel {

// Bytes on their way from a source to a sink. A source is a file, bytes, another stream, or what the program writes; a
// sink is a file, another stream, or what the program reads.
//
// While a stream runs (run, or another class that works on it), its source is read and its sink written by that run:
// writes of the program feed the source, its reads drain the sink. While it does not, reads take from the source and
// writes go to the sink. What waits holds no lock, so that one thread may write while another reads.
class ByteStream : public ReadUntilMatchSrc, public _qvDataSource {
public:
    enum FailReason { noFailure = 0, timedOut = 1, aborted = 2, ended = 3, failed = 4, internalFailure = 5 };

    // Settings, which may change at any time. The names say whether a file is the source, or the sink.
    struct Files {
        StringBuffer source, sink;
        int part = 0;
        int64_t partSize = 0;  // of the source; without a size, all of it
        bool sinkAppend = false;

        bool areSame(const Files& other) const {
            return source.equals(other.source) && sink.equals(other.sink) && part == other.part &&
                   partSize == other.partSize;
        }
    };
    Guarded<Files> files;
    std::atomic<int> chunkSize{65536}, readTimeoutMs{30000}, writeTimeoutMs{30000};
    std::atomic<int64_t> announcedLength{-1};  // of a source that is no file

    // Links. Both sides of one share a pipe.
    void sendTo(ByteStream& other);
    void receiveFrom(ByteStream& other);
    [[nodiscard]] bool setWholeSource(const DataBuffer& bytes);
    // A source that has ended stays so until the stream is reset: nobody would read what a new one brings.
    bool canTakeSource(LogBase& log) const;
    // A source file is read from its beginning again. False for other sources.
    [[nodiscard]] bool restartSourceFile();
    void closeSourceFile();
    void reset();

    // For those who work on a stream: a run sets running (false: one is under way), and reads and writes until the end
    // flag is set.
    [[nodiscard]] bool beginRun();
    void endRun() { m_running = false; }
    // Who will run the stream soon, on another thread, says so here: from now on the program feeds the source and
    // drains the sink. Each claim is given back.
    void claimRun() { ++m_claims; }
    void endClaim() { --m_claims; }
    void initStreamBufs();
    [[nodiscard]] bool stream_read(DataBuffer& out, bool useGivenTimeout, uint32_t timeoutMs, bool& end,
                                   const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool stream_write(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log);
    // After a success: a sink file is there, and empty, also when nothing was written.
    [[nodiscard]] bool makeSinkFile(const _qvIoParams& io, LogBase& log) {
        return !hasSinkFile() || stream_write("", 0, io, log);
    }
    // False when written data were lost only now.
    bool finishSink();
    // Source and sink are one file, which the sink would empty before it is read.
    bool copiesOntoItself() const;
    // Copies all of the source into the sink, and ends the run that was begun.
    [[nodiscard]] bool run(ProgressMonitor& monitor, const _qvIoParams& io, LogBase& log);

    // For the program beside it. A read gives what is there, or else what comes within the time-out; the end is no
    // failure: then nothing comes.
    [[nodiscard]] bool appRead(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool readExactly(int count, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    // Up to and with the match. The last piece need not end with it.
    [[nodiscard]] bool readThrough(TextView match, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    [[nodiscard]] bool appWrite(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log);
    bool closeWriting(LogBase& log);
    // Around the writes of an output that feeds the stream's own readers
    void beginOutputWrites(bool throttle);
    void endOutputWrites();

    bool hasSource() const { return hasSourceFile() || m_source; }
    bool hasSink() const { return hasSinkFile() || m_sink; }
    bool isAtEnd() const;
    bool hasUnread() const;
    bool moreIsAtHand() const { return hasUnread() || (!readsFromSink() && hasSourceFile()); }  // no wait is needed
    bool readSideEnded() const { return readsFromSink() ? m_sinkFinished : m_sourceEnded; }
    bool isWriteClosed() const { return m_writeClosed; }
    int64_t remainingLength();  // of a source file, else what was announced
    int64_t numReceived() const { return m_numReceived; }
    int64_t numSent() const { return m_numSent; }
    size_t getPipesSize() const;  // the memory that waiting bytes take
    int readFailReason() const { return m_readFailReason; }
    int writeFailReason() const { return m_writeFailReason; }

    DataBufferView* rumGetBuffer() override { return &m_ahead; }
    bool rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                         LogBase& log) override;
    bool rumIsConnected(LogBase&) override { return true; }
    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                         uint32_t timeoutMs, LogBase& log) override;
    bool readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams& io, size_t maxBytes, uint32_t timeoutMs,
                        LogBase& log) override;
    bool endOfStream() override { return isAtEnd(); }

protected:
    void unread(std::span<const uint8_t> bytes) { m_ahead.append(bytes); }

private:
    bool hasSourceFile() const {
        return files.read([](auto& names) { return !names.source.isEmpty(); });
    }
    bool hasSinkFile() const {
        return files.read([](auto& names) { return !names.sink.isEmpty(); });
    }
    size_t pieceSize() const { return chunkSize > 0 ? size_t(chunkSize.load()) : 65536; }
    static _qvStreamBuf::StopQuestion stopQuestion(const _qvIoParams& io, LogBase& log);

    bool openSourceFile(LogBase& log);
    bool readSourceFile(DataBuffer& out, size_t max, const _qvIoParams& io, LogBase& log);
    bool readFromSource(DataBuffer& out, size_t max, uint32_t timeoutMs, const _qvIoParams& io, LogBase& log);
    bool runs() const { return m_running || m_claims; }
    bool drainsSink() const { return runs() || m_sinkIsOwn; }
    bool readsFromSink() const;
    Ref<_qvStreamBuf> readPipe() const { return (readsFromSink() ? m_sink : m_source).getStreamBuf(); }

    bool openSinkFile(LogBase& log);
    bool pump(ProgressMonitor& monitor, const _qvIoParams& io, LogBase& log);
    Ref<_qvStreamBuf> createOwnSink();
    void clearSource();
    void clearSink();

    DataBufferView m_ahead;  // taken, and not yet delivered
    _qvStreamBufHolder m_source, m_sink;
    QuarvelCritSec m_sinkChoice;  // while a stream gets a sink of its own

    QuarvelCritSec m_sourceLock, m_sinkLock;  // of the files; held for no wait
    std::unique_ptr<_qvFileDataSource> m_sourceFile;
    static constexpr int64_t untilItsEnd = INT64_MAX;  // of a pipe or device, which tells no size
    int64_t m_sourceRemaining = 0;
    std::unique_ptr<OutputFile> m_sinkFile;
    Files m_lastRun;

    std::atomic<bool> m_running{false}, m_sourceEnded{false}, m_sinkFinished{false}, m_writeClosed{false};
    std::atomic<int> m_claims{0};
    std::atomic<bool> m_sinkIsOwn{false};     // no other stream reads it: the program does, also when the run has ended
    std::atomic<bool> m_outputWriter{false};  // an output feeds the stream's own readers
    std::atomic<int> m_readFailReason{noFailure}, m_writeFailReason{noFailure};
    std::atomic<int64_t> m_numReceived{0}, m_numSent{0};
};

// Receive into a stream: exactly this many bytes, or all until the data end. A time-out fails.
[[nodiscard]] bool rumReceiveNToStream(ReadUntilMatchSrc& source, uint64_t count, ByteStream& out, size_t receiveSize,
                                       uint32_t timeoutMs, const _qvIoParams& io, LogBase& log);
[[nodiscard]] bool rumReceiveToEndToStream(ReadUntilMatchSrc& source, ByteStream& out, size_t receiveSize,
                                           uint32_t timeoutMs, const _qvIoParams& io, LogBase& log);

}  // namespace quarvel
