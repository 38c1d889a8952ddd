#include "compress/AnyCodec.h"

#include <utility>

#include "compress/FileCodec.h"
#include "compress/GzipStream.h"
#include "compress/Inflate.h"
#include "compress/Lzw.h"
#include "compress/PpmdDriver.h"
#include "core/Crc32.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

namespace {

bool refusePieces(LogBase& log) {
    log.LogError("LZW begin/more/end not implemented yet.");
    return false;
}

bool copy(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    uint64_t total;
    return in.copyToOutput(out, total, io, 0, log);
}

bool copyFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log) {
    return codeFile(inPath, outPath, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return copy(in, out, io, log); });
}

}  // namespace

QuarvelCompress::QuarvelCompress() = default;
QuarvelCompress::~QuarvelCompress() = default;

PpmdDriver& QuarvelCompress::ppmdEngine() {
    if (!m_ppmd) m_ppmd = std::make_unique<PpmdDriver>();
    return *m_ppmd;
}

// Wholes

bool QuarvelCompress::compressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    source.progressByCount = true;
    OutputDataBuffer output(out);
    switch (algorithm) {
        case none:
            return copy(source, output, io, log);
        case rawDeflate:
        case zlib:
            return deflateFromSource(source, output, form(), level, io, log);
        case gzip:
            return gzipSource(source, output, {.level = level}, io, log);
        case bzip2:
            return m_bzip2.compressSource(source, output, io, log);
        case lzw:
            return in.isEmpty() || QuarvelLzw().compressStream(source, output, false, io, log);
        default:
            return in.isEmpty() || ppmdEngine().encodeStream(source, output, io, log);
    }
}

bool QuarvelCompress::decompressBytes(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    source.progressByCount = true;
    OutputDataBuffer output(out, mostInMemory(in.getSize()));
    constexpr const char* cutOff = "The compressed data are cut off.";
    switch (algorithm) {
        case none:
            return copy(source, output, io, log);
        case rawDeflate: {
            LogContextExitor context(log, "inflateFromSource");
            InflateState inflater(false);
            if (!inflater.inflateSource(source, 0, output, io, 0, log)) return fail(log, "Inflate from source failed.");
            return inflater.isFinished() || inflater.isBetweenBlocks() || fail(log, cutOff);
        }
        case zlib:
            return inflateFromSource(source, output, form(), 0, io, log);
        case gzip:
            return unGzipSource(source, output, 0, io, log);
        case bzip2:
            return m_bzip2.decompressSource(source, output, io, log) && (!m_bzip2.wasCutOff() || fail(log, cutOff));
        case lzw:
            return in.isEmpty() || QuarvelLzw().decompressStream(source, output, false, io, log);
        default:
            return in.isEmpty() || ppmdEngine().decodeStream(source, output, io, log);
    }
}

bool QuarvelCompress::compressFile(const XString& inPath, const XString& outPath, const _qvIoParams& io, LogBase& log) {
    switch (algorithm) {
        case none:
            return copyFile(inPath, outPath, io, log);
        case rawDeflate:
        case zlib:
            return deflateFile(inPath, outPath, form(), level, io.monitor(), log);
        case gzip:
            return gzipFile(inPath, outPath, io.monitor(), log);
        case bzip2:
            return m_bzip2.compressFile(inPath, outPath, io, log);
        case lzw:
            return QuarvelLzw().compressFileToFile(inPath, outPath, io, log);
        default:
            return ppmdEngine().CompressFile(inPath, outPath, io, log);
    }
}

bool QuarvelCompress::decompressFile(const XString& inPath, const XString& outPath, const _qvIoParams& io,
                                     LogBase& log) {
    switch (algorithm) {
        case none:
            return copyFile(inPath, outPath, io, log);
        case rawDeflate:
        case zlib:
            return inflateFile(inPath, outPath, form(), io.monitor(), log);
        case gzip:
            return unGzipFile(inPath, outPath, io.monitor(), log);
        case bzip2:
            return m_bzip2.decompressFile(inPath, outPath, io, log);
        case lzw:
            return QuarvelLzw().decompressFileToFile(inPath, outPath, io, log);
        default:
            return ppmdEngine().DecompressFile(inPath, outPath, io, log);
    }
}

// Pieces

