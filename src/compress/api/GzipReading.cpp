#include <optional>

#include "api/BinData.h"
#include "compress/FileCodec.h"
#include "compress/GzipReader.h"
#include "compress/api/Gzip.h"
#include "core/MethodFrame.h"
#include "io/FileDataSource.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "io/HandleOutput.h"
#include "text/Encode.h"

namespace quarvel {

static constexpr const char* defaultName = "ungzip.dat";

void ClsGzip::takeHeader(const GzipHeader& header) {
    m_settings.change([&](auto& settings) {
        GzipMember& known = settings.known;
        known.fileName.clear();
        known.fileName.appendAnsi(header.fileName);
        known.comment.clear();
        known.comment.appendAnsi(header.comment);
        known.extra.copyFrom(header.extra);
    });
}

void ClsGzip::takeTimeRead(const GzipReader& reader, bool success) {
    if (reader.header()) takeHeader(*reader.header());
    FileTime64 time;
    if (success && reader.header())
        time = FileTime64(reader.header()->modifiedAt());
    else
        time.setFromCurrentTime();
    m_settings.change([&](auto& settings) { settings.known.modTime = time; });
}

bool ClsGzip::unGzipAllMembers(_qvDataSource& source, _qvOutput* output, const _qvIoParams& io, LogBase& log) {
    GzipReader reader;
    const bool done = output ? reader.readAll(
                                   source, [&](const GzipHeader*) { return output; }, io, log)
                             : reader.examine(source, io, log);
    takeTimeRead(reader, done);
    return done;
}

// Where the caller names no output: a name from the data, of which only the last part counts, or from the input.
XString ClsGzip::outputNameFromData() {
    XString name;
    XString stored;
    get_Filename(stored);
    FileSys::getFilenamePart(stored, name);
    if (!name.isEmpty() && !name.equalsUtf8(".") && !name.equalsUtf8("..")) return name;
    if (m_lastInputPath.endsWithUtf8(".gz", false) || m_lastInputPath.endsWithUtf8(".GZ", false)) {
        name = m_lastInputPath;
        name.shortenNumUtf8Bytes(3);
        return name;
    }
    return defaultName;
}

bool ClsGzip::uncompressToFile(_qvDataSource& source, const XString& outPath, const _qvIoParams& io, LogBase& log) {
    XString path(outPath);
    FileReplacement replacement;
    std::optional<HandleOutput> output;
    GzipReader reader;
    const bool done = reader.readAll(
                          source,
                          [&](const GzipHeader* header) -> _qvOutput* {
                              if (header) takeHeader(*header);
                              if (path.isEmpty()) path = outputNameFromData();
                              if (!replacement.begin(path, log)) return nullptr;
                              return &output.emplace(replacement.handle());
                          },
                          io, log) &&
                      replacement.commit(log);
    takeTimeRead(reader, done);
    if (outPath.isEmpty() && path.equalsUtf8(defaultName))
        m_settings.change([&](auto& settings) { settings.known.fileName = path; });
    if (done && reader.header() && reader.header()->modifiedAt() && !m_useCurrentDate) {
        LogNull quiet;
        if (!FileSys::setAllFileTimes(path, FileTime64(reader.header()->modifiedAt()), quiet))
            log.LogInfo("Unable to set output file date/time");
    }
    return done;
}

bool ClsGzip::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressFile");
    LogBase& log = frame.log();
    log.LogDataX("inputPath", inPath);
    log.LogDataX("outputPath", outPath);
    m_lastInputPath = inPath;
    _qvFileDataSource source;
    if (!source.openDataSourceFile(inPath, log)) return frame.finish(false);
    XString target(outPath);
    if (!outPath.isEmpty() && FileSys::isDirectory(outPath, nullptr, log)) {
        XString name;
        FileSys::getFilenamePart(inPath, name);
        name.chopAtLastChar('.');
        FileSys::combineDirAndFilename(outPath, name, target);
    }
    ProgressMonitor monitor(*this, progress, source.getFileSize64(&log));
    source.progressByCount = true;
    const bool done = uncompressToFile(source, target, &monitor, log);
    if (done) monitor.consumeRemaining(log);
    return frame.finish(done);
}

