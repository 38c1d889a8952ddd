#pragma once

#include "core/FileMatchingSpec.h"
#include "ftp/Ftp2Engine.h"
#include "net/logins/KeptPassword.h"
#include "net/transport/api/ConnectionBase.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsDateTime;
class ClsSecureString;
class ClsStream;
class ClsStringBuilder;

// Files on a server, by FTP. The session is _qvFtp2's work, and what walks through trees stands in ftp/trees.
//
// One method at a time talks to the server, and others wait for their turn. Properties never do.
class ClsFtp2 final : public _clsTls {
public:
    void keepSettings(KeptSettings& kept) const override { _clsTls::keepSettings(kept.keep(m_choices)); }
    ClsFtp2();

    // Whom to connect to, and as whom
    void get_Account(XString& out) const { out = setting(&FtpSettings::account); }
    void put_Account(const XString& account);
    bool get_AuthSsl() const { return setting(&FtpSettings::authSsl); }
    void put_AuthSsl(bool use) {
        m_choices.change([=](auto& all) { all.session.authSsl = all.session.own.authSsl = use; });
    }
    bool get_AuthTls() const { return setting(&FtpSettings::authTls); }
    void put_AuthTls(bool use) {
        m_choices.change([=](auto& all) { all.session.authTls = all.session.own.authTls = use; });
    }
    bool get_AutoFeat() const { return choice(&Choices::autoFeat); }
    void put_AutoFeat(bool send) { choose(&Choices::autoFeat, send); }
    bool get_AutoFix() const { return choice(&Choices::autoFix); }
    void put_AutoFix(bool fix) { choose(&Choices::autoFix, fix); }
    bool get_AutoOptsUtf8() const { return choice(&Choices::autoOptsUtf8); }
    void put_AutoOptsUtf8(bool send) { choose(&Choices::autoOptsUtf8, send); }
    bool get_AutoSyst() const { return choice(&Choices::autoSyst); }
    void put_AutoSyst(bool send) { choose(&Choices::autoSyst, send); }
    void get_Hostname(XString& out) const { out.setFromUtf8(setting(&FtpSettings::hostname)); }
    void put_Hostname(const XString& host);
    void get_Password(XString& out) const { get(&Choices::password, out); }
    void put_Password(const XBurnAfterUsing& password);
    int get_Port() const { return setting(&FtpSettings::port); }
    void put_Port(int port);
    void get_ProxyHostname(XString& out) const { out = choice(&Choices::proxyHostname); }
    void put_ProxyHostname(const XString& host);
    int get_ProxyMethod() const { return choice(&Choices::proxyMethod); }
    void put_ProxyMethod(int method);
    void get_ProxyPassword(XString& out) const { get(&Choices::proxyPassword, out); }
    void put_ProxyPassword(const XBurnAfterUsing& password);
    int get_ProxyPort() const { return choice(&Choices::proxyPort); }
    void put_ProxyPort(int port) { choose(&Choices::proxyPort, port); }
    void get_ProxyUsername(XString& out) const { out = choice(&Choices::proxyUsername); }
    void put_ProxyUsername(const XString& name) { choose(&Choices::proxyUsername, name); }
    bool get_Ssl() const { return setting(&FtpSettings::ssl); }
    void put_Ssl(bool use) {
        m_choices.change([=](auto& all) { all.session.ssl = all.session.own.ssl = use; });
    }
    void get_Username(XString& out) const { out = setting(&FtpSettings::username); }
    void put_Username(const XString& name);

