#pragma once

#include <set>

#include "core/Guarded.h"
#include "ftp/DownloadSize.h"
#include "ftp/FtpControl.h"
#include "ftp/FtpSettings.h"
#include "ftp/listing/FtpListing.h"
#include "io/PerformanceMon.h"
#include "net/transport/tls/TlsSessionInfo.h"

namespace quarvel {

// One FTP session: a control connection, over which commands go, and for each transfer and listing a connection for
// its data. It is there as long as the object that has it, connected or not.
//
//     engine.settings = settings;             // copies, for one call
//     engine.connectionSettings = connectionSettings;
//     if (!engine.ftpConnect(io, log) || !engine.Login(io, log)) return false;
//     FtpDownload download;
//     return engine.downloadToFile("a.txt", "copies/a.txt", download, io, log);
//
// One thread at a time calls it. Others may read what stands under "For any thread" meanwhile, and close the control
// connection, which ends what waits.
class _qvFtp2 final {
public:
    _qvFtp2() = default;
    ~_qvFtp2();
    _qvFtp2(const _qvFtp2&) = delete;
    _qvFtp2& operator=(const _qvFtp2&) = delete;

    // What a call changes for good stands here afterwards (FtpSettings::takeChanges).
    FtpSettings settings;
    ConnectionSettings connectionSettings;

    // For any thread

    struct State {
        StringBuffer greeting;
        bool connectVerified = false;  // the last connect came to a good greeting
        bool loginVerified = false;
        bool hasModeZ = false;         // the server offers it
        bool partialTransfer = false;  // the last download stopped short
    };
    // state.change forgets a login that other settings made out of date.
    Guarded<State> state;
    std::atomic<uint64_t> bytesSent{0}, bytesReceived{0};                  // by the running or last transfers
    std::atomic<uint32_t> uploadTransferRate{0}, downloadTransferRate{0};  // bytes per second
    void getLastReply(StringBuffer& out) const { m_control.getLastReply(out); }
    void setLastReply(TextView text) { m_control.setLastReply(text); }
    void getSessionLog(StringBuffer& out) const { m_control.getSessionLog(out); }
    void setSessionLog(TextView text) { m_control.setSessionLog(text); }
    void clearSessionLog() { setSessionLog(""); }
    // Null without one. Asking it changes nothing, and closing it ends what waits for it.
    Ref<Socket2> controlConnection() const { return m_control.connection(); }
    bool isConnected() const { return m_control.isConnected(); }
    // For who comes back to a directory that he has listed.
    FtpControl::ListedNames& listedNames() { return m_control.listedNames; }

    // The session

