#include "io/FileDataSource.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "io/HandleOutput.h"
#include "io/OutputFile.h"
#include "ssh/sftp/SftpTransfers.h"

// Whole files, by their names or by open handles.

namespace quarvel {

namespace {

constexpr int64_t unknownSize = -1;

// What is to be read of a file: all of it, or all behind what is there already.
SftpTransfers::Reading readingFrom(int64_t start, int64_t size) {
    SftpTransfers::Reading reading;
    reading.offset = uint64_t(start);
    if (size != unknownSize) reading.size = uint64_t(size - start);
    return reading;
}

// The local side of a download.
class LocalTarget {
public:
    bool open(const XString& path, SftpTransfers::Target how, LogBase& log) {
        if (how == SftpTransfers::Target::replace) {
            if (!m_replacement.begin(path, log)) return fail(log, "Failed to create output file on local filesystem.");
            m_output = std::make_unique<HandleOutput>(m_replacement.handle());
            return true;
        }
        std::unique_ptr<OutputFile> file;
        if (how == SftpTransfers::Target::resume && FileSys::fileExists(path, nullptr, log)) {
            file = OutputFile::openForAppendUtf8(path, log);
            if (!file) return fail(log, "Failed to open the local file for resuming the download.");
            size = file->getFileSize64(log);
            if (size < 0) return fail(log, "Failed to get local file size for resuming download.");
        } else {
            file = OutputFile::createFileUtf8(path, log);
            if (!file) return fail(log, "Failed to create output file on local filesystem.");
        }
        m_file = file.get();
        m_output = std::move(file);
        return true;
    }
    _qvOutput& output() { return *m_output; }

    // What is still to be written may fail only now. The times are those of the remote file, if there are any.
    bool finish(const SFtpFileAttr* attributes, LogBase& log) {
        const bool isWritten = m_file ? m_file->closeFile() : true;
        if (!isWritten) return fail(log, "Failed to write the local file to its end.");
        if (attributes && attributes->lastModifiedTime) {
            const auto toFileTime = [&](const std::optional<SFtpFileAttr::Time>& time) {
                return FileTime64((time ? *time : *attributes->lastModifiedTime).seconds);
            };
            const FileTime64 created = toFileTime(attributes->createTime);
            const FileTime64 accessed = toFileTime(attributes->lastAccessTime);
            const FileTime64 modified = toFileTime(attributes->lastModifiedTime);
            modified.logTime(log, "lastModified");
            const bool isSet = m_file ? m_file->setFileTimes(created, accessed, modified, log)
                                      : m_replacement.handle().setFileTimes(created, accessed, modified, log);
            if (!isSet) log.LogError("Failed to set the local file's times.");
        }
        return m_file || m_replacement.commit(log);
    }

