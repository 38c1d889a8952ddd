#pragma once

#include <memory>

#include "core/Crc32.h"
#include "io/IoParams.h"

namespace quarvel {

class DataBuffer;
class GzipDecoder;
class PpmdDriver;
class QuarvelBzip2;
class QuarvelDeflate;
class QuarvelLzw;

// All general codecs behind one face: data are compressed and decompressed by the algorithm that is set, whole or in
// pieces. Output is appended. Reading is as lenient as the codecs are.
class QuarvelCompress {
public:
    enum Algorithm { none = 0, rawDeflate = 1, bzip2 = 2, lzw = 3, ppmd = 4, zlib = 5, gzip = 6 };

    QuarvelCompress();
    virtual ~QuarvelCompress();

    int algorithm = ppmd;  // any other number means PPMd too
    int level = 6;         // of deflate, where a whole is compressed

    bool compressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool decompressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    // The files may be the same one. A failure leaves an existing file as it was.
    bool compressFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log);
    bool decompressFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log);

    // In pieces: one begin, any number of more, one end. A begin drops what an earlier call left open.
    bool beginCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool moreCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool endCompress(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool beginDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool moreDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool endDecompress(DataBuffer& out, const _qvIoParams& io, LogBase& log);

private:
    void ensureEngine();
    bool moreGunzip(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);

    std::unique_ptr<QuarvelDeflate> m_deflate;
    std::unique_ptr<QuarvelBzip2> m_bzip2;
    std::unique_ptr<QuarvelLzw> m_lzw;
    std::unique_ptr<PpmdDriver> m_ppmd;

    // Of the gzip streams that come and go in pieces
    std::unique_ptr<GzipDecoder> m_gunzip;
    uint32_t m_gzipCrc = 0;
    uint64_t m_totalIn = 0;
};

}  // namespace quarvel
