/*
 * Brings a remote tree up to date with a local one. syncTreeUpload makes sure that both roots can
 * be opened, collects the local files and sums their sizes for the progress. Upload then goes
 * through that list: it creates directories, asks the server about a file unless the rule takes
 * all, and sends what the rule takes or what seems cut off over there. A directory must come
 * before its files in the list. The first failure that is not excused ends the run, as does the
 * end of the conversation.
 */
#include "core/TentativeLog.h"
#include "io/FileList.h"
#include "io/SyncRule.h"
#include "ssh/sftp/SftpTrees.h"

namespace quarvel {

// One pass over the file list. Rule and root are copies, while session, settings and log are only
// referred to and must outlive it.
class SftpTrees::Upload {
public:
    Upload(SftpTrees& trees, const SyncRule& rule, const XString& remoteRoot)
        : m_session(trees.m_session),
          m_settings(trees.m_settings),
          m_io(trees.m_io),
          m_log(trees.m_log),
          m_rule(rule),
          m_root(remoteRoot) {}

    bool run(_qvFileList2& files) {
        int numUploaded = 0;
        bool success = true;
        XString relative, local;
        for (files.rewind(); success && files.hasCurrent(); files.nextFile()) {
            if (m_io.monitor() && m_io.monitor()->abortCheck(m_log)) {
                success = fail(m_log, "Aborted by application");
                break;
            }
            files.getCurrentRelativePath(relative);
            files.getCurrentFullPath(local);
            const XString remote(std::string(m_root.view()) + std::string(relative.view()));
            // Has to come before the plain directory case, which a linked directory would satisfy
            // too. Following such a link could leave the tree or run in circles.
            if (files.currentIsDirectory() && files.current().isLink())
                leaveOut(local);
            else if (files.currentIsDirectory())
                success = makeDirectory(remote, relative);
            else if (files.current().isRegular())  // others have no end, or wait for somebody
                success = syncFile(remote, relative, local, files.current(), numUploaded);
        }
        m_log.LogDataLong("numFilesUploaded", numUploaded);
        return success;
    }

private:
    void tell(const char* what, const std::string& value) const {
        if (m_io.monitor()) m_io.monitor()->progressInfo(what, value.c_str());
    }

    void leaveOut(const XString& local) const {
        m_log.LogInfo("Left out, since it is a link to a directory.");
        m_log.LogDataX("localPath", local);
    }

    // One that is there already fails; one that is really missing fails with its first file.
    bool makeDirectory(const XString& remote, const XString& relative) {
        TentativeLog log(m_log);
        if (m_session.createDir(remote, m_io, log)) {
            tell("createdRemoteDir", remote.getUtf8());
            m_settings.done(relative);
        }
        // A refusal passes, whatever its cause, as long as the conversation lives; without an
        // answer it has ended, and the run stops.
        return !m_session.hasEnded() || log.failed();
    }

    // False means either that the file is not needed or that the conversation has ended, so the
    // caller has to ask hasEnded before it skips the file.
    bool isWanted(const XString& remote, const XString& local, const platform::FileStatus& status, LogBase& log) {
        if (m_rule.all) return true;
        const auto there = m_session.fetchAttributes({remote}, true, m_io, log, SftpSession::Wanted::newOnes);
        // Without an answer nobody knows what an upload would replace.
        if (!there && m_io.hasAnyError()) m_session.end(log);
        if (m_session.hasEnded()) return false;
        const SyncRule::File source{int64_t(status.size), status.modified};
        if (!there) return m_rule.takes(source, nullptr);
        const SyncRule::File target{int64_t(there->size),
                                    there->lastModifiedTime ? there->lastModifiedTime->seconds : 0};
        // The rule comes first because it needs no further request, while isCut may read parts of
        // the remote file over the network.
        return m_rule.takes(source, &target) ||
               (there->fileType == SFtpFileAttr::regular && isCut(remote, target, local, source, log));
    }
    bool isCut(const XString& remote, const SyncRule::File& there, const XString& local, const SyncRule::File& here,
               LogBase& log) {
        const auto readPart = [&](int64_t start, int64_t count, _qvOutput& out) {
            return SftpTransfers(m_session, m_settings.transfers, m_io, log).downloadPart(remote, start, count, out);
        };
        if (brokeOff(local, here, there, readPart, log)) return true;
        // An error while reading leaves open whether the file is cut. Ending the conversation
        // makes syncFile stop instead of skipping the file as up to date.
        if (m_io.hasAnyError()) m_session.end(log);
        return false;
    }

