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
    bool done = knowsAlgorithm(log) && read() && goOn() && (m_compress.*work.begin)(in, out, io, log) && write();
    while (done && !atEnd) done = read() && goOn() && (m_compress.*work.more)(in, out, io, log) && write();
    done = done && (m_compress.*work.end)(out, io, log) && write() && stream.makeSinkFile(io, log);

    done = stream.finishSink() && done;
    if (done) monitor.consumeRemaining(log);
    return frame.finish(done);
}

bool ClsCompression::CompressStream(ClsStream& stream, ProgressEvent* progress) {
    return runStream("CompressStream",
                     {&QuarvelCompress::beginCompress, &QuarvelCompress::moreCompress, &QuarvelCompress::endCompress},
                     stream, progress);
}

bool ClsCompression::DecompressStream(ClsStream& stream, ProgressEvent* progress) {
    return runStream(
        "DecompressStream",
        {&QuarvelCompress::beginDecompress, &QuarvelCompress::moreDecompress, &QuarvelCompress::endWholeDecompress},
        stream, progress);
}

}  // namespace quarvel
