#include "compress/FileCodec.h"

#include "io/FileDataSource.h"
#include "io/FileReplacement.h"
#include "io/HandleOutput.h"

namespace quarvel {

namespace {

bool run(_qvDataSource& in, int64_t size, _qvOutput& out, const _qvIoParams& io, const CodecCall& codec) {
    if (io.monitor()) {
        io.monitor()->progressReset(size);
        in.progressByCount = true;
    }
    return codec(in, out);
}

bool finish(const _qvIoParams& io, LogBase& log) {
    if (io.monitor()) io.monitor()->consumeRemaining(log);
    return true;
}

bool codeToFile(_qvDataSource& in, int64_t size, TextView outPath, const _qvIoParams& io, LogBase& log,
                const CodecCall& codec) {
    FileReplacement replacement;
    if (!replacement.begin(outPath, log)) return false;
    HandleOutput out(replacement.handle());
    return run(in, size, out, io, codec) && replacement.commit(log) && finish(io, log);
}

bool codeToMemory(_qvDataSource& in, int64_t size, DataBuffer& out, const _qvIoParams& io, LogBase& log,
                  const CodecCall& codec) {
    DataBuffer result;
    OutputDataBuffer output(result, mostInMemory(uint64_t(size)));
    if (!run(in, size, output, io, codec)) return false;
    out.takeDb(result);
    return finish(io, log);
}

}  // namespace

bool codeFile(TextView inPath, TextView outPath, const _qvIoParams& io, LogBase& log, const CodecCall& codec) {
    _qvFileDataSource in;
    return in.openDataSourceFile(inPath, log) && codeToFile(in, in.getFileSize64(&log), outPath, io, log, codec);
}

bool codeFile(TextView inPath, DataBuffer& out, const _qvIoParams& io, LogBase& log, const CodecCall& codec) {
    _qvFileDataSource in;
    return in.openDataSourceFile(inPath, log) && codeToMemory(in, in.getFileSize64(&log), out, io, log, codec);
}

bool codeMemory(const DataBuffer& in, TextView outPath, const _qvIoParams& io, LogBase& log, const CodecCall& codec) {
    _qvMemoryDataSource source(in.bytes());
    return codeToFile(source, int64_t(in.getSize()), outPath, io, log, codec);
}

bool codeMemory(const DataBuffer& in, DataBuffer& out, const _qvIoParams& io, LogBase& log, const CodecCall& codec) {
    _qvMemoryDataSource source(in.bytes());
    return codeToMemory(source, int64_t(in.getSize()), out, io, log, codec);
}

}  // namespace quarvel