    // How data go
    int get_ActivePortRangeEnd() const { return setting(&FtpSettings::activePortRangeEnd); }
    void put_ActivePortRangeEnd(int port) { set(&FtpSettings::activePortRangeEnd, port); }
    int get_ActivePortRangeStart() const { return setting(&FtpSettings::activePortRangeStart); }
    void put_ActivePortRangeStart(int port) { set(&FtpSettings::activePortRangeStart, port); }
    int64_t get_AllocateSize() const { return setting(&FtpSettings::allocateSize); }
    void put_AllocateSize(int64_t size) { set(&FtpSettings::allocateSize, size); }
    bool get_AutoGetSizeForProgress() const { return choice(&Choices::autoGetSizeForProgress); }
    void put_AutoGetSizeForProgress(bool ask) { choose(&Choices::autoGetSizeForProgress, ask); }
    bool get_AutoSetUseEpsv() const { return setting(&FtpSettings::autoSetUseEpsv); }
    void put_AutoSetUseEpsv(bool set) { this->set(&FtpSettings::autoSetUseEpsv, set); }
    bool get_AutoXcrc() const { return setting(&FtpSettings::autoXcrc); }
    void put_AutoXcrc(bool verify) { set(&FtpSettings::autoXcrc, verify); }
    int get_CrlfMode() const { return setting(&FtpSettings::crlfMode); }
    void put_CrlfMode(int mode) { set(&FtpSettings::crlfMode, mode >= 0 && mode <= 3 ? mode : 0); }
    void get_DataProtection(XString& out) const { out.setFromUtf8(setting(&FtpSettings::dataProtection)); }
    void put_DataProtection(const XString& protection);
    void get_ForcePortIpAddress(XString& out) const { out.setFromUtf8(setting(&FtpSettings::forcePortIpAddress)); }
    void put_ForcePortIpAddress(const XString& address);
    int get_IdleTimeoutMs() const { return int(setting(&FtpSettings::idleTimeoutMs)); }
    void put_IdleTimeoutMs(int ms) { set(&FtpSettings::idleTimeoutMs, uint32_t(std::max(ms, 0))); }
    bool get_LargeFileMeasures() const { return setting(&FtpSettings::largeFileMeasures); }
    void put_LargeFileMeasures(bool take) { set(&FtpSettings::largeFileMeasures, take); }
    bool get_Passive() const { return setting(&FtpSettings::passive); }
    void put_Passive(bool passive) { set(&FtpSettings::passive, passive); }
    bool get_PassiveUseHostAddr() const { return setting(&FtpSettings::passiveUseHostAddr); }
    void put_PassiveUseHostAddr(bool use) { set(&FtpSettings::passiveUseHostAddr, use); }
    int get_ProgressMonSize() const;  // -1: more than an int holds
    void put_ProgressMonSize(int size) { put_ProgressMonSize64(size); }
    int64_t get_ProgressMonSize64() const { return setting(&FtpSettings::progressMonSize); }
    void put_ProgressMonSize64(int64_t size) { set(&FtpSettings::progressMonSize, size); }
    int get_ReadTimeout() const { return int(setting(&FtpSettings::readTimeoutMs) / 1000); }  // in seconds
    void put_ReadTimeout(int seconds);
    bool get_RestartNext() const { return setting(&FtpSettings::restartNext); }
    void put_RestartNext(bool restart) { set(&FtpSettings::restartNext, restart); }
    bool get_UseEpsv() const { return setting(&FtpSettings::useEpsv); }
    void put_UseEpsv(bool use);

    // Listings and trees
    bool get_AllowMlsd() const { return setting(&FtpSettings::allowMlsd); }
    void put_AllowMlsd(bool allow) {
        m_choices.change([&](auto& all) { all.session.allowMlsd = all.session.own.allowMlsd = allow; });
    }
    void get_CommandCharset(XString& out) const { out.setFromUtf8(setting(&FtpSettings::commandCharset)); }
    void put_CommandCharset(const XString& charset);
    void get_DirListingCharset(XString& out) const { out.setFromUtf8(setting(&FtpSettings::dirListingCharset)); }
    void put_DirListingCharset(const XString& charset) {
        m_choices.change([&](auto& all) {
            all.session.dirListingCharset = all.session.own.dirListingCharset = StringBuffer(charset);
        });
    }
    void get_ListPattern(XString& out) const { out.setFromUtf8(setting(&FtpSettings::listPattern)); }
    void put_ListPattern(const XString& pattern);
    bool get_PreferNlst() const { return setting(&FtpSettings::preferNlst); }
    void put_PreferNlst(bool prefer) { set(&FtpSettings::preferNlst, prefer); }
    bool get_SyncCreateAllLocalDirs() const { return choice(&Choices::syncCreateAllLocalDirs); }
    void put_SyncCreateAllLocalDirs(bool create) { choose(&Choices::syncCreateAllLocalDirs, create); }
    void get_SyncedFiles(XString& out) const;
    void put_SyncedFiles(const XString& files) { put(m_syncedFiles, files); }
    void get_SyncMustMatch(XString& out) const { out = choice(&Choices::syncMustMatch); }
    void put_SyncMustMatch(const XString& patterns) { choose(&Choices::syncMustMatch, patterns); }
    void get_SyncMustMatchDir(XString& out) const { out = choice(&Choices::syncMustMatchDir); }
    void put_SyncMustMatchDir(const XString& patterns) { choose(&Choices::syncMustMatchDir, patterns); }
    void get_SyncMustNotMatch(XString& out) const { out = choice(&Choices::syncMustNotMatch); }
    void put_SyncMustNotMatch(const XString& patterns) { choose(&Choices::syncMustNotMatch, patterns); }
    void get_SyncMustNotMatchDir(XString& out) const { out = choice(&Choices::syncMustNotMatchDir); }
    void put_SyncMustNotMatchDir(const XString& patterns) { choose(&Choices::syncMustNotMatchDir, patterns); }
    void get_SyncPreview(XString& out) const { out = m_syncPreview.snapshot(); }

