#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "core/TextView.h"
#include "io/IoParams.h"

namespace quarvel {

class DataBuffer;
class InflateState;
class ZeeStream;
class _qvDataSource;
class _qvOutput;

enum class DeflateForm {
    bare,       // RFC 1951
    zlib,       // RFC 1950
    deflate64,  // zip method 9, which is read alone
};

// Deflate streams between sources and outputs.
//
// Reading is lenient towards bare data that are cut off: what they hold is given and the call succeeds. A zlib stream
// is checked against its Adler-32, which it then lacks.
bool deflateFromSource(_qvDataSource& source, _qvOutput& output, DeflateForm form, int level, const _qvIoParams& io,
                       LogBase& log);
// A bare stream, with the CRC-32 and the length of what went into it.
bool deflateSourceWithCrc(_qvDataSource& source, _qvOutput& output, uint32_t& crc32, uint64_t& inputSize, int level,
                          const _qvIoParams& io, LogBase& log);
bool deflateDbToDb(const DataBuffer& in, DataBuffer& out, DeflateForm form, int level, ProgressMonitor* monitor,
                   LogBase& log);

// The time-out goes to every read; 0 serves for files and memory.
bool inflateFromSource(_qvDataSource& source, _qvOutput& output, DeflateForm form, uint32_t timeoutMs,
                       const _qvIoParams& io, LogBase& log);
bool inflateDbToDb(const DataBuffer& in, DataBuffer& out, DeflateForm form, uint32_t timeoutMs, const _qvIoParams& io,
                   LogBase& log);

// From file to file, which may be the same one. A failure, or data cut off, leaves an existing file as it was.
bool deflateFile(TextView inPath, TextView outPath, DeflateForm form, int level, ProgressMonitor* monitor,
                 LogBase& log);
bool inflateFile(TextView inPath, TextView outPath, DeflateForm form, ProgressMonitor* monitor, LogBase& log);

// Streams that come or go in pieces: one begin, any number of more, one end. A begin drops what was open. Output is
// appended.
class QuarvelDeflate {
public:
    QuarvelDeflate();
    virtual ~QuarvelDeflate();

    int level = 6;

    bool beginCompress(std::span<const uint8_t> data, DataBuffer& out, ProgressMonitor* monitor, LogBase& log);
    bool moreCompress(std::span<const uint8_t> data, DataBuffer& out, ProgressMonitor* monitor, LogBase& log);
    bool endCompress(DataBuffer& out, ProgressMonitor* monitor, LogBase& log);

    // A zlib stream whose chunks can be decoded as they arrive; endCompress and appendAdler close it.
    bool beginZlibCompress(DataBuffer& out, LogBase& log);
    bool compressChunkFullFlush(const DataBuffer& in, bool storeOnly, DataBuffer& out, ProgressMonitor* monitor,
                                LogBase& log);
    bool appendAdler(DataBuffer& out, ProgressMonitor* monitor, LogBase& log);

    // A zlib stream's checksum is not compared here: hasWrongChecksum tells, before the end.
    bool beginDecompress(std::span<const uint8_t> data, DataBuffer& out, DeflateForm form, ProgressMonitor* monitor,
                         LogBase& log);
    bool moreDecompress(std::span<const uint8_t> data, DataBuffer& out, ProgressMonitor* monitor, LogBase& log);
    bool endDecompress(DataBuffer& out, ProgressMonitor* monitor, LogBase& log);
    // Whether the stream that is open for reading goes on behind what came.
    bool awaitsMore() const;
    bool hasWrongChecksum() const;
    size_t getHeapSize() const;  // of the streams, about

private:
    enum class Step { compress, flush, store, finish };
    bool run(Step step, std::span<const uint8_t> data, DataBuffer& out, TextView abortMessage, LogBase& log,
             ProgressMonitor* monitor);

    std::unique_ptr<ZeeStream> m_stream;
    std::unique_ptr<InflateState> m_inflater;
};

}  // namespace quarvel
