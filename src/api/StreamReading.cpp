#include <thread>

#include "api/BinData.h"
#include "api/StreamCall.h"
#include "api/StringBuilder.h"
#include "text/Encode.h"

// How bytes leave a stream.

namespace quarvel {

namespace {

// A pipe may be set up while somebody waits for it.
template <class Get>
Ref<_qvStreamBuf> waitForPipe(Get get, uint32_t timeoutMs, const _qvStreamBuf::StopQuestion& isStopped) {
    constexpr uint32_t pauseMs = 2;
    const uint32_t start = ProgressMonitor::clock();
    for (;;) {
        if (Ref<_qvStreamBuf> pipe = get()) return pipe;
        if (ProgressMonitor::clock() - start >= timeoutMs || isStopped()) return nullptr;
        std::this_thread::sleep_for(std::chrono::milliseconds(pauseMs));
    }
}

bool encode(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log) {
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return encode.encodeBinary(bytes, out, false, log);
}

}  // namespace

// Opens the file, or the part of it that is wanted, and says how much there is to read.
bool ClsStream::openSourceFile(LogBase& log) {
    auto file = std::make_unique<_qvFileDataSource>();
    if (!file->openDataSourceFile(copyOf(m_sourceFileName), log)) return false;
    const int64_t size = file->getFileSize64(&log), partSize = m_filePartSize;
    const int64_t start = m_filePart * partSize;
    m_sourceRemaining = size <= 0 && !partSize ? untilItsEnd : std::max<int64_t>(size - start, 0);
    if (partSize) m_sourceRemaining = std::min(m_sourceRemaining, partSize);
    if (start && m_sourceRemaining && !file->seekAbsolute(start, log)) {
        log.LogError("Failed to skip forward to source file part.");
        return false;
    }
    m_sourceFile = std::move(file);
    return true;
}

bool ClsStream::readSourceFile(DataBuffer& out, size_t max, const _qvIoParams& io, LogBase& log) {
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
bool ClsStream::readFromSource(DataBuffer& out, size_t max, uint32_t timeoutMs, const _qvIoParams& io, LogBase& log) {
    m_readFailReason = noFailure;
    if (m_sourceEnded) {
        m_readFailReason = ended;
        log.LogError("Already at end of stream");
        return false;
    }
    const size_t before = out.getSize();
    auto isStopped = stopQuestion(io, log);
    bool received = false;
    if (isNamed(m_sourceFileName)) {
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
    if (!m_running) m_numSent += count;
    return received;
}

bool ClsStream::stream_read(DataBuffer& out, bool useGivenTimeout, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                            LogBase& log) {
    end = m_sourceEnded;
    if (end) return true;
    const bool received =
        readFromSource(out, chunkSize(), useGivenTimeout ? timeoutMs : uint32_t(m_readTimeoutMs), io, log);
    end = m_sourceEnded;
    return end || received;
}

bool ClsStream::rumReceiveBytes(DataBuffer& out, size_t, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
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
bool ClsStream::appRead(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    m_readFailReason = noFailure;
    if (m_ahead.getViewSize()) return m_ahead.takeAll(out);
    bool end;
    const uint32_t timeoutMs = uint32_t(m_readTimeoutMs);
    const bool received = drainsSink() ? rumReceiveBytes(out, 0, timeoutMs, end, io, log)
                                       : stream_read(out, false, timeoutMs, end, io, log);
    if (!received && m_readFailReason == timedOut) log.LogError("Nothing came within ReadTimeoutMs.");
    return received;
}

// What came before a time-out waits for the next read.
bool ClsStream::readExactly(int count, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    out.clear();
    if (count < 0) {
        log.LogError("The number of bytes to read is negative.");
        return false;
    }
    if (rumReceiveN(*this, uint64_t(count), out, chunkSize(), uint32_t(m_readTimeoutMs), io, log)) return true;
    if (readSideEnded()) {
        log.LogError("The stream ended before that many bytes.");
    } else {
        m_ahead.append(out.bytes());
        out.clear();
    }
    return false;
}

size_t ClsStream::wholeCharacters(const DataBuffer& bytes) const {
    CritSecExitor lock(m_textLock);
    return TextPieces::finishedBytes(m_textPieces.codePageWith(bytes.bytes()), bytes.bytes());
}

// The next piece of the text
bool ClsStream::decode(const DataBuffer& bytes, XString& out, LogBase& log) {
    DataBuffer piece;
    int codePage;
    {
        CritSecExitor lock(m_textLock);
        m_textPieces.add(bytes.bytes(), true, piece);
        codePage = m_textPieces.codePage();
    }
    return bytesToTextCp(codePage, piece, out, log);
}

void ClsStream::encodeMatch(const XString& match, DataBuffer& out) const {
    match.getConverted(m_codePage, out);
    constexpr std::string_view koreanHeader = "\x1B$)C";  // stands once, at a text's beginning
    if (out.text().starts_with(koreanHeader)) out.removeHead(koreanHeader.size());
}

// Text comes in whole characters: the start of one waits for its rest.
bool ClsStream::readText(XString& out, const _qvIoParams& io, LogBase& log) {
    DataBuffer bytes;
    for (size_t whole = 0, before = 0;; before = bytes.getSize()) {
        if (!appRead(bytes, io, log)) {
            m_ahead.append(bytes.bytes());
            return false;
        }
        whole = readSideEnded() ? bytes.getSize() : wholeCharacters(bytes);
        // A text with modes may have no place to cut. It goes as it is where waiting for one could take long.
        constexpr size_t longestCharacter = 8;
        const bool moreIsThere = get_DataAvailable() || (!readsFromSink() && isNamed(m_sourceFileName));
        if (whole == 0 && bytes.getSize() > longestCharacter && !moreIsThere) whole = bytes.getSize();
        if (whole == 0 && bytes.getSize() > before) continue;
        m_ahead.append(bytes.bytes().subspan(whole));
        bytes.shorten(bytes.getSize() - whole);
        return decode(bytes, out, log);
    }
}

// The last piece of a stream need not end with the match.
bool ClsStream::readThrough(TextView match, XString& out, const _qvIoParams& io, LogBase& log) {
    DataBuffer bytes;
    bool end;
    if (!rumReceiveUntilMatchDb(*this, match, {}, bytes, chunkSize(), uint32_t(m_readTimeoutMs), end, io, log)) {
        if (!readSideEnded() || bytes.isEmpty()) return false;
        m_ahead.clear();  // in case it got them back
    }
    return decode(bytes, out, log);
}

// Whether the program reads what a run, or another class, writes.
bool ClsStream::readsFromSink() const { return drainsSink() || (m_outputWriter && hasSink()); }

bool ClsStream::readSideEnded() const { return readsFromSink() ? m_sinkFinished : m_sourceEnded; }

bool ClsStream::get_EndOfStream() const {
    CritSecExitor lock(*this);
    if (m_ahead.getViewSize()) return false;
    auto pipe = readsFromSink() ? m_sink.getStreamBuf() : m_source.getStreamBuf();
    if (readsFromSink()) return m_sinkFinished && !(pipe && pipe->hasUnread());
    return m_sourceEnded || (!isNamed(m_sourceFileName) && pipe && pipe->isAtEnd());
}

bool ClsStream::get_DataAvailable() const {
    CritSecExitor lock(*this);
    if (m_ahead.getViewSize()) return true;
    auto pipe = readsFromSink() ? m_sink.getStreamBuf() : m_source.getStreamBuf();
    return pipe && pipe->hasUnread();
}

bool ClsStream::readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams& io, size_t, uint32_t, LogBase& log) {
    const bool received = endOfStream() || rumReceiveSome(*this, out, chunkSize(), uint32_t(m_readTimeoutMs), io, log);
    end = endOfStream();
    return received;
}

bool ClsStream::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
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

bool ClsStream::ReadBytes(DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, "ReadBytes", progress);
    return call.finish(appRead(out, call.io(), call.log()));
}

bool ClsStream::ReadBd(ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, "ReadBd", progress);
    DataBuffer bytes;
    const bool read = appRead(bytes, call.io(), call.log());
    CritSecExitor lock(out);
    return call.finish(read && out.data().appendDb(bytes));
}

bool ClsStream::ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadBytesENC", progress);
    DataBuffer bytes;
    return call.finish(appRead(bytes, call.io(), call.log()) && encode(bytes, encoding, out, call.log()));
}

