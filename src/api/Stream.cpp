#include "api/Stream.h"

#include "api/StreamCall.h"
#include "core/MethodFrame.h"
#include "io/FileSys.h"

// What a stream is linked to, and its runs.

namespace quarvel {

void ClsStream::getText(const StringBuffer& from, XString& out) const {
    CritSecExitor lock(m_textLock);
    out.setFromUtf8(from);
}

void ClsStream::putText(StringBuffer& to, const XString& text) {
    CritSecExitor lock(m_textLock);
    to.setString(text);
}

StringBuffer ClsStream::copyOf(const StringBuffer& text) const {
    CritSecExitor lock(m_textLock);
    return text;
}

bool ClsStream::isNamed(const StringBuffer& file) const {
    CritSecExitor lock(m_textLock);
    return !file.isEmpty();
}

void ClsStream::put_StringCharset(const XString& charset) {
    putText(m_charsetName, charset);
    _qvCharset chosen;
    chosen.setByName(charset);
    m_codePage = chosen.getCodePage();
    CritSecExitor lock(m_textLock);
    m_textPieces.changeCodePage(m_codePage);
}

// Answered from the monitor of the call, or else by AbortCurrent.
_qvStreamBuf::StopQuestion ClsStream::stopQuestion(const _qvIoParams& io, LogBase& log) {
    return [&io, &log] { return io.monitor() ? io.monitor()->abortCheck(log) : io.checkAborted(log); };
}

int64_t ClsStream::get_Length() {
    if (!isNamed(m_sourceFileName)) return m_length;
    CritSecExitor lock(m_sourceLock);
    LogNull log;
    if (!m_sourceFile && !openSourceFile(log)) return m_length;
    return m_sourceRemaining == untilItsEnd ? 0 : m_sourceRemaining;
}

int ClsStream::get_Length32() {
    const int64_t length = get_Length();
    return length == int(length) ? int(length) : 0;
}

void ClsStream::closeSourceFile() {
    CritSecExitor lock(m_sourceLock);
    m_sourceFile = nullptr;
}

bool ClsStream::restartSourceFile() {
    if (!isNamed(m_sourceFileName)) return false;
    closeSourceFile();
    m_ahead.clear();
    m_sourceEnded = false;
    return true;
}

void ClsStream::clearSource() {
    m_source.clearStreamBuf();
    closeSourceFile();
}

void ClsStream::clearSink() {
    m_sink.clearStreamBuf();
    m_sinkIsOwn = false;
    CritSecExitor lock(m_sinkLock);
    m_sinkFile = nullptr;
}

void ClsStream::initStreamBufs() {
    CritSecExitor lock(*this);
    if (!hasSource()) m_source.createStreamBuf();
    if (!hasSink()) createOwnSink();
}

// What a run writes when no file and no other stream takes it.
Ref<_qvStreamBuf> ClsStream::createOwnSink() {
    CritSecExitor lock(*this);
    if (!m_sink) m_sinkIsOwn = true;
    auto pipe = m_sink.createStreamBuf();
    if (m_sinkFinished) pipe->markClosed();  // the run ended meanwhile
    return pipe;
}

bool ClsStream::SetSinkStream(ClsStream& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "SetSinkStream", MethodFrame::brief);
    other.closeSourceFile();
    auto pipe = other.m_source.createStreamBuf();
    clearSink();
    m_sink.setStreamBuf(pipe);
    return true;
}

bool ClsStream::SetSourceStream(ClsStream& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "SetSourceStream", MethodFrame::brief);
    auto pipe = other.m_sink.createStreamBuf();
    other.clearSink();
    other.m_sink.setStreamBuf(pipe);
    clearSource();
    m_source.setStreamBuf(pipe);
    return true;
}

bool ClsStream::setWholeSource(const DataBuffer& bytes) {
    closeSourceFile();
    auto pipe = m_source.createStreamBuf();
    pipe->setThrottle(false);  // nobody need read yet
    const bool appended = pipe->appendDb(bytes, [] { return false; });
    pipe->markClosed();
    return appended;
}

bool ClsStream::SetSourceBytes(const DataBuffer& bytes) {
    MethodFrame frame(*this, "SetSourceBytes", MethodFrame::brief);
    return setWholeSource(bytes);
}

bool ClsStream::SetSourceString(const XString& text, const XString& charset) {
    MethodFrame frame(*this, "SetSourceString", MethodFrame::brief);
    DataBuffer bytes;
    _qvCharset chosen;
    chosen.setByName(charset);
    const bool converted =
        m_stringBom ? text.getConvertedCharsetWithPreamble(chosen, bytes) : text.getConvertedCharset(chosen, bytes);
    if (converted) return setWholeSource(bytes);
    frame.log().LogError("Failed to convert to StringCharset");
    frame.log().LogDataX("charset", charset);
    return false;
}

void ClsStream::Reset() {
    MethodFrame frame(*this, "Reset", MethodFrame::brief);
    clearSource();
    clearSink();
    m_ahead.clear();
    {
        CritSecExitor lock(m_textLock);
        m_textPieces = TextPieces(m_codePage);
    }
    m_readFailReason = m_writeFailReason = noFailure;
    m_numReceived = m_numSent = 0;
    m_running = m_sourceEnded = m_sinkFinished = m_writeClosed = false;
}

bool ClsStream::pump(ProgressMonitor& monitor, const _qvIoParams& io, LogBase& log) {
    const bool leavesFile = !m_sourceEnded && !m_sinkFinished && isNamed(m_sinkFileName);
    constexpr int leastWaitMs = 250;  // a run asks again anyway
    DataBuffer chunk;
    while (!m_sourceEnded) {
        chunk.clear();
        if (!readFromSource(chunk, chunkSize(), uint32_t(std::max(m_readTimeoutMs.load(), leastWaitMs)), io, log)) {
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
bool ClsStream::copiesOntoItself() const {
    return isNamed(m_sourceFileName) && isNamed(m_sinkFileName) &&
           FileSys::isSameFile(copyOf(m_sourceFileName), copyOf(m_sinkFileName));
}

bool ClsStream::RunStream(ProgressEvent* progress) {
    const bool mayRun = beginRun();
    Call call(*this, "RunStream", progress, mayRun ? get_Length() : 0);
    if (!mayRun) {
        call.log().LogError("Stream is already running.");
        return false;
    }
    if (copiesOntoItself()) {
        endRun();
        call.log().LogError("The source and the sink are the same file.");
        return call.finish(false);
    }
    call.monitor().progressInfo("stream", "starting");
    bool success = false;
    try {
        success = pump(call.monitor(), call.io(), call.log());
    } catch (...) {
        finishSink();
        endRun();
        throw;
    }
    success &= finishSink();
    endRun();
    call.monitor().progressInfo("stream", "finished");
    call.monitor().progressInfo("success", success ? "1" : "0");
    return call.finish(success);
}

}  // namespace quarvel
