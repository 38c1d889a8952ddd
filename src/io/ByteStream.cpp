#include "io/ByteStream.h"

#include "io/FileSys.h"

// What a stream is linked to, and its runs.

namespace quarvel {

// Answered from the monitor of the call, or else by AbortCurrent.
_qvStreamBuf::StopQuestion ByteStream::stopQuestion(const _qvIoParams& io, LogBase& log) {
    return [&io, &log] { return io.monitor() ? io.monitor()->abortCheck(log) : io.checkAborted(log); };
}

int64_t ByteStream::remainingLength() {
    if (!hasSourceFile()) return announcedLength;
    LogNull log;
    // A pipe or device has none, and may keep waiting who opens or reads it.
    if (FileSys::getFileType(files.snapshot().source, log) == FileSys::otherType) return 0;
    CritSecExitor lock(m_sourceLock);
    if (m_sourceEnded) return 0;
    const bool isOpen = bool(m_sourceFile);
    if (!isOpen && !openSourceFile(log)) return announcedLength;
    if (!isOpen) m_sourceFile = nullptr;  // who reads next may have another file
    return m_sourceRemaining == untilItsEnd ? 0 : m_sourceRemaining;
}

size_t ByteStream::getPipesSize() const {
    auto source = m_source.getStreamBuf(), sink = m_sink.getStreamBuf();
    return m_ahead.getViewSize() + (source ? source->getHeapSize() : 0) +
           (sink && sink != source ? sink->getHeapSize() : 0);
}

void ByteStream::closeSourceFile() {
    CritSecExitor lock(m_sourceLock);
    m_sourceFile = nullptr;
}

bool ByteStream::restartSourceFile() {
    if (!hasSourceFile()) return false;
    closeSourceFile();
    m_ahead.clear();
    m_sourceEnded = false;
    return true;
}

void ByteStream::clearSource() {
    m_source.clearStreamBuf();
    closeSourceFile();
}

void ByteStream::clearSink() {
    m_sink.clearStreamBuf();
    m_sinkIsOwn = false;
    CritSecExitor lock(m_sinkLock);
    m_sinkFile = nullptr;
}

void ByteStream::initStreamBufs() {
    if (!hasSource()) m_source.createStreamBuf();
    if (!hasSink()) createOwnSink();
}

// What a run writes when no file and no other stream takes it.
Ref<_qvStreamBuf> ByteStream::createOwnSink() {
    CritSecExitor lock(m_sinkChoice);
    if (!m_sink) m_sinkIsOwn = true;
    auto pipe = m_sink.createStreamBuf();
    if (m_sinkFinished) pipe->markClosed();  // the run ended meanwhile
    return pipe;
}

void ByteStream::sendTo(ByteStream& other) {
    other.closeSourceFile();
    auto pipe = other.m_source.createStreamBuf();
    clearSink();
    m_sink.setStreamBuf(pipe);
}

void ByteStream::receiveFrom(ByteStream& other) {
    auto pipe = other.m_sink.createStreamBuf();
    other.clearSink();
    other.m_sink.setStreamBuf(pipe);
    clearSource();
    m_source.setStreamBuf(pipe);
}

bool ByteStream::canTakeSource(LogBase& log) const {
    return !m_sourceEnded || fail(log, "The stream's source has ended. Call Reset before it gets another one.");
}

bool ByteStream::setWholeSource(const DataBuffer& bytes) {
    closeSourceFile();
    auto pipe = m_source.createStreamBuf();
    pipe->setThrottle(false);  // nobody need read yet
    const bool appended = pipe->appendDb(bytes, [] { return false; });
    pipe->markClosed();
    return appended;
}

void ByteStream::reset() {
    clearSource();
    clearSink();
    m_ahead.clear();
    m_readFailReason = m_writeFailReason = noFailure;
    m_numReceived = m_numSent = 0;
    m_running = m_sourceEnded = m_sinkFinished = m_writeClosed = false;
}

// With other files than the last run had, as each task has its own, it is another copy. What the program has written
// and closed is none, and stays.
bool ByteStream::beginRun() {
    if (m_running.exchange(true)) return false;
    const Files now = files.snapshot();
    const bool isAnother = m_sinkFinished && !m_writeClosed && hasSinkFile() && !now.areSame(m_lastRun);
    if (isAnother && restartSourceFile()) m_sinkFinished = false;
    m_lastRun = now;
    return true;
}

bool ByteStream::pump(ProgressMonitor& monitor, const _qvIoParams& io, LogBase& log) {
    const bool leavesFile = !m_sourceEnded && !m_sinkFinished && hasSinkFile();
    constexpr int leastWaitMs = 250;  // a run asks again anyway
    DataBuffer chunk;
    while (!m_sourceEnded) {
        chunk.clear();
        if (!readFromSource(chunk, pieceSize(), uint32_t(std::max(readTimeoutMs.load(), leastWaitMs)), io, log)) {
            if (m_readFailReason == timedOut || m_readFailReason == ended) continue;
            return false;
        }
        if (!stream_write(chunk.getData(), chunk.getSize(), io, log)) return false;
        monitor.consumeProgressNoAbort(int64_t(chunk.getSize()), log);
    }
    if (log.isVerbose()) log.LogInfo("endOfStream..");
    // An empty source leaves an empty file; one that cannot be read leaves what was there.
    return !leavesFile || openSinkFile(log);
}

// By whatever names or links.
bool ByteStream::copiesOntoItself() const {
    return hasSourceFile() && hasSinkFile() && FileSys::isSameFile(files.snapshot().source, files.snapshot().sink);
}

bool ByteStream::run(ProgressMonitor& monitor, const _qvIoParams& io, LogBase& log) {
    if (copiesOntoItself()) {
        endRun();
        return fail(log, "The source and the sink are the same file.");
    }
    bool success = false;
    try {
        success = pump(monitor, io, log);
    } catch (...) {
        finishSink();
        endRun();
        throw;
    }
    success &= finishSink();
    endRun();
    return success;
}

}  // namespace quarvel
