#include <algorithm>

#include "api/Stream.h"
#include "compress/api/CompressionCall.h"

namespace quarvel {

// Chunk by chunk from the stream's source to its sink, so that other threads may feed the one and drain the other.
bool ClsCompression::runStream(TextView method, const Pieces& work, ClsStream& stream, ProgressEvent* progress) {
    Call frame(*this, method);
    LogBase& log = frame.log();
    if (!stream.beginRun()) {
        log.LogError("Stream already running.");
        return frame.finish(false);
    }
    if (stream.copiesOntoItself()) {
        stream.endRun();
        log.LogError("The source and the sink are the same file.");
        return frame.finish(false);
    }
    // Whoever reads the sink waits for its end, also when memory ran out here.
    struct SinkEnd {
        ~SinkEnd() { stream.finishSink(); }
        ClsStream& stream;
    } sinkEnd{stream};
    ProgressMonitor monitor(*this, progress, stream.get_Length());
    const _qvIoParams io(&monitor);
    stream.initStreamBufs();

    DataBuffer in, out;
    bool atEnd = false;
    auto read = [&] {
        in.clear();
        return stream.stream_read(in, false, 0, atEnd, io, log);
    };
    auto write = [&] {
        const bool written = out.isEmpty() || stream.stream_write(out.getData(), out.getSize(), io, log);
        out.clear();
        return written;
    };
    auto goOn = [&] {
        if (!monitor.consumeProgress(int64_t(in.getSize()), log)) return true;
        log.LogError("Source read aborted by application callback.");
        return false;
    };
    // What some bytes gave goes on before the next ones come.
    auto code = [&](Whole step) {
        const size_t most = m_compress.algorithm == QuarvelCompress::bzip2 ? work.bzip2AtOnce : in.getSize();
        std::span<const uint8_t> left = in.bytes();
        for (;; step = work.more) {
            DataBuffer slice;
            slice.borrowData(left.first(std::min(left.size(), most)));
            left = left.subspan(slice.getSize());
            if (!(m_compress.*step)(slice, out, io, log) || !write()) return false;
            if (left.empty()) return true;
        }
    };
    bool done = knowsAlgorithm(log) && read() && goOn() && code(work.begin);
    while (done && !atEnd) done = read() && goOn() && code(work.more);
    done = done && (m_compress.*work.end)(out, io, log) && write() && stream.makeSinkFile(io, log);

    done = stream.finishSink() && done;
    if (done) monitor.consumeRemaining(log);
    return frame.finish(done);
}

bool ClsCompression::CompressStream(ClsStream& stream, ProgressEvent* progress) {
    return runStream(
        "CompressStream",
        {&QuarvelCompress::beginCompress, &QuarvelCompress::moreCompress, &QuarvelCompress::endCompress, SIZE_MAX},
        stream, progress);
}

bool ClsCompression::DecompressStream(ClsStream& stream, ProgressEvent* progress) {
    constexpr size_t bzip2AtOnce = 128;  // a byte may become a megabyte
    return runStream("DecompressStream",
                     {&QuarvelCompress::beginDecompress, &QuarvelCompress::moreDecompress,
                      &QuarvelCompress::endWholeDecompress, bzip2AtOnce},
                     stream, progress);
}

}  // namespace quarvel