    // Connects, reads the greeting and starts TLS, as the settings say. These reasons of a failure stand in
    // io.found.connectFailReason, beside those of every connection.
    static constexpr int refusingGreeting = 200, authFailed = 201;
    [[nodiscard]] bool ftpConnect(const SocketParams& io, LogBase& log);
    // The same to an FTP proxy, which then is told of the server by loginProxy.
    [[nodiscard]] bool ProxyConnect(TextView host, int port, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool Login(const SocketParams& io, LogBase& log);
    // Methods 1 to 9
    [[nodiscard]] bool loginProxy(int method, const XString& proxyUser, const XBurnAfterUsing& proxyPassword,
                                  const SocketParams& io, LogBase& log);
    // Only the commands of the method, as one tries them out
    [[nodiscard]] bool tryLoginProxy(int method, const XString& proxyUser, const XBurnAfterUsing& proxyPassword,
                                     const SocketParams& io, LogBase& log);
    // AUTH, and TLS on the control connection. A refusal leaves it open, and in the clear.
    [[nodiscard]] bool authTls(const SocketParams& io, LogBase& log);
    // CCC: goes on in the clear.
    [[nodiscard]] bool clearControlChannel(const SocketParams& io, LogBase& log);
    void Disconnect(bool sendQuit, const SocketParams& io, LogBase& log);

    // Commands. Where a server refuses, the reply says why.

    // Any command; true when the status is in this range.
    [[nodiscard]] bool simpleCommand(TextView command, TextView argument, int lowest, int highest, FtpReply& reply,
                                     const SocketParams& io, LogBase& log);
    [[nodiscard]] bool changeRemoteDir(TextView path, const SocketParams& io, LogBase& log);
    // Back to where this directory was entered from: ".." is another one behind a link. Where the server doesn't tell
    // directories, before is empty.
    [[nodiscard]] bool leaveDirectory(const StringBuffer& before, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool createRemoteDir(TextView path, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool removeRemoteDir(TextView path, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool deleteFile(TextView path, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool renameFile(TextView from, TextView to, const SocketParams& io, LogBase& log);
    // These replace their output.
    [[nodiscard]] bool pwd(StringBuffer& directory, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool stat(StringBuffer& reply, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool syst(StringBuffer& system, const SocketParams& io, LogBase& log);
    // What the server offers, and both charsets with it
    [[nodiscard]] bool feat(bool throughProxyMethod, StringBuffer& reply, const SocketParams& io, LogBase& log);
    // A whole line, as the application wrote it
    [[nodiscard]] bool quote(TextView line, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool site(TextView parameters, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool noop(const SocketParams& io, LogBase& log);
    // In the other charset too, where that may help.
    [[nodiscard]] bool sizeCmd(TextView path, bool otherCharset, StringBuffer& size, const SocketParams& io,
                               LogBase& log);
    [[nodiscard]] bool mdtm(TextView path, StringBuffer& time, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool getMdtm(TextView path, QuarvelSysTime& time, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool setRemoteFileDateTime(const QuarvelSysTime& time, TextView path, const SocketParams& io,
                                             LogBase& log);
    // TYPE. With remember, later transfers keep to it, also where the server refuses.
    [[nodiscard]] bool setTransferMode(bool binary, bool remember, bool accept500, const SocketParams& io,
                                       LogBase& log);
    // Before a transfer: nothing is sent where the server has it already.
    [[nodiscard]] bool ensureCorrectMode(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool setMode(char letter, const SocketParams& io, LogBase& log);  // 'Z' or 'S'
    [[nodiscard]] bool xcrc(TextView path, StringBuffer& crc, const SocketParams& io, LogBase& log);

    // What the server said that it is and can do. FEAT and SYST fill it.
    struct Server {
        StringBuffer syst, feat;
        bool restStream = false, mdtm = false, mlst = false, mlsd = false, xcrc = false, mfmt = false, size = false;
        bool utf8 = false;
        bool bsd44 = false, proFtpd = false, ignoreIntermediateByteCount = false, skipType = false;
    };
    const Server& server() const { return m_server; }

    // Transfers

    struct Download {
        // How
        bool createLocalDirs = false;
        bool openNonExclusively = false;
        bool allOrNothing = false;  // nothing is left of a file that failed, and an old one stays
        int64_t knownSize = -1;     // where the server was asked before

        // What came of it
        uint64_t bytesReceived = 0;
        bool skip = false;  // one of many can be left out
        FtpReply reply;     // to RETR
    };
    [[nodiscard]] bool downloadToFile(TextView remotePath, TextView localPath, Download& download,
                                      const SocketParams& io, LogBase& log);
    // With restartNext from this position.
    [[nodiscard]] bool downloadToOutput(TextView remotePath, int64_t restartAt, _qvOutput& out, Download& download,
                                        const SocketParams& io, LogBase& log);

    // What stands behind this place of a file that has so many bytes, as it is: no setting for the next transfer
    // counts, and no percentage. False where the size is another one, or the server can't tell.
    [[nodiscard]] bool downloadEnd(TextView remotePath, int64_t start, int64_t size, _qvOutput& out,
                                   const SocketParams& io, LogBase& log);

    struct Upload {
        bool mayRetry = false;  // the peer broke off, or the local file was cut
        bool skip = false;      // the server refuses this one of many, or the local file was cut
        int finalStatus = 0;    // of the last reply to STOR or APPE
    };
    [[nodiscard]] bool uploadFromLocalFile(TextView remotePath, TextView localPath, Upload& upload,
                                           const SocketParams& io, LogBase& log);
    [[nodiscard]] bool uploadFromMemory(TextView remotePath, std::span<const uint8_t> bytes, Upload& upload,
                                        const SocketParams& io, LogBase& log);
    [[nodiscard]] bool appendFromLocalFile(TextView remotePath, TextView localPath, Upload& upload,
                                           const SocketParams& io, LogBase& log);
    [[nodiscard]] bool appendFromMemory(TextView remotePath, std::span<const uint8_t> bytes, Upload& upload,
                                        const SocketParams& io, LogBase& log);
    // How much of a file is there already: -1 when the server doesn't say. Ends restartNext. A source, if there is one,
    // goes on behind that.
    [[nodiscard]] bool setupResumeUpload(TextView remotePath, _qvDataSource* source, int64_t& remoteSize,
                                         const SocketParams& io, LogBase& log);
    void resetTransferRates();

    // Listings

    // The last listing. Fresh is one of the current directory for settings.listPattern.
    const FtpListing& dirCache() const { return m_listing; }
    FtpListingFormat listingFormat() const { return m_listingFormat; }
    bool isDirCacheFresh() const;
    // Whether the last listing failed because nobody may read the directory.
    bool wasListingDenied() const { return m_listingWasDenied; }
    // Whether the last listing may be out of date for a file, since one of this name was uploaded after it.
    bool wasUploaded(TextView path) const { return m_uploaded.contains(lastPart(path)); }
    // Of a file in the current directory, by a listing that nobody else gets to see; -1 when it isn't there, or none
    // came.
    int64_t findSize(TextView name, const SocketParams& io, LogBase& log);
    void clearDirCache() { m_listingIsFresh = false; }
    // Fetches it unless it is fresh.
    [[nodiscard]] bool ensureDirCache(const SocketParams& io, LogBase& log);
    // Replaces the text by the listing as it came, in UTF-8.
    [[nodiscard]] bool fetchDirListing(TextView pattern, StringBuffer& listingText, const SocketParams& io,
                                       LogBase& log);
    // The text alone: no entries come of it.
    [[nodiscard]] bool fetchRawDirListing(TextView pattern, StringBuffer& listingText, const SocketParams& io,
                                          LogBase& log);
    // The first appends what there is, also of a listing that failed; the second replaces.
    [[nodiscard]] bool buildXmlDirListing(TextView pattern, StringBuffer& xml, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool buildNlstXml(TextView pattern, StringBuffer& xml, const SocketParams& io, LogBase& log);
    // Whether an entry is a directory. Where the listing doesn't tell, it is entered and left, once, and the answer
    // stays in the entry, which may be one of a copy. False when that failed: nobody knows then where the session is.
    [[nodiscard]] bool probeEntry(qvFileInfo& entry, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool probeEntry(int index, const SocketParams& io, LogBase& log);

private:
    bool isLoud(LogBase& log) const { return !settings.quiet || log.isVerbose(); }
    static std::string lastPart(TextView path) { return std::string(path.view().substr(path.view().rfind('/') + 1)); }
    StringBuffer greeting() const {
        return state.read([](const State& current) { return current.greeting; });
    }

    // Connecting (Ftp2Connect.cpp)
    void resetSession();
    bool connectAs(TextView host, int port, const SocketParams& io, LogBase& log);
    bool connectOnce(TextView host, int port, bool explicitTls, const SocketParams& io, LogBase& log);
    bool refuseConnection(int reason, const SocketParams& io, LogBase& log);
    void noteGreeting(LogBase& log);
    bool pbsz_protp(bool& isPrivate, const SocketParams& io, LogBase& log);

    // Logging in (Ftp2Login.cpp)
    void setLoginVerified(bool verified);
    bool sendUserPass(TextView user, TextView password, TextView account, const SocketParams& io, LogBase& log);
    bool finishLogin(const SocketParams& io, LogBase& log);

    // Commands (Ftp2Commands.cpp)
    bool askForReply(TextView command, TextView argument, FtpReply& reply, const SocketParams& io, LogBase& log);
    bool plainCommand(TextView context, TextView command, TextView argument, FtpReply& reply, const SocketParams& io,
                      LogBase& log);
    bool simplePathCommand(TextView command, TextView path, const SocketParams& io, LogBase& log);
    bool isAtRoot(const SocketParams& io, LogBase& log);
    void parseFeatures(const StringBuffer& features, bool throughProxyMethod);
    bool sizeCmdInner(TextView path, StringBuffer& size, const SocketParams& io, LogBase& log);
    static bool parseUtcTime(TextView text, QuarvelSysTime& time);
    bool sendType(bool binary, FtpReply& reply, const SocketParams& io, LogBase& log);
    bool restart(int64_t offset, const SocketParams& io, LogBase& log);

    // Data connections (Ftp2Data.cpp)

    // One transfer's connection, and what the server has said of it.
    struct DataChannel {
        Ref<Socket2> connection;  // in active mode it comes after the command
        bool isPrivate = false;
        bool refusedPort = false;
        std::optional<FtpReply> first, last;  // the same, where no preliminary one came

        void take(FtpReply reply);
    };
    StringBuffer controlHost() const;
    bool openDataChannel(DataChannel& channel, const char* failure, const SocketParams& io, LogBase& log);
    bool setupDataConnection(DataChannel& channel, const SocketParams& io, LogBase& log);
    bool askForPassivePort(FtpReply& reply, const SocketParams& io, LogBase& log);
    Ref<Socket2> setupPassiveDataSocket(const SocketParams& io, LogBase& log);
    Ref<Socket2> dataConnect(TextView host, int port, uint32_t atMostMs, const SocketParams& io, LogBase& log);
    void closeListener();
    bool listenForData(const StringBuffer& localAddress, const SocketParams& io, LogBase& log);
    bool setupActiveDataSocket(int& status, const SocketParams& io, LogBase& log);
    bool acceptDataConnection(DataChannel& channel, const SocketParams& io, LogBase& log);
    // Sends the command. True when the first reply is there, whatever it says.
    bool startTransfer(TextView command, TextView argument, DataChannel& channel, const SocketParams& io, LogBase& log);
    bool convertDataConnToSsl(DataChannel& channel, bool isUpload, const SocketParams& io, LogBase& log);
    // Where a server refuses data connections, but none of their causes is to be seen in its reply.
    void tellOfSessions(const DataChannel& channel, const FtpReply& reply, LogBase& log) const;
    void closeData(DataChannel& channel, uint32_t waitMs, const SocketParams& io, LogBase& log);
    uint32_t waitAfterAbort() const;
    bool finishTransfer(DataChannel& channel, const SocketParams& io, LogBase& log, bool wasCutHere = false);

    // Transfers (Ftp2Download.cpp, Ftp2Upload.cpp)
    struct Retrieval;
    bool downloadToOutput2(Retrieval& retrieval, Download& download, const SocketParams& io, LogBase& log);
    void announceSize(const AnnouncedSize& size, int64_t restartAt, const Download& download, const SocketParams& io,
                      LogBase& log);
    void receiveData(DataChannel& channel, bool saysEmpty, _qvOutput& out, DownloadEnd& end, const SocketParams& io,
                     LogBase& log);
    const char* compareWithSize(TextView path, int64_t restartAt, const DownloadEnd& end, const SocketParams& io,
                                LogBase& log);
    bool uploadFromDataSource(bool append, TextView remotePath, _qvDataSource& source, int64_t size, Upload& upload,
                              const SocketParams& io, LogBase& log);
    bool sendUploadFileData(DataChannel& channel, _qvDataSource& source, int64_t size, Upload& upload,
                            const SocketParams& io, LogBase& log);
    bool verifyCrc(TextView remotePath, const _qvDataSource& source, const SocketParams& io, LogBase& log);

    // Listings (Ftp2Listing.cpp)
    struct Listing {
        TextView pattern;
        StringBuffer& text;
        bool isRaw = false;
        std::string filter = {};  // of the entries, where the server lists more
        bool filtersAll = false;  // for a server that takes no pattern
        int refusal = 0;          // the status by which the server refused
    };
    bool chooseAndList(Listing& listing, const SocketParams& io, LogBase& log);
    bool listOnce(TextView command, const StringBuffer& pattern, Listing& listing, const SocketParams& io,
                  LogBase& log);
    bool readListing(DataChannel& channel, StringBuffer& text, const SocketParams& io, LogBase& log);
    void decodeListing(DataBuffer& data, StringBuffer& text);
    void parseListing(TextView command, const Listing& listing, LogBase& log);
    void joinAccents(StringBuffer& text);

    FtpControl m_control{settings};
    StringBuffer m_connectedTo;  // the server, or the FTP proxy: whose certificate is to be shown
    Server m_server;
    bool m_offerTls13 = false;
    bool m_controlUsedTls = false;  // also after CCC
    bool m_sentPbsz = false;
    bool m_isBinary = false, m_isModeZ = false;  // as the server has it: so it begins
    enum class TimeSetting { unknown, mdtm, siteUtime } m_timeSetting = TimeSetting::unknown;

    Ref<Socket2> m_listener;
    bool m_madeDataConnection = false;
    PerformanceMon m_sendRate{PerformanceMon::send}, m_receiveRate{PerformanceMon::receive};

    FtpListing m_listing;
    FtpListingFormat m_listingFormat = FtpListingFormat::other;  // that the server used last
    bool m_listingIsFresh = false;
    StringBuffer m_listedPattern;
    bool m_listingWasDenied = false;
    std::set<std::string> m_uploaded;  // names, since the last listing
};

}  // namespace quarvel
