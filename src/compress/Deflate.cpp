#include "compress/Deflate.h"

#include "compress/FileCodec.h"
#include "compress/Inflate.h"
#include "compress/SourceWindow.h"
#include "compress/ZeeStream.h"
#include "core/Crc32.h"
#include "core/DataBuffer.h"
#include "io/DataSource.h"
#include "io/Output.h"

namespace quarvel {

namespace {

constexpr size_t outputSize = 65536;
constexpr uint8_t zlibHeader[] = {0x78, 0x9C};

}  // namespace

// Whole streams

// Each piece of input is shown before it is compressed.
template <class Seen>
static bool deflateSource(bool zlib, _qvDataSource& source, _qvOutput& output, int level, const _qvIoParams& io,
                          LogBase& log, Seen seen) {
    LogContextExitor context(log, "deflateFromSource", log.isVerbose());
    ZeeStream stream;
    if (!stream.init(level, zlib)) return false;
    const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(outputSize);
    auto step = [&](bool finish, bool& done) {
        stream.out = {buffer.get(), outputSize};
        return stream.deflateChunk(finish, done) &&
               output.writeBytes(buffer.get(), outputSize - stream.out.size(), io, log);
    };
    if (zlib && !output.writeBytes(zlibHeader, sizeof zlibHeader, io, log)) return false;

    SourceWindow window(source, io, log);
    bool done = false;
    for (bool first = true; !window.ended(); first = false) {
        if (!window.readMore())
            return fail(log,
                        first ? "Failed to read 1st chunk for deflate" : "Failed to read Nth chunk for file deflate");
        seen(window.unread());
        for (stream.in = window.unread(); !stream.in.empty();)
            if (!step(false, done)) return fail(log, "Failed to write compressed data to output file.");
        window.keep({});
        if (io.checkAborted(log)) return fail(log, "Deflate file aborted by application");
    }
    while (!done) {
        if (!step(true, done)) return fail(log, "Failed to write compressed data to output. (2)");
        if (io.checkAborted(log)) return fail(log, "Deflate file aborted by application (2)");
    }
    if (!zlib) return true;
    const uint32_t adler = stream.adler();
    const uint8_t trailer[] = {uint8_t(adler >> 24), uint8_t(adler >> 16), uint8_t(adler >> 8), uint8_t(adler)};
    return output.writeBytes(trailer, sizeof trailer, io, log) || fail(log, "Failed to write adler checksum.");
}

bool deflateFromSource(_qvDataSource& source, _qvOutput& output, DeflateForm form, int level, const _qvIoParams& io,
                       LogBase& log) {
    return deflateSource(form == DeflateForm::zlib, source, output, level, io, log, [](std::span<const uint8_t>) {});
}

bool deflateSourceWithCrc(_qvDataSource& source, _qvOutput& output, uint32_t& crc, uint64_t& inputSize, int level,
                          const _qvIoParams& io, LogBase& log) {
    crc = 0;
    inputSize = 0;
    return deflateSource(false, source, output, level, io, log, [&](std::span<const uint8_t> bytes) {
        crc = crc32(crc, bytes.data(), bytes.size());
        inputSize += bytes.size();
    });
}

bool deflateDbToDb(const DataBuffer& in, DataBuffer& out, DeflateForm form, int level, ProgressMonitor* monitor,
                   LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return deflateFromSource(source, output, form, level, monitor, log);
}

bool deflateFile(TextView inPath, TextView outPath, DeflateForm form, int level, ProgressMonitor* monitor,
                 LogBase& log) {
    LogContextExitor context(log, "deflateFile");
    const _qvIoParams io(monitor);
    return codeFile(inPath, outPath, io, log, [&](_qvDataSource& in, _qvOutput& out) {
        return deflateFromSource(in, out, form, level, io, log);
    });
}

static bool inflateStream(InflateState& inflater, _qvDataSource& source, _qvOutput& output, DeflateForm form,
                          uint32_t timeoutMs, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "inflateFromSource");
    if (!inflater.inflateSource(source, 0, output, io, timeoutMs, log)) return fail(log, "Inflate from source failed.");
    if (form == DeflateForm::zlib && !inflater.hasRightChecksum())
        return fail(log, "Computed and received Adler checksums do NOT match.");
    return true;
}

bool inflateFromSource(_qvDataSource& source, _qvOutput& output, DeflateForm form, uint32_t timeoutMs,
                       const _qvIoParams& io, LogBase& log) {
    InflateState inflater(form == DeflateForm::zlib, form == DeflateForm::deflate64);
    return inflateStream(inflater, source, output, form, timeoutMs, io, log);
}

bool inflateDbToDb(const DataBuffer& in, DataBuffer& out, DeflateForm form, uint32_t timeoutMs, const _qvIoParams& io,
                   LogBase& log) {
    _qvMemoryDataSource source(in.bytes());
    OutputDataBuffer output(out);
    return inflateFromSource(source, output, form, timeoutMs, io, log);
}

