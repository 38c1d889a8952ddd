#pragma once

#include "io/PerformanceMon.h"
#include "ssh/api/SshClientBase.h"
#include "ssh/sftp/SftpListing.h"
#include "ssh/sftp/SftpTransfers.h"

namespace quarvel {

class ClsBinData;
class ClsDateTime;
class ClsSFtpDir;
class ClsSsh;
class ClsStringBuilder;

// Files on a server, by SFTP over SSH. Connect, log in and call InitializeSftp; the rest is SftpSession's and
// SftpTransfers' work.
//
// One method at a time talks to the server, and others wait for their turn. Properties never do.
class ClsSFtp final : public _clsSshClient {
public:
    void keepSettings(KeptSettings& kept) const override;

    // Settings
    bool get_EnableCache() const { return m_enableCache; }
    void put_EnableCache(bool enable) { m_enableCache = enable; }
    void get_FilenameCharset(XString& out) const {
        out = m_serverCharset.snapshot();
        if (out.isEmpty()) out = m_filenameCharset.snapshot();
    }
    void put_FilenameCharset(const XString& charset) {
        set(m_filenameCharset, charset);
        set(m_serverCharset, XString());
    }
    bool get_ForceV3() const { return m_forceV3; }
    void put_ForceV3(bool force) { m_forceV3 = force; }
    bool get_IncludeDotDirs() const { return m_includeDotDirs; }
    void put_IncludeDotDirs(bool include) { m_includeDotDirs = include; }
    int get_MaxPacketSize() const { return m_maxPacketSize; }
    void put_MaxPacketSize(int size);
    bool get_PreserveDate() const { return m_preserveDate; }
    void put_PreserveDate(bool preserve) { m_preserveDate = preserve; }
    void get_ReadDirMustMatch(XString& out) const { out = m_readDirMustMatch.snapshot(); }
    void put_ReadDirMustMatch(const XString& patterns) { set(m_readDirMustMatch, patterns); }
    void get_ReadDirMustNotMatch(XString& out) const { out = m_readDirMustNotMatch.snapshot(); }
    void put_ReadDirMustNotMatch(const XString& patterns) { set(m_readDirMustNotMatch, patterns); }
    bool get_SyncCreateAllLocalDirs() const { return m_syncCreateAllLocalDirs; }
    void put_SyncCreateAllLocalDirs(bool create) { m_syncCreateAllLocalDirs = create; }
    void get_SyncDirectives(XString& out) const { out = m_syncDirectives.snapshot(); }
    void put_SyncDirectives(const XString& directives) { set(m_syncDirectives, directives); }
    void get_SyncMustMatch(XString& out) const { out = m_syncMustMatch.snapshot(); }
    void put_SyncMustMatch(const XString& patterns) { set(m_syncMustMatch, patterns); }
    void get_SyncMustMatchDir(XString& out) const { out = m_syncMustMatchDir.snapshot(); }
    void put_SyncMustMatchDir(const XString& patterns) { set(m_syncMustMatchDir, patterns); }
    void get_SyncMustNotMatch(XString& out) const { out = m_syncMustNotMatch.snapshot(); }
    void put_SyncMustNotMatch(const XString& patterns) { set(m_syncMustNotMatch, patterns); }
    void get_SyncMustNotMatchDir(XString& out) const { out = m_syncMustNotMatchDir.snapshot(); }
    void put_SyncMustNotMatchDir(const XString& patterns) { set(m_syncMustNotMatchDir, patterns); }
    int get_UploadChunkSize() const { return m_uploadChunkSize; }
    void put_UploadChunkSize(int size);
    bool get_UtcMode() const { return m_utcMode; }
    void put_UtcMode(bool utc) { m_utcMode = utc; }

    // What is known of the session and of the last calls
    void get_AccumulateBuffer(DataBuffer& out) const;
    int get_InitializeFailCode() const;
    void get_InitializeFailReason(XString& out) const;
    int get_LastStatusCode() const;
    void get_LastStatusMessage(XString& out) const;
    int get_ProtocolVersion() const { return m_protocolVersion; }
    void get_SyncedFiles(XString& out) const;
    void put_SyncedFiles(const XString& files) { set(m_syncedFiles, files); }
    uint32_t get_XferByteCount() const;
    int64_t get_XferByteCount64() const { return int64_t(m_xferByteCount); }

