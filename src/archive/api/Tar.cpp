#include "archive/api/Tar.h"

#include "api/BinData.h"
#include "archive/tar/StreamingUntar.h"
#include "compress/Bzip2.h"
#include "compress/GzipReader.h"
#include "compress/Lzw.h"
#include "core/MethodFrame.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"
#include "platform/Clock.h"
#include "platform/Identity.h"

namespace quarvel {

// Settings

ClsTar::ClsTar() {
    const XString user(platform::userName());
    put(&TarContent::userName, user);
    put(&TarContent::groupName, user);
}

static XString withoutLastSlash(const XString& path) {
    const std::string_view text = path.view();
    return XString(text.substr(0, text.find_last_not_of('/') + 1));
}

void ClsTar::put_DirPrefix(const XString& prefix) { put(&TarContent::dirPrefix, withoutLastSlash(prefix)); }

static constexpr const char* formatNames[] = {"gnu", "pax", "ustar"};

void ClsTar::get_WriteFormat(XString& out) const { out.setFromUtf8(formatNames[int(get(&TarContent::format))]); }

void ClsTar::put_WriteFormat(const XString& format) {
    using Format = TarHeaderWriter::Format;
    XString name(format);
    name.trim2();
    const auto is = [&](const char* known) { return name.equalsIgnoreCaseUsAscii(known); };
    put(&TarContent::format, is("pax") || is("posix")    ? Format::pax
                             : is("ustar") || is("star") ? Format::ustar
                                                         : Format::gnu);
}

// Packing

bool ClsTar::addDirRoot(const XString& pathPrefix, const XString& directory, LogBase& log) {
    log.LogDataX("dirPath", directory);
    bool notFound = false;
    if (!FileSys::isDirectory(directory, &notFound, log))
        return fail(log, notFound ? "There is no such directory." : "Not a directory.");
    m_settings.change([&](Settings& settings) { settings.roots.push_back({pathPrefix, directory}); });
    return true;
}

bool ClsTar::AddDirRoot(const XString& directory) {
    MethodFrame frame(*this, "AddDirRoot");
    return frame.finish(addDirRoot(XString(), directory, frame.log()));
}

bool ClsTar::AddDirRoot2(const XString& pathPrefix, const XString& directory) {
    MethodFrame frame(*this, "AddDirRoot2");
    frame.log().LogDataX("pathPrefix", pathPrefix);
    return frame.finish(addDirRoot(withoutLastSlash(pathPrefix), directory, frame.log()));
}

bool ClsTar::AddFile(const XString& path) {
    MethodFrame frame(*this, "AddFile", MethodFrame::brief);
    m_settings.change([&](Settings& settings) { settings.files.push_back({path, {}}); });
    return true;
}

bool ClsTar::AddFile2(const XString& path, const XString& pathInTar) {
    MethodFrame frame(*this, "AddFile2", MethodFrame::brief);
    m_settings.change([&](Settings& settings) { settings.files.push_back({path, pathInTar}); });
    return true;
}

bool ClsTar::ClearDirRootsAndFiles() {
    MethodFrame frame(*this, "ClearDirRootsAndFiles", MethodFrame::brief);
    m_settings.change([](Settings& settings) {
        settings.roots.clear();
        settings.files.clear();
    });
    return true;
}

bool ClsTar::GetDirRoot(int index, XString& out) {
    MethodFrame frame(*this, "GetDirRoot", MethodFrame::brief);
    const auto roots = get(&TarContent::roots);
    if (index >= 0 && size_t(index) < roots.size()) {
        out = roots[size_t(index)].directory;
        return true;
    }
    frame.log().LogError("Index out of range");
    frame.log().LogDataLong("index", index);
    return false;
}

bool ClsTar::write(const char* method, const char* pathTag, TarPacking packing, const XString& path,
                   ProgressEvent* progress) {
    MethodFrame frame(*this, method);
    const auto content = settingsFor<TarContent>();
    frame.log().LogData("tarFormat", formatNames[int(content.format)]);
    frame.log().LogDataX(pathTag, path);
    ProgressMonitor monitor(*this, progress);
    const bool done = writeTar(content, packing, path, &monitor, frame.log());
    if (done) monitor.consumeRemaining(frame.log());
    return frame.finish(done);
}

bool ClsTar::WriteTar(const XString& path, ProgressEvent* progress) {
    return write("WriteTar", "outputFile", TarPacking::none, path, progress);
}
bool ClsTar::WriteTarGz(const XString& path, ProgressEvent* progress) {
    return write("WriteTarGz", "tarGzFilePath", TarPacking::gzip, path, progress);
}
bool ClsTar::WriteTarBz2(const XString& path, ProgressEvent* progress) {
    return write("WriteTarBz2", "tarBz2FilePath", TarPacking::bzip2, path, progress);
}

bool ClsTar::CreateDeb(const XString& controlPath, const XString& dataPath, const XString& debPath) {
    MethodFrame frame(*this, "CreateDeb");
    return frame.finish(createDebianPackage(controlPath, dataPath, debPath, frame.log()));
}

// Unpacking

int ClsTar::untarSource(_qvDataSource& source, bool extracts, ProgressMonitor& monitor, LogBase& log) {
    const auto settings = settingsFor<UntarSettings>();
    StringBuffer listing;
    const int count = untar(source, settings, extracts, listing, &monitor, log);
    if (settings.capturesListing) setListing(XString(listing));
    if (count >= 0) monitor.consumeRemaining(log);
    return count;
}

int ClsTar::Untar(const XString& path, ProgressEvent* progress) {
    MethodFrame frame(*this, "Untar");
    LogBase& log = frame.log();
    const uint32_t start = platform::tickCount();
    _qvFileDataSource source;
    int count = -1;
    if (source.openDataSourceFile(path, log)) {
        source.progressByCount = true;
        ProgressMonitor monitor(*this, progress, source.getFileSize64(&log));
        count = untarSource(source, true, monitor, log);
        log.LogElapsedMs("untarTime", start);
    }
    log.LogDataLong("untarCount", count);
    frame.finish(count >= 0);
    return count;
}

int ClsTar::UntarFromMemory(const DataBuffer& tar, ProgressEvent* progress) {
    MethodFrame frame(*this, "UntarFromMemory");
    _qvMemoryDataSource source(tar.bytes());
    ProgressMonitor monitor(*this, progress);
    const int count = untarSource(source, true, monitor, frame.log());
    frame.finish(count >= 0);
    return count;
}

bool ClsTar::VerifyTar(const XString& path, ProgressEvent* progress) {
    MethodFrame frame(*this, "VerifyTar");
    frame.log().LogDataX("filepath", path);
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, frame.log())) return frame.finish(false);
    ProgressMonitor monitor(*this, progress, source.getFileSize64(&frame.log()));
    return frame.finish(untarSource(source, false, monitor, frame.log()) >= 0);
}