    // What is known of the session and of transfers, also while they run
    uint32_t get_AsyncBytesReceived() const { return uint32_t(m_engine.bytesReceived); }
    int64_t get_AsyncBytesReceived64() const { return int64_t(m_engine.bytesReceived); }
    uint32_t get_AsyncBytesSent() const { return uint32_t(m_engine.bytesSent); }
    int64_t get_AsyncBytesSent64() const { return int64_t(m_engine.bytesSent); }
    bool get_ConnectVerified() const { return state(&_qvFtp2::State::connectVerified); }
    int get_DownloadTransferRate() const { return int(m_engine.downloadTransferRate); }
    void get_Greeting(XString& out) const { out.setFromAnsi(state(&_qvFtp2::State::greeting)); }
    bool get_HasModeZ() const { return state(&_qvFtp2::State::hasModeZ); }
    bool get_IsConnected() const { return m_engine.isConnected(); }
    bool get_KeepSessionLog() const { return setting(&FtpSettings::keepSessionLog); }
    void put_KeepSessionLog(bool keep) { set(&FtpSettings::keepSessionLog, keep); }
    void get_LastReply(XString& out) const;
    bool get_LoginVerified() const { return state(&_qvFtp2::State::loginVerified); }
    bool get_PartialTransfer() const { return state(&_qvFtp2::State::partialTransfer); }
    void get_SessionLog(XString& out) const;
    bool get_SslServerCertVerified() const;
    int get_UploadTransferRate() const { return int(m_engine.uploadTransferRate); }

    // The session (Ftp2.cpp)
    bool CheckConnection() const { return m_engine.isConnected(); }
    bool ClearControlChannel(ProgressEvent* progress);
    void ClearSessionLog() { m_engine.clearSessionLog(); }
    bool Connect(ProgressEvent* progress);
    bool ConnectOnly(ProgressEvent* progress);
    bool ConvertToTls(ProgressEvent* progress);
    bool Disconnect(ProgressEvent* progress);
    Ref<ClsCert> GetSslServerCert();
    bool LoginAfterConnectOnly(ProgressEvent* progress);
    bool SetOption(const XString& option);
    bool SetSecurePassword(ClsSecureString& password);
    void SleepMs(int ms);

    // How a server is to be reached (Ftp2Detection.cpp)
    int DetermineProxyMethod(ProgressEvent* progress);
    bool DetermineSettings(XString& report, ProgressEvent* progress);

    // Single commands (Ftp2Remote.cpp)
    bool ChangeRemoteDir(const XString& path, ProgressEvent* progress);
    void ClearDirCache() { m_forgetsListing = true; }
    bool CreateRemoteDir(const XString& path, ProgressEvent* progress);
    bool DeleteRemoteFile(const XString& path, ProgressEvent* progress);
    bool Feat(XString& reply, ProgressEvent* progress);
    bool GetCurrentRemoteDir(XString& directory, ProgressEvent* progress);
    bool Noop(ProgressEvent* progress);
    bool Quote(const XString& line, ProgressEvent* progress);
    bool RemoveRemoteDir(const XString& path, ProgressEvent* progress);
    bool RenameRemoteFile(const XString& from, const XString& to, ProgressEvent* progress);
    bool SendCommand(const XString& command, XString& reply, ProgressEvent* progress);
    bool SetModeZ(ProgressEvent* progress);
    bool SetRemoteFileDateTimeStr(const XString& time, const XString& path, ProgressEvent* progress);
    bool SetRemoteFileDt(ClsDateTime& time, const XString& path, ProgressEvent* progress);
    bool SetTypeAscii(ProgressEvent* progress);
    bool SetTypeBinary(ProgressEvent* progress);
    bool Site(const XString& parameters, ProgressEvent* progress);
    bool Stat(XString& reply, ProgressEvent* progress);
    bool Syst(XString& system, ProgressEvent* progress);

