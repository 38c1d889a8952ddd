#include "ftp/trees/FtpTreeUpload.h"

#include "core/TentativeLog.h"
#include "io/FileList.h"
#include "io/SyncRule.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

constexpr const char* notAll = "Not all files transferred";

// A listing often leaves out the seconds, or the time of day. Our time is cut to the same before the two are compared.
int64_t cutToPrecision(int64_t ours, const FileTime64& listed) {
    QuarvelSysTime theirs, local;
    listed.toSystemTime(theirs);
    theirs.toLocalTime();
    if (!listed.m_fromUnknownTimezone || theirs.second) return ours;
    FileTime64(ours).toSystemTime(local);
    local.toLocalTime();
    local.second = 0;
    if (listed.m_isDayOnly) local.hour = local.minute = 0;
    return local.getUnixTime64();
}

struct LocalFolder {
    std::vector<std::pair<std::string, platform::FileStatus>> files;
    std::vector<std::string> folders;
};

// In the order of their names. Links to directories, devices and FIFOs are left out.
bool listLocal(const FtpWalk& walk, const std::string& path, LocalFolder& out) {
    _qvFindFile found;
    if (!found.openDirAll(path, walk.log)) return false;
    while (found.findNext()) {
        if (found.isDirectory()) {
            if (!found.isLink() && !walk.patterns.skipDirectory(found.name())) out.folders.emplace_back(found.name());
        } else if (found.status().isRegular() && !walk.patterns.skipFile(found.name())) {
            out.files.emplace_back(found.name(), found.status());
        }
    }
    return true;
}

class Upload {
public:
    Upload(const FtpWalk& walk, const FtpTreeUpload& how, const SyncRule& rule)
        : m_walk(walk), m_how(how), m_rule(rule) {}

    bool run(const std::string& root) {
        StringBuffer base;
        if (!m_walk.engine.pwd(base, m_walk.io, m_walk.log)) return false;
        base.replaceChar('\\', '/');
        m_base = m_current = base.getString();
        m_walk.log.LogData("initialCurrentRemoteDir", m_base);
        m_usesRelativePaths = m_walk.engine.state.read([](auto& all) { return all.greeting.contains("WS_FTP"); });
        if (m_usesRelativePaths) m_walk.log.LogInfo("Detected WS_FTP server, using relative paths..");
        bool success = uploadFolder(root, m_base, 0);
        if (success && m_isIncomplete) {
            m_walk.endIncomplete();
            success = fail(m_walk.log, notAll);
        }
        LogNull quiet;  // which knows nothing of an abort
        const FtpReplyKeeper keeper(m_walk.engine);
        if (!m_usesRelativePaths && m_walk.engine.isConnected() && !m_how.plan &&
            !m_walk.engine.changeRemoteDir(m_base, SocketParams(), quiet))
            m_walk.log.LogInfo("Failed to return to the remote directory where this began.");
        return success;
    }

private:
    static std::string below(const std::string& folder, const std::string& name) {
        return folder + (folder.ends_with('/') ? "" : "/") + name;
    }
    // The path from a folder to one in it; nothing for another, or from one that nobody knows.
    static std::string_view pathInside(std::string_view folder, std::string_view path) {
        if (folder.empty() || !path.starts_with(folder)) return {};
        path.remove_prefix(folder.size());
        if (!folder.ends_with('/') && !path.starts_with('/')) return {};
        while (path.starts_with('/')) path.remove_prefix(1);
        return path;
    }

    bool changeTo(const std::string& remote) {
        if (remote == m_current) return true;
        std::string_view path = remote;
        if (m_usesRelativePaths) {
            path = pathInside(m_current, remote);
            if (path.empty()) {
                if (!m_walk.engine.changeRemoteDir(m_base, m_walk.io, m_walk.log)) return failedDir(m_base, "1");
                m_current = m_base;
                path = pathInside(m_base, remote);
            }
        }
        if (!path.empty() && !m_walk.engine.changeRemoteDir(path, m_walk.io, m_walk.log)) return failedDir(remote, "2");
        m_current = remote;
        return true;
    }
    bool failedDir(const std::string& remote, const char* number) {
        m_current.clear();
        m_walk.log.LogError(std::string("ChangeRemoteDir failed (") + number + ")");
        m_walk.log.LogData("dir", remote);
        return false;
    }

