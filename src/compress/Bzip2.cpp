#include "compress/Bzip2.h"

#include <bzlib.h>

#include <algorithm>
#include <limits>

#include "compress/FileCodec.h"
#include "compress/SourceWindow.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

namespace {

constexpr int blockSize = 3, workFactor = 30;  // blocks of 300,000 bytes
constexpr size_t bufferSize = 65536;
constexpr uint8_t sizeHeaderMark[4] = {0xE1, 0xA7, 0x94, 0xB3};

bool reportResult(int result, TextView message, LogBase& log) {
    log.LogDataLong("BzipErrorCode", result);
    log.LogError(message);
    return false;
}

}  // namespace

struct QuarvelBzip2::Stream {
    bz_stream bz{};
    int (*end)(bz_stream*) = nullptr;

    ~Stream() {
        if (end) end(&bz);
    }
    // The next input; less than the whole when it is too long for the library's counter.
    size_t offer(std::span<const uint8_t> in) {
        const size_t size = std::min<size_t>(in.size(), std::numeric_limits<unsigned>::max());
        bz.next_in = const_cast<char*>(reinterpret_cast<const char*>(in.data()));
        bz.avail_in = unsigned(size);
        return size;
    }
    void receive(std::vector<uint8_t>& buffer) {
        bz.next_out = reinterpret_cast<char*>(buffer.data());
        bz.avail_out = unsigned(buffer.size());
    }
};

QuarvelBzip2::QuarvelBzip2() = default;
QuarvelBzip2::~QuarvelBzip2() = default;

void QuarvelBzip2::endStream() {
    m_stream.reset();
    m_mode = Mode::none;
    m_headerSeen = 0;
}

// Compression

bool QuarvelBzip2::openCompressor(LogBase& log) {
    endStream();
    m_buffer.resize(bufferSize);
    m_stream = std::make_unique<Stream>();
    const int result = BZ2_bzCompressInit(&m_stream->bz, blockSize, 0, workFactor);
    if (result != BZ_OK) {
        log.LogDataLong("errorCode", result);
        log.LogError("Bzip2 initialization failed");
        endStream();
        return false;
    }
    m_stream->end = BZ2_bzCompressEnd;
    m_mode = Mode::compressing;
    return true;
}

// Passes input to the compressor and its output on; every failure closes the stream.
bool QuarvelBzip2::compress(std::span<const uint8_t> in, bool finish, _qvOutput& out, const _qvIoParams& io,
                            LogBase& log) {
    bz_stream& bz = m_stream->bz;
    for (bool done = in.empty() && !finish; !done;) {
        const size_t offered = m_stream->offer(in);
        m_stream->receive(m_buffer);
        const int result = BZ2_bzCompress(&bz, finish ? BZ_FINISH : BZ_RUN);
        in = in.subspan(offered - bz.avail_in);
        if (result != BZ_RUN_OK && result != BZ_FINISH_OK && result != BZ_STREAM_END) {
            endStream();
            return reportResult(result, "Failed to Bzip2 compress data", log);
        }
        const size_t made = m_buffer.size() - bz.avail_out;
        if (!out.writeBytes(m_buffer.data(), made, io, log)) {
            log.LogError("Failed to send Bzip2 compressed bytes to output");
            log.LogDataInt64("numBytes", int64_t(made));
            endStream();
            return false;
        }
        done = finish ? result == BZ_STREAM_END : in.empty();
    }
    return true;
}

bool QuarvelBzip2::compressRest(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    SourceWindow window(in, io, log);
    while (!window.ended()) {
        if (!window.readMore()) {
            log.LogError("Failed to read next chunk from data source");
            endStream();
            return false;
        }
        if (!compress(window.unread(), false, out, io, log)) return false;
        window.keep({});
    }
    return true;
}

bool QuarvelBzip2::compressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    QuarvelBzip2 own;
    return own.openCompressor(log) && own.compressRest(in, out, io, log) && own.compress({}, true, out, io, log);
}

bool QuarvelBzip2::beginCompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    return openCompressor(log) && moreCompressSource(in, out, io, log);
}

bool QuarvelBzip2::moreCompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    if (m_mode != Mode::compressing) {
        log.LogError("Bzip2 compression stream not initialized.");
        return false;
    }
    return compressRest(in, out, io, log);
}

bool QuarvelBzip2::endCompress(_qvOutput& out, const _qvIoParams& io, LogBase& log) {
    if (m_mode != Mode::compressing) {
        log.LogError("Bzip2 compression stream not initialized.");
        return false;
    }
    const bool done = compress({}, true, out, io, log);
    endStream();
    return done;
}

// Decompression

void QuarvelBzip2::openDecompressor() {
    endStream();
    m_buffer.resize(bufferSize);
    m_mode = Mode::decompressing;
    m_cutOff = false;
}

