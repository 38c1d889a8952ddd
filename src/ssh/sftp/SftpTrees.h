#pragma once

#include "core/FileMatchingSpec.h"
#include "ssh/sftp/SftpTransfers.h"

namespace quarvel {

// Makes a tree on one side follow one on the other. The first file that fails ends it; the log names that one alone.
class SftpTrees {
public:
    struct Settings {
        FileMatchingSpec patterns;  // parsed
        bool ignoresLocalOpenFailures = false;
        SftpTransfers::Settings transfers;
        // Gets each path that was moved, made or deleted, from the remote root on.
        std::function<void(TextView path)> done;
    };
    SftpTrees(SftpSession& session, const Settings& settings, const SocketParams& io, LogBase& log)
        : m_session(session), m_settings(settings), m_io(io), m_log(log) {}

    // The modes are numbers that applications know; the source has them.
    [[nodiscard]] bool syncTreeDownload(const XString& remoteRoot, const XString& localRoot, int mode, bool recurse);
    [[nodiscard]] bool syncTreeUpload(const XString& localRoot, const XString& remoteRoot, int mode, bool recurse);

private:
    class Download;
    class Upload;

    SftpSession& m_session;
    const Settings& m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
};

}  // namespace quarvel