    int64_t size = 0;  // what was there already

private:
    FileReplacement m_replacement;
    std::unique_ptr<_qvOutput> m_output;
    OutputFile* m_file = nullptr;  // the same, where it is one
};

int64_t sizeOf(const std::optional<SFtpFileAttr>& attributes, LogBase& log) {
    if (!attributes) {
        log.LogInfo("Remote file size is unknown because attributes could not be retrieved.");
    } else if (!attributes->has(SFtpFileAttr::hasSize) || attributes->size == 0) {
        // Special files say 0 and have content all the same.
        log.LogInfo("SFTP server did not provide remote file size.");
    } else if (attributes->size <= INT64_MAX) {
        log.LogDataInt64("remoteFileSize", int64_t(attributes->size));
        return int64_t(attributes->size);
    }
    log.LogInfo("Reading until end of file..");
    return unknownSize;
}

}  // namespace

// Ends what a call did with a remote file; true when all has succeeded. A server that owes answers is not asked for
// another one, and a refusal stays the last status.
bool SftpTransfers::closeRemote(const XString& handle, bool success) {
    if (m_session.hasEnded()) return false;
    const bool isStuck =
        m_io.found.timedOut || m_io.found.aborted || (m_io.monitor() && m_io.monitor()->isAborted(m_log));
    if (isStuck) {
        m_session.releaseHandle(handle);
        return false;
    }
    const SftpSession::Status before = m_session.lastStatus.snapshot();
    const bool isClosed = m_session.sftpCloseHandle(handle, m_io, m_log);
    if (!success && before.code != SftpStatus::ok)
        m_session.lastStatus.change([&](SftpSession::Status& last) { last = before; });
    return success && isClosed;
}

bool SftpTransfers::readInto(const XString& handle, Reading& reading, _qvOutput& out) {
    beginProgress(reading.size ? int64_t(*reading.size) : unknownSize);
    out.progressByCount = reading.size.has_value();
    if (!read(handle, reading, out)) return false;
    if (reading.size && reading.delivered != *reading.size) {
        m_log.LogDataInt64("numBytesExpected", int64_t(*reading.size));
        m_log.LogDataInt64("numBytesSentToOutput", int64_t(reading.delivered));
        return fail(m_log, "Num bytes sent to output was not equal to the expected number.");
    }
    endProgress();
    return true;
}

void SftpTransfers::beginProgress(int64_t size) {
    if (m_io.monitor() && !m_settings.isPartOfMore && size >= 0) m_io.monitor()->progressReset(size);
}

void SftpTransfers::endProgress() {
    if (m_io.monitor() && !m_settings.isPartOfMore) m_io.monitor()->consumeRemaining(m_log);
}

// Downloads

bool SftpTransfers::downloadFileByName(const XString& remotePath, const XString& localPath, Target target) {
    const LogContextExitor context(m_log, "downloadFileByName");
    m_log.LogDataX("fromFilePath", remotePath);
    m_log.LogDataX("toFilePath", localPath);
    SftpSession::Opening opening{remotePath, "readOnly", "openExisting"};
    opening.mayBeAtHome = !m_settings.isPartOfMore;
    XString handle;
    if (!m_session.sftpOpenFile(opening, handle, m_io, m_log)) return false;
    const bool success = downloadOpened(handle, opening.path, localPath, target);
    closeRemote(handle, success);
    return success;
}

bool SftpTransfers::downloadOpened(const XString& handle, const XString& remotePath, const XString& localPath,
                                   Target target) {
    const std::string_view server = m_session.server().identifier.view();
    const bool asksNothing = m_session.isMainframe() || m_log.hasOption("NoFetchFileAttributes") ||
                             server.starts_with("SSH-2.0-WS_FTP-SSH_8") || server.starts_with("SSH-2.0-WS_FTP-SSH_7");
    std::optional<SFtpFileAttr> attributes;
    if (!asksNothing)
        attributes = m_session.fetchAttributes(
            {remotePath}, true, m_io, m_log,
            m_settings.preserveDate ? SftpSession::Wanted::newOnes : SftpSession::Wanted::newSize);
    if (m_session.hasEnded()) return false;
    int64_t size = sizeOf(attributes, m_log);
    if (size != unknownSize && attributes->fileType != SFtpFileAttr::regular) size = unknownSize;
    if (m_log.hasOption("IgnoreRemoteFileSize")) size = unknownSize;

    LocalTarget local;
    if (!local.open(localPath, target, m_log)) return false;
    if (target == Target::resume) {
        m_log.LogDataInt64("startingLocalFileSize", local.size);
        if (size != unknownSize && local.size >= size) {
            m_log.LogInfo("Local file size is already equal or greater than remote file size");
            return true;
        }
    }
    Reading reading = readingFrom(local.size, size);
    const bool success = readInto(handle, reading, local.output());
    // What came stays also after a failure, to be resumed.
    if (!success && target == Target::replace) return false;
    return local.finish(success && m_settings.preserveDate && attributes ? &*attributes : nullptr, m_log) && success;
}

bool SftpTransfers::downloadHandle(const XString& handle, const XString& localPath) {
    // The size only tells how far it is: a text may come in another form than it has there.
    std::optional<SFtpFileAttr> attributes;
    if (!m_log.hasOption("NoFetchFileAttributes")) {
        attributes = m_session.fetchAttributes({handle, true}, true, m_io, m_log, SftpSession::Wanted::newOnes);
        if (m_session.hasEnded()) return false;
        if (!attributes) {
            m_log.LogError("Unable to get file size information from open handle.");
            m_log.LogError(
                "IMPORTANT: The DownloadFile method expects a handle, not a filename.  The handle must have "
                "been obtained from a previous call to OpenFile.");
        }
    }
    LocalTarget local;
    if (!local.open(localPath, Target::overwrite, m_log)) return false;
    const int64_t size = sizeOf(attributes, m_log);
    beginProgress(size);
    local.output().progressByCount = size != unknownSize;
    Reading reading;
    const bool success = read(handle, reading, local.output());
    if (success) endProgress();
    return local.finish(success && m_settings.preserveDate && attributes ? &*attributes : nullptr, m_log) && success;
}

bool SftpTransfers::downloadToDb(const XString& remotePath, DataBuffer& out) {
    const LogContextExitor context(m_log, "downloadToDb");
    m_log.LogDataX("remoteFilePath", remotePath);
    SftpSession::Opening opening{remotePath, "readOnly", "openExisting"};
    opening.mayBeAtHome = !m_settings.isPartOfMore;
    XString handle;
    if (!m_session.sftpOpenFile(opening, handle, m_io, m_log)) return false;
    std::optional<SFtpFileAttr> attributes;
    if (!m_log.hasOption("NoFetchFileAttributes"))
        attributes = m_session.fetchAttributes({opening.path}, true, m_io, m_log, SftpSession::Wanted::newSize);
    Reading reading = readingFrom(0, sizeOf(attributes, m_log));
    OutputDataBuffer output(out);
    const bool success = !m_session.hasEnded() && readInto(handle, reading, output);
    closeRemote(handle, success);
    return success;
}

bool SftpTransfers::downloadPart(const XString& remotePath, int64_t start, int64_t count, _qvOutput& out) {
    SftpSession::Opening opening{remotePath, "readOnly", "openExisting"};
    opening.mayBeAtHome = false;
    XString handle;
    if (!m_session.sftpOpenFile(opening, handle, m_io, m_log)) return false;
    Reading reading = readingFrom(start, start + count);
    return closeRemote(handle, read(handle, reading, out));
}

// Uploads

bool SftpTransfers::uploadFileByName(const XString& remotePath, const XString& localPath, bool& localOpenFailed) {
    const LogContextExitor context(m_log, "uploadFileByName");
    m_log.LogDataX("remoteFilePath", remotePath);
    m_log.LogDataX("localFilePath", localPath);
    _qvFileDataSource source;
    localOpenFailed = !source.openDataSourceFile(localPath, m_log);
    if (localOpenFailed) return fail(m_log, "The local file to be uploaded could not be opened.");
    const int64_t size = source.getFileSize64(&m_log);
    m_log.LogDataInt64("localFileSize", size);

    SftpSession::Opening opening{remotePath, writeAccess(), "createTruncate", &localPath, !m_settings.isPartOfMore};
    XString handle;
    if (!m_session.sftpOpenFile(opening, handle, m_io, m_log)) return fail(m_log, "Failed to open file.");
    bool success = uploadLocalFile(handle, 0, size, source);

    QuarvelSysTime modified;
    const bool setsDate = success && m_settings.preserveDate && source.getLastModified(modified, m_log);
    const bool isDateSet = setsDate && m_session.setLastModifiedTime({handle, true}, modified, m_io, m_log);
    if (setsDate && !isDateSet)
        m_log.LogInfo(
            "Failed to preserve the last-mod date/time for the uploaded file.  Will retry after closing the "
            "handle.");
    success = closeRemote(handle, success);
    if (success && setsDate && !isDateSet && !m_session.setLastModifiedTime({opening.path}, modified, m_io, m_log))
        m_log.LogError("Unable to preserve the last-mod date/time for the uploaded file.");
    m_session.clearCache();
    return success || fail(m_log, "Failed to upload file.");
}

const char* SftpTransfers::writeAccess() const {
    return m_session.server().identifier.containsNoCase("Devart") ? "readWrite" : "writeOnly";
}

bool SftpTransfers::uploadSource(const XString& handle, int64_t offset, int64_t size, _qvDataSource& source) {
    beginProgress(size);
    if (const int64_t before = source.getPosition64(); before > 0 && m_io.monitor())
        m_io.monitor()->setAmountConsumed(before, m_log);
    const bool success = writeDataSource(handle, offset, source);
    if (success) endProgress();
    return success;
}

// Whoever sends a file to its own place has cut it by now: the size is that from before.
bool SftpTransfers::uploadLocalFile(const XString& handle, int64_t offset, int64_t size, _qvFileDataSource& source) {
    return uploadSource(handle, offset, size, source) &&
           (source.getFileSize64() >= size || fail(m_log, "The local file is shorter than it was."));
}

bool SftpTransfers::resumeUploadFileByName(const XString& remotePath, const XString& localPath) {
    _qvFileDataSource source;
    if (!source.openDataSourceFile(localPath, m_log))
        return fail(m_log, "The local file to be uploaded could not be opened.");
    const auto attributes = m_session.fetchAttributes({remotePath}, true, m_io, m_log, SftpSession::Wanted::newSize);
    // Without an answer nobody knows what is there.
    if (!attributes && m_io.hasAnyError()) return false;
    const int64_t there =
        attributes && attributes->has(SFtpFileAttr::hasSize) ? int64_t(attributes->size) : unknownSize;
    m_log.LogDataInt64("existingRemoteFileSize", there);

    SftpSession::Opening opening{remotePath, "readWrite", "openOrCreate", &localPath};
    const SftpSession::Opening anew{remotePath, "writeOnly", "createTruncate", &localPath};
    if (there < 0) opening = anew;
    XString handle;
    int64_t start = std::max<int64_t>(there, 0);
    bool isOpen = m_session.sftpOpenFile(opening, handle, m_io, m_log);
    if (!isOpen && there >= 0 && m_session.lastStatus.snapshot().code == SftpStatus::noSuchFile) {
        m_log.LogInfo("Remote file does not exist. Retrying with writeOnly instead of readWrite...");
        opening = anew;
        start = 0;
        isOpen = m_session.sftpOpenFile(opening, handle, m_io, m_log);
    }
    if (!isOpen) return false;

    const int64_t size = source.getFileSize64(&m_log);
    bool success = true;
    if (start == 0 || start < size)
        success = (start == 0 || source.seekAbsolute(start, m_log)) && uploadLocalFile(handle, start, size, source);
    else
        m_log.LogInfo("The remote file is already as large as the local one.");
    success = closeRemote(handle, success);
    m_session.clearCache();
    return success;
}

bool SftpTransfers::uploadFileFromDb(const XString& remotePath, std::span<const uint8_t> data) {
    const LogContextExitor context(m_log, "uploadFileFromDb");
    m_log.LogDataX("remoteFilePath", remotePath);
    SftpSession::Opening opening{remotePath, writeAccess(), "createTruncate"};
    XString handle;
    if (!m_session.sftpOpenFile(opening, handle, m_io, m_log)) return fail(m_log, "Failed to open remote file.");
    _qvMemoryDataSource source(data);
    const bool isSent = uploadSource(handle, 0, int64_t(data.size()), source);
    const bool success = closeRemote(handle, isSent);
    m_session.clearCache();
    return success || fail(m_log, "Failed to upload file.");
}

bool SftpTransfers::uploadHandle(const XString& handle, const XString& localPath) {
    const auto position = m_session.handles.read([&](auto& all) -> std::optional<int64_t> {
        const auto record = all.find(handle.view());
        return record == all.end() ? std::nullopt : std::optional(record->second.writePosition);
    });
    if (!position) return fail(m_log, "Invalid handle.");
    _qvFileDataSource source;
    if (!source.openDataSourceFile(localPath, m_log)) return fail(m_log, "Failed to create data source");
    return uploadLocalFile(handle, *position, source.getFileSize64(&m_log), source);
}

}  // namespace quarvel