// Decodes one stream as far as the input reaches.
bool QuarvelBzip2::decompressStream(std::span<const uint8_t>& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    if (!m_stream) {
        m_stream = std::make_unique<Stream>();
        if (BZ2_bzDecompressInit(&m_stream->bz, 0, 0) != BZ_OK) return false;
        m_stream->end = BZ2_bzDecompressEnd;
    }
    bz_stream& bz = m_stream->bz;
    for (;;) {
        const size_t offered = m_stream->offer(in);
        m_stream->receive(m_buffer);
        const int result = BZ2_bzDecompress(&bz);
        in = in.subspan(offered - bz.avail_in);
        if (result != BZ_OK && result != BZ_STREAM_END)
            return reportResult(result, "Failed to Bzip2 decompress data", log);
        const size_t made = m_buffer.size() - bz.avail_out;
        if (!out.writeBytes(m_buffer.data(), made, io, log)) {
            log.LogError("Failed to send Bzip2 decompressed bytes to output");
            log.LogDataInt64("numBytes", int64_t(made));
            return false;
        }
        if (result == BZ_STREAM_END) {
            m_stream.reset();
            m_mode = Mode::betweenStreams;
            m_headerSeen = 0;
            return true;
        }
        if (in.empty() && bz.avail_out != 0) return true;
    }
}

bool QuarvelBzip2::decompress(std::span<const uint8_t> in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    static constexpr uint8_t header[] = {'B', 'Z', 'h'};
    while (!in.empty() && m_mode != Mode::decompressed) {
        if (m_mode == Mode::betweenStreams) {
            // Anything but another stream is no part of the data.
            const uint8_t byte = in.front();
            const bool fits = m_headerSeen < 3 ? byte == header[m_headerSeen] : byte >= '1' && byte <= '9';
            if (!fits) {
                m_mode = Mode::decompressed;
            } else if (m_headerSeen < 3) {
                ++m_headerSeen;
                in = in.subspan(1);
            } else {
                m_mode = Mode::decompressing;
                std::span<const uint8_t> seen = header;
                if (!decompressStream(seen, out, io, log)) return false;
            }
        } else if (!decompressStream(in, out, io, log)) {
            return false;
        }
    }
    return true;
}

bool QuarvelBzip2::decompressRest(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    SourceWindow window(in, io, log);
    while (!window.ended() && m_mode != Mode::decompressed) {
        if (!window.readMore() || !decompress(window.unread(), out, io, log)) {
            endStream();
            return false;
        }
        window.keep({});
    }
    return true;
}

bool QuarvelBzip2::decompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    QuarvelBzip2 own;
    own.openDecompressor();
    const bool done = own.decompressRest(in, out, io, log) && own.endDecompress(out, io, log);
    m_cutOff = own.m_cutOff;
    return done;
}

bool QuarvelBzip2::beginDecompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    openDecompressor();
    return decompressRest(in, out, io, log);
}

bool QuarvelBzip2::moreDecompressSource(_qvDataSource& in, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
    return m_mode != Mode::none && m_mode != Mode::compressing && decompressRest(in, out, io, log);
}

bool QuarvelBzip2::endDecompress(_qvOutput&, const _qvIoParams&, LogBase&) {
    if (m_mode == Mode::none || m_mode == Mode::compressing) return false;
    // Every call passes on all that its input gave, so nothing is left to write.
    m_cutOff = m_mode == Mode::decompressing && m_stream;
    endStream();
    return true;
}

// Files and memory

bool QuarvelBzip2::compressFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log) {
    return codeFile(inPath, outPath, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return compressSource(in, out, io, log); });
}

bool QuarvelBzip2::decompressFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log) {
    return codeFile(inPath, outPath, io, log, [&](_qvDataSource& in, _qvOutput& out) {
        if (!decompressSource(in, out, io, log)) return false;
        if (m_cutOff) log.LogError("The Bzip2 data are cut off.");
        return !m_cutOff;
    });
}

bool QuarvelBzip2::compressDbToDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return compressSource(source, output, io, log);
}

bool QuarvelBzip2::decompressDbToDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return decompressSource(source, output, io, log);
}

bool QuarvelBzip2::beginCompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return beginCompressSource(source, output, io, log);
}

bool QuarvelBzip2::moreCompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return moreCompressSource(source, output, io, log);
}

bool QuarvelBzip2::endCompressDb(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    OutputDataBuffer output(out);
    return endCompress(output, io, log);
}

bool QuarvelBzip2::beginDecompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return beginDecompressSource(source, output, io, log);
}

bool QuarvelBzip2::moreDecompressDb(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return moreDecompressSource(source, output, io, log);
}

bool QuarvelBzip2::endDecompressDb(DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    OutputDataBuffer output(out);
    return endDecompress(output, io, log);
}

// Size header

bool QuarvelBzip2::compressWithSizeHeader(const DataBuffer& in, DataBuffer& out) {
    out.clear();
    if (in.getSize() > std::numeric_limits<uint32_t>::max()) return false;
    LogNull log;
    out.append(sizeHeaderMark);
    out.appendUint32LE(uint32_t(in.getSize()));
    return in.isEmpty() || compressDbToDb(in, out, {}, log);
}

bool QuarvelBzip2::decompressWithSizeHeader(const DataBuffer& in, DataBuffer& out) {
    out.clear();
    if (in.getSize() < 8) return false;
    size_t index = 4;
    uint32_t size = 0;
    if (!in.beginsWith(sizeHeaderMark, 4) || !in.parseUint32(index, true, size)) return false;
    if (size == 0) return true;
    LogNull log;
    _qvMemoryDataSource source(in.bytes().subspan(8));
    OutputDataBuffer output(out);
    return decompressSource(source, output, {}, log) && !m_cutOff && out.getSize() == size;
}

}  // namespace quarvel
