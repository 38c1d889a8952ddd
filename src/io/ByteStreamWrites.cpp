#include <thread>

#include "io/ByteStream.h"

// How bytes enter a stream.

namespace quarvel {

bool ByteStream::openSinkFile(LogBase& log) {
    CritSecExitor lock(m_sinkLock);
    if (m_sinkFile) return true;
    const Files names = files.snapshot();
    m_sinkFile =
        names.sinkAppend ? OutputFile::openForAppendUtf8(names.sink, log) : OutputFile::createFileUtf8(names.sink, log);
    if (!m_sinkFile) m_writeFailReason = failed;
    return bool(m_sinkFile);
}

bool ByteStream::stream_write(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    m_writeFailReason = noFailure;
    if (m_sinkFinished) {
        m_writeFailReason = ended;
        log.LogError("Stream already closed.");
        return false;
    }
    bool written;
    if (hasSinkFile()) {
        CritSecExitor lock(m_sinkLock);
        if (!openSinkFile(log)) return false;
        written = m_sinkFile->writeBytes(bytes, count, io, log);
        if (!written) m_writeFailReason = io.isTimedOut() ? timedOut : io.checkAborted(log) ? aborted : failed;
    } else {
        // Another thread may still be linking the streams.
        auto isStopped = stopQuestion(io, log);
        auto pipe = m_sink.getStreamBuf();
        for (int i = 0; !pipe && i < 2500 && !isStopped(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            pipe = m_sink.getStreamBuf();
        }
        if (!pipe) {
            m_writeFailReason = failed;
            log.LogError("No stream sink.");
            return false;
        }
        written = pipe->appendBytes(bytes, count, isStopped);
        if (!written) m_writeFailReason = aborted;
    }
    if (!written) return false;
    m_numSent += int64_t(count);
    if (!runs()) m_numReceived += int64_t(count);
    return true;
}

bool ByteStream::appWrite(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    if (!runs() && (!m_outputWriter || hasSink())) return stream_write(bytes, count, io, log);
    m_writeFailReason = noFailure;
    if (m_writeClosed) {
        m_writeFailReason = ended;
        log.LogError("Stream has already ended.");
        return false;
    }
    if (!m_source.createStreamBuf()->appendBytes(bytes, count, stopQuestion(io, log))) {
        m_writeFailReason = aborted;
        return false;
    }
    m_numReceived += int64_t(count);
    return true;
}

bool ByteStream::finishSink() {
    m_sinkFinished = true;
    if (auto pipe = m_sink.getStreamBuf()) pipe->markClosed();
    CritSecExitor lock(m_sinkLock);
    const bool closed = !m_sinkFile || m_sinkFile->closeFile();
    m_sinkFile = nullptr;
    return closed;
}

void ByteStream::beginOutputWrites(bool throttle) {
    m_outputWriter = true;
    if (!hasSink()) m_source.createStreamBuf()->setThrottle(throttle);
}

void ByteStream::endOutputWrites() {
    if (hasSink()) return;
    if (auto pipe = m_source.getStreamBuf()) pipe->markClosed();
}

// While the stream runs, its run reads on to the end of what was written.
bool ByteStream::closeWriting(LogBase& log) {
    bool closed = true;
    if (runs())
        m_source.createStreamBuf()->markClosed();  // also when nothing was written
    else if (!(closed = finishSink()))
        log.LogError("Failed to close the sink file.");
    m_writeClosed = true;
    return closed;
}

// From another source into a stream

bool rumReceiveNToStream(ReadUntilMatchSrc& source, uint64_t count, ByteStream& out, size_t receiveSize,
                         uint32_t timeoutMs, const _qvIoParams& io, LogBase& log) {
    DataBufferView* ahead = source.rumGetBuffer();
    if (!ahead) {
        log.LogError("No buffer for reading N bytes.");
        return false;
    }
    DataBuffer piece;
    ahead->takeAll(piece);
    if (count && piece.getSize() >= count && io.monitor()) io.monitor()->consumeProgressNoAbort(int64_t(count), log);
    for (bool end = false;;) {
        if (piece.getSize() > count) {
            ahead->append(piece.bytes().subspan(size_t(count)));
            piece.shorten(piece.getSize() - size_t(count));
        }
        if (!piece.isEmpty() && !out.stream_write(piece.getData(), piece.getSize(), io, log)) return false;
        count -= piece.getSize();
        if (count == 0) return true;
        if (end) return false;
        piece.clear();
        if (!source.rumReceiveBytes(piece, receiveSize, rumTimeout(timeoutMs), end, io, log)) return false;
        if (piece.isEmpty()) {
            log.LogError("num bytes received = 0");
            return false;
        }
    }
}

bool rumReceiveToEndToStream(ReadUntilMatchSrc& source, ByteStream& out, size_t receiveSize, uint32_t timeoutMs,
                             const _qvIoParams& io, LogBase& log) {
    DataBufferView* ahead = source.rumGetBuffer();
    if (!ahead) {
        log.LogError("No buffer for reading stream to end.");
        return false;
    }
    DataBuffer piece;
    ahead->takeAll(piece);
    for (bool end = false;;) {
        if (!piece.isEmpty() && !out.stream_write(piece.getData(), piece.getSize(), io, log)) return false;
        if (end) return true;
        piece.clear();
        if (!source.rumReceiveBytes(piece, receiveSize, rumTimeout(timeoutMs), end, io, log))
            return !io.checkAborted(log) && !io.isTimedOut();
        if (piece.isEmpty()) return true;
    }
}

}  // namespace quarvel
