#pragma once

#include <memory>

#include "compress/Bzip2.h"
#include "compress/Deflate.h"

namespace quarvel {

class GzipDecoder;
class PpmdDriver;

// All general codecs behind one face: data are compressed and decompressed by the algorithm that is set, whole or in
// pieces. Output is appended. Reading is as lenient as the codecs are.
class QuarvelCompress {
public:
    enum Algorithm { none = 0, rawDeflate = 1, bzip2 = 2, lzw = 3, ppmd = 4, zlib = 5, gzip = 6 };

    QuarvelCompress();
    virtual ~QuarvelCompress();

    int algorithm = ppmd;  // any other number means PPMd too
    int level = 6;         // of deflate, where a whole is compressed

    // Wholes report the bytes of their input as progress. A file becomes the monitor's total.
    bool compressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool decompressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    // The files may be the same one. A failure leaves an existing file as it was.
    bool compressFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log);
    bool decompressFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log);

    // In pieces: one begin, any number of more, one end. A begin drops what an earlier call left open. A stream that
    // is open stays so while another algorithm is at work. The caller counts progress.
    bool beginCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
        return compressPiece(true, in, out, io, log);
    }
    bool moreCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
        return compressPiece(false, in, out, io, log);
    }
    bool endCompress(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool beginDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
        return decompressPiece(true, in, out, io, log);
    }
    bool moreDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
        return decompressPiece(false, in, out, io, log);
    }
    bool endDecompress(DataBuffer& out, const _qvIoParams& io, LogBase& log);
    // The same, but false when the data were cut off or damaged, where their format tells.
    bool endWholeDecompress(DataBuffer& out, const _qvIoParams& io, LogBase& log);

    size_t getHeapSize() const;  // of open streams

private:
    DeflateForm form() const { return algorithm == zlib ? DeflateForm::zlib : DeflateForm::bare; }
    PpmdDriver& ppmdEngine();
    bool compressPiece(bool first, const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);
    bool decompressPiece(bool first, const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log);

    QuarvelDeflate m_deflate;
    QuarvelBzip2 m_bzip2;
    std::unique_ptr<PpmdDriver> m_ppmd;  // made for the first use: it is large

    bool m_trailerDue = false;  // a zlib or gzip stream is open
    // Of the gzip streams that come and go in pieces
    std::unique_ptr<GzipDecoder> m_gunzip;
    uint32_t m_gzipCrc = 0;
    uint64_t m_totalIn = 0;
};

}  // namespace quarvel
