#include "core/TentativeLog.h"
#include "io/FileList.h"
#include "io/FileSys.h"
#include "io/SyncRule.h"
#include "ssh/sftp/SftpTrees.h"

namespace quarvel {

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
        return !m_session.hasEnded() || log.failed();
    }

    // What stands in a file's place: of a link, what it leads to.
    struct Place {
        std::optional<SFtpFileAttr> there;
        bool isLink = false;
    };

    bool look(const XString& remote, Place& place, LogBase& log) {
        const auto fetch = [&](bool followLinks) {
            place.there = m_session.fetchAttributes({remote}, followLinks, m_io, log, SftpSession::Wanted::newOnes);
        };
        fetch(false);
        place.isLink = place.there && place.there->fileType == SFtpFileAttr::symbolicLink;
        const uint32_t code = m_session.lastStatus.snapshot().code;
        const bool isMissing = code == SftpStatus::noSuchFile || code == SftpStatus::noSuchPath;
        // Some servers know no links.
        if (place.isLink || (!place.there && !isMissing && !m_io.hasAnyError())) fetch(true);
        // Without an answer nobody knows what an upload would replace.
        if (!place.there && m_io.hasAnyError()) m_session.end(log);
        return !m_session.hasEnded();
    }

    bool isWanted(const platform::FileStatus& local, const Place& place) const {
        const SyncRule::File source{int64_t(local.size), local.modified};
        if (!place.there) return m_rule.takes(source, nullptr);
        const SyncRule::File target{int64_t(place.there->size),
                                    place.there->lastModifiedTime ? place.there->lastModifiedTime->seconds : 0};
        return m_rule.takes(source, &target);
    }

    bool syncFile(const XString& remote, const XString& relative, const XString& local,
                  const platform::FileStatus& status, int& numUploaded) {
        TentativeLog log(m_log);
        Place place;
        if (!look(remote, place, log)) return log.failed();
        if (!isWanted(status, place)) {
            if (m_io.monitor()) m_io.monitor()->consumeProgressNoAbort(int64_t(status.size), m_log);
            return true;
        }
        tell("syncUploadFile", "<file localPath=\"" + std::string(local.view()) + "\" remotePath=\"" +
                                   std::string(remote.view()) + "\" />");
        using Uploaded = SftpTransfers::Uploaded;
        Uploaded uploaded = Uploaded::notOpened;
        if (!place.isLink && !m_writesInPlace) uploaded = uploadBeside(remote, local, status.modified, place, log);
        if (uploaded == Uploaded::notOpened && !m_session.hasEnded())
            uploaded = uploadInPlace(remote, local, status.modified, place, log);
        if (uploaded == Uploaded::nothingLocal && m_settings.ignoresLocalOpenFailures) return true;
        if (uploaded != Uploaded::all) return log.failed();
        ++numUploaded;
        m_settings.done(relative);
        return true;
    }

    // Part of a file, with the date of today, would pass for the newer one: it takes its place when it is whole.
    SftpTransfers::Uploaded uploadBeside(const XString& remote, const XString& local, int64_t modified,
                                         const Place& place, LogBase& log) {
        using Uploaded = SftpTransfers::Uploaded;
        std::string ending = ".part";
        LogNull quiet;  // the tree may have one of that name
        while (FileSys::fileExists(XString(std::string(local.view()) + ending), nullptr, quiet)) ending += ".part";
        const XString part(std::string(remote.view()) + ending);
        constexpr uint32_t rightsOnly = 07777, ownerWrites = 0200;
        const bool hasRights = place.there && place.there->has(SFtpFileAttr::hasPermissions);
        const uint32_t rights = hasRights ? place.there->permissions & rightsOnly : 0;

        SftpTransfers transfers(m_session, m_settings.transfers, m_io, log);
        const Uploaded uploaded =
            transfers.uploadFileByName(part, local, hasRights ? std::optional(rights | ownerWrites) : std::nullopt);
        if (uploaded == Uploaded::partly) m_session.removeRest(part);
        if (uploaded != Uploaded::all) return uploaded;
        SFtpFileAttr attributes = m_session.modifiedAt(modified);
        if (hasRights) {
            attributes.validFlags |= SFtpFileAttr::hasPermissions;
            attributes.permissions = rights;
        }
        // Some servers let nobody change the rights.
        const bool isDated =
            m_session.setAttributes({part}, attributes, "SetLastModifiedTime", m_io, log) ||
            (hasRights && !m_session.hasEnded() &&
             m_session.setAttributes({part}, m_session.modifiedAt(modified), "SetLastModifiedTime", m_io, log));
        if (isDated && m_session.replace(part, remote, m_io, log)) return Uploaded::all;
        m_session.removeRest(part);
        if (!isDated || m_session.hasEnded()) return Uploaded::partly;
        m_log.LogInfo("The server renames no files: they are written in their places.");
        m_writesInPlace = true;
        return Uploaded::notOpened;
    }

    // A link stays one, and some folders take no new file.
    SftpTransfers::Uploaded uploadInPlace(const XString& remote, const XString& local, int64_t modified,
                                          const Place& place, LogBase& log) {
        using Uploaded = SftpTransfers::Uploaded;
        SftpTransfers transfers(m_session, m_settings.transfers, m_io, log);
        const Uploaded uploaded = transfers.uploadFileByName(remote, local);
        if (uploaded == Uploaded::all) {
            // Else the next run would take it for the newer one.
            return m_session.setAttributes({remote}, m_session.modifiedAt(modified), "SetLastModifiedTime", m_io, log)
                       ? uploaded
                       : Uploaded::partly;
        }
        if (uploaded != Uploaded::partly) return uploaded;
        place.there || place.isLink ? m_session.makeOld(remote) : m_session.removeRest(remote);
        log.LogError("The remote file may be cut now. Modes 4 and 5 upload it again.");
        return uploaded;
    }

    SftpSession& m_session;
    const Settings& m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
    const SyncRule m_rule;
    const XString m_root;
    bool m_writesInPlace = false;
};

bool SftpTrees::syncTreeUpload(const XString& localRoot, const XString& remoteRoot, int number, bool recurse) {
    const LogContextExitor context(m_log, "syncTreeUpload");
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
    int64_t total = 0;
    for (files.rewind(); files.hasCurrent(); files.nextFile())
        if (files.current().isRegular()) total += int64_t(files.getCurrentSize());
    if (m_io.monitor()) m_io.monitor()->progressReset(total);
    return Upload(*this, mode ? mode->rule : SyncRule{.missing = true}, remote).run(files);
}

}  // namespace quarvel
