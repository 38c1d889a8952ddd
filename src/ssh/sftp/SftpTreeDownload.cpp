/*
 * Walks a remote tree and fetches the files that the chosen mode takes, or in mode 99 deletes the
 * remote files that have no local counterpart. syncTreeDownload checks the mode and the local root
 * and then hands over to Download, which keeps the folders still to visit on a stack. A folder is
 * listed whole and its handle closed before its entries are handled; subdirectories go on the
 * stack. Entries left out count as success, while a real failure ends the walk at once.
 */
#include "core/TentativeLog.h"
#include "io/EnsureDir.h"
#include "io/FileInfo.h"
#include "io/FileSys.h"
#include "io/SyncRule.h"
#include "ssh/sftp/SftpTrees.h"

namespace quarvel {

namespace {

// Download recognises this mode by the address of this object, not by its number, so a copy of it
// would not be taken for the deleting mode. Its rule is empty because deletion does not consult
// it.
constexpr SyncMode deletesRemoteFiles{
    99, "mode 99: Do not download files, but instead delete remote files that do not exist locally.", {}};

// A name that would lead out of its directory, or is none.
bool isPlainName(const XString& name) {
    // The backslash is refused as well, since some platforms take it for a separator. So ..\x and
    // a/b are refused, while ..a passes.
    const std::string_view text = name.view();
    return !text.empty() && text != "." && text != ".." && text.find_first_of("/\\") == std::string_view::npos;
}

}  // namespace

// One walk over one remote tree. It only refers to the session, settings, log and mode, so all of
// these must outlive it.
class SftpTrees::Download {
public:
    Download(SftpTrees& trees, const SyncMode& mode, bool recurse)
        : m_session(trees.m_session),
          m_settings(trees.m_settings),
          m_io(trees.m_io),
          m_log(trees.m_log),
          m_mode(mode),
          m_recurse(recurse),
          m_deletes(&mode == &deletesRemoteFiles),
          m_skipsEmptyFiles(m_log.hasOption("NoSyncDownloadEmptyFiles")) {}

    bool run(const XString& remoteRoot, const XString& localRoot) {
        m_root = remoteRoot;
        findRoot();
        m_waiting.push_back({m_root, localRoot, false});
        while (!m_waiting.empty()) {
            // Moved out and popped before use, because syncDirDownload pushes onto the same
            // vector, which could invalidate a reference into it.
            const Folder folder = std::move(m_waiting.back());
            m_waiting.pop_back();
            if (!syncDirDownload(folder)) return false;
        }
        return true;
    }

private:
    struct Folder {
        XString remote;  // ends in "/", unless it is empty
        XString local;
        bool isMissing;  // there is none here
    };

    // Some servers know the root by its name below the home directory only.
    void findRoot() {
        if (!m_root.view().starts_with('/')) return;
        LogNull silent;
        const XString below(m_root.view().substr(1));
        // A root /data/ that is not found is replaced by data/ if that one is. For a bare slash
        // there is nothing else to try, and when neither is found the root stays, so that the
        // listing reports the failure.
        if (!m_session.fetchAttributes({m_root}, true, m_io, silent, SftpSession::Wanted::newOnes) &&
            !m_session.hasEnded() && !below.isEmpty() &&
            m_session.fetchAttributes({below}, true, m_io, silent, SftpSession::Wanted::newOnes))
            m_root = below;
    }

    void tell(const char* what, const XString& path) const {
        if (m_io.monitor()) m_io.monitor()->progressInfo(what, path.getUtf8());
    }
    void done(const XString& remotePath, const char* end = "") const {
        // A path reported here starts with the root, so the root's length can be cut off: with
        // root /data/, the path /data/a/b.txt is reported as a/b.txt.
        std::string_view path = remotePath.view().substr(m_root.getSizeUtf8());
        while (path.starts_with('/')) path.remove_prefix(1);
        m_settings.done(std::string(path) + end);
    }

