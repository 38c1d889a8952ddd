#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "io/IoParams.h"

namespace quarvel {

class DataBuffer;
class _qvDataSource;
class _qvOutput;

// bzip2 streams between sources and outputs: whole ones, and ones that come or go in pieces.
//
// Reading is lenient towards data that are cut off: what could be decoded is given and the call succeeds.
// wasCutOff() tells the difference to those who need to know.
class QuarvelBzip2 {
public:
    QuarvelBzip2();
    virtual ~QuarvelBzip2();

    // Whole streams. Nothing becomes nothing. When further streams follow directly they are read too.
    bool compressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool decompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool compressDbToDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool decompressDbToDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    // From file to file, which may be the same one. A failure, or data cut off, leaves an existing file as it was.
    bool compressFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log);
    bool decompressFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log);

    // In pieces: one begin, any number of more, one end. A begin drops what an earlier call left open.
    bool beginCompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool moreCompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool endCompress(_qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool beginDecompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool moreDecompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool endDecompress(_qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool beginCompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool moreCompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool endCompressDb(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool beginDecompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool moreDecompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool endDecompressDb(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    void endStream();

    // What the library takes for an open stream, about
    size_t getHeapSize() const { return m_stream ? 3 << 20 : 0; }

    // True when the last decompression ran out of input within a stream.
    bool wasCutOff() const { return m_cutOff; }

    // A stream behind its uncompressed size, for data that the module itself stores. Both replace what out holds.
    bool compressWithSizeHeader(const DataBuffer& in, DataBuffer& out);
    bool decompressWithSizeHeader(const DataBuffer& in, DataBuffer& out);

private:
    struct Stream;

    bool openCompressor(LogBase& log);
    bool compressRest(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool compress(std::span<const uint8_t> in, bool finish, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    void openDecompressor();
    bool decompressRest(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool decompress(std::span<const uint8_t> in, _qvOutput& out, const _qvIoParams& io, LogBase& log);
    bool decompressStream(std::span<const uint8_t>& in, _qvOutput& out, const _qvIoParams& io, LogBase& log);

    enum class Mode { none, decompressing, betweenStreams, decompressed, compressing };
    Mode m_mode = Mode::none;
    std::unique_ptr<Stream> m_stream;
    std::vector<uint8_t> m_buffer;
    unsigned m_headerSeen = 0;  // bytes of the next stream's header
    bool m_cutOff = false;
};

}  // namespace quarvel
