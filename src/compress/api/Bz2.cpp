#include "compress/api/Bz2.h"

#include "compress/Bzip2.h"
#include "compress/FileCodec.h"
#include "core/DataBuffer.h"
#include "core/MethodFrame.h"

namespace quarvel {

namespace {

constexpr bool compress = true, uncompress = false;

// One method: the codec runs from either kind of input to either kind of output.
template <class Run, class In, class Out>
bool run(ClsBz2& object, TextView method, bool compressing, Run code, const In& in, Out& out, ProgressEvent* progress) {
    MethodFrame frame(object, method);
    LogBase& log = frame.log();
    ProgressMonitor monitor(object, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(code(in, out, io, log, [&](_qvDataSource& source, _qvOutput& output) {
        QuarvelBzip2 bzip2;
        if (compressing) return bzip2.compressSource(source, output, io, log);
        if (!bzip2.decompressSource(source, output, io, log)) return false;
        if (bzip2.wasCutOff()) log.LogError("The Bzip2 data are cut off.");
        return !bzip2.wasCutOff();
    }));
}

constexpr auto fromFile = [](const XString& in, auto& out, const _qvIoParams& io, LogBase& log,
                             const CodecCall& codec) { return codeFile(in, out, io, log, codec); };
constexpr auto fromMemory = [](const DataBuffer& in, auto& out, const _qvIoParams& io, LogBase& log,
                               const CodecCall& codec) { return codeMemory(in, out, io, log, codec); };

}  // namespace

bool ClsBz2::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    return run(*this, "CompressFile", compress, fromFile, inPath, outPath, progress);
}

bool ClsBz2::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress) {
    return run(*this, "CompressFileToMem", compress, fromFile, inPath, out, progress);
}

bool ClsBz2::CompressMemToFile(const DataBuffer& data, const XString& outPath, ProgressEvent* progress) {
    return run(*this, "CompressMemToFile", compress, fromMemory, data, outPath, progress);
}

bool ClsBz2::CompressMemory(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    return run(*this, "CompressMemory", compress, fromMemory, data, out, progress);
}

bool ClsBz2::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    return run(*this, "UncompressFile", uncompress, fromFile, inPath, outPath, progress);
}

bool ClsBz2::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress) {
    return run(*this, "UncompressFileToMem", uncompress, fromFile, inPath, out, progress);
}

bool ClsBz2::UncompressMemToFile(const DataBuffer& data, const XString& outPath, ProgressEvent* progress) {
    return run(*this, "UncompressMemToFile", uncompress, fromMemory, data, outPath, progress);
}

bool ClsBz2::UncompressMemory(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    return run(*this, "UncompressMemory", uncompress, fromMemory, data, out, progress);
}

}  // namespace quarvel