    bool readFolder(const Folder& folder, std::vector<SftpEntry>& entries) {
        TentativeLog log(m_log);
        XString handle;
        if (!m_session.openDir(folder.remote, handle, m_io, log)) {
            // The folder then counts as empty and the walk goes on. Other refusals, such as a
            // denied permission, still fail it.
            if (m_session.lastStatus.snapshot().code == SftpStatus::noSuchPath &&
                m_log.hasOption("SkipInaccessibleRemoteDirs"))
                return true;
            log.LogError("Failed to open the remote directory.");
            return log.failed();
        }
        const bool isRead = m_session.readDir(handle, {}, entries, m_io, log);
        if (!isRead) log.LogError("Failed to read the remote directory.");
        // A failed close fails the folder too. After a failed read or close the handle is released
        // without a wait, provided the conversation still lives.
        if (isRead && m_session.sftpCloseHandle(handle, m_io, log)) return true;
        if (!m_session.hasEnded()) m_session.releaseHandle(handle);
        return log.failed();
    }

    bool syncDirDownload(const Folder& folder) {
        tell("syncRemoteDir", folder.remote);
        std::vector<SftpEntry> entries;
        if (!readFolder(folder, entries)) {
            m_log.LogDataX("remoteDir", folder.remote);
            return false;
        }
        for (const SftpEntry& entry : entries) {
            if (m_io.monitor() && m_io.monitor()->abortCheck(m_log)) return fail(m_log, "Aborted by application");
            if (!syncOneFileOrDir(folder, entry)) return false;
        }
        return true;
    }

    bool syncOneFileOrDir(const Folder& folder, const SftpEntry& entry) {
        const SFtpFileAttr& attributes = entry.attributes;
        const bool isDirectory = attributes.isDirectory();
        if ((!isDirectory && attributes.fileType != SFtpFileAttr::regular) ||
            attributes.attribBits & SFtpFileAttr::sparse)
            return true;
        XString local;
        if (!isPlainName(entry.filename) || !FileSys::combineInside(folder.local, entry.filename, local)) {
            m_log.LogInfo("Left out, since its name leads out of its place.");
            m_log.LogDataX("remoteFilename", entry.filename);
            return true;
        }
        if (isDirectory ? m_settings.patterns.skipDirectory(entry.filename)
                        : m_settings.patterns.skipFile(entry.filename))
            return true;
        const XString remote(std::string(folder.remote.view()) + std::string(entry.filename.view()));

        qvFileInfo there;
        LogNull silent;
        const bool isKnown = !folder.isMissing && there.loadFileInfoUtf8(local, silent);
        const bool isMissing = folder.isMissing || there.doesNotExist;
        // Missing and unreadable must be kept apart: if an unreadable file passed for missing,
        // mode 99 would delete its remote counterpart, though it may well exist here.
        if (!isKnown && !isMissing) {
            m_log.LogInfo("Left out, since the local file cannot be read.");
            m_log.LogDataX("localPath", local);
            return true;
        }
        return isDirectory ? syncDirectory(remote, local, isMissing)
                           : syncFile(remote, local, attributes, isMissing ? nullptr : &there);
    }

    bool syncDirectory(const XString& remote, const XString& local, bool isMissing) {
        // Only mode 99 passes the missing state down, since it creates nothing here and all that
        // lies below must be missing too. In other modes the directory may be created in the
        // meantime, so its entries are looked up on disk.
        if (m_recurse) m_waiting.push_back({XString(std::string(remote.view()) + "/"), local, isMissing && m_deletes});
        if (!isMissing || m_deletes || !m_settings.patterns.createAllLocalDirs) return true;
        tell("syncCreateLocalDir", local);
        if (!ensureDirUtf8(local, m_log)) {
            m_log.LogDataX("localDir", local);
            return fail(m_log, "Failed to create local directory.");
        }
        done(remote, "/");
        return true;
    }