bool inflateFile(TextView inPath, TextView outPath, DeflateForm form, ProgressMonitor* monitor, LogBase& log) {
    const _qvIoParams io(monitor);
    return codeFile(inPath, outPath, io, log, [&](_qvDataSource& in, _qvOutput& out) {
        InflateState inflater(form == DeflateForm::zlib, form == DeflateForm::deflate64);
        if (!inflateStream(inflater, in, out, form, 0, io, log)) return false;
        return inflater.isFinished() || fail(log, "The deflate data are cut off.");
    });
}

// Streams in pieces

QuarvelDeflate::QuarvelDeflate() = default;
QuarvelDeflate::~QuarvelDeflate() = default;

bool QuarvelDeflate::run(Step step, std::span<const uint8_t> data, DataBuffer& out, TextView abortMessage, LogBase& log,
                         ProgressMonitor* monitor) {
    if (!m_stream) return fail(log, "Deflate not initialized.");
    m_stream->in = data;
    for (bool done = data.empty() && step != Step::finish; !done;) {
        m_stream->out = {out.getAppendPtr(outputSize), outputSize};
        bool worked;
        if (step == Step::compress || step == Step::finish) {
            worked = m_stream->deflateChunk(step == Step::finish, done);
            done = step == Step::finish ? done : m_stream->in.empty();
        } else {
            worked = m_stream->compressChunkFullFlush(step == Step::store, log);
            done = m_stream->in.empty() && !m_stream->isFlushing();
        }
        out.addToSize(outputSize - m_stream->out.size());
        m_stream->out = {};
        if (!worked) return false;
        if (_qvIoParams(monitor).checkAborted(log)) return fail(log, abortMessage);
    }
    return true;
}

bool QuarvelDeflate::beginCompress(std::span<const uint8_t> data, DataBuffer& out, ProgressMonitor* monitor,
                                   LogBase& log) {
    m_stream = std::make_unique<ZeeStream>();
    m_stream->init(level, false);
    return run(Step::compress, data, out, "Deflate aborted by application (1)", log, monitor);
}

bool QuarvelDeflate::moreCompress(std::span<const uint8_t> data, DataBuffer& out, ProgressMonitor* monitor,
                                  LogBase& log) {
    return run(Step::compress, data, out, "Deflate aborted by application (2)", log, monitor);
}

bool QuarvelDeflate::endCompress(DataBuffer& out, ProgressMonitor* monitor, LogBase& log) {
    return run(Step::finish, {}, out, "Deflate aborted by application (3)", log, monitor);
}

bool QuarvelDeflate::beginZlibCompress(DataBuffer& out, LogBase&) {
    m_stream = std::make_unique<ZeeStream>();
    out.append(zlibHeader);
    return m_stream->init(level, true);
}

bool QuarvelDeflate::compressChunkFullFlush(const DataBuffer& in, bool storeOnly, DataBuffer& out,
                                            ProgressMonitor* monitor, LogBase& log) {
    return run(storeOnly ? Step::store : Step::flush, in.bytes(), out, "Deflate aborted by application (2)", log,
               monitor);
}

bool QuarvelDeflate::appendAdler(DataBuffer& out, ProgressMonitor*, LogBase& log) {
    if (!m_stream) return fail(log, "Deflate not initialized.");
    if (log.isVerbose()) {
        log.LogInfo("Adding adler checksum.");
        log.LogHex("adlerChecksum", m_stream->adler());
    }
    return out.appendUint32BE(m_stream->adler());
}

bool QuarvelDeflate::beginDecompress(std::span<const uint8_t> data, DataBuffer& out, DeflateForm form,
                                     ProgressMonitor* monitor, LogBase& log) {
    m_inflater = std::make_unique<InflateState>(form == DeflateForm::zlib);
    return moreDecompress(data, out, monitor, log);
}

bool QuarvelDeflate::moreDecompress(std::span<const uint8_t> data, DataBuffer& out, ProgressMonitor* monitor,
                                    LogBase& log) {
    if (!m_inflater) return fail(log, "Inflator not initialized.");
    if (data.empty()) return true;
    OutputDataBuffer output(out, mostInMemory(data.size()));
    size_t unconsumed;
    return m_inflater->inflateBlock(data, unconsumed, output, monitor, log);
}

size_t QuarvelDeflate::getHeapSize() const { return (m_stream ? 400 << 10 : 0) + (m_inflater ? 100 << 10 : 0); }

bool QuarvelDeflate::awaitsMore() const { return m_inflater && !m_inflater->isFinished(); }

bool QuarvelDeflate::hasWrongChecksum() const { return m_inflater && m_inflater->hasWrongChecksum(); }

bool QuarvelDeflate::endDecompress(DataBuffer&, ProgressMonitor*, LogBase&) {
    m_inflater.reset();
    return true;
}

}  // namespace quarvel