bool ClsGzip::UncompressMemToFile(const DataBuffer& data, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressMemToFile");
    _qvMemoryDataSource source(data.bytes());
    ProgressMonitor monitor(*this, progress, int64_t(data.getSize()));
    source.progressByCount = true;
    const bool done = uncompressToFile(source, outPath, &monitor, frame.log());
    if (done) monitor.consumeRemaining(frame.log());
    return frame.finish(done);
}

bool ClsGzip::uncompressMemory(const DataBuffer& data, DataBuffer& out, const _qvIoParams& io, LogBase& log) {
    return codeMemory(data, out, io, log,
                      [&](_qvDataSource& in, _qvOutput& output) { return unGzipAllMembers(in, &output, io, log); });
}

bool ClsGzip::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressFileToMem");
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(codeFile(inPath, out, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
        return unGzipAllMembers(in, &output, io, frame.log());
    }));
}

bool ClsGzip::UncompressMemory(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressMemory");
    frame.log().LogDataInt64("inSize", int64_t(data.getSize()));
    ProgressMonitor monitor(*this, progress);
    const bool done = uncompressMemory(data, out, &monitor, frame.log());
    frame.log().LogDataInt64("outSize", int64_t(out.getSize()));
    return frame.finish(done);
}

bool ClsGzip::UncompressBd(ClsBinData& data, ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressBd");
    ProgressMonitor monitor(*this, progress);
    return frame.finish(data.change([&](DataBuffer& bytes) {
        frame.log().LogDataInt64("inSize", int64_t(bytes.getSize()));
        const bool done = uncompressMemory(bytes, bytes, &monitor, frame.log());
        if (done) frame.log().LogDataInt64("outSize", int64_t(bytes.getSize()));
        return done;
    }));
}

// Texts

bool ClsGzip::UncompressFileToString(const XString& inPath, const XString& charset, XString& out,
                                     ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressFileToString");
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    DataBuffer bytes;
    const bool done = codeFile(inPath, bytes, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
        if (unGzipAllMembers(in, &output, io, frame.log())) return true;
        frame.log().LogError("Invalid compressed data (C)");
        return false;
    });
    if (done) out.appendFromCharsetDb(bytes, charset, &frame.log());
    return frame.finish(done);
}

bool ClsGzip::UncompressString(const DataBuffer& data, const XString& charset, XString& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "UncompressString");
    ProgressMonitor monitor(*this, progress);
    DataBuffer bytes;
    const bool done = uncompressMemory(data, bytes, &monitor, frame.log());
    if (done)
        out.appendFromCharsetDb(bytes, charset, &frame.log());
    else
        frame.log().LogError("Invalid compressed data (B)");
    return frame.finish(done);
}

bool ClsGzip::UncompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "UncompressStringENC", MethodFrame::brief);
    LogBase& log = frame.log();
    LogContextExitor context(log, "uncompressStringENC");
    if (log.isVerbose()) {
        log.LogDataX("charset", charset);
        log.LogDataX("encoding", encoding);
        log.LogDataInt64("inStringLen", int64_t(text.getSizeUtf8()));
    }
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    DataBuffer packed, bytes;
    encode.decodeString(text, packed, false, log);
    if (log.isVerbose()) log.LogDataInt64("decodedSize", int64_t(packed.getSize()));
    if (!uncompressMemory(packed, bytes, {}, log)) {
        log.LogError("Invalid compressed data.");
        return false;
    }
    if (log.isVerbose()) log.LogDataInt64("ungzipOutNumBytes", int64_t(bytes.getSize()));
    out.appendFromCharsetDb(bytes, charset, &log);
    if (log.isVerbose()) log.LogDataInt64("outStrUtf8Size", int64_t(out.getSizeUtf8()));
    return true;
}

// Headers alone

bool ClsGzip::ExamineFile(const XString& path) {
    MethodFrame frame(*this, "ExamineFile", MethodFrame::brief);
    m_lastInputPath = path;
    _qvFileDataSource source;
    return source.openDataSourceFile(path, frame.log()) && unGzipAllMembers(source, nullptr, {}, frame.log());
}

bool ClsGzip::ExamineMemory(const DataBuffer& data) {
    MethodFrame frame(*this, "ExamineMemory", MethodFrame::brief);
    _qvMemoryDataSource source(data.bytes());
    return unGzipAllMembers(source, nullptr, {}, frame.log());
}

}  // namespace quarvel
