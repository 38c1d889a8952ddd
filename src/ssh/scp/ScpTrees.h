#pragma once

#include <functional>
#include <map>
#include <optional>

#include "core/FileMatchingSpec.h"
#include "ssh/scp/ScpTalk.h"

namespace quarvel {

class _qvFileDataSource;

// Whole trees by SCP: the sender walks, and the taker chooses.
class ScpTrees {
public:
    struct Settings {
        FileMatchingSpec patterns;                // parsed
        std::optional<uint32_t> permissions;      // of sent files, in place of their own
        std::function<void(TextView path)> done;  // gets the path below the root of each file that was moved
    };
    // What a walk has before it: as progress counts it, a directory is worth 100 bytes.
    struct Cost {
        uint64_t bytes = 0;
        uint32_t directories = 0;
        int64_t total() const { return int64_t(bytes + 100 * uint64_t(directories)); }
    };
    using Files = std::map<std::string, SyncRule::File, std::less<>>;  // by their paths below the root

    ScpTrees(const Settings& settings, const SocketParams& io, LogBase& log)
        : m_settings(settings), m_io(io), m_log(log) {}

    // The remote side sends its tree. It is measured, listed or taken; only what is taken changes anything here.
    [[nodiscard]] bool measureRemote(ScpTalk& talk, const XString& localRoot, int mode, bool recurse, Cost& cost);
    [[nodiscard]] bool listRemote(ScpTalk& talk, bool recurse, Files& files);
    [[nodiscard]] bool download(ScpTalk& talk, const XString& localRoot, int mode, bool recurse);

    // We send ours, less what the remote side has; its files are needed but for mode 0.
    [[nodiscard]] bool measureLocal(const XString& localRoot, int mode, bool recurse, const Files& remote, Cost& cost);
    [[nodiscard]] bool upload(ScpTalk& talk, const XString& localRoot, int mode, bool recurse, const Files& remote);

private:
    class RemoteWalk;
    class LocalWalk;

    const Settings& m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
};

// A local file, open to be sent under this name. False when it cannot be read.
[[nodiscard]] bool openForScp(TextView path, const XString& name, std::optional<uint32_t> permissions,
                              _qvFileDataSource& source, ScpFileInfo& out, LogBase& log);
// The content of a file that was accepted, in place of a local file once it is whole.
ScpTalk::Heard receiveScpFile(ScpTalk& talk, const ScpFileInfo& info, TextView path, LogBase& log);

}  // namespace quarvel