    // The entries of the current directory (Ftp2Entries.cpp), by their place in the listing or by their name
    int GetDirCount(ProgressEvent* progress);
    Ref<ClsDateTime> GetCreateDt(int index, ProgressEvent* progress);
    Ref<ClsDateTime> GetCreateDtByName(const XString& name, ProgressEvent* progress);
    bool GetCreateTimeByNameStr(const XString& name, XString& out, ProgressEvent* progress);
    bool GetCreateTimeStr(int index, XString& out, ProgressEvent* progress);
    bool GetFilename(int index, XString& out, ProgressEvent* progress);
    bool GetGroup(int index, XString& out, ProgressEvent* progress);
    bool GetIsDirectory(int index, ProgressEvent* progress);
    bool GetIsSymbolicLink(int index, ProgressEvent* progress);
    Ref<ClsDateTime> GetLastModDt(int index, ProgressEvent* progress);
    Ref<ClsDateTime> GetLastModDtByName(const XString& name, ProgressEvent* progress);
    bool GetLastModifiedTimeByNameStr(const XString& name, XString& out, ProgressEvent* progress);
    bool GetLastModifiedTimeStr(int index, XString& out, ProgressEvent* progress);
    bool GetOwner(int index, XString& out, ProgressEvent* progress);
    bool GetPermissions(int index, XString& out, ProgressEvent* progress);
    bool GetPermType(int index, XString& out, ProgressEvent* progress);
    int GetSize(int index, ProgressEvent* progress);
    int64_t GetSize64(int index, ProgressEvent* progress);
    int GetSizeByName(const XString& name, ProgressEvent* progress);
    int64_t GetSizeByName64(const XString& name, ProgressEvent* progress);
    bool GetSizeStr(int index, XString& out, ProgressEvent* progress);
    bool GetSizeStrByName(const XString& name, XString& out, ProgressEvent* progress);

    // Whole listings (Ftp2Lists.cpp)
    bool GetTextDirListing(const XString& pattern, XString& listing, ProgressEvent* progress);
    bool GetXmlDirListing(const XString& pattern, XString& xml, ProgressEvent* progress);
    bool NlstXml(const XString& pattern, XString& xml, ProgressEvent* progress);

    // Single files (Ftp2Files.cpp)
    bool AppendFile(const XString& localPath, const XString& remotePath, ProgressEvent* progress);
    bool AppendFileFromBinaryData(const XString& remotePath, const DataBuffer& data, ProgressEvent* progress);
    bool AppendFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                                ProgressEvent* progress);
    bool GetFile(const XString& remotePath, const XString& localPath, ProgressEvent* progress);
    bool GetFileBd(const XString& remotePath, ClsBinData& data, ProgressEvent* progress);
    bool GetFileSb(const XString& remotePath, const XString& charset, ClsStringBuilder& text, ProgressEvent* progress);
    bool GetFileToStream(const XString& remotePath, ClsStream& stream, ProgressEvent* progress);
    bool GetRemoteFileBinaryData(const XString& remotePath, DataBuffer& data, ProgressEvent* progress);
    bool GetRemoteFileTextC(const XString& remotePath, const XString& charset, XString& text, ProgressEvent* progress);
    bool GetRemoteFileTextData(const XString& remotePath, XString& text, ProgressEvent* progress);
    bool LargeFileUpload(const XString& localPath, const XString& remotePath, int chunkSize, ProgressEvent* progress);
    bool PutFile(const XString& localPath, const XString& remotePath, ProgressEvent* progress);
    bool PutFileBd(ClsBinData& data, const XString& remotePath, ProgressEvent* progress);
    bool PutFileFromBinaryData(const XString& remotePath, const DataBuffer& data, ProgressEvent* progress);
    bool PutFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                             ProgressEvent* progress);
    bool PutFileSb(ClsStringBuilder& text, const XString& charset, bool includeBom, const XString& remotePath,
                   ProgressEvent* progress);

    // Many files (Ftp2Trees.cpp). Counts are -1 when not all went.
    bool CreatePlan(const XString& localDir, XString& plan, ProgressEvent* progress);
    int DeleteMatching(const XString& pattern, ProgressEvent* progress);
    bool DeleteTree(ProgressEvent* progress);
    bool DirTreeXml(XString& xml, ProgressEvent* progress);
    bool DownloadTree(const XString& localRoot, ProgressEvent* progress);
    int MGetFiles(const XString& remotePattern, const XString& localDir, ProgressEvent* progress);
    int MPutFiles(const XString& pattern, ProgressEvent* progress);
    bool PutPlan(const XString& plan, const XString& planLogFilePath, ProgressEvent* progress);
    bool PutTree(const XString& localDir, ProgressEvent* progress);
    void SetOldestDateStr(const XString& date);
    bool SyncDeleteRemote(const XString& localRoot, ProgressEvent* progress);
    bool SyncLocalDir(const XString& localRoot, int mode, ProgressEvent* progress);
    bool SyncLocalTree(const XString& localRoot, int mode, ProgressEvent* progress);
    bool SyncRemoteTree(const XString& localDir, int mode, ProgressEvent* progress);
    bool SyncRemoteTree2(const XString& localDir, int mode, bool descend, bool previewOnly, ProgressEvent* progress);

