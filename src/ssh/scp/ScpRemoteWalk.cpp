/*
 * Walks a tree that a remote scp program sends and decides, item by item, what becomes of it here:
 * its sizes are added up, its files are listed, or it is written below a local root. One loop
 * hears the next item and hands it to the step for a directory's beginning, a directory's end or a
 * file, which also answers the sender. A stack of open directories gives the current path; when it
 * empties again, or a file comes with none open, the tree is complete. Measuring and fetching make
 * the same choices, so that the total fits what a fetch takes.
 */
#include "io/EnsureDir.h"
#include "io/FileInfo.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "io/HandleOutput.h"
#include "ssh/scp/ScpTrees.h"

namespace quarvel {

class ScpTrees::RemoteWalk {
public:
    // The root path, the talk and the settings are kept by reference and must outlive the walk.
    RemoteWalk(ScpTrees& trees, ScpTalk& talk, const XString& localRoot, int mode, bool recurse)
        : m_settings(trees.m_settings),
          m_io(trees.m_io),
          m_log(trees.m_log),
          m_talk(talk),
          m_localRoot(localRoot),
          m_rule(syncRuleOf(downloadModes, mode, {.newer = true})),
          m_recurse(recurse) {}

    // Set this before run. Measuring needs cost and listing needs files, as takeFile uses them
    // without asking whether they are there.
    enum Purpose { measure, list, fetch } purpose = fetch;
    Cost* cost = nullptr;    // to measure
    Files* files = nullptr;  // to list

    bool run() {
        if (!m_talk.accept()) return false;
        while (true) {
            if (m_io.monitor() && m_io.monitor()->abortCheck(m_log))
                return fail(m_log, "Aborted by application callback");
            ScpFileInfo info;
            switch (m_talk.receiveFileInfo(info)) {
                case ScpTalk::Heard::failed:
                    return false;
                case ScpTalk::Heard::end:
                    return fail(m_log, "The remote side has ended too early.");
                // The sender goes on after a warning without waiting, so an answer here would be
                // taken for the answer to the next item.
                case ScpTalk::Heard::warning:
                    m_hasWarnings = true;
                    continue;
                case ScpTalk::Heard::item:
                    break;
            }
            const bool goesOn = info.kind == ScpFileInfo::endOfDirectory ? leave()
                                : info.kind == ScpFileInfo::directory    ? enter(info)
                                                                         : takeFile(info);
            if (!goesOn) return false;
            // Without this the loop would wait for another item after the root and report that the
            // remote side ended too early.
            if (m_rootIsDone) return isWhole();
        }
    }

private:
    // An open remote directory. The root's path is empty, so what lies in it has paths without a
    // leading "/".
    struct Folder {
        std::string path;                     // below the root, ending in "/"
        std::optional<uint32_t> permissions;  // to be set when all is in it
    };

    // A warning while files were fetched: something that should be here is not.
    bool isWhole() const { return !m_hasWarnings || purpose != fetch; }

    bool localPath(const std::string& path, XString& out) const {
        if (!path.empty()) return FileSys::combineInside(m_localRoot, path, out);
        out = m_localRoot;
        return true;
    }
    bool refuseAll(const char* reason) {
        m_log.LogError(reason);
        m_talk.abortRemainder();
        return false;
    }
    // One with a backslash would lie in another directory here. A listing makes nothing.
    bool cannotBeHere(const ScpFileInfo& info) const {
        if (purpose == list || info.hasPlainName()) return false;
        // Measuring leaves the same items out silently, so that a measured download does not log
        // them twice.
        if (purpose == fetch) {
            m_log.LogInfo("Left out, since its name leads out of its place.");
            m_log.LogDataX("remoteFilename", info.filename);
        }
        return true;
    }
    void tell(const char* what, const XString& path) const {
        if (m_io.monitor()) m_io.monitor()->progressInfo(what, path.getUtf8());
    }