    bool syncFile(const XString& remote, const XString& relative, const XString& local,
                  const platform::FileStatus& status, int& numUploaded) {
        TentativeLog log(m_log);
        if (!isWanted(remote, local, status, log)) {
            if (m_session.hasEnded()) return log.failed();
            // A skipped file still counts in the progress, since its size is in the total: of 300
            // bytes with 100 skipped, the 200 sent would never reach the end alone.
            if (m_io.monitor()) m_io.monitor()->consumeProgressNoAbort(int64_t(status.size), m_log);
            return true;
        }
        // Needed although isWanted said yes: a rule that takes all answers without looking at the
        // conversation.
        if (m_session.hasEnded()) return log.failed();
        tell("syncUploadFile", "<file localPath=\"" + std::string(local.view()) + "\" remotePath=\"" +
                                   std::string(remote.view()) + "\" />");
        SftpTransfers transfers(m_session, m_settings.transfers, m_io, log);
        bool localOpenFailed;
        // A local file that cannot be opened is excused when the settings say so, and is then not
        // counted as uploaded.
        if (!transfers.uploadFileByName(remote, local, localOpenFailed))
            return (localOpenFailed && m_settings.ignoresLocalOpenFailures) || log.failed();
        ++numUploaded;
        m_settings.done(relative);
        // Else the next run would take it for the newer one.
        QuarvelSysTime modified;
        modified.setFromUnixTime64(false, status.modified);
        // A refusal here ends the run, although the file is up, counted and reported by now.
        return m_session.setLastModifiedTime({remote}, modified, m_io, log) || log.failed();
    }

    SftpSession& m_session;
    const Settings& m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
    const SyncRule m_rule;
    const XString m_root;
};

bool SftpTrees::syncTreeUpload(const XString& localRoot, const XString& remoteRoot, int number, bool recurse) {
    const LogContextExitor context(m_log, "syncTreeUpload");
    // An unknown number is not refused here: the rule chosen at the end then asks for missing
    // files only.
    const SyncMode* const mode = findSyncMode(uploadModes, number);
    if (mode) m_log.LogInfo(mode->description);
    XString remote(remoteRoot), local(localRoot);
    if (!remote.isEmpty() && !remote.view().ends_with('/')) remote.appendUtf8("/");
    local.replaceChar('\\', '/');
    m_log.LogBracketed("localBaseDir", local);
    m_log.LogBracketed("remoteBaseDir", remote);
    m_log.LogDataLong("syncMode", number);
    m_log.LogDataBool("recursiveDescend", recurse);
    _qvFindFile root;
    if (local.isEmpty() || !root.openDirAll(local, m_log))
        return fail(m_log, "Local root directory not accessible. Check to make sure the local directory exists.");
    root.closeFind();

    TentativeLog log(m_log);
    XString handle;
    // Opened and closed only as a test: the base directory is not created here.
    if (!m_session.openDir(remote, handle, m_io, log)) {
        log.LogError("The remote base directory does not exist.");
        return log.failed();
    }
    if (!m_session.sftpCloseHandle(handle, m_io, log)) return log.failed();

    // Patterns choose files; every directory is entered.
    FileMatchingSpec filesOnly;
    filesOnly.mustMatch = m_settings.patterns.mustMatch;
    filesOnly.mustNotMatch = m_settings.patterns.mustNotMatch;
    filesOnly.parsePatterns();
    _qvFileList2 files;
    files.setBaseDir(local);
    files.setRecurse(recurse);
    if (!files.addFiles(filesOnly, nullptr, m_io.monitor(), m_log)) return false;
    if (!files.hasCurrent()) {
        m_log.LogInfo("The local base directory is empty.  There is nothing to upload.");
        return true;
    }
    // Counts the same regular files that run will handle, so that the sizes sent and skipped add
    // up to this total.
    int64_t total = 0;
    for (files.rewind(); files.hasCurrent(); files.nextFile())
        if (files.current().isRegular()) total += int64_t(files.getCurrentSize());
    if (m_io.monitor()) m_io.monitor()->progressReset(total);
    return Upload(*this, mode ? mode->rule : SyncRule{.missing = true}, remote).run(files);
}

}  // namespace quarvel
