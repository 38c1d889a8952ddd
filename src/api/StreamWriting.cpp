#include <thread>

#include "api/BinData.h"
#include "api/StreamCall.h"
#include "api/StringBuilder.h"
#include "text/Encode.h"

// How bytes enter a stream.

namespace quarvel {

bool ClsStream::openSinkFile(LogBase& log) {
    CritSecExitor lock(m_sinkLock);
    if (m_sinkFile) return true;
    StringBuffer path = copyOf(m_sinkFileName);
    m_sinkFile = m_sinkFileAppend ? OutputFile::openForAppendUtf8(path, log) : OutputFile::createFileUtf8(path, log);
    if (!m_sinkFile) m_writeFailReason = failed;
    return bool(m_sinkFile);
}

bool ClsStream::stream_write(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    m_writeFailReason = noFailure;
    if (m_sinkFinished) {
        m_writeFailReason = ended;
        log.LogError("Stream already closed.");
        return false;
    }
    bool written;
    if (isNamed(m_sinkFileName)) {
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
    if (!m_running) m_numReceived += int64_t(count);
    return true;
}

bool ClsStream::appWrite(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    if (!m_running && (!m_outputWriter || hasSink())) return stream_write(bytes, count, io, log);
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

bool ClsStream::finishSink() {
    m_sinkFinished = true;
    if (auto pipe = m_sink.getStreamBuf()) pipe->markClosed();
    CritSecExitor lock(m_sinkLock);
    const bool closed = !m_sinkFile || m_sinkFile->closeFile();
    m_sinkFile = nullptr;
    return closed;
}

bool ClsStream::beginOutputWrites(bool throttle) {
    CritSecExitor lock(*this);
    m_outputWriter = true;
    if (!hasSink()) m_source.createStreamBuf()->setThrottle(throttle);
    return true;
}

void ClsStream::endOutputWrites() {
    if (hasSink()) return;
    if (auto pipe = m_source.getStreamBuf()) pipe->markClosed();
}

bool ClsStream::writeText(const XString& text, const _qvIoParams& io, LogBase& log) {
    const bool bom = m_stringBom;
    if (!bom && m_codePage == codepage::utf8) return appWrite(text.getUtf8(), text.getSizeUtf8(), io, log);
    DataBuffer bytes;
    if (bom ? text.getConvertedWithPreamble(m_codePage, bytes) : text.getConverted(m_codePage, bytes))
        return appWrite(bytes.getData(), bytes.getSize(), io, log);
    log.LogError("Failed to convert to StringCharset");
    log.LogData("StringCharset", copyOf(m_charsetName));
    return false;
}

bool ClsStream::WriteBd(ClsBinData& data, ProgressEvent* progress) {
    Call call(*this, "WriteBd", progress);
    DataBuffer bytes;  // a copy, for the write may wait
    {
        CritSecExitor lock(data);
        bytes.appendDb(data.data());
    }
    return call.finish(appWrite(bytes.getData(), bytes.getSize(), call.io(), call.log()));
}

bool ClsStream::WriteByte(int byte, ProgressEvent* progress) {
    Call call(*this, "WriteByte", progress);
    const uint8_t low = uint8_t(byte);
    return call.finish(appWrite(&low, 1, call.io(), call.log()));
}

bool ClsStream::WriteBytes(const DataBuffer& bytes, ProgressEvent* progress) {
    Call call(*this, "WriteBytes", progress);
    return call.finish(appWrite(bytes.getData(), bytes.getSize(), call.io(), call.log()));
}

bool ClsStream::WriteBytesENC(const XString& text, const XString& encoding, ProgressEvent* progress) {
    Call call(*this, "WriteBytesENC", progress);
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    DataBuffer bytes;
    if (encode.decodeString(text, bytes, false, call.log()))
        return call.finish(appWrite(bytes.getData(), bytes.getSize(), call.io(), call.log()));
    call.log().LogError("Decoding failed.");
    call.log().LogDataX("encoding", encoding);
    return false;
}

bool ClsStream::WriteSb(ClsStringBuilder& text, ProgressEvent* progress) {
    Call call(*this, "WriteSb", progress);
    XString copied;
    {
        CritSecExitor lock(text);
        copied.copyFromX(text.content());
    }
    return call.finish(writeText(copied, call.io(), call.log()));
}

bool ClsStream::WriteString(const XString& text, ProgressEvent* progress) {
    Call call(*this, "WriteString", progress);
    return call.finish(writeText(text, call.io(), call.log()));
}

// While the stream runs, its run reads on to the end of what was written.
bool ClsStream::WriteClose() {
    Call call(*this, "WriteClose", nullptr);
    bool closed = true;
    if (!m_running) {
        closed = finishSink();
        if (!closed) call.log().LogError("Failed to close the sink file.");
    } else {
        m_source.createStreamBuf()->markClosed();  // also when nothing was written
    }
    m_writeClosed = true;
    return closed;
}

// From another source into a stream

bool rumReceiveNToStream(ReadUntilMatchSrc& source, uint64_t count, ClsStream& out, size_t receiveSize,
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

bool rumReceiveToEndToStream(ReadUntilMatchSrc& source, ClsStream& out, size_t receiveSize, uint32_t timeoutMs,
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
