#pragma once

#include "core/FileMatchingSpec.h"
#include "ftp/Ftp2Engine.h"

namespace quarvel {

// What a walk through many files is given: the session, which stands in the directory where the walk begins, the
// choices, and who hears of it.
struct FtpWalk {
    _qvFtp2& engine;
    const SocketParams& io;
    LogBase& log;
    ProgressEvent& listener;

    FileMatchingSpec patterns = {};  // parsed
    int64_t oldest = INT64_MIN;      // Unix seconds
    // Gets each file that was moved or deleted, from the root on.
    std::function<void(TextView path)> done = [](TextView) {};

    // A listing of its own for each directory: transfers and probes fetch others meanwhile. All entries are known to be
    // directories or not.
    [[nodiscard]] bool list(FtpListing& entries) const;
    // The same, where a link to a directory is surely no directory: nothing may be deleted behind it.
    [[nodiscard]] bool listForDeletion(FtpListing& entries) const;
    // Into a directory and back. What is there before comes from enter.
    [[nodiscard]] bool enter(TextView name, StringBuffer& before) const;
    [[nodiscard]] bool leave(const StringBuffer& before) const;
    // After a failure or an abort: the session goes on where the application left it.
    void returnTo(const StringBuffer& before) const;
    // Something is left out, and the walk goes on: what the server said to it is the reason of the failure in the end.
    void leaveOut() const { engine.getLastReply(refusal); }
    void endIncomplete() const {
        if (!refusal.isEmpty()) engine.setLastReply(refusal);
    }
    bool isAborted() const { return io.queryAbort(log); }
    bool isVetoed(void (ProgressEvent::*check)(const char*, bool&), const std::string& path) const {
        bool skip = false;
        (listener.*check)(path.c_str(), skip);
        return skip;
    }
    // Also a second time, where the connection broke.
    [[nodiscard]] bool uploadFile(const std::string& remoteName, const std::string& localPath,
                                  _qvFtp2::Upload& upload) const;

    // Deeper than any tree that people have: a server that lists a directory in itself has no end.
    static constexpr int deepest = 200;

    mutable StringBuffer refusal = {};  // to what was left out last
};

// While it is there, the application's last reply stays: clearing up must not hide why something failed.
class FtpReplyKeeper final {
public:
    explicit FtpReplyKeeper(_qvFtp2& engine) : m_engine(engine) { engine.getLastReply(m_reply); }
    ~FtpReplyKeeper() { m_engine.setLastReply(m_reply); }
    FtpReplyKeeper(const FtpReplyKeeper&) = delete;
    FtpReplyKeeper& operator=(const FtpReplyKeeper&) = delete;

private:
    _qvFtp2& m_engine;
    StringBuffer m_reply;
};

// The name leads nowhere but into the directory that it stands in.
bool isPlainFtpName(const StringBuffer& name);

}  // namespace quarvel
