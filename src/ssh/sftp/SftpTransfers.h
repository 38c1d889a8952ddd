#pragma once

#include "io/PerformanceMon.h"
#include "ssh/sftp/SftpSession.h"

namespace quarvel {

class _qvDataSource;
class _qvFileDataSource;
class _qvOutput;

// Whole files, up and down, with many requests on the way at once.
//
//     SftpTransfers transfers(session, settings, io, log);
//     return transfers.downloadFileByName(remotePath, localPath);
class SftpTransfers {
public:
    struct Settings {
        bool preserveDate = false;
        uint32_t uploadChunkSize = 32000;  // bytes in one request
        uint32_t sendAheadMaxCount = 64;   // requests that wait for their answers
        bool isPartOfMore = false;         // each file counts in the progress of a larger work
        // What an application reads while bytes move. None of them needs to be there.
        std::atomic<uint64_t>* byteCount = nullptr;
        PerformanceMon* rate = nullptr;
    };
    SftpTransfers(SftpSession& session, const Settings& settings, const SocketParams& io, LogBase& log)
        : m_session(session), m_settings(settings), m_io(io), m_log(log) {}

    // Files by their names. A download that fails leaves what came, so that it can be resumed; one that replaces puts
    // the new file in the old one's place only when it is whole.
    enum class Target { overwrite, resume, replace };
    [[nodiscard]] bool downloadFileByName(const XString& remotePath, const XString& localPath,
                                          Target target = Target::overwrite);
    [[nodiscard]] bool downloadToDb(const XString& remotePath, DataBuffer& out);  // appends
    // So many bytes from this place on, or those that are there.
    [[nodiscard]] bool downloadPart(const XString& remotePath, int64_t start, int64_t count, _qvOutput& out);
    // The flag tells that the local file could not be opened: nothing has happened then.
    [[nodiscard]] bool uploadFileByName(const XString& remotePath, const XString& localPath, bool& localOpenFailed);
    [[nodiscard]] bool resumeUploadFileByName(const XString& remotePath, const XString& localPath);
    [[nodiscard]] bool uploadFileFromDb(const XString& remotePath, std::span<const uint8_t> data);

    // Open ones
    [[nodiscard]] bool downloadHandle(const XString& handle, const XString& localPath);
    [[nodiscard]] bool uploadHandle(const XString& handle, const XString& localPath);

    // Parts of them

    // At most this much, in order. What came, and whether the file ended there, also after a failure.
    struct Reading {
        uint64_t offset = 0;
        std::optional<uint64_t> size;  // none: to the end
        uint64_t delivered = 0;
        bool reachedEnd = false;
    };
    [[nodiscard]] bool read(const XString& handle, Reading& reading, _qvOutput& out);
    // All that the source has, to this place. The handle's record goes on behind it.
    [[nodiscard]] bool writeDataSource(const XString& handle, int64_t offset, _qvDataSource& source);

private:
    class Download;
    class Upload;

    bool downloadOpened(const XString& handle, const XString& remotePath, const XString& localPath, Target target);
    bool readInto(const XString& handle, Reading& reading, _qvOutput& out);
    bool uploadSource(const XString& handle, int64_t offset, int64_t size, _qvDataSource& source);
    bool uploadLocalFile(const XString& handle, int64_t offset, int64_t size, _qvFileDataSource& source);
    void beginProgress(int64_t size);
    void endProgress();
    bool closeRemote(const XString& handle, bool success);
    const char* writeAccess() const;

    SftpSession& m_session;
    const Settings m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
};

}  // namespace quarvel