bool ClsStream::ReadNBytes(int count, DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, "ReadNBytes", progress);
    return call.finish(readExactly(count, out, call.io(), call.log()));
}

bool ClsStream::ReadNBytesENC(int count, const XString& encoding, XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadNBytesENC", progress);
    DataBuffer bytes;
    return call.finish(readExactly(count, bytes, call.io(), call.log()) && encode(bytes, encoding, out, call.log()));
}

bool ClsStream::ReadString(XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadString", progress);
    return call.finish(readText(out, call.io(), call.log()));
}

bool ClsStream::ReadSb(ClsStringBuilder& out, ProgressEvent* progress) {
    Call call(*this, "ReadSb", progress);
    XString text;
    const bool read = readText(text, call.io(), call.log());
    CritSecExitor lock(out);
    return call.finish(read && out.contentToExtend().appendX(text));
}

bool ClsStream::ReadToCRLF(XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadToCRLF", progress);
    DataBuffer lineEnd;
    encodeMatch(XString("\r\n"), lineEnd);
    return call.finish(readThrough(lineEnd.text(), out, call.io(), call.log()));
}

bool ClsStream::ReadUntilMatch(const XString& match, XString& out, ProgressEvent* progress) {
    Call call(*this, "ReadUntilMatch", progress);
    if (match.isEmpty()) {
        call.log().LogError("Match string is zero length.");
        return false;
    }
    DataBuffer bytes;
    encodeMatch(match, bytes);
    if (bytes.isEmpty()) {
        call.log().LogData("charset", copyOf(m_charsetName));
        call.log().LogDataX("matchString", match);
        call.log().LogError("Match string is zero length after converting to charset.");
        return false;
    }
    return call.finish(readThrough(bytes.text(), out, call.io(), call.log()));
}

}  // namespace quarvel
