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

// Deflate streams between sources and outputs, bare (RFC 1951) or in the zlib format (RFC 1950).
//
// Reading is lenient towards bare data that are cut off: what they hold is given and the call succeeds. A zlib stream
// is checked against its Adler-32, which it then lacks.
bool deflateFromSource(bool zlib, _qvDataSource& source, _qvOutput& output, int level, const _qvIoParams& io,
                       LogBase& log);
// A bare stream, with the CRC-32 and the length of what went into it.
bool deflateSourceWithCrc(_qvDataSource& source, int level, _qvOutput& output, uint32_t& crc32, uint64_t& inputSize,
                          const _qvIoParams& io, LogBase& log);
bool deflateDbToDb(bool zlib, const DataBuffer& in, DataBuffer& out, int level, ProgressMonitor* monitor, LogBase& log);

// Deflate64 is zip method 9. The time-out goes to every read; 0 serves for files and memory.
bool inflateFromSource(bool zlib, _qvDataSource& source, _qvOutput& output, bool deflate64, const _qvIoParams& io,
                       uint32_t timeoutMs, LogBase& log);
bool inflateDbToDb(bool zlib, const DataBuffer& in, DataBuffer& out, bool deflate64, const _qvIoParams& io,
                   uint32_t timeoutMs, LogBase& log);
inline bool inflateDbToDbWithMonitor(bool zlib, const DataBuffer& in, DataBuffer& out, bool deflate64,
                                     ProgressMonitor* monitor, LogBase& log) {
    return inflateDbToDb(zlib, in, out, deflate64, monitor, 0, log);
}

// From file to file, which may be the same one. A failure, or data cut off, leaves an existing file as it was.
bool deflateFile(bool zlib, TextView inPath, TextView outPath, int level, ProgressMonitor* monitor, LogBase& log);
bool inflateFile(bool zlib, TextView inPath, TextView outPath, bool deflate64, ProgressMonitor* monitor, LogBase& log);

// Streams that come or go in pieces: one begin, any number of more, one end. A begin drops what was open. Output is
// appended.
class QuarvelDeflate {
public:
    QuarvelDeflate();
    virtual ~QuarvelDeflate();

    int level = 6;

    bool beginCompress(std::span<const uint8_t> data, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool moreCompress(std::span<const uint8_t> data, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool endCompress(DataBuffer& out, LogBase& log, ProgressMonitor* monitor);

    // A zlib stream whose chunks can be decoded as they arrive; endCompress and appendAdler close it.
    bool beginZlibCompress(DataBuffer& out, LogBase& log);
    bool compressChunkFullFlush(const DataBuffer& in, bool storeOnly, DataBuffer& out, LogBase& log,
                                ProgressMonitor* monitor);
    bool appendAdler(DataBuffer& out, LogBase& log, ProgressMonitor* monitor);

    // A zlib stream's checksum is not compared here.
    bool beginDecompress(bool zlib, std::span<const uint8_t> data, DataBuffer& out, LogBase& log,
                         ProgressMonitor* monitor);
    bool moreDecompress(std::span<const uint8_t> data, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool endDecompress(DataBuffer& out, LogBase& log, ProgressMonitor* monitor);

private:
    enum class Step { compress, flush, store, finish };
    bool run(Step step, std::span<const uint8_t> data, DataBuffer& out, TextView abortMessage, LogBase& log,
             ProgressMonitor* monitor);

    std::unique_ptr<ZeeStream> m_stream;
    std::unique_ptr<InflateState> m_inflater;
};

}  // namespace quarvel
