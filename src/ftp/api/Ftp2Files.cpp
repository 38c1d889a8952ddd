#include "api/AsyncProgress.h"
#include "api/BinData.h"
#include "api/Stream.h"
#include "api/StringBuilder.h"
#include "ftp/api/Ftp2Call.h"
#include "io/FileDataSource.h"
#include "io/FileSys.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"

// Single files, up and down.

namespace quarvel {

namespace {

XString trimmed(const XString& path) {
    XString out(path);
    out.trim2();
    return out;
}

// An unknown charset is taken as UTF-8, which also has what another lacks.
void encode(const XString& text, const XString& charset, DataBuffer& out, LogBase& log) {
    log.LogDataX("charset", charset);
    const std::string_view utf8 = text.view();
    EncodingConvert convert;
    if (!convert.convertToCharsetName(codepage::utf8, charset, utf8.data(), utf8.size(), out, log) || out.isEmpty()) {
        out.clear();
        out.append(utf8.data(), utf8.size());
    }
}

bool hasNoPath(const XString& path, const char* message, LogBase& log) {
    if (path.isEmpty()) log.LogError(message);
    return path.isEmpty();
}

constexpr const char* noRemotePath = "Remote filename argument is an empty string!";

}  // namespace

// False when the connection was lost over it; a size that nobody knows is no failure.
bool ClsFtp2::autoGetSizeForProgress(Call& call, const XString& name, int64_t& size) {
    size = -1;
    if (call.engine.settings.restartNext || !get_AutoGetSizeForProgress()) return true;
    LogContextExitor context(call.log(), "autoGetSizeForProgress");
    const bool mayBeOld = call.engine.isDirCacheFresh();  // the file may have changed since it was listed
    size = getSize64ByName(call, name);
    if (size < 0) {
        call.log().LogInfo("Could not get size by name.");
        return !call.io.hasAnyError();
    }
    call.engine.settings.progressMonSize = size;
    // Other listings have blocks, or what they call a size.
    if (mayBeOld || (!call.engine.server().size && call.engine.listingFormat() != FtpListingFormat::common)) size = -1;
    return true;
}

// Downloads

bool ClsFtp2::GetFile(const XString& remotePath, const XString& localPath, ProgressEvent* progress) {
    Call call(*this, "GetFile", progress);
    return call.run([&](auto& engine, auto& io, auto& log) {
        log.LogDataX("remotePath", remotePath);
        log.LogDataX("localPath", localPath);
        call.prepareData();
        if (call.isVetoed(&ProgressEvent::DownloadFileBegin, localPath))
            return fail(log, "Application chose to skip via the BeginDownload callback.");
        engine.resetTransferRates();
        _qvFtp2::Download download;
        download.openNonExclusively = log.hasOption("OpenNonExclusive");
        if (!autoGetSizeForProgress(call, remotePath, download.knownSize) ||
            !engine.downloadToFile(remotePath, localPath, download, io, log))
            return false;
        if (progress) progress->DownloadFileEnd(localPath.getUtf8(), download.bytesReceived);
        call.monitor().consumeRemaining(log);
        return true;
    });
}

bool ClsFtp2::download(Call& call, const XString& remotePath, _qvOutput& out) {
    if (!call.hasTurn()) return false;
    LogBase& log = call.log();
    log.LogDataX("remotePath", remotePath);
    call.prepareData();
    _qvFtp2::Download download;
    if (!autoGetSizeForProgress(call, remotePath, download.knownSize)) return false;
    if (call.isVetoed(&ProgressEvent::DownloadFileBegin, remotePath))
        return fail(log, "Application chose to skip via the BeginDownload callback.");
    call.engine.resetTransferRates();
    if (!call.engine.downloadToOutput(remotePath, 0, out, download, call.io, log)) return false;
    call.monitor().consumeRemaining(log);
    if (call.listener) call.listener->DownloadFileEnd(remotePath.getUtf8(), download.bytesReceived);
    return true;
}

bool ClsFtp2::GetFileBd(const XString& remotePath, ClsBinData& data, ProgressEvent* progress) {
    Call call(*this, "GetFileBd", progress);
    DataBuffer bytes;
    OutputDataBuffer out(bytes);
    const bool success = download(call, remotePath, out);
    return call.finish(data.append(bytes) && success);  // also what came of a file that broke off
}

bool ClsFtp2::GetRemoteFileBinaryData(const XString& remotePath, DataBuffer& data, ProgressEvent* progress) {
    Call call(*this, "GetRemoteFileBinaryData", progress);
    data.clear();
    OutputDataBuffer out(data);
    return call.finish(download(call, remotePath, out));
}

bool ClsFtp2::GetFileToStream(const XString& remotePath, ClsStream& stream, ProgressEvent* progress) {
    Call call(*this, "GetFileToStream", progress);
    OutputStream out{Ref(&stream)};
    // Without a task, nobody can read before all is there.
    stream.beginOutputWrites(dynamic_cast<AsyncProgressEvent*>(progress) != nullptr);
    const bool success = download(call, remotePath, out) && stream.makeSinkFile(nullptr, call.log());
    stream.endOutputWrites();
    return call.finish(stream.WriteClose() && success);
}

bool ClsFtp2::GetFileSb(const XString& remotePath, const XString& charset, ClsStringBuilder& text,
                        ProgressEvent* progress) {
    Call call(*this, "GetFileSb", progress);
    DataBuffer bytes;
    OutputDataBuffer out(bytes);
    if (!download(call, remotePath, out)) return call.finish(false);
    XString received;
    if (bytesToTextByCharsetName(charset, bytes, received, call.log())) return call.finish(text.append(received));
    call.log().LogError("The file downloaded successfully, but..");
    call.log().LogError("Failed to convert downloaded file from specified charset.");
    call.log().LogDataX("charset", charset);
    return call.finish(false);
}

bool ClsFtp2::GetRemoteFileTextData(const XString& remotePath, XString& text, ProgressEvent* progress) {
    Call call(*this, "GetRemoteFileTextData", progress);
    text.clear();
    DataBuffer bytes;
    OutputDataBuffer out(bytes);
    if (!download(call, remotePath, out)) return call.finish(false);
    const bool isEmpty = bytes.isEmpty();
    text.takeAnsiDb(bytes);
    return call.finish(isEmpty || !text.isEmpty());
}

bool ClsFtp2::GetRemoteFileTextC(const XString& remotePath, const XString& charset, XString& text,
                                 ProgressEvent* progress) {
    Call call(*this, "GetRemoteFileTextC", progress);
    text.clear();
    call.log().LogDataX("charset", charset);
    DataBuffer bytes;
    OutputDataBuffer out(bytes);
    if (!download(call, remotePath, out)) return call.finish(false);
    _qvCharset named;
    named.setByName(charset);
    constexpr int wide[] = {1200, 1201, 12000, 12001};  // UTF-16 and UTF-32, where a zero byte means something
    if (std::ranges::find(wide, named.getCodePage()) == std::end(wide)) bytes.replaceChar(0, ' ');
    const size_t size = bytes.getSize();
    const bool converted = text.takeFromEncodedDb(bytes, charset);
    if (!converted) call.log().LogError("Failed to append/convert from charset.");
    return call.finish(converted && (size <= 3 || !text.isEmpty()));
}

// Uploads

bool ClsFtp2::PutFile(const XString& localPath, const XString& remotePath, ProgressEvent* progress) {
    LogNull quiet;
    bool isKnown;
    const uint64_t size = FileSys::fileSize64(localPath, isKnown, quiet);
    Call call(*this, "PutFile", progress, isKnown ? int64_t(size) : 0);
    LogBase& log = call.log();
    if (!call.hasTurn() || hasNoPath(localPath, "Local filename argument is an empty string!", log) ||
        hasNoPath(remotePath, noRemotePath, log))
        return false;
    log.LogDataX("remoteFilename", remotePath);
    log.LogDataX("localFilename", localPath);
    call.prepareData();
    if (call.isVetoed(&ProgressEvent::UploadFileBegin, localPath))
        return fail(log, "Application chose to skip via the BeginUpload callback.");
    call.engine.resetTransferRates();
    call.engine.bytesSent = 0;
    _qvFtp2::Upload upload;
    const bool success = call.engine.uploadFromLocalFile(remotePath, localPath, upload, call.io, log);
    if (success) {
        call.monitor().consumeRemaining(log);
        if (progress) progress->UploadFileEnd(localPath.getUtf8(), isKnown ? size : 0);
    }
    return call.finish(success);
}

bool ClsFtp2::upload(Call& call, const XString& remotePath, std::span<const uint8_t> bytes) {
    LogBase& log = call.log();
    if (!call.hasTurn() || hasNoPath(remotePath, noRemotePath, log)) return false;
    call.prepareData();
    call.monitor().progressReset(int64_t(bytes.size()));
    if (call.isVetoed(&ProgressEvent::UploadFileBegin, remotePath))
        return fail(log, "Application chose to skip via the BeginUpload callback.");
    call.engine.resetTransferRates();
    call.engine.bytesSent = 0;
    _qvFtp2::Upload upload;
    const bool success = call.engine.uploadFromMemory(trimmed(remotePath), bytes, upload, call.io, log);
    if (success) {
        call.monitor().consumeRemaining(log);
        if (call.listener) call.listener->UploadFileEnd(remotePath.getUtf8(), bytes.size());
    }
    return call.finish(success);
}

bool ClsFtp2::PutFileBd(ClsBinData& data, const XString& remotePath, ProgressEvent* progress) {
    const DataBuffer bytes = data.copy();
    Call call(*this, "PutFileBd", progress);
    return upload(call, remotePath, bytes.bytes());
}

bool ClsFtp2::PutFileFromBinaryData(const XString& remotePath, const DataBuffer& data, ProgressEvent* progress) {
    Call call(*this, "PutFileFromBinaryData", progress);
    return upload(call, remotePath, data.bytes());
}

bool ClsFtp2::PutFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                                  ProgressEvent* progress) {
    Call call(*this, "PutFileFromTextData", progress);
    DataBuffer bytes;
    encode(text, charset, bytes, call.log());
    return upload(call, remotePath, bytes.bytes());
}

