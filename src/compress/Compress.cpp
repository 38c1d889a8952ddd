#include "compress/Compress.h"

#include "compress/Bzip2.h"
#include "compress/Deflate.h"
#include "compress/FileCodec.h"
#include "compress/Gzip.h"
#include "compress/Lzw.h"
#include "compress/PpmdDriver.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

namespace {

bool refusePieces(LogBase& log) {
    log.LogError("LZW begin/more/end not implemented yet.");
    return false;
}

bool copyFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log) {
    return codeFile(inPath, outPath, io, log, [&](_qvDataSource& in, _qvOutput& out) {
        uint64_t total;
        return in.copyToOutput(out, total, io, 0, log);
    });
}

}  // namespace

QuarvelCompress::QuarvelCompress() = default;
QuarvelCompress::~QuarvelCompress() = default;

void QuarvelCompress::ensureEngine() {
    auto ensure = [](auto& engine) {
        if (!engine) engine = std::make_unique<typename std::remove_reference_t<decltype(engine)>::element_type>();
    };
    switch (algorithm) {
        case none:
            break;
        case rawDeflate:
        case zlib:
        case gzip:
            ensure(m_deflate);
            break;
        case bzip2:
            ensure(m_bzip2);
            break;
        case lzw:
            ensure(m_lzw);
            break;
        default:
            ensure(m_ppmd);
    }
}

// Wholes

bool QuarvelCompress::compressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return out.appendDb(in);
        case rawDeflate:
        case zlib:
            return deflateDbToDb(algorithm == zlib, in, out, level, io.monitor(), log);
        case gzip:
            return gzipDbToDb(in, level, out, log, io.monitor());
        case bzip2:
            return m_bzip2->compressDbToDb(in, out, io, log);
        case lzw:
            return m_lzw->compressDb(in, out, io, log);
        default:
            return m_ppmd->CompressBytes(in, out, io, log);
    }
}

bool QuarvelCompress::decompressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return out.appendDb(in);
        case rawDeflate:
        case zlib:
            return inflateDbToDbWithMonitor(algorithm == zlib, in, out, false, io.monitor(), log);
        case gzip:
            return unGzipDbToDb(in, out, log, io.monitor());
        case bzip2:
            return m_bzip2->decompressDbToDb(in, out, io, log);
        case lzw:
            return m_lzw->decompressDb(in, out, io, log);
        default:
            return m_ppmd->DecompressBytes(in, out, io, log);
    }
}

bool QuarvelCompress::compressFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return copyFile(inPath, outPath, io, log);
        case rawDeflate:
        case zlib:
            return deflateFile(algorithm == zlib, inPath, outPath, level, io.monitor(), log);
        case gzip:
            return gzipFile(inPath, outPath, io.monitor(), log);
        case bzip2:
            return m_bzip2->compressFile(inPath, outPath, io, log);
        case lzw:
            return m_lzw->compressFileToFile(inPath, outPath, io, log);
        default:
            return m_ppmd->CompressFile(inPath, outPath, io, log);
    }
}

bool QuarvelCompress::decompressFile(const XString& inPath, const XString& outPath, const _qvIoParams& io,
                                     LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return copyFile(inPath, outPath, io, log);
        case rawDeflate:
        case zlib:
            return inflateFile(algorithm == zlib, inPath, outPath, false, io.monitor(), log);
        case gzip:
            return unGzipFile(inPath, outPath, log, io.monitor());
        case bzip2:
            return m_bzip2->decompressFile(inPath, outPath, io, log);
        case lzw:
            return m_lzw->decompressFileToFile(inPath, outPath, io, log);
        default:
            return m_ppmd->DecompressFile(inPath, outPath, io, log);
    }
}

// Pieces

bool QuarvelCompress::beginCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return out.appendDb(in);
        case rawDeflate:
            return m_deflate->beginCompress(in.bytes(), out, log, io.monitor());
        case zlib:
            return m_deflate->beginZlibCompress(out, log) &&
                   m_deflate->compressChunkFullFlush(in, false, out, log, io.monitor());
        case gzip:
            writeDefaultGzipHeader(out, log);
            m_gzipCrc = crc32(0, in.getData(), in.getSize());
            m_totalIn = in.getSize();
            return m_deflate->beginCompress(in.bytes(), out, log, io.monitor());
        case bzip2:
            return m_bzip2->beginCompressDb(in, out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return m_ppmd->BeginCompress(in, out, io, log);
    }
}

bool QuarvelCompress::moreCompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return out.appendDb(in);
        case zlib:
            return m_deflate->compressChunkFullFlush(in, false, out, log, io.monitor());
        case gzip:
            m_gzipCrc = crc32(m_gzipCrc, in.getData(), in.getSize());
            m_totalIn += in.getSize();
            [[fallthrough]];
        case rawDeflate:
            return m_deflate->moreCompress(in.bytes(), out, log, io.monitor());
        case bzip2:
            return m_bzip2->moreCompressDb(in, out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return m_ppmd->MoreCompress(in, out, io, log);
    }
}

bool QuarvelCompress::endCompress(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return true;
        case rawDeflate:
            return m_deflate->endCompress(out, log, io.monitor());
        case zlib:
            return m_deflate->endCompress(out, log, io.monitor()) && m_deflate->appendAdler(out, log, io.monitor());
        case gzip:
            if (!m_deflate->endCompress(out, log, io.monitor())) return false;
            appendGzipTrailer(out, m_gzipCrc, uint32_t(m_totalIn));
            return true;
        case bzip2:
            return m_bzip2->endCompressDb(out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return m_ppmd->EndCompress(out, io, log);
    }
}

bool QuarvelCompress::beginDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return out.appendDb(in);
        case rawDeflate:
        case zlib:
            return m_deflate->beginDecompress(algorithm == zlib, in.bytes(), out, log, io.monitor());
        case gzip:
            m_gunzip = std::make_unique<GzipDecoder>();
            return moreGunzip(in, out, io, log);
        case bzip2:
            return m_bzip2->beginDecompressDb(in, out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return m_ppmd->BeginDecompress(in, out, io, log);
    }
}

bool QuarvelCompress::moreDecompress(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return out.appendDb(in);
        case rawDeflate:
        case zlib:
            return m_deflate->moreDecompress(in.bytes(), out, log, io.monitor());
        case gzip:
            return moreGunzip(in, out, io, log);
        case bzip2:
            return m_bzip2->moreDecompressDb(in, out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return m_ppmd->MoreDecompress(in, out, io, log);
    }
}

// Bytes wait in the decoder until a member's header is complete, however they were cut.
bool QuarvelCompress::moreGunzip(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    if (!m_gunzip) {
        log.LogError("Inflator not initialized.");
        return false;
    }
    OutputDataBuffer output(out);
    std::span<const uint8_t> bytes = in.bytes();
    return m_gunzip->decode(bytes, output, io, log);
}

bool QuarvelCompress::endDecompress(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    ensureEngine();
    switch (algorithm) {
        case none:
            return true;
        case rawDeflate:
        case zlib:
            return m_deflate->endDecompress(out, log, io.monitor());
        case gzip: {
            const std::unique_ptr<GzipDecoder> decoder = std::move(m_gunzip);
            return !decoder || decoder->hasHeader(log);
        }
        case bzip2:
            return m_bzip2->endDecompressDb(out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return m_ppmd->EndDecompress(out, io, log);
    }
}

}  // namespace quarvel
