#pragma once

#include <deque>
#include <functional>
#include <map>
#include <string>

#include "core/Guarded.h"
#include "ssh/sftp/SftpListing.h"
#include "ssh/sftp/SftpPackets.h"

namespace quarvel {

// A conversation with an SFTP server, in the versions 3 to 6 of its protocol, over the channel of the subsystem or any
// other carrier. It has the single requests; whole files are moved by SftpTransfers.h.
//
// One thread at a time talks, others take a turn. What any thread may ask says so.
//
// Remote files are given by a path, or by the text of an open handle. A path of the application is in UTF-8, and
// travels in the charset of the server's names.
class SftpSession final : public RefCountedObject {
public:
    // What is known of the server before it says anything here.
    struct Server {
        StringBuffer identifier;  // its identification line
        uint32_t windowSize = 0;  // what the channel took at first; 0: unknown
    };
    SftpSession(Ref<Carrier> carrier, const Server& server, SshSessionLog* sessionLog = nullptr);

    // Agrees on a version, not above this one. Where the server says no, io.found.sshChannelEof may tell that it ended
    // the channel instead.
    [[nodiscard]] bool initialize(uint32_t highestVersion, const SocketParams& io, LogBase& log);
    // Facts that no longer change from then on, for any thread
    int version() const { return m_version; }
    const Server& server() const { return m_server; }
    struct Extension {
        StringBuffer name, data;
    };
    const std::vector<Extension>& extensions() const { return m_extensions; }
    // One that ignores offsets, and answers reads as it likes. Options in the path of a listing tell it, too.
    bool isMainframe() const { return m_isMainframe; }
    void setMainframe() { m_isMainframe = true; }

    // Nothing more can be asked. For any thread.
    bool hasEnded() const { return m_packets.hasEnded(); }
    // For who cannot wait for answers that are still to come.
    void end(LogBase& log) { m_packets.close(log); }

    // Settings, for any thread at any time
    std::atomic<uint32_t> idleTimeoutMs{30000};  // 0: hours
    std::atomic<bool> keepsAttributes{false};    // EnableCache
    Guarded<XString> filenameCharset;            // empty: UTF-8

    // What the last STATUS said. For any thread.
    struct Status {
        uint32_t code = 0;
        XString message;
    };
    Guarded<Status> lastStatus;

    // Requests

    struct Target {
        const XString& name;
        bool isHandle = false;
    };
    using Packet = SftpPackets::Packet;
    using Fields = std::function<void(DataBuffer& out)>;
    // Sends one and waits for its answer, which stays until the next call here. Without one the log says why.
    [[nodiscard]] bool ask(SftpMessage type, const Fields& fields, Packet& answer, const SocketParams& io,
                           LogBase& log);
    // One that is answered by a STATUS: true when that is OK. The log shows a refusal under this name. Without an
    // answer nobody knows what was done, and the conversation ends.
    [[nodiscard]] bool command(SftpMessage type, TextView name, const Fields& fields, const SocketParams& io,
                               LogBase& log);
    // The next answer to a request that was sent already.
    [[nodiscard]] bool awaitAnswer(uint32_t id, Packet& answer, const SocketParams& io, LogBase& log);
    // Says why no answer came, or which one that nobody expects. Always false.
    bool explainFailure(const SocketParams& io, LogBase& log) const;
    bool failUnexpected(const Packet& answer, const char* reason, LogBase& log) const;
    // Appends a path, or the bytes of a handle.
    void packPathOrHandle(const Target& target, DataBuffer& out) const;
    // Takes a STATUS into lastStatus, and shows it in the log unless it is OK. Its code; a malformed one is a failure.
    uint32_t takeStatus(const Packet& answer, TextView name, LogBase& log);

    // Attributes