bool ClsFtp2::PutFileSb(ClsStringBuilder& text, const XString& charset, bool includeBom, const XString& remotePath,
                        ProgressEvent* progress) {
    const XString content = text.copy();
    Call call(*this, "PutFileSb", progress);
    _qvCharset wanted;
    if (!wanted.setByName(charset)) {
        call.log().LogDataX("invalidCharset", charset);
        return false;
    }
    DataBuffer bytes;
    if (!prepInputString(wanted, content, bytes, includeBom, false, call.log())) {
        call.log().LogError("Failed to convert StringBuilder string to the specified charset.");
        call.log().LogDataX("charset", charset);
        return false;
    }
    return upload(call, remotePath, bytes.bytes());
}

// Appending

bool ClsFtp2::append(Call& call, const XString& remotePath, std::span<const uint8_t> bytes) {
    if (!call.hasTurn()) return false;
    call.prepareData();
    call.monitor().progressReset(int64_t(bytes.size()));
    call.engine.bytesSent = 0;
    _qvFtp2::Upload upload;
    if (!call.engine.appendFromMemory(trimmed(remotePath), bytes, upload, call.io, call.log())) return false;
    call.monitor().consumeRemaining(call.log());
    return true;
}

bool ClsFtp2::AppendFile(const XString& localPath, const XString& remotePath, ProgressEvent* progress) {
    const XString local = trimmed(localPath);
    LogNull quiet;
    bool isKnown;
    const uint64_t size = FileSys::fileSize64(local, isKnown, quiet);
    Call call(*this, "AppendFile", progress, isKnown ? int64_t(size) : 0);
    if (!call.hasTurn()) return false;
    call.prepareData();
    call.engine.bytesSent = 0;
    _qvFtp2::Upload upload;
    if (!call.engine.appendFromLocalFile(trimmed(remotePath), local, upload, call.io, call.log())) return false;
    call.monitor().consumeRemaining(call.log());
    return true;
}