bool QuarvelCompress::compressPiece(bool first, const DataBuffer& in, DataBuffer& out, const _qvIoParams& io,
                                    LogBase& log) {
    switch (algorithm) {
        case none:
            return out.appendDb(in);
        case zlib:
            if (first && !m_deflate.beginZlibCompress(out, log)) return false;
            m_trailerDue = true;
            return m_deflate.compressChunkFullFlush(in, false, out, io.monitor(), log);
        case gzip:
            if (first) {
                writeDefaultGzipHeader(out, log);
                m_trailerDue = true;
                m_gzipCrc = 0;
                m_totalIn = 0;
            }
            m_gzipCrc = crc32(m_gzipCrc, in.getData(), in.getSize());
            m_totalIn += in.getSize();
            [[fallthrough]];
        case rawDeflate:
            return first ? m_deflate.beginCompress(in.bytes(), out, io.monitor(), log)
                         : m_deflate.moreCompress(in.bytes(), out, io.monitor(), log);
        case bzip2:
            return first ? m_bzip2.beginCompressDb(in, out, io, log) : m_bzip2.moreCompressDb(in, out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return first ? ppmdEngine().BeginCompress(in, out, io, log) : ppmdEngine().MoreCompress(in, out, io, log);
    }
}

bool QuarvelCompress::endCompress(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    switch (algorithm) {
        case none:
            return true;
        case rawDeflate:
            return m_deflate.endCompress(out, io.monitor(), log);
        case zlib:
        case gzip:
            if (!m_deflate.endCompress(out, io.monitor(), log)) return false;
            if (!std::exchange(m_trailerDue, false)) return true;
            if (algorithm == zlib) return m_deflate.appendAdler(out, io.monitor(), log);
            appendGzipTrailer(out, m_gzipCrc, uint32_t(m_totalIn));
            return true;
        case bzip2:
            return m_bzip2.endCompressDb(out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return ppmdEngine().EndCompress(out, io, log);
    }
}

bool QuarvelCompress::decompressPiece(bool first, const DataBuffer& in, DataBuffer& out, const _qvIoParams& io,
                                      LogBase& log) {
    switch (algorithm) {
        case none:
            return out.appendDb(in);
        case rawDeflate:
        case zlib:
            return first ? m_deflate.beginDecompress(in.bytes(), out, form(), io.monitor(), log)
                         : m_deflate.moreDecompress(in.bytes(), out, io.monitor(), log);
        case gzip: {
            if (first) m_gunzip = std::make_unique<GzipDecoder>();
            if (!m_gunzip) {
                log.LogError("Inflator not initialized.");
                return false;
            }
            // Bytes wait in the decoder until a member's header is complete, however they were cut.
            OutputDataBuffer output(out);
            std::span<const uint8_t> bytes = in.bytes();
            return m_gunzip->decode(bytes, output, io, log);
        }
        case bzip2: {
            _qvMemoryDataSource source(in.bytes());
            OutputDataBuffer output(out, mostInMemory(in.getSize()));
            return first ? m_bzip2.beginDecompressSource(source, output, io, log)
                         : m_bzip2.moreDecompressSource(source, output, io, log);
        }
        case lzw:
            return refusePieces(log);
        default:
            return first ? ppmdEngine().BeginDecompress(in, out, io, log)
                         : ppmdEngine().MoreDecompress(in, out, io, log);
    }
}

bool QuarvelCompress::endDecompress(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    switch (algorithm) {
        case none:
            return true;
        case rawDeflate:
        case zlib:
            return m_deflate.endDecompress(out, io.monitor(), log);
        case gzip: {
            const std::unique_ptr<GzipDecoder> decoder = std::move(m_gunzip);
            return !decoder || decoder->hasHeader(log);
        }
        case bzip2:
            return m_bzip2.endDecompressDb(out, io, log);
        case lzw:
            return refusePieces(log);
        default:
            return ppmdEngine().EndDecompress(out, io, log);
    }
}

size_t QuarvelCompress::getHeapSize() const {
    return m_deflate.getHeapSize() + m_bzip2.getHeapSize() + (m_ppmd ? m_ppmd->getHeapSize() : 0);
}

bool QuarvelCompress::endWholeDecompress(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    const bool deflated = algorithm == rawDeflate || algorithm == zlib;
    bool cutOff = deflated && m_deflate.awaitsMore();
    const bool isDamaged = deflated && m_deflate.hasWrongChecksum();
    if (!endDecompress(out, io, log)) return false;
    if (isDamaged) return fail(log, "Computed and received Adler checksums do NOT match.");
    cutOff = cutOff || (algorithm == bzip2 && m_bzip2.wasCutOff());
    return !cutOff || fail(log, "The compressed data are cut off.");
}

}  // namespace quarvel