    // None where the server refused (lastStatus tells) or did not answer (io.found tells). All of a path may come from
    // the cache; new ones never do.
    enum class Wanted { all, newOnes, newSize };
    std::optional<SFtpFileAttr> fetchAttributes(const Target& target, bool followLinks, const SocketParams& io,
                                                LogBase& log, Wanted wanted = Wanted::all);
    int64_t getFileSize(const Target& target, bool followLinks, const SocketParams& io, LogBase& log);  // -1: unknown
    // Sets those that the record's flags name.
    [[nodiscard]] bool setAttributes(const Target& target, const SFtpFileAttr& attributes, TextView name,
                                     const SocketParams& io, LogBase& log);
    [[nodiscard]] bool setLastModifiedTime(const Target& target, const QuarvelSysTime& time, const SocketParams& io,
                                           LogBase& log);
    // What an open or a change of attributes tells of a local file: its times and, from version 5 on, its bits.
    [[nodiscard]] bool getLocalAttributes(TextView localPath, SFtpFileAttr& out, LogBase& log) const;
    void clearCache();  // whoever changes a remote file calls it; for any thread

    // Open files and directories

    // One that is open, by the text of its handle.
    struct OpenHandle {
        XString directory;  // what OpenDir has opened; else empty
        bool eof = false, lastOpFailed = false;
        uint32_t lastNumBytes = 0;
        int64_t nextReadIdx = 0, writePosition = 0;  // where the next read or write goes on; 0: unknown to a write
    };
    using OpenHandles = std::map<std::string, OpenHandle, std::less<>>;
    Guarded<OpenHandles> handles;

    struct Opening {
        XString path;                 // where it was found at last, once it is open
        XString access, disposition;  // "readOnly", "writeOnly", "readWrite"; "openExisting", "createTruncate" …
        const XString* localFile = nullptr;  // whose times the new one gets
        bool mayBeAtHome = true;
    };
    // Gives the text of the handle. What is not there is tried once more below the home directory; so is a new file
    // right below "/" that is denied, since programs mean their home by it.
    [[nodiscard]] bool sftpOpenFile(Opening& opening, XString& handle, const SocketParams& io, LogBase& log);
    // For OPEN and OPENDIR: the handle of their answer.
    [[nodiscard]] bool askForHandle(SftpMessage type, TextView name, const Fields& fields, XString& handle,
                                    const SocketParams& io, LogBase& log);
    [[nodiscard]] bool sftpCloseHandle(const XString& handle, const SocketParams& io, LogBase& log);
    // The same without a wait for the answer, after a call that was stopped or got none.
    void releaseHandle(const XString& handle);

    // Names (SftpPaths.cpp)

    [[nodiscard]] bool createDir(const XString& path, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool removeDir(const XString& path, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool removeFile(const XString& path, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool rename(const XString& oldPath, const XString& newPath, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool symLink(const XString& oldPath, const XString& newPath, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool hardLink(const XString& oldPath, const XString& newPath, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool fsync(const XString& handle, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool readLink(const XString& path, XString& out, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool realPath(const XString& originalPath, const XString& composePath, XString& out,
                                const SocketParams& io, LogBase& log);
    [[nodiscard]] bool openDir(const XString& path, XString& handle, const SocketParams& io, LogBase& log);
    // Appends what openDir has opened.
    [[nodiscard]] bool readDir(const XString& handle, const SftpNameFilter& filter, std::vector<SftpEntry>& out,
                               const SocketParams& io, LogBase& log);

    // For pipelines of many requests
    SftpPackets& packets() { return m_packets; }

private:
    struct CachedAttributes {
        std::string path;
        SFtpFileAttr attributes;
    };
    void readExtensions(ByteReader in, LogBase& log);
    bool askForName(SftpMessage type, TextView name, const Fields& fields, XString& out, const SocketParams& io,
                    LogBase& log);
    bool isNewBelowRoot(const XString& path, const XString& disposition, const SocketParams& io);
    bool sendOpenRequest(Opening& opening, XString& handle, const SocketParams& io, LogBase& log);

    SftpPackets m_packets;
    const Server m_server;
    int m_version = 3;
    std::vector<Extension> m_extensions;
    std::atomic<bool> m_isMainframe{false};
    bool m_opensWithoutAttributes = false;  // since the server refused an open for them
    Guarded<std::deque<CachedAttributes>> m_cache;
};

}  // namespace quarvel
