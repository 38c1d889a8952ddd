#include "compress/api/UnixCompress.h"

#include "archive/tar/StreamingUntar.h"
#include "compress/FileCodec.h"
#include "compress/Lzw.h"
#include "compress/api/Gzip.h"
#include "core/MethodFrame.h"
#include "io/EnsureDir.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"

namespace quarvel {

namespace {

// Inside a directory that was given for a file: the input's name, changed.
template <class Rename>
XString targetIn(const XString& outPath, const XString& inPath, LogBase& log, Rename rename) {
    if (!FileSys::isDirectory(outPath, nullptr, log)) return outPath;
    XString name, target;
    FileSys::getFilenamePart(inPath, name);
    rename(name);
    FileSys::combineDirAndFilename(outPath, name, target);
    return target;
}

auto compressing(const _qvIoParams& io, LogBase& log) {
    return [&](_qvDataSource& in, _qvOutput& out) { return QuarvelLzw().compressStream(in, out, true, io, log); };
}

}  // namespace

// Compressing

bool ClsUnixCompress::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressFile");
    frame.log().LogDataX("inputFile", inPath);
    frame.log().LogDataX("outputFile", outPath);
    const XString target = targetIn(outPath, inPath, frame.log(), [](XString& name) { name.appendUtf8(".Z"); });
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(codeFile(inPath, target, io, frame.log(), compressing(io, frame.log())));
}

bool ClsUnixCompress::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressFileToMem");
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(codeFile(inPath, out, io, frame.log(), compressing(io, frame.log())));
}

bool ClsUnixCompress::CompressMemToFile(const DataBuffer& data, const XString& outPath) {
    MethodFrame frame(*this, "CompressMemToFile");
    const _qvIoParams io;
    return frame.finish(codeMemory(data, outPath, io, frame.log(), compressing(io, frame.log())));
}

bool ClsUnixCompress::CompressMemory(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "CompressMemory");
    const _qvIoParams io;
    return frame.finish(codeMemory(data, out, io, frame.log(), compressing(io, frame.log())));
}

bool ClsUnixCompress::CompressString(const XString& text, const XString& charset, DataBuffer& out) {
    MethodFrame frame(*this, "CompressString");
    const _qvIoParams io;
    DataBuffer bytes;
    return frame.finish(convertToBytesByCharsetName(charset, text, bytes, false, frame.log()) &&
                        codeMemory(bytes, out, io, frame.log(), compressing(io, frame.log())));
}

bool ClsUnixCompress::CompressStringToFile(const XString& text, const XString& charset, const XString& outPath) {
    MethodFrame frame(*this, "CompressStringToFile");
    const _qvIoParams io;
    DataBuffer bytes;
    return frame.finish(convertToBytesByCharsetName(charset, text, bytes, false, frame.log()) &&
                        codeMemory(bytes, outPath, io, frame.log(), compressing(io, frame.log())));
}

// Uncompressing

bool ClsUnixCompress::uncompress(int messageNumber, _qvDataSource& in, _qvOutput& out, const _qvIoParams& io,
                                 LogBase& log) {
    if (QuarvelLzw().decompressStream(in, out, true, io, log)) return true;
    log.LogError("Invalid compressed data (" + std::to_string(messageNumber) + ")");
    in.rewindSource();
    if (io.checkAborted(log) || !out.resetOutput(log)) return false;
    log.LogInfo("Checking to see if this is really GZip data..");
    if (!makeRef<ClsGzip>()->unGzipAllMembers(in, &out, io, log)) return false;
    log.LogInfo("Successfully ungzipped data.");
    return true;
}

bool ClsUnixCompress::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressFile");
    frame.log().LogDataX("inPath", inPath);
    frame.log().LogDataX("outPath", outPath);
    const XString target = targetIn(outPath, inPath, frame.log(), [](XString& name) { name.chopAtLastChar('.'); });
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(codeFile(inPath, target, io, frame.log(), [&](_qvDataSource& in, _qvOutput& out) {
        return uncompress(6, in, out, io, frame.log());
    }));
}

bool ClsUnixCompress::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressFileToMem");
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(codeFile(inPath, out, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
        return uncompress(2, in, output, io, frame.log());
    }));
}

bool ClsUnixCompress::UncompressFileToString(const XString& inPath, const XString& charset, XString& out,
                                             ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressFileToString");
    frame.log().LogDataX("inPath", inPath);
    frame.log().LogDataX("charset", charset);
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    DataBuffer bytes;
    return frame.finish(
        codeFile(inPath, bytes, io, frame.log(),
                 [&](_qvDataSource& in, _qvOutput& output) { return uncompress(1, in, output, io, frame.log()); }) &&
        out.appendFromCharsetDb(bytes, charset, &frame.log()));
}

bool ClsUnixCompress::UncompressMemToFile(const DataBuffer& data, const XString& outPath) {
    MethodFrame frame(*this, "UncompressMemToFile");
    frame.log().LogDataX("outPath", outPath);
    const _qvIoParams io;
    return frame.finish(codeMemory(data, outPath, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
        return uncompress(4, in, output, io, frame.log());
    }));
}

bool ClsUnixCompress::UncompressMemory(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "UncompressMemory");
    const _qvIoParams io;
    return frame.finish(codeMemory(data, out, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
        return uncompress(5, in, output, io, frame.log());
    }));
}

bool ClsUnixCompress::UncompressString(const DataBuffer& data, const XString& charset, XString& out) {
    MethodFrame frame(*this, "UncompressString");
    const _qvIoParams io;
    DataBuffer bytes;
    return frame.finish(
        codeMemory(data, bytes, io, frame.log(),
                   [&](_qvDataSource& in, _qvOutput& output) { return uncompress(3, in, output, io, frame.log()); }) &&
        out.appendFromCharsetDb(bytes, charset, &frame.log()));
}

bool ClsUnixCompress::UnTarZ(const XString& path, const XString& directory, bool noAbsolutePaths,
                             ProgressEvent* progress) {
    MethodFrame frame(*this, "UnTarZ");
    LogBase& log = frame.log();
    log.LogDataX("inPath", path);
    log.LogDataX("untarRoot", directory);
    log.LogDataBool("bNoAbsolute", noAbsolutePaths);
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, log) || !ensureDirUtf8(directory, log)) return frame.finish(false);
    ProgressMonitor monitor(*this, progress, source.getFileSize64(&log));
    source.progressByCount = true;
    UntarSettings settings;
    settings.directory = directory;
    settings.noAbsolutePaths = noAbsolutePaths;
    StreamingUntar untar(settings);
    untar.demandEnd();
    const bool unpacked =
        QuarvelLzw().decompressStream(source, untar, true, &monitor, log) || fail(log, "Invalid compressed data (7)");
    return frame.finish(untar.finishAfter(unpacked, log));
}

}  // namespace quarvel