    bool leave() {
        if (m_folders.empty()) return refuseAll("unexpected empty dir stack.");
        const Folder folder = std::move(m_folders.back());
        m_folders.pop_back();
        XString path;
        // Done on leaving, since a directory made read-only earlier could refuse the files still
        // to come. Permissions are present only if this walk created the directory; one that was
        // there before keeps its own.
        if (folder.permissions && localPath(folder.path, path)) FileSys::setReadOnlyFromMode(path, *folder.permissions);
        m_rootIsDone = m_folders.empty();
        return m_talk.accept();
    }

    bool enter(const ScpFileInfo& info) {
        const bool isRoot = m_folders.empty();
        // The root's own name, which may be ".", is no part of any path.
        if (!info.hasPlainName("/") && !(isRoot && (info.filename.isEmpty() || info.filename.view() == "."))) {
            m_log.LogDataX("remoteDir", info.filename);
            return refuseAll("The name of a remote directory leads out of its place.");
        }
        // Patterns choose among what is in the root.
        if (!isRoot && (!m_recurse || m_settings.patterns.skipDirectory(info.filename) || cannotBeHere(info)))
            return m_talk.refuse();
        Folder folder;
        // In the folder "a/", a directory "b" gets "a/b/". The root keeps the empty path.
        if (!isRoot) folder.path = m_folders.back().path + std::string(info.filename.view()) + '/';
        if (purpose != list && !makeFolder(info, folder)) return false;
        m_folders.push_back(std::move(folder));
        return m_talk.accept();
    }

    bool makeFolder(const ScpFileInfo& info, Folder& folder) {
        XString path;
        if (!localPath(folder.path, path)) return refuseAll("The name of a remote directory leads out of its place.");
        // What exists already costs nothing and leaves folder.permissions empty, so leave does not
        // touch it.
        if (FileSys::fileExists(path, nullptr, m_log)) return true;
        if (cost) ++cost->directories;
        // Nothing is made when measuring, so directories below a missing one are found missing and
        // counted too.
        if (purpose == measure) return true;
        if (!ensureDirUtf8(path, m_log)) {
            m_log.LogDataX("localDir", path);
            return refuseAll("Failed to create local directory.");
        }
        folder.permissions = info.permissions;
        tell("scp-localdir-created", path);
        // The same 100 that Cost::total counts for a directory, so that progress can reach the
        // measured total.
        if (m_io.monitor()) m_io.monitor()->consumeProgressNoAbort(100, m_log);
        return true;
    }

    bool takeFile(const ScpFileInfo& info) {
        const bool isRoot = m_folders.empty();
        // A file with no directory open is the whole tree. This is set before any answer, so that
        // the walk also ends when that file is refused.
        m_rootIsDone |= isRoot;
        const std::string path = (isRoot ? "" : m_folders.back().path) + std::string(info.filename.view());
        if (purpose == list) {
            files->insert_or_assign(path, info.toFile());
            // Refusing keeps the content from being sent: a listing needs only the announcement.
            return m_talk.refuse();
        }
        // A "/" in the name ends the whole walk, while a name that merely cannot exist here costs
        // just that file, below.
        if (!info.hasPlainName("/")) {
            m_log.LogDataX("remoteFilename", info.filename);
            return refuseAll("The name of a remote file leads out of its place.");
        }
        if (cannotBeHere(info)) return m_talk.refuse();
        XString local;
        if (!localPath(path, local)) return refuseAll("The name of a remote file leads out of its place.");
        if (m_settings.patterns.skipFile(info.filename) || !isWanted(info, local)) return m_talk.refuse();
        if (purpose == measure) {
            cost->bytes += info.size;
            return m_talk.refuse();
        }
        // For other files enter has made the directory already. It has to happen before accept,
        // because the content follows at once.
        if (isRoot && !ensureFileUtf8(local, m_log)) return refuseAll("Failed to create local directory.");
        if (!m_talk.accept()) return false;
        const ScpTalk::Heard heard = receiveScpFile(m_talk, info, local, m_log);
        if (heard == ScpTalk::Heard::failed) {
            m_log.LogDataX("localFilePath", local);
            // After a failure the rest of the content may still be under way, so the next item
            // could not be told from file data. The talk cannot go on.
            m_talk.abortRemainder();
            return false;
        }
        if (heard == ScpTalk::Heard::item) {
            m_settings.done(path);
            tell("scp-localfile-created", local);
        } else {
            // The content came to its end but is not whole. The walk continues with the next file,
            // and isWhole makes the fetch fail at the end.
            m_hasWarnings = true;
        }
        // The second answer for this file: the first let the content come, this one confirms it
        // and lets the sender go on.
        return m_talk.accept();
    }