    // The walk goes on without it, and fails in the end.
    bool leaveOut(const char* why, const std::string& local) {
        m_walk.log.LogError(why);
        m_walk.log.LogDataQpStr("localFilepath", local);
        return m_isIncomplete = true;
    }
    bool leaveOutRefused(const char* why, const std::string& local) {
        if (!m_walk.engine.isConnected() || m_walk.isAborted()) return false;
        m_walk.leaveOut();
        return leaveOut(why, local);
    }
    // The way to a folder in the current one: from others, the server finds it by the name that it has there alone.
    std::string remoteFolder(const std::string& remote, const std::string& name) const {
        const auto& names = m_walk.engine.listedNames();
        const auto listed = names.find(name);
        return below(remote, m_how.plan || listed == names.end() ? name : listed->second);
    }
    // The listing joins accents. What has them parted in both trees is the same, and a joined name beside it means
    // another file.
    void partAccents(const std::string& name, FtpListing& there) const {
        auto& names = m_walk.engine.listedNames();
        const auto listed = names.empty() ? names.end() : names.find(withJoinedAccents(name).view());
        if (listed == names.end() || listed->second != name) return;
        if (qvFileInfo* const entry = there.at(there.findEntryIndex(listed->first))) entry->path.setString(name);
        names.erase(listed);
    }
    bool isSendable(const std::string& local, const std::string& name) {
        if (m_how.plan || name.find_first_of("\r\n") == std::string::npos) return true;
        leaveOut("Left out, since its name has a line end in it.", local);
        return false;
    }

    // One that is there already refuses; one that is really missing fails when it is entered.
    bool make(const std::string& remote) {
        if (m_how.plan) return writeStep("d,", remote);
        const std::string_view path = m_usesRelativePaths ? pathInside(m_current, remote) : remote;
        if (path.empty()) {
            m_walk.log.LogData("dir", remote);
            return fail(m_walk.log, "----- CANNOT create remote dir -----");
        }
        const SilentLog silence(m_walk.log);
        std::ignore = m_walk.engine.createRemoteDir(path, m_walk.io, m_walk.log);
        return m_walk.engine.isConnected();
    }

    // A line of a plan. One that cannot stand on a line is left out.
    bool writeStep(const char* step, const std::string& rest) {
        if (rest.find_first_of("\r\n") == std::string::npos) return m_how.plan->append3(step, rest, "\r\n");
        m_walk.log.LogInfo("Left out of the plan, since the path has a line end in it.");
        m_walk.log.LogDataQpStr("path", rest);
        return true;
    }

    // The files first, then the subdirectories are made, and then entered from the last to the first.
    bool uploadFolder(const std::string& local, const std::string& remote, int depth) {
        if (m_walk.isAborted()) return false;
        if (depth > FtpWalk::deepest) return fail(m_walk.log, "The local tree is too deep.");
        if (m_walk.isVetoed(&ProgressEvent::UploadDirCheck, m_how.plan ? local : remote)) return true;
        if (m_how.plan ? !writeStep("c,", remote) : !changeTo(remote))
            return leaveOutRefused("The server refuses the folder.", local);
        LocalFolder here;
        if (!listLocal(m_walk, local, here)) {
            m_walk.log.LogInfo("Left out, since it cannot be read.");
            m_walk.log.LogData("localDir", local);
            m_isIncomplete |= !m_how.plan;
            return true;
        }
        std::erase_if(here.files, [&](const auto& file) { return !isSendable(below(local, file.first), file.first); });
        std::erase_if(here.folders, [&](const std::string& name) { return !isSendable(below(local, name), name); });
        FtpListing there;
        const auto hasAccents = [](const std::string& name) { return !StringBuffer(name).is7bit(); };
        const bool needsNames = !here.files.empty() || std::ranges::any_of(here.folders, hasAccents);
        if (!m_rule.all && !m_how.plan && needsNames && !m_walk.list(there)) {
            // A directory that can't be read may take files all the same.
            if (!m_walk.engine.wasListingDenied()) return false;
            there.clear();
        }
        if (!m_how.plan) {
            for (const auto& [name, status] : here.files) partAccents(name, there);
            for (const std::string& name : here.folders) partAccents(name, there);
        }
        for (const auto& [name, status] : here.files)
            if (!syncFile(below(local, name), name, status, there)) return false;
        if (!m_how.recurse) return true;
        std::erase_if(here.folders, [&](const std::string& name) {
            return m_walk.isVetoed(&ProgressEvent::UploadDirCheck,
                                   m_how.plan ? below(local, name) : below(remote, name));
        });
        std::vector<std::string> remotes;
        for (const std::string& name : here.folders)
            if (!make(remotes.emplace_back(remoteFolder(remote, name)))) return false;
        for (size_t i = here.folders.size(); i-- > 0;)
            if (!uploadFolder(below(local, here.folders[i]), remotes[i], depth + 1)) return false;
        return true;
    }

