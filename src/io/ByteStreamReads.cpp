#include <algorithm>
#include <thread>

#include "io/ByteStream.h"

// How bytes leave a stream.

namespace quarvel {

// A pipe may be set up while somebody waits for it.
template <class Get>
static Ref<_qvStreamBuf> waitForPipe(Get get, uint32_t timeoutMs, const _qvStreamBuf::StopQuestion& isStopped) {
    constexpr uint32_t pauseMs = 2;
    const uint32_t start = ProgressMonitor::clock();
    for (;;) {
        if (Ref<_qvStreamBuf> pipe = get()) return pipe;
        if (ProgressMonitor::clock() - start >= timeoutMs || isStopped()) return nullptr;
        std::this_thread::sleep_for(std::chrono::milliseconds(pauseMs));
    }
}

// Opens the file, or the part of it that is wanted, and says how much there is to read.
bool ByteStream::openSourceFile(LogBase& log) {
    auto file = std::make_unique<_qvFileDataSource>();
    const Files names = files.snapshot();
    if (!file->openDataSourceFile(names.source, log)) return false;
    const int64_t size = file->getFileSize64(&log), partSize = names.partSize;
    const int64_t start = partSize && names.part > size / partSize ? size : names.part * partSize;
    m_sourceRemaining = size <= 0 && !partSize ? untilItsEnd : std::max<int64_t>(size - start, 0);
    if (partSize) m_sourceRemaining = std::min(m_sourceRemaining, partSize);
    if (start && m_sourceRemaining && !file->seekAbsolute(start, log)) {
        log.LogError("Failed to skip forward to source file part.");
        return false;
    }
    m_sourceFile = std::move(file);
    return true;
}

bool ByteStream::readSourceFile(DataBuffer& out, size_t max, const _qvIoParams& io, LogBase& log) {
    CritSecExitor lock(m_sourceLock);
    if (!m_sourceFile && !openSourceFile(log)) {
        m_readFailReason = failed;
        return false;
    }
    const size_t wanted = size_t(std::min<int64_t>(int64_t(max), m_sourceRemaining));
    size_t count = 0;
    bool end = wanted == 0;
    if (!end && !m_sourceFile->readSourceChunk(out.getAppendPtr(wanted), wanted, count, end, io, 0, log)) {
        m_readFailReason = failed;
        return false;
    }
    out.addToSize(count);
    if (m_sourceRemaining != untilItsEnd) m_sourceRemaining -= int64_t(count);
    if (end || m_sourceRemaining == 0) {
        m_sourceEnded = true;
        m_sourceFile = nullptr;
        if (count == 0) m_readFailReason = ended;
    }
    return count;
}

// False where nothing came; then the reason says whether that is the end.
bool ByteStream::readFromSource(DataBuffer& out, size_t max, uint32_t timeoutMs, const _qvIoParams& io, LogBase& log) {
    m_readFailReason = noFailure;
    if (m_sourceEnded) {
        m_readFailReason = ended;
        log.LogError("Already at end of stream");
        return false;
    }
    const size_t before = out.getSize();
    auto isStopped = stopQuestion(io, log);
    bool received = false;
    if (hasSourceFile()) {
        if (isStopped()) {
            m_readFailReason = aborted;
            return false;
        }
        received = readSourceFile(out, max, io, log);
    } else {
        constexpr uint32_t leastWait = 250;
        auto pipe = waitForPipe([&] { return m_source.getStreamBuf(); }, std::max(timeoutMs, leastWait), isStopped);
        if (!pipe) {
            m_readFailReason = io.monitor() && io.monitor()->isAborted(log) ? aborted : internalFailure;
            log.LogError("No stream source.");
            return false;
        }
        switch (pipe->waitForStreamData(timeoutMs, max, out, isStopped)) {
            case _qvStreamBuf::Wait::data:
                received = true;
                if (pipe->isAtEnd()) m_sourceEnded = true;
                break;
            case _qvStreamBuf::Wait::end:
                m_sourceEnded = true;
                m_readFailReason = ended;
                break;
            case _qvStreamBuf::Wait::timedOut:
                io.setTimedOut();
                m_readFailReason = timedOut;
                break;
            case _qvStreamBuf::Wait::stopped:
                m_readFailReason = aborted;
                break;
            case _qvStreamBuf::Wait::occupied:
                log.LogError("Error: Another thread is waiting on the same stream data.");
                m_readFailReason = failed;
        }
    }
    const int64_t count = int64_t(out.getSize() - before);
    m_numReceived += count;
    if (!runs()) m_numSent += count;
    return received;
}

bool ByteStream::stream_read(DataBuffer& out, bool useGivenTimeout, uint32_t timeoutMs, bool& end,
                             const _qvIoParams& io, LogBase& log) {
    end = m_sourceEnded;
    if (end) return true;
    const bool received =
        readFromSource(out, pieceSize(), useGivenTimeout ? timeoutMs : uint32_t(readTimeoutMs), io, log);
    end = m_sourceEnded;
    return end || received;
}

bool ByteStream::rumReceiveBytes(DataBuffer& out, size_t, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                                 LogBase& log) {
    end = false;
    if (!drainsSink()) return stream_read(out, true, timeoutMs, end, io, log);
    m_readFailReason = noFailure;
    auto pipe = createOwnSink();
    const auto wait = pipe->waitForStreamData(timeoutMs, 0, out, stopQuestion(io, log));
    end = pipe->isAtEnd();
    if (end) m_sinkFinished = true;
    switch (wait) {
        case _qvStreamBuf::Wait::data:
            return true;
        case _qvStreamBuf::Wait::end:
            m_readFailReason = ended;
            return true;
        case _qvStreamBuf::Wait::timedOut:
            io.setTimedOut();
            m_readFailReason = timedOut;
            return false;
        case _qvStreamBuf::Wait::stopped:
            m_readFailReason = aborted;
            return false;
        case _qvStreamBuf::Wait::occupied:
            log.LogError("Error: Another thread is waiting on the same stream data.");
            m_readFailReason = failed;
    }
    return false;
}

// What is there, or else what comes within the time-out. The end is no failure: then nothing comes.
bool ByteStream::appRead(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    m_readFailReason = noFailure;
    if (m_ahead.getViewSize()) return m_ahead.takeAll(out);
    bool end;
    const uint32_t timeoutMs = uint32_t(readTimeoutMs);
    const bool received = drainsSink() ? rumReceiveBytes(out, 0, timeoutMs, end, io, log)
                                       : stream_read(out, false, timeoutMs, end, io, log);
    if (!received && m_readFailReason == timedOut) log.LogError("Nothing came within ReadTimeoutMs.");
    return received;
}

// What came before a time-out waits for the next read.
bool ByteStream::readExactly(int count, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    out.clear();
    if (count < 0) {
        log.LogError("The number of bytes to read is negative.");
        return false;
    }
    if (rumReceiveN(*this, uint64_t(count), out, pieceSize(), uint32_t(readTimeoutMs), io, log)) return true;
    if (readSideEnded()) {
        log.LogError("The stream ended before that many bytes.");
    } else {
        m_ahead.append(out.bytes());
        out.clear();
    }
    return false;
}

bool ByteStream::readThrough(TextView match, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    bool end;
    if (rumReceiveUntilMatchDb(*this, match, {}, out, pieceSize(), uint32_t(readTimeoutMs), end, io, log)) return true;
    if (!readSideEnded() || out.isEmpty()) return false;
    m_ahead.clear();  // in case it got them back
    return true;
}

// Whether the program reads what a run, or another class, writes.
bool ByteStream::readsFromSink() const { return drainsSink() || (m_outputWriter && hasSink()); }

bool ByteStream::isAtEnd() const {
    if (m_ahead.getViewSize()) return false;
    auto pipe = readPipe();
    if (readsFromSink()) return m_sinkFinished && !(pipe && pipe->hasUnread());
    return m_sourceEnded || (!hasSourceFile() && pipe && pipe->isAtEnd());
}

bool ByteStream::hasUnread() const {
    if (m_ahead.getViewSize()) return true;
    auto pipe = readPipe();
    return pipe && pipe->hasUnread();
}

bool ByteStream::readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams& io, size_t, uint32_t, LogBase& log) {
    const bool received = endOfStream() || rumReceiveSome(*this, out, pieceSize(), uint32_t(readTimeoutMs), io, log);
    end = endOfStream();
    return received;
}

bool ByteStream::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                                 uint32_t timeoutMs, LogBase& log) {
    count = 0;
    end = endOfStream();
    if (!buffer || size == 0) return false;
    if (!m_ahead.getViewSize()) {
        DataBuffer received;
        if (!readSourceToDb(received, end, io, 0, timeoutMs, log)) return false;
        m_ahead.append(received.bytes());
    }
    count = std::min(size, m_ahead.getViewSize());
    m_ahead.takeBytes(count, buffer);
    end = endOfStream();
    return true;
}

}  // namespace quarvel