    bool isWanted(const ScpFileInfo& info, const XString& local) const {
        qvFileInfo there;
        LogNull silent;
        // Only a file that surely does not exist is judged as missing. If its state cannot be read
        // for another reason, it is left alone.
        if (!there.loadFileInfoUtf8(local, silent)) return there.doesNotExist && m_rule.takes(info.toFile(), nullptr);
        const SyncRule::File target{int64_t(there.size), there.lastModified.unixSeconds};
        return m_rule.takes(info.toFile(), &target);
    }

    const Settings& m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
    ScpTalk& m_talk;
    const XString& m_localRoot;
    const SyncRule m_rule;
    const bool m_recurse;
    std::vector<Folder> m_folders;
    bool m_rootIsDone = false, m_hasWarnings = false;
};

// Writes through a replacement that is committed only after the sender's good final status. On a
// failure or a warning it returns without commit, so partial content does not take the file's
// place.
ScpTalk::Heard receiveScpFile(ScpTalk& talk, const ScpFileInfo& info, TextView path, LogBase& log) {
    FileReplacement replacement;
    if (!replacement.begin(path, log)) {
        log.LogError("Failed to open local file.");
        return ScpTalk::Heard::failed;
    }
    HandleOutput output(replacement.handle());
    output.progressByCount = true;
    const ScpTalk::Heard heard = talk.receiveFileData(info, output);
    if (heard != ScpTalk::Heard::item) return heard;
    platform::FileStatus status;
    status.mode = info.permissions;
    FileTime64 now;
    now.setFromCurrentTime();
    // Without a times line from the sender, the file counts as modified and accessed now.
    status.modified = info.hasTimes ? info.lastModTime : now.unixSeconds;
    status.accessed = info.hasTimes ? info.lastAccessTime : now.unixSeconds;
    replacement.keep(status);
    return replacement.commit(log) ? heard : ScpTalk::Heard::failed;
}

// Adds to cost without clearing it first. The files are refused once their sizes are known, so no
// content is transferred.
bool ScpTrees::measureRemote(ScpTalk& talk, const XString& localRoot, int mode, bool recurse, Cost& cost) {
    const LogContextExitor context(m_log, "measureRemote");
    RemoteWalk walk(*this, talk, localRoot, mode, recurse);
    walk.purpose = RemoteWalk::measure;
    walk.cost = &cost;
    return walk.run();
}

bool ScpTrees::listRemote(ScpTalk& talk, bool recurse, Files& files) {
    const LogContextExitor context(m_log, "listRemote");
    const XString nowhere;
    // The empty root and mode 0 have no effect: a listing returns before it forms a local path or
    // asks the rule.
    RemoteWalk walk(*this, talk, nowhere, 0, recurse);
    walk.purpose = RemoteWalk::list;
    walk.files = &files;
    return walk.run();
}

bool ScpTrees::download(ScpTalk& talk, const XString& localRoot, int mode, bool recurse) {
    const LogContextExitor context(m_log, "downloadTree");
    return RemoteWalk(*this, talk, localRoot, mode, recurse).run();
}

}  // namespace quarvel
