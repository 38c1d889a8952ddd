#pragma once

#include "core/ClsBase.h"
#include "io/FileDataSource.h"
#include "io/OutputFile.h"
#include "io/ReadUntilMatch.h"
#include "io/StreamBuf.h"
#include "text/CharsetChoice.h"
#include "text/TextPieces.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;

// A stream of bytes from a source to a sink. A source is a file, bytes, a text, another stream, or what the program
// writes; a sink is a file, another stream, or what the program reads.
//
// While a stream runs (RunStream, or a method of another class that works on it), its source is read and its sink
// written by that run: writes of the program feed the source, its reads drain the sink. While it does not, reads take
// from the source and writes go to the sink. A method that waits holds no lock, so that one thread may write while
// another reads.
class ClsStream final : public ClsBase, public ReadUntilMatchSrc, public _qvDataSource {
public:
    ClsStream() = default;

    enum FailReason { noFailure = 0, timedOut = 1, aborted = 2, ended = 3, failed = 4, internalFailure = 5 };

    // For other classes. A run sets running (false: one is under way), and reads and writes until the end flag is set.
    bool beginRun() { return !m_running.exchange(true); }
    void endRun() { m_running = false; }
    void initStreamBufs();
    bool stream_read(DataBuffer& out, bool useGivenTimeout, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                     LogBase& log);
    bool stream_write(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log);
    // False when written data were lost only now.
    bool finishSink();
    // Source and sink are one file, which the sink would empty before it is read.
    bool copiesOntoItself() const;
    bool hasSource() const { return isNamed(m_sourceFileName) || m_source; }
    bool hasSink() const { return isNamed(m_sinkFileName) || m_sink; }
    void closeSourceFile();
    // A source file is read from its beginning again. False for other sources.
    bool restartSourceFile();
    bool appWrite(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log);
    // Around the writes of an OutputStream
    bool beginOutputWrites(bool throttle);
    void endOutputWrites();

    DataBufferView* rumGetBuffer() override { return &m_ahead; }
    bool rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                         LogBase& log) override;
    bool rumIsConnected(LogBase&) override { return true; }
    bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                         uint32_t timeoutMs, LogBase& log) override;
    bool readSourceToDb(DataBuffer& out, bool& end, const _qvIoParams& io, size_t maxBytes, uint32_t timeoutMs,
                        LogBase& log) override;
    bool endOfStream() override { return get_EndOfStream(); }

    bool get_CanRead() const { return true; }
    bool get_CanWrite() const { return true; }
    bool get_DataAvailable() const;
    int get_DefaultChunkSize() const { return m_chunkSize; }
    void put_DefaultChunkSize(int size) { m_chunkSize = size; }
    bool get_EndOfStream() const;
    bool get_IsWriteClosed() const { return m_writeClosed; }
    int64_t get_Length();
    void put_Length(int64_t length) { m_length = std::max<int64_t>(length, -1); }
    int get_Length32();
    void put_Length32(int length) { put_Length(length); }
    int64_t get_NumReceived() const { return m_numReceived; }
    int64_t get_NumSent() const { return m_numSent; }
    int get_ReadFailReason() const { return m_readFailReason; }
    int get_ReadTimeoutMs() const { return m_readTimeoutMs; }
    void put_ReadTimeoutMs(int ms) { m_readTimeoutMs = ms; }
    void get_SinkFile(XString& out) const { getText(m_sinkFileName, out); }
    void put_SinkFile(const XString& path) { putText(m_sinkFileName, path); }
    bool get_SinkFileAppend() const { return m_sinkFileAppend; }
    void put_SinkFileAppend(bool append) { m_sinkFileAppend = append; }
    void get_SourceFile(XString& out) const { getText(m_sourceFileName, out); }
    void put_SourceFile(const XString& path) { putText(m_sourceFileName, path); }
    int get_SourceFilePart() const { return m_filePart; }
    void put_SourceFilePart(int part) { m_filePart = part < 0 ? m_filePart.load() : part; }
    int get_SourceFilePartSize() const { return m_filePartSize; }
    void put_SourceFilePartSize(int size) { m_filePartSize = size < 0 ? m_filePartSize.load() : size; }
    bool get_StringBom() const { return m_stringBom; }
    void put_StringBom(bool bom) { m_stringBom = bom; }
    void get_StringCharset(XString& out) const { getText(m_charsetName, out); }
    void put_StringCharset(const XString& charset);
    int get_WriteFailReason() const { return m_writeFailReason; }
    int get_WriteTimeoutMs() const { return m_writeTimeoutMs; }
    void put_WriteTimeoutMs(int ms) { m_writeTimeoutMs = ms; }

    bool ReadBd(ClsBinData& out, ProgressEvent* progress);
    bool ReadBytes(DataBuffer& out, ProgressEvent* progress);
    bool ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* progress);
    bool ReadNBytes(int count, DataBuffer& out, ProgressEvent* progress);
    bool ReadNBytesENC(int count, const XString& encoding, XString& out, ProgressEvent* progress);
    bool ReadSb(ClsStringBuilder& out, ProgressEvent* progress);
    bool ReadString(XString& out, ProgressEvent* progress);
    bool ReadToCRLF(XString& out, ProgressEvent* progress);
    bool ReadUntilMatch(const XString& match, XString& out, ProgressEvent* progress);
    void Reset();
    bool RunStream(ProgressEvent* progress);
    bool SetSinkStream(ClsStream& other);
    bool SetSourceBytes(const DataBuffer& bytes);
    bool SetSourceStream(ClsStream& other);
    bool SetSourceString(const XString& text, const XString& charset);
    bool WriteBd(ClsBinData& data, ProgressEvent* progress);
    bool WriteByte(int byte, ProgressEvent* progress);
    bool WriteBytes(const DataBuffer& bytes, ProgressEvent* progress);
    bool WriteBytesENC(const XString& text, const XString& encoding, ProgressEvent* progress);
    bool WriteClose();
    bool WriteSb(ClsStringBuilder& text, ProgressEvent* progress);
    bool WriteString(const XString& text, ProgressEvent* progress);