    // Connecting (SFtp.cpp)
    bool Connect(const XString& hostname, int port, ProgressEvent* progress);
    bool ConnectThroughSsh(ClsSsh& ssh, const XString& hostname, int port, ProgressEvent* progress);
    bool InitializeSftp(ProgressEvent* progress);
    void ClearSessionLog();

    // Attributes (SFtpAttributes.cpp). A file is given by its path, or by the handle of an open one.
    Ref<ClsDateTime> GetFileCreateDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress);
    Ref<ClsDateTime> GetFileLastAccessDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress);
    Ref<ClsDateTime> GetFileLastModifiedDt(const XString& file, bool followLinks, bool isHandle,
                                           ProgressEvent* progress);
    bool GetFileCreateTimeStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                              ProgressEvent* progress);
    bool GetFileLastAccessStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                              ProgressEvent* progress);
    bool GetFileLastModifiedStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                                ProgressEvent* progress);
    bool GetFileOwner(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* progress);
    bool GetFileGroup(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* progress);
    int GetFilePermissions(const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress);
    int GetFileSize32(const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress);
    int64_t GetFileSize64(const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress);
    bool GetFileSizeStr(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* progress);
    // The number of its type (SFtpFileAttr::Type); 0: there is none, -1: unknown
    int FileExists(const XString& remotePath, bool followLinks, ProgressEvent* progress);
    bool SetCreateDt(const XString& file, bool isHandle, ClsDateTime& time, ProgressEvent* progress);
    bool SetLastAccessDt(const XString& file, bool isHandle, ClsDateTime& time, ProgressEvent* progress);
    bool SetLastModifiedDt(const XString& file, bool isHandle, ClsDateTime& time, ProgressEvent* progress);
    bool SetCreateTimeStr(const XString& file, bool isHandle, const XString& time, ProgressEvent* progress);
    bool SetLastAccessTimeStr(const XString& file, bool isHandle, const XString& time, ProgressEvent* progress);
    bool SetLastModifiedTimeStr(const XString& file, bool isHandle, const XString& time, ProgressEvent* progress);
    bool SetOwnerAndGroup(const XString& file, bool isHandle, const XString& owner, const XString& group,
                          ProgressEvent* progress);
    bool SetPermissions(const XString& file, bool isHandle, int permissions, ProgressEvent* progress);
    bool CopyFileAttr(const XString& localFilename, const XString& remoteFile, bool isHandle, ProgressEvent* progress);
    void ClearCache();

    // Paths and listings (SFtpPaths.cpp)
    bool CreateDir(const XString& path, ProgressEvent* progress);
    bool RemoveDir(const XString& path, ProgressEvent* progress);
    bool RemoveFile(const XString& path, ProgressEvent* progress);
    bool RenameFileOrDir(const XString& oldPath, const XString& newPath, ProgressEvent* progress);
    bool SymLink(const XString& oldPath, const XString& newPath, ProgressEvent* progress);
    bool HardLink(const XString& oldPath, const XString& newPath, ProgressEvent* progress);
    bool ReadLink(const XString& path, XString& out, ProgressEvent* progress);
    bool RealPath(const XString& originalPath, const XString& composePath, XString& out, ProgressEvent* progress);
    bool Fsync(const XString& handle, ProgressEvent* progress);
    bool OpenDir(const XString& path, XString& handle, ProgressEvent* progress);
    Ref<ClsSFtpDir> ReadDir(const XString& handle, ProgressEvent* progress);

    // Trees (SFtpTrees.cpp)
    bool SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int mode, bool recurse,
                          ProgressEvent* progress);
    bool SyncTreeUpload(const XString& localBaseDir, const XString& remoteBaseDir, int mode, bool recurse,
                        ProgressEvent* progress);

    // Open files (SFtpHandles.cpp). Offsets are numbers or decimal texts; without one, or below 0, a call goes on where
    // the last one on this handle ended.
    bool OpenFile(const XString& remotePath, const XString& access, const XString& createDisposition, XString& handle,
                  ProgressEvent* progress);
    bool CloseHandle(const XString& handle, ProgressEvent* progress);
    bool Eof(const XString& handle);
    bool LastReadFailed(const XString& handle);
    int LastReadNumBytes(const XString& handle);
    bool ReadFileBytes(const XString& handle, int numBytes, DataBuffer& out, ProgressEvent* progress);
    bool ReadFileBytes32(const XString& handle, int64_t offset, int numBytes, DataBuffer& out, ProgressEvent* progress);
    bool ReadFileBytes64(const XString& handle, int64_t offset, int numBytes, DataBuffer& out, ProgressEvent* progress);
    bool ReadFileBytes64s(const XString& handle, const XString& offset, int numBytes, DataBuffer& out,
                          ProgressEvent* progress);
    bool ReadFileBd(const XString& handle, int numBytes, ClsBinData& out, ProgressEvent* progress);
    bool ReadFileText(const XString& handle, int numBytes, const XString& charset, XString& out,
                      ProgressEvent* progress);
    bool ReadFileText32(const XString& handle, int64_t offset, int numBytes, const XString& charset, XString& out,
                        ProgressEvent* progress);
    bool ReadFileText64(const XString& handle, int64_t offset, int numBytes, const XString& charset, XString& out,
                        ProgressEvent* progress);
    bool ReadFileText64s(const XString& handle, const XString& offset, int numBytes, const XString& charset,
                         XString& out, ProgressEvent* progress);
    int AccumulateBytes(const XString& handle, int maxBytes, ProgressEvent* progress);
    void ClearAccumulateBuffer();
    bool WriteFileBytes(const XString& handle, const DataBuffer& data, ProgressEvent* progress);
    bool WriteFileBytes32(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* progress);
    bool WriteFileBytes64(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* progress);
    bool WriteFileBytes64s(const XString& handle, const XString& offset, const DataBuffer& data,
                           ProgressEvent* progress);
    bool WriteFileBd(const XString& handle, ClsBinData& data, ProgressEvent* progress);
    bool WriteFileText(const XString& handle, const XString& charset, const XString& text, ProgressEvent* progress);
    bool WriteFileText32(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                         ProgressEvent* progress);
    bool WriteFileText64(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                         ProgressEvent* progress);
    bool WriteFileText64s(const XString& handle, const XString& offset, const XString& charset, const XString& text,
                          ProgressEvent* progress);
    bool Add64(const XString& first, const XString& second, XString& out);

    // Whole files (SFtpFiles.cpp)
    bool DownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* progress);
    bool ResumeDownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* progress);
    bool DownloadFile(const XString& handle, const XString& toFilename, ProgressEvent* progress);
    bool DownloadBd(const XString& remotePath, ClsBinData& out, ProgressEvent* progress);
    bool DownloadSb(const XString& remotePath, const XString& charset, ClsStringBuilder& out, ProgressEvent* progress);
    bool UploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* progress);
    bool ResumeUploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* progress);
    bool UploadFile(const XString& handle, const XString& fromPath, ProgressEvent* progress);
    bool UploadBd(ClsBinData& data, const XString& remotePath, ProgressEvent* progress);
    bool UploadSb(ClsStringBuilder& text, const XString& remotePath, const XString& charset, bool includeBom,
                  ProgressEvent* progress);

    size_t getHeapSize() const override;