bool ClsFtp2::AppendFileFromBinaryData(const XString& remotePath, const DataBuffer& data, ProgressEvent* progress) {
    Call call(*this, "AppendFileFromBinaryData", progress);
    return append(call, remotePath, data.bytes());
}

bool ClsFtp2::AppendFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                                     ProgressEvent* progress) {
    Call call(*this, "AppendFileFromTextData", progress);
    DataBuffer bytes;
    encode(text, charset, bytes, call.log());
    return append(call, remotePath, bytes.bytes());
}

// Piece by piece: each is a transfer of its own, behind those before.
bool ClsFtp2::LargeFileUpload(const XString& localPath, const XString& remotePath, int chunkSize,
                              ProgressEvent* progress) {
    Call call(*this, "LargeFileUpload", progress);
    LogBase& log = call.log();
    if (!call.hasTurn() || hasNoPath(localPath, "Local path argument is an empty string!", log) ||
        hasNoPath(remotePath, "Remote path argument is an empty string!", log))
        return false;
    log.LogDataX("localPath", localPath);
    log.LogDataX("remotePath", remotePath);
    log.LogDataLong("chunkSize", chunkSize);
    if (chunkSize < 1) return fail(log, "Chunk size cannot be <= 0.");
    call.prepareData();
    call.isVetoed(&ProgressEvent::UploadFileBegin, localPath);  // this one cannot be left out
    _qvFtp2& engine = call.engine;
    engine.resetTransferRates();

    _qvFileDataSource source;
    if (!source.openDataSourceFile(localPath, log)) return fail(log, "Unable to open the local file.");
    const int64_t size = source.getFileSize64(&log);
    if (size < 0) return fail(log, "Failed to get local file size.");
    call.monitor().progressReset(size);
    int64_t there = 0;
    if (engine.settings.restartNext) {
        if (!engine.setupResumeUpload(remotePath, &source, there, call.io, log))
            return fail(log, "Unable to resume upload.");
        if (there > size) return fail(log, "Already at end-of-file");
    }
    bool isFirst = there <= 0;
    engine.bytesSent = 0;
    const FtpQuiet quiet(engine.settings);
    bool success = true;
    for (int64_t left = size - std::max<int64_t>(there, 0); success && (left > 0 || isFirst);) {
        DataBuffer chunk;
        bool end = false;
        while (left > 0 && !end && chunk.getSize() < size_t(chunkSize))
            if (!source.readSourceToDb(chunk, end, nullptr, size_t(chunkSize) - chunk.getSize(), 0, log))
                return call.finish(fail(log, "Unable to read the local file."));
        if (left > 0 && chunk.isEmpty()) return call.finish(fail(log, "The local file has become shorter."));
        left -= int64_t(chunk.getSize());
        _qvFtp2::Upload upload;
        success = isFirst ? engine.uploadFromMemory(remotePath, chunk.bytes(), upload, call.io, log)
                          : engine.appendFromMemory(remotePath, chunk.bytes(), upload, call.io, log);
        isFirst = false;
        if (success && call.io.queryAbort(log)) success = fail(log, "Large file upload aborted by application.");
    }
    log.LogDataInt64("totalNumBytesSent", int64_t(engine.bytesSent));
    if (success) call.monitor().consumeRemaining(log);
    if (progress) progress->UploadFileEnd(localPath.getUtf8(), uint64_t(size));
    return call.finish(success);
}

}  // namespace quarvel