    bool isWanted(const std::string& local, const std::string& name, const platform::FileStatus& status,
                  const FtpListing& there) {
        if (m_rule.all) return true;
        const qvFileInfo* const remote = there.at(there.findFileEntry(name, true));
        SyncRule::File source{int64_t(status.size), status.modified}, target;
        if (!remote) return m_rule.takes(source, nullptr);
        const int64_t exactly = source.lastModified;
        source.lastModified = cutToPrecision(exactly, remote->lastModified);
        target = {int64_t(remote->size), remote->lastModified.unixSeconds};
        const bool isDated = target.lastModified != 0;  // else nobody knows, so ours is not newer
        SyncRule rule = m_rule;
        if (!isDated || source.lastModified < m_walk.oldest) rule.newer = false;
        if (rule.takes(source, &target)) return true;
        if (rule.newer && source.lastModified == target.lastModified &&
            isOlderBySeconds(name, remote->lastModified, exactly, source.size == target.size))
            return true;
        // By a clock that is behind ours, what has just broken off looks older than its source.
        if (remote->lastModified.m_fromUnknownTimezone) target.lastModified += 24 * 60 * 60;
        return isDated && isCut(name, target, local, source);
    }
    // A listing that ends at the minute hides what has changed here since the last upload, within the same one.
    bool isOlderBySeconds(const std::string& name, const FileTime64& listed, int64_t ours, bool isSameSize) {
        const int64_t hidden = ours - listed.unixSeconds, age = platform::unixTimeMs() / 1000 - listed.unixSeconds;
        if (hidden == 0 || listed.m_isDayOnly || !m_walk.engine.server().mdtm) return false;
        // Mostly, the same size means the same file. Whoever sends thousands as soon as they are written must not wait
        // for an answer about each, day after day.
        if (isSameSize && age > 2 * 60 * 60) return false;
        TentativeLog log(m_walk.log);
        QuarvelSysTime theirs;
        m_walk.io.initFlags();
        if (!m_walk.engine.getMdtm(name, theirs, m_walk.io, log)) return (m_isStopped = mustStop()) && log.failed();
        // Some answer in their local time, which is half an hour off in India.
        return theirs.minute % 30 == listed.unixSeconds / 60 % 30 && theirs.second < hidden;
    }
    bool mustStop() const { return !m_walk.engine.isConnected() || m_walk.isAborted() || m_walk.io.hasAnyError(); }
    bool isCut(const std::string& name, const SyncRule::File& there, const std::string& local,
               const SyncRule::File& here) {
        TentativeLog log(m_walk.log);
        // FTP has no way to stop before the end that all servers survive: who asks for the beginning gets all.
        const bool isSmall = there.size <= 32 << 20;
        const auto readEnd = [&](int64_t start, int64_t, _qvOutput& out) {
            m_walk.io.initFlags();
            if (m_walk.engine.downloadEnd(name, start, there.size, out, m_walk.io, log)) return true;
            m_isStopped = mustStop();
            return false;
        };
        return brokeOff(local, here, there, readEnd, log, isSmall) || (m_isStopped && log.failed());
    }

    // What changed here while it was sent looks older than the file there: the next run would not send it. So that one
    // is dated to the minute before the change, and no further, since others may look for what is new there.
    void dateBack(const std::string& local, const std::string& name, const platform::FileStatus& before) {
        platform::FileStatus now;
        if (!platform::getStatus(platform::Path(local), now)) return;
        if (now.modified == before.modified && now.size == before.size) return;
        const FtpReplyKeeper keeper(m_walk.engine);
        LogNull quiet;
        QuarvelSysTime time;  // of the upload, in the zone in which the server also takes dates
        if (!m_walk.engine.getMdtm(name, time, m_walk.io, quiet)) return;
        time.addSeconds(now.modified - platform::unixTimeMs() / 1000 - 60);
        std::ignore = m_walk.engine.setRemoteFileDateTime(time, name, m_walk.io, quiet);
    }