private:
    class Call;  // SFtpCall.h: the frame of all who talk by SFTP

    static void set(Guarded<XString>& setting, const XString& value) {
        setting.change([&](XString& text) { text = value; });
    }
    Ref<SshConnection> checkConnected(LogBase& log) override;
    void applySettings(SftpSession& session) const;
    void dropConnection(const Ref<SshConnection>& connection, LogBase& log);
    bool isInitialized() const;
    void forgetSession();
    bool initSftp(bool& endedInstead, PeerCall& call);
    Ref<SftpSession> openSession(const Ref<SshConnection>& connection, SftpSession::Server& server, int maxPacketSize,
                                 PeerCall& call);

    // Attributes (SFtpAttributes.cpp)
    using AttrTime = std::optional<SFtpFileAttr::Time> SFtpFileAttr::*;
    std::optional<SFtpFileAttr> fetch(Call& call, const XString& file, bool followLinks, bool isHandle);
    bool getTime(const char* method, const XString& file, bool followLinks, bool isHandle, AttrTime time,
                 QuarvelSysTime& out, ProgressEvent* progress);
    Ref<ClsDateTime> getDt(const char* method, const XString& file, bool followLinks, bool isHandle, AttrTime time,
                           ProgressEvent* progress);
    bool getTimeStr(const char* method, const XString& file, bool followLinks, bool isHandle, AttrTime time,
                    XString& out, ProgressEvent* progress);
    bool getOwnerOrGroup(const char* method, const XString& file, bool followLinks, bool isHandle,
                         uint32_t SFtpFileAttr::*number, XString SFtpFileAttr::*name, XString& out,
                         ProgressEvent* progress);
    int64_t getSize(const char* method, const XString& file, bool followLinks, bool isHandle, ProgressEvent* progress);
    template <class Fill>
    bool setAttributes(const char* method, const char* request, const XString& file, bool isHandle,
                       ProgressEvent* progress, Fill fill);
    using SetTime = bool (ClsSFtp::*)(const char* method, const XString& file, bool isHandle,
                                      const QuarvelSysTime& time, ProgressEvent* progress);
    bool setCreateTime(const char* method, const XString& file, bool isHandle, const QuarvelSysTime& time,
                       ProgressEvent* progress);
    bool setLastAccessTime(const char* method, const XString& file, bool isHandle, const QuarvelSysTime& time,
                           ProgressEvent* progress);
    bool setLastModifiedTime(const char* method, const XString& file, bool isHandle, const QuarvelSysTime& time,
                             ProgressEvent* progress);
    bool setTimeStr(const char* method, SetTime set, const XString& file, bool isHandle, const XString& text,
                    ProgressEvent* progress);

    // Open files (SFtpHandles.cpp)
    static constexpr int64_t goesOn = -1;  // where the last call on the handle ended
    bool readBytes(Call& call, const XString& handle, int64_t offset, int numBytes, DataBuffer& out);
    bool readFileBytes(const char* method, const XString& handle, int64_t offset, int numBytes, DataBuffer& out,
                       ProgressEvent* progress);
    bool readFileText(const char* method, const XString& handle, int64_t offset, int numBytes, const XString& charset,
                      XString& out, ProgressEvent* progress);
    bool writeBytes(Call& call, const XString& handle, int64_t offset, const DataBuffer& data);
    bool writeFileBytes(const char* method, const XString& handle, int64_t offset, const DataBuffer& data,
                        ProgressEvent* progress);
    bool writeFileText(const char* method, const XString& handle, int64_t offset, const XString& charset,
                       const XString& text, ProgressEvent* progress);
    std::optional<SftpSession::OpenHandle> findHandle(const XString& handle) const;

    template <class Act>
    bool withSession(const char* method, ProgressEvent* progress, Act act);
    template <class Sync>
    bool syncTrees(const char* method, PerformanceMon& rate, ProgressEvent* progress, Sync sync);

    // The session of the last InitializeSftp. It stays when its connection is lost, for what applications ask of their
    // handles.
    struct Link {
        Ref<SftpSession> session;
        Ref<SshConnection> connection;
    };
    Ref<SftpSession> session() const {
        return m_link.read([](auto& link) { return link.session; });
    }
    Guarded<Link> m_link;
    TurnLine m_turn;

    Setting<bool> m_enableCache{false}, m_forceV3{true}, m_includeDotDirs{false}, m_preserveDate{false};
    Setting<bool> m_syncCreateAllLocalDirs{true}, m_utcMode{false};
    Setting<int> m_maxPacketSize{32768}, m_uploadChunkSize{32000};
    std::atomic<int> m_protocolVersion{0};
    Guarded<XString> m_filenameCharset, m_readDirMustMatch, m_readDirMustNotMatch;
    Guarded<XString> m_serverCharset;  // of names, where the server of this connection has told it
    Guarded<XString> m_syncDirectives, m_syncMustMatch, m_syncMustMatchDir, m_syncMustNotMatch, m_syncMustNotMatchDir;
    Guarded<XString> m_syncedFiles;

    Guarded<SshChannel::Refusal> m_initializeFailure;
    Guarded<SftpSession::Status> m_lastStatus;
    Guarded<DataBuffer> m_accumulated;
    std::atomic<uint64_t> m_xferByteCount{0};
    PerformanceMon m_downloadRate{PerformanceMon::receive}, m_uploadRate{PerformanceMon::send};
};

}  // namespace quarvel
