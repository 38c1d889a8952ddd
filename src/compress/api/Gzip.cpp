#include "compress/api/Gzip.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "compress/FileCodec.h"
#include "compress/GzipStream.h"
#include "core/MethodFrame.h"
#include "io/DataSource.h"
#include "io/FileInfo.h"
#include "io/FileSys.h"
#include "text/Encode.h"

namespace quarvel {

// Properties

void ClsGzip::get_Comment(XString& out) const {
    m_settings.read([&](auto& settings) { out = settings.known.comment; });
}
void ClsGzip::put_Comment(const XString& comment) { set(&GzipMember::comment, comment); }
void ClsGzip::get_ExtraData(DataBuffer& out) const {
    m_settings.read([&](auto& settings) { out.copyFrom(settings.known.extra); });
}
void ClsGzip::put_ExtraData(const DataBuffer& data) { set(&GzipMember::extra, data); }
void ClsGzip::get_Filename(XString& out) const {
    m_settings.read([&](auto& settings) { out = settings.known.fileName; });
}
void ClsGzip::put_Filename(const XString& name) { set(&GzipMember::fileName, name); }

QuarvelSysTime ClsGzip::localModTime() const {
    QuarvelSysTime time;
    m_settings.read([](auto& settings) { return settings.known.modTime.value_or(FileTime64()); }).toSystemTime(time);
    time.toLocalTime();
    return time;
}

void ClsGzip::get_LastModStr(XString& out) const { localModTime().getRfc822StringX(out); }

void ClsGzip::put_LastModStr(const XString& date) {
    LogNull none;
    QuarvelSysTime time;
    FileTime64 instant;
    time.setFromRfc822String(date, none);
    time.toFileTime64(instant);
    set(&GzipMember::modTime, instant);
}

Ref<ClsDateTime> ClsGzip::GetDt() {
    MethodFrame frame(*this, "GetDt", MethodFrame::brief);
    auto time = makeRef<ClsDateTime>();
    time->setFromSysTime(localModTime());
    return time;
}

bool ClsGzip::SetDt(ClsDateTime& time) {
    MethodFrame frame(*this, "SetDt", MethodFrame::brief);
    FileTime64 instant;
    time.toFileTime64(instant);
    set(&GzipMember::modTime, instant);
    return true;
}

// Compressing

bool ClsGzip::gzipToOutput(_qvDataSource& source, _qvOutput& output, const GzipMember& member, const _qvIoParams& io,
                           LogBase& log) {
    m_settings.change([&](auto& settings) { settings.known = GzipMember(member); });
    return gzipSource(source, output, member, io, log);
}

GzipMember ClsGzip::memberOfFile(const XString& path, const XString& storedName, LogBase& log) const {
    GzipMember member = memberToWrite();
    qvFileInfo info;
    member.fileName = storedName;
    member.modTime.reset();
    if (info.loadFileInfoUtf8(path, log)) member.modTime = info.lastModified;
    return member;
}

bool ClsGzip::compressFileTo(const XString& inPath, const XString& storedName, const XString& outPath,
                             ProgressEvent* progress, LogBase& log) {
    XString target(outPath);
    if (FileSys::isDirectory(outPath, nullptr, log)) {
        XString name;
        FileSys::getFilenamePart(inPath, name);
        name.appendUtf8(".gz");
        FileSys::combineDirAndFilename(outPath, name, target);
    }
    const GzipMember member = memberOfFile(inPath, storedName, log);
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return codeFile(inPath, target, io, log,
                    [&](_qvDataSource& in, _qvOutput& out) { return gzipToOutput(in, out, member, io, log); });
}

bool ClsGzip::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressFile");
    frame.log().LogDataX("inPath", inPath);
    frame.log().LogDataX("outPath", outPath);
    XString name;
    FileSys::getFilenamePart(inPath, name);
    return frame.finish(compressFileTo(inPath, name, outPath, progress, frame.log()));
}

bool ClsGzip::CompressFile2(const XString& inPath, const XString& storedName, const XString& outPath,
                            ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressFile2");
    return frame.finish(compressFileTo(inPath, storedName, outPath, progress, frame.log()));
}

bool ClsGzip::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressFileToMem");
    XString name;
    FileSys::getFilenamePart(inPath, name);
    const GzipMember member = memberOfFile(inPath, name, frame.log());
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(codeFile(inPath, out, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
        return gzipToOutput(in, output, member, io, frame.log());
    }));
}

bool ClsGzip::CompressMemory(const DataBuffer& data, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressMemory");
    frame.log().LogDataInt64("inSize", int64_t(data.getSize()));
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    const bool done = codeMemory(data, out, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
        return gzipToOutput(in, output, io, frame.log());
    });
    frame.log().LogDataInt64("outSize", int64_t(out.getSize()));
    return frame.finish(done);
}

bool ClsGzip::CompressBd(ClsBinData& data, ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressBd");
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(data.change([&](DataBuffer& bytes) {
        frame.log().LogDataInt64("inSize", int64_t(bytes.getSize()));
        const bool done = codeMemory(bytes, bytes, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
            return gzipToOutput(in, output, io, frame.log());
        });
        if (done) frame.log().LogDataInt64("outSize", int64_t(bytes.getSize()));
        return done;
    }));
}

bool ClsGzip::CompressMemToFile(const DataBuffer& data, const XString& outPath, ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressMemToFile");
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    return frame.finish(codeMemory(data, outPath, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
        return gzipToOutput(in, output, io, frame.log());
    }));
}

bool ClsGzip::compressText(const XString& text, const XString& charset, DataBuffer& out, const _qvIoParams& io,
                           LogBase& log) {
    DataBuffer bytes;
    return convertToBytesByCharsetName(charset, text, bytes, false, log) &&
           codeMemory(bytes, out, io, log,
                      [&](_qvDataSource& in, _qvOutput& output) { return gzipToOutput(in, output, io, log); });
}

bool ClsGzip::CompressString(const XString& text, const XString& charset, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressString");
    ProgressMonitor monitor(*this, progress);
    return frame.finish(compressText(text, charset, out, &monitor, frame.log()));
}

bool ClsGzip::CompressStringToFile(const XString& text, const XString& charset, const XString& outPath,
                                   ProgressEvent* progress) {
    MethodFrame frame(*this, "CompressStringToFile");
    ProgressMonitor monitor(*this, progress);
    const _qvIoParams io(&monitor);
    DataBuffer bytes;
    return frame.finish(convertToBytesByCharsetName(charset, text, bytes, false, frame.log()) &&
                        codeMemory(bytes, outPath, io, frame.log(), [&](_qvDataSource& in, _qvOutput& output) {
                            return gzipToOutput(in, output, io, frame.log());
                        }));
}

bool ClsGzip::CompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "CompressStringENC");
    LogBase& log = frame.log();
    LogContextExitor context(log, "compressStringENC");
    log.LogDataX("charset", charset);
    log.LogDataX("encoding", encoding);
    log.LogDataInt64("inStringLen", int64_t(text.getSizeUtf8()));
    DataBuffer packed;
    if (!compressText(text, charset, packed, {}, log)) return frame.finish(false);
    log.LogDataInt64("gzipOutNumBytes", int64_t(packed.getSize()));
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return frame.finish(encode.encodeBinary(packed, out, false, log));
}

}  // namespace quarvel