    bool syncFile(const XString& remote, const XString& local, const SFtpFileAttr& attributes,
                  const qvFileInfo* there) {
        if (m_deletes) return there || deleteRemote(remote);
        // Only a size that the server really sent can show that a file is empty.
        if (m_skipsEmptyFiles && attributes.has(SFtpFileAttr::hasSize) && attributes.size == 0) return true;
        QuarvelSysTime modified;
        attributes.getLastModifiedTime(modified);
        const SyncRule::File source{int64_t(attributes.size), modified.getUnixTime64()};
        SyncRule::File target;
        if (there) target = {int64_t(there->size), there->lastModified.unixSeconds};
        if (!m_mode.rule.takes(source, there ? &target : nullptr)) return true;
        FileTime64 begun;
        // Taken before the transfer starts. If that runs from 10:00 to 10:05 and the remote file
        // changes at 10:03, the local time of 10:00 is older, so a mode that takes newer files
        // fetches it again.
        begun.setFromCurrentTime();
        tell(m_mode.rule.all                                       ? "syncDownload.all"
             : !there                                              ? "syncDownload.nonExist"
             : m_mode.rule.otherSize && source.size != target.size ? "syncDownload.sizeDiff"
                                                                   : "syncDownload.newer",
             remote);
        TentativeLog log(m_log);
        SftpTransfers transfers(m_session, m_settings.transfers, m_io, log);
        if (!ensureFileUtf8(local, log) || !transfers.downloadFileByName(remote, local, SftpTransfers::Target::replace))
            return log.failed();
        // Else the next run would not see what has changed there meanwhile.
        if (!m_settings.transfers.preserveDate) FileSys::setAllFileTimes(local, begun, log);
        done(remote);
        return true;
    }

    bool deleteRemote(const XString& remote) {
        tell("syncDeleteRemoteFile", remote);
        TentativeLog log(m_log);
        if (!m_session.removeFile(remote, m_io, log)) return log.failed();
        done(remote);
        return true;
    }

    SftpSession& m_session;
    const Settings& m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
    const SyncMode& m_mode;
    const bool m_recurse, m_deletes, m_skipsEmptyFiles;
    XString m_root;
    // Used as a stack: the folder found last is visited next, with all that lies below it, before
    // its earlier siblings.
    std::vector<Folder> m_waiting;
};

bool SftpTrees::syncTreeDownload(const XString& remoteRoot, const XString& localRoot, int number, bool recurse) {
    const LogContextExitor context(m_log, "syncTreeDownload");
    const SyncMode* const mode =
        number == deletesRemoteFiles.number ? &deletesRemoteFiles : findSyncMode(downloadModes, number);
    if (!mode) return fail(m_log, "Not a valid mode");
    m_log.LogInfo(mode->description);
    XString remote(remoteRoot), local(localRoot);
    // The path pub becomes pub/, so that names can simply be joined on. An empty path stays empty,
    // since a slash would make it the root.
    if (!remote.isEmpty() && !remote.view().ends_with('/')) remote.appendUtf8("/");
    local.replaceChar('\\', '/');
    m_log.LogBracketed("localBaseDir", local);
    m_log.LogBracketed("remoteBaseDir", remote);
    m_log.LogDataBool("recursiveDescend", recurse);
    // Without a local tree, a mistyped name would call all remote files missing here.
    qvFileInfo root;
    // Must precede ensureDirUtf8, which would create the missing root and let mode 99 run against
    // an empty directory.
    const bool isThere = mode != &deletesRemoteFiles || (root.loadFileInfoUtf8(local, m_log) && root.isDirectory);
    if (local.isEmpty() || !isThere) return fail(m_log, "There is no such local root directory.");
    if (!ensureDirUtf8(local, m_log)) return fail(m_log, "Failed to create local root directory.");
    return Download(*this, *mode, recurse).run(remote, local);
}

}  // namespace quarvel