private:
    class Call;  // Ftp2Call.h: the frame of all who talk to the server
    class TreeCall;

    struct Choices {
        FtpSettings session;  // but for the password
        KeptPassword password, proxyPassword;
        bool autoFeat = true, autoFix = true, autoOptsUtf8 = true, autoSyst = true;
        bool autoGetSizeForProgress = false;
        int proxyMethod = 0, proxyPort = 21;
        XString proxyHostname, proxyUsername;
        XString syncMustMatch, syncMustMatchDir, syncMustNotMatch, syncMustNotMatchDir;
        bool syncCreateAllLocalDirs = true;
        int64_t oldest = INT64_MIN;  // Unix seconds
    };
    template <class T>
    T setting(T FtpSettings::*field) const {
        return m_choices.read([&](auto& all) { return all.session.*field; });
    }
    template <class T>
    void set(T FtpSettings::*field, const T& value) {
        m_choices.change([&](auto& all) { all.session.*field = value; });
    }
    template <class T>
    T choice(T Choices::*field) const {
        return m_choices.read([&](auto& all) { return all.*field; });
    }
    template <class T>
    void choose(T Choices::*field, const T& value) {
        m_choices.change([&](auto& all) { all.*field = value; });
    }
    void get(KeptPassword Choices::*password, XString& out) const {
        m_choices.read([&](auto& all) { (all.*password).get(out); });
    }
    template <class T>
    T state(T _qvFtp2::State::*field) const {
        return m_engine.state.read([&](auto& all) { return all.*field; });
    }
    static void put(Guarded<XString>& text, const XString& value) {
        text.change([&](XString& kept) { kept = value; });
    }
    void forgetLogin(bool alsoConnect = false);

    template <class Work>
    bool run(const char* method, ProgressEvent* progress, Work work);  // Ftp2Call.h
    bool connectLogin(Call& call, bool connect, bool login);
    bool connectOnce(Call& call);
    bool loginOnce(Call& call);
    bool connectMethod(const char* method, bool connect, bool login, ProgressEvent* progress);
    void autoFixSettings(Call& call);
    bool setRemoteFileDateTime(Call& call, const QuarvelSysTime& time, const XString& path);

    const qvFileInfo* findEntry(Call& call, int index, bool& isListed);
    bool getEntryText(const char* method, int index, StringBuffer qvFileInfo::*field, XString& out,
                      ProgressEvent* progress);
    bool getEntryTime(const char* method, int index, FileTime64 qvFileInfo::*field, QuarvelSysTime& out,
                      ProgressEvent* progress);
    bool getTimeByName(const char* method, const XString& name, FileTime64 qvFileInfo::*field, QuarvelSysTime& out,
                       ProgressEvent* progress);
    int64_t getSize(Call& call, int index);
    int64_t getSize64ByName(Call& call, const XString& name);

    template <class Fetch>
    bool fetchText(const char* method, const XString& pattern, XString& out, ProgressEvent* progress, Fetch fetch);
    bool putTree(const char* method, const XString& localDir, int mode, bool recurse, bool previewOnly,
                 ProgressEvent* progress);
    bool download(Call& call, const XString& remotePath, _qvOutput& out);
    bool upload(Call& call, const XString& remotePath, std::span<const uint8_t> bytes);
    bool append(Call& call, const XString& remotePath, std::span<const uint8_t> bytes);
    bool autoGetSizeForProgress(Call& call, const XString& name, int64_t& size);

    Guarded<Choices> m_choices;
    Guarded<XString> m_syncedFiles, m_syncPreview;
    std::atomic<bool> m_forgetsListing{false};
    _qvFtp2 m_engine;  // its methods belong to who has the turn
    TurnLine m_turn;
};

}  // namespace quarvel
