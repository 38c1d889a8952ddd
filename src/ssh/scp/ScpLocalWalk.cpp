#include "io/FileDataSource.h"
#include "io/FileList.h"
#include "io/FileSys.h"
#include "ssh/scp/ScpTrees.h"

namespace quarvel {

class ScpTrees::LocalWalk {
public:
    LocalWalk(ScpTrees& trees, int mode, const Files& remote)
        : m_settings(trees.m_settings),
          m_io(trees.m_io),
          m_log(trees.m_log),
          m_rule(syncRuleOf(uploadModes, mode, {.newer = true})),
          m_remote(remote) {}

    ScpTalk* talk = nullptr;  // to send
    Cost* cost = nullptr;     // to measure

    bool run(const XString& root, bool recurse) {
        if (!open(root, "")) return fail(m_log, "Failed to open local root directory");
        while (!m_folders.empty()) {
            if (m_io.monitor() && m_io.monitor()->abortCheck(m_log))
                return fail(m_log, "Aborted by application callback");
            Folder& folder = *m_folders.back();
            if (!folder.find.findNext()) {
                if (!leave()) return false;
                continue;
            }
            const std::string name(folder.find.name());
            const platform::FileStatus status = folder.find.status();
            if (status.isDirectory()) {
                // A link would lead elsewhere, or round and round.
                if (!recurse || status.isLink() || m_settings.patterns.skipDirectory(name)) continue;
                if (!enter(folder, name, status)) return false;
            } else if (status.isRegular() && !m_settings.patterns.skipFile(name)) {
                if (!takeFile(folder, name, status)) return false;
            }
        }
        return !talk || talk->waitForReady();  // the word on the root's end
    }

private:
    struct Folder {
        std::string local, path;  // of the directory, and what is below the root; both end in "/"
        _qvFindFile find;
    };

    bool open(const XString& local, const std::string& path) {
        auto folder = std::make_unique<Folder>();
        folder->local = local.view();
        if (!folder->local.ends_with('/')) folder->local += '/';
        folder->path = path;
        if (!folder->find.openDirAll(local, m_log)) return false;
        m_folders.push_back(std::move(folder));
        return true;
    }
    void tell(const char* what, const std::string& path) const {
        if (m_io.monitor() && talk) m_io.monitor()->progressInfo(what, path.c_str());
    }

    bool enter(const Folder& folder, const std::string& name, const platform::FileStatus& status) {
        ScpFileInfo info;
        info.kind = ScpFileInfo::directory;
        info.permissions = status.mode;
        info.filename = XString(name);
        const std::string local = folder.local + name;
        if (!info.hasSendableName()) return leaveOut(local);
        if (cost) ++cost->directories;
        if (talk) {
            tell("scp-localdir-entered", local);
            if (!talk->waitForReady() || !talk->sendLine(info.line())) return failAt(local);
            if (m_io.monitor()) m_io.monitor()->consumeProgressNoAbort(100, m_log);
        }
        if (open(XString(local), folder.path + name + '/')) return true;
        m_log.LogError("Failed to open directory");
        return failAt(local);
    }

    bool leave() {
        if (talk) {
            ScpFileInfo end;
            end.kind = ScpFileInfo::endOfDirectory;
            if (!talk->waitForReady() || !talk->sendLine(end.line())) return failAt(m_folders.back()->local);
            if (m_folders.size() > 1) tell("scp-localdir-leaving", m_folders.back()->local);
        }
        m_folders.pop_back();
        return true;
    }

    bool takeFile(const Folder& folder, const std::string& name, const platform::FileStatus& status) {
        const std::string local = folder.local + name, path = folder.path + name;
        const auto there = m_remote.find(path);
        if (!m_rule.takes({int64_t(status.size), status.modified}, there == m_remote.end() ? nullptr : &there->second))
            return true;
        if (cost) cost->bytes += status.size;
        if (!talk) return true;
        _qvFileDataSource source;
        ScpFileInfo info;
        if (!openForScp(local, XString(name), m_settings.permissions, source, info, m_log)) return leaveOut(local);
        if (!talk->sendFile(info, source)) {
            m_log.LogError("The remote file may be cut now. Modes 4 and 5 upload it again.");
            tell("scp-localfile-upload-failed", local);
            return failAt(local);
        }
        m_settings.done(path);
        tell("scp-localfile-uploaded", local);
        return true;
    }

    bool leaveOut(const std::string& local) {
        if (!talk) return true;
        m_log.LogError("Unable to open local file..");
        m_log.LogData("localPath", local);
        tell("scp-localfile-cannot-open", local);
        return true;
    }
    bool failAt(const std::string& local) {
        m_log.LogData("curLocalPath", local);
        return false;
    }

    const Settings& m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
    const SyncRule m_rule;
    const Files& m_remote;
    std::vector<std::unique_ptr<Folder>> m_folders;
};

bool openForScp(TextView path, const XString& name, std::optional<uint32_t> permissions, _qvFileDataSource& source,
                ScpFileInfo& out, LogBase& log) {
    const LogContextExitor context(log, "openLocalFile");
    out = {};
    out.filename = name;
    if (!out.hasSendableName()) return fail(log, "A name with a line end cannot be sent.");
    if (!source.openDataSourceFile(path, log)) return false;
    const int64_t size = source.getFileSize64(&log);
    FileTime64 created, accessed, modified;
    if (size < 0 || !source.getFileTimes(created, accessed, modified)) return false;
    out.size = uint64_t(size);
    out.hasTimes = true;
    out.lastModTime = modified.unixSeconds;
    out.lastAccessTime = accessed.unixSeconds;
    out.permissions = permissions.value_or(uint32_t(source.getFileMode())) & 0777;
    return true;
}

bool ScpTrees::measureLocal(const XString& localRoot, int mode, bool recurse, const Files& remote, Cost& cost) {
    const LogContextExitor context(m_log, "measureLocal");
    LocalWalk walk(*this, mode, remote);
    walk.cost = &cost;
    return walk.run(localRoot, recurse);
}

bool ScpTrees::upload(ScpTalk& talk, const XString& localRoot, int mode, bool recurse, const Files& remote) {
    const LogContextExitor context(m_log, "uploadTree");
    LocalWalk walk(*this, mode, remote);
    walk.talk = &talk;
    return walk.run(localRoot, recurse);
}

}  // namespace quarvel