    bool syncFile(const std::string& local, const std::string& name, const platform::FileStatus& status,
                  const FtpListing& there) {
        if (m_walk.isAborted()) return false;
        if (m_how.plan) {
            const auto withCommas = [](std::string text) {
                for (size_t at = 0; (at = text.find(',', at)) != std::string::npos; at += 2) text.insert(at, 1, '\\');
                return text;
            };
            return m_walk.isVetoed(&ProgressEvent::UploadFileBegin, withCommas(local)) ||
                   writeStep("p,", withCommas(local) + "," + withCommas(name));
        }
        if (!isWanted(local, name, status, there)) {
            if (m_isStopped) return false;
            if (m_walk.io.monitor()) m_walk.io.monitor()->consumeProgressNoAbort(int64_t(status.size), m_walk.log);
            return true;
        }
        if (m_walk.isVetoed(&ProgressEvent::UploadFileBegin, local)) return true;
        if (m_how.preview) {
            m_how.preview->appendUtf8(local + "\r\n");
            m_walk.listener.UploadFileEnd(local.c_str(), 0);
            return true;
        }
        const uint64_t before = m_walk.engine.bytesSent;
        _qvFtp2::Upload upload;
        const bool success = m_walk.uploadFile(name, local, upload), isTaken = upload.finalStatus / 100 == 2;
        if (isTaken) dateBack(local, name, status);
        if (success) {
            m_walk.done(local.substr(m_how.localRoot.getSizeUtf8()));
            m_walk.listener.UploadFileEnd(local.c_str(), m_walk.engine.bytesSent - before);
            return true;
        }
        if (upload.skip)
            return leaveOutRefused(isTaken ? "The file was cut again." : "The server refuses the file.", local);
        m_walk.log.LogData("localFilepath", local);
        return false;
    }

    const FtpWalk& m_walk;
    const FtpTreeUpload& m_how;
    const SyncRule m_rule;
    std::string m_base, m_current;  // where the session stands; empty when nobody knows
    bool m_usesRelativePaths = false;
    bool m_isIncomplete = false;
    bool m_isStopped = false;  // while a file was compared
};

}  // namespace

bool uploadFtpTree(const FtpWalk& walk, const FtpTreeUpload& upload) {
    LogContextExitor context(walk.log, "putTree2");
    LogBase& log = walk.log;
    FtpTreeUpload how = upload;
    how.localRoot.trim2();
    log.LogDataX("localRootDir", how.localRoot);
    const SyncMode* const mode = how.plan ? nullptr : findSyncMode(uploadModes, how.mode);
    const SyncRule rule = mode ? mode->rule : SyncRule{.all = true};
    if (mode) log.LogInfo(mode->description);
    if (rule.otherSize && !walk.engine.settings.binary) {
        log.LogInfo("Warning: The current transfer mode is ASCII.");
        log.LogInfo(
            "Synchronized files may still be different in size because of possible line-ending changes caused by this "
            "transfer mode.");
    }
    platform::FileStatus status;
    if (how.localRoot.isEmpty() || !platform::getStatus(platform::Path(how.localRoot.view()), status) ||
        !status.isDirectory()) {
        log.LogError("Directory not accessible. Check to make sure the local directory exists.");
        log.LogBracketed("dir", how.localRoot);
        return false;
    }
    // As it was found: its name may have a "\" in it.
    how.localRoot.setFromUtf8(platform::Path(how.localRoot.view()).text());
    if (!how.localRoot.view().ends_with('/')) how.localRoot.appendUtf8("/");
    if (how.measuresFirst && walk.io.monitor()) {
        TreeSize size;
        uint32_t lastNoop = ProgressMonitor::clock();
        const auto staysConnected = [&](LogBase& treeLog) {
            const uint32_t now = ProgressMonitor::clock();
            if (now - lastNoop < 60000) return true;
            lastNoop = now;
            return walk.engine.noop(walk.io, treeLog);
        };
        if (treeSize(how.localRoot, how.recurse, walk.patterns, size, walk.io.monitor(), log, staysConnected))
            walk.io.monitor()->progressReset(int64_t(size.totalBytes));
        else if (walk.isAborted())
            return fail(log, "Aborted by application");
        else
            log.LogInfo("Failed to get summed size of directory tree.");
    }
    if (!Upload(walk, how, rule).run(how.localRoot.getUtf8())) return false;
    if (walk.io.monitor()) walk.io.monitor()->consumeRemaining(log);
    return true;
}

}  // namespace quarvel