bool ClsTar::ListXml(const XString& path, XString& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "ListXml");
    frame.log().LogDataX("tarPath", path);
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, frame.log())) return frame.finish(false);
    ProgressMonitor monitor(*this, progress);
    StringBuffer listing;
    const bool done = listTar(source, get(&UntarSettings::charset), listing, &monitor, frame.log());
    out.takeUtf8Sb(listing);
    return frame.finish(done);
}

bool ClsTar::UntarFirstMatchingToBd(const XString& path, const XString& pattern, ClsBinData& out) {
    MethodFrame frame(*this, "UntarFirstMatchingToBd");
    _qvFileDataSource source;
    DataBuffer data;
    OutputDataBuffer output(data);
    const bool done = source.openDataSourceFile(path, frame.log()) &&
                      untarFirstMatching(source, settingsFor<UntarSettings>(), pattern, output, {}, frame.log());
    if (done) out.append(data);
    return frame.finish(done);
}

bool ClsTar::UntarFirstMatchingToMemory(const DataBuffer& tar, const XString& pattern, DataBuffer& out) {
    MethodFrame frame(*this, "UntarFirstMatchingToMemory");
    _qvMemoryDataSource source(tar.bytes());
    OutputDataBuffer output(out);
    return frame.finish(untarFirstMatching(source, settingsFor<UntarSettings>(), pattern, output, {}, frame.log()));
}

// Compressed archives

template <class Decompress>
bool ClsTar::untarCompressed(const char* method, const XString& path, ProgressEvent* progress, Decompress decompress) {
    MethodFrame frame(*this, method);
    LogBase& log = frame.log();
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, log)) return frame.finish(false);
    source.progressByCount = true;
    ProgressMonitor monitor(*this, progress, source.getFileSize64(&log));
    const auto settings = settingsFor<UntarSettings>();
    StreamingUntar untar(settings);
    const bool done = untar.finishAfter(decompress(source, untar, _qvIoParams(&monitor), log), log);
    if (settings.capturesListing) setListing(XString(untar.listing()));
    if (done) monitor.consumeRemaining(log);
    return frame.finish(done);
}

bool ClsTar::UntarGz(const XString& path, ProgressEvent* progress) {
    return untarCompressed("UntarGz", path, progress,
                           [](_qvDataSource& source, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
                               const auto outputFor = [&](const GzipHeader*) { return &out; };
                               return GzipReader().readAll(source, outputFor, io, log) || fail(log, "unTarGz failed.");
                           });
}

bool ClsTar::UntarBz2(const XString& path, ProgressEvent* progress) {
    return untarCompressed("UntarBz2", path, progress,
                           [](_qvDataSource& source, _qvOutput& out, const _qvIoParams& io, LogBase& log) {
                               QuarvelBzip2 bzip2;
                               return bzip2.decompressSource(source, out, io, log) &&
                                      (!bzip2.wasCutOff() || fail(log, "The compressed data are cut off."));
                           });
}

bool ClsTar::UntarZ(const XString& path, ProgressEvent* progress) {
    return untarCompressed("UntarZ", path, progress,
                           [](_qvDataSource& source, StreamingUntar& out, const _qvIoParams& io, LogBase& log) {
                               out.demandEnd();
                               return QuarvelLzw().decompressStream(source, out, true, io, log) ||
                                      fail(log, "Untar failed, possible corrupt .Z file.");
                           });
}

}  // namespace quarvel