private:
    class Call;

    void getText(const StringBuffer& from, XString& out) const;
    void putText(StringBuffer& to, const XString& text);
    StringBuffer copyOf(const StringBuffer& text) const;
    bool isNamed(const StringBuffer& file) const;
    size_t chunkSize() const { return m_chunkSize > 0 ? size_t(m_chunkSize.load()) : 65536; }
    static _qvStreamBuf::StopQuestion stopQuestion(const _qvIoParams& io, LogBase& log);

    bool openSourceFile(LogBase& log);
    bool readSourceFile(DataBuffer& out, size_t max, const _qvIoParams& io, LogBase& log);
    bool readFromSource(DataBuffer& out, size_t max, uint32_t timeoutMs, const _qvIoParams& io, LogBase& log);
    bool appRead(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool readExactly(int count, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool readText(XString& out, const _qvIoParams& io, LogBase& log);
    size_t wholeCharacters(const DataBuffer& bytes) const;
    bool decode(const DataBuffer& bytes, XString& out, LogBase& log);
    void encodeMatch(const XString& match, DataBuffer& out) const;
    bool readThrough(TextView match, XString& out, const _qvIoParams& io, LogBase& log);
    bool readSideEnded() const;
    bool drainsSink() const { return m_running || m_sinkIsOwn; }
    bool readsFromSink() const;

    bool openSinkFile(LogBase& log);
    bool writeText(const XString& text, const _qvIoParams& io, LogBase& log);
    bool pump(ProgressMonitor& monitor, const _qvIoParams& io, LogBase& log);
    bool setWholeSource(const DataBuffer& bytes);
    Ref<_qvStreamBuf> createOwnSink();
    void clearSource();
    void clearSink();

    DataBufferView m_ahead;  // taken, and not yet delivered
    _qvStreamBufHolder m_source, m_sink;

    mutable QuarvelCritSec m_sourceLock, m_sinkLock;  // of the files; held for no wait
    std::unique_ptr<_qvFileDataSource> m_sourceFile;
    static constexpr int64_t untilItsEnd = INT64_MAX;  // of a pipe or device, which tells no size
    int64_t m_sourceRemaining = 0;
    std::unique_ptr<OutputFile> m_sinkFile;

    mutable QuarvelCritSec m_textLock;  // of the names and m_textPieces; taken last, after the object's and the files'
    StringBuffer m_sourceFileName, m_sinkFileName, m_charsetName{"utf-8"};
    TextPieces m_textPieces;  // what the text read so far says of the rest: its byte order and modes
    std::atomic<int> m_codePage{codepage::utf8};
    std::atomic<int> m_filePart{0}, m_filePartSize{0};
    std::atomic<int> m_chunkSize{65536}, m_readTimeoutMs{30000}, m_writeTimeoutMs{30000};
    std::atomic<bool> m_sinkFileAppend{false}, m_stringBom{false};
    std::atomic<int64_t> m_length{-1};

    std::atomic<bool> m_running{false}, m_sourceEnded{false}, m_sinkFinished{false}, m_writeClosed{false};
    std::atomic<bool> m_sinkIsOwn{false};     // no other stream reads it: the program does, also when the run has ended
    std::atomic<bool> m_outputWriter{false};  // an OutputStream feeds the stream's own readers
    std::atomic<int> m_readFailReason{noFailure}, m_writeFailReason{noFailure};
    std::atomic<int64_t> m_numReceived{0}, m_numSent{0};
};

// Writes into a stream, for everything that writes to an output.
class OutputStream final : public _qvOutput {
public:
    explicit OutputStream(Ref<ClsStream> stream) : m_stream(std::move(stream)) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        return m_stream && m_stream->appWrite(bytes, count, io, log);
    }

private:
    Ref<ClsStream> m_stream;
};

// Receive into a stream: exactly this many bytes, or all until the data end. A time-out fails.
bool rumReceiveNToStream(ReadUntilMatchSrc& source, uint64_t count, ClsStream& out, size_t receiveSize,
                         uint32_t timeoutMs, const _qvIoParams& io, LogBase& log);
bool rumReceiveToEndToStream(ReadUntilMatchSrc& source, ClsStream& out, size_t receiveSize, uint32_t timeoutMs,
                             const _qvIoParams& io, LogBase& log);

}  // namespace quarvel
