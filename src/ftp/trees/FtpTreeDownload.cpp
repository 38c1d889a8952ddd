#include "ftp/trees/FtpTreeDownload.h"

#include "io/EnsureDir.h"
#include "io/FileInfo.h"
#include "io/FileSys.h"
#include "io/SyncRule.h"

namespace quarvel {

namespace {

// What a walk down the remote tree does with what it finds.
class Visitor {
public:
    virtual ~Visitor() = default;
    virtual bool isHere(const std::string& /*path*/) const { return false; }  // under this very name
    virtual bool visitFile(const qvFileInfo& entry, const std::string& path) = 0;
    virtual bool beginFolder(const qvFileInfo& /*entry*/, const std::string& /*path*/) { return true; }
    // Also for one that was not entered.
    virtual void endFolder(const qvFileInfo& /*entry*/, const std::string& /*path*/) {}
    virtual bool deletes() const { return false; }
    // One that nobody may read, or enter. True to go on behind it.
    virtual bool missFolder(bool /*isEntered*/) { return isIncomplete = true; }

    bool isIncomplete = false;
};

// First the files of a directory, then its subdirectories, each with all that is in it. Links are passed over.
bool walkFolder(const FtpWalk& walk, Visitor& visitor, const std::string& folder, bool recurse, int depth) {
    LogContextExitor context(walk.log, "downloadDir", walk.log.isVerbose());
    if (depth > FtpWalk::deepest) return fail(walk.log, "The remote tree is too deep.");
    FtpListing listing;
    if (!(visitor.deletes() ? walk.listForDeletion(listing) : walk.list(listing))) {
        walk.log.LogError("Failed to download directory listing");
        walk.log.LogData("dir", folder);
        walk.leaveOut();
        return walk.engine.wasListingDenied() && visitor.missFolder(true);
    }
    const auto names = walk.engine.listedNames();
    const auto isSafe = [](const qvFileInfo& entry) { return !entry.isSymbolicLink && isPlainFtpName(entry.path); };
    // The listing joins accents. What has them parted in both trees is the same.
    const auto pathOf = [&](const qvFileInfo& entry) {
        const auto listed = names.find(entry.path.view());
        const bool isSame = listed != names.end() && visitor.isHere(folder + listed->second);
        return folder + (isSame ? listed->second : entry.path.getString());
    };
    for (const qvFileInfo& entry : listing.entries()) {
        if (walk.isAborted()) return false;
        if (entry.isDirectory || !isSafe(entry) || walk.patterns.skipFile(entry.path)) continue;
        if (!visitor.visitFile(entry, pathOf(entry))) return false;
    }
    if (!recurse) return true;
    for (const qvFileInfo& entry : listing.entries()) {
        if (walk.isAborted()) return false;
        if (!entry.isDirectory || !isSafe(entry) || walk.patterns.skipDirectory(entry.path)) continue;
        const std::string path = pathOf(entry);
        const bool isLeftOut =
            walk.isVetoed(&ProgressEvent::DownloadDirCheck, path) || path.find("lost+found") != std::string::npos;
        const auto goThrough = [&] {
            StringBuffer before;
            if (walk.enter(entry.path, before)) {
                if (walkFolder(walk, visitor, path + "/", true, depth + 1) && walk.leave(before)) return true;
                walk.returnTo(before);
                return false;
            }
            walk.leaveOut();
            return !before.isEmpty() && walk.engine.isConnected() && !walk.isAborted() && visitor.missFolder(false);
        };
        const bool success = visitor.beginFolder(entry, isLeftOut ? std::string() : path) && (isLeftOut || goThrough());
        walk.engine.listedNames() = names;
        visitor.endFolder(entry, isLeftOut ? std::string() : path);
        if (!success) return false;
    }
    return true;
}

bool isInTree(const XString& root, const std::string& path) {
    LogNull quiet;
    return FileSys::checkFileExists(std::string(root.view()) + path, quiet);
}

bool walkAll(const FtpWalk& walk, Visitor& visitor, bool recurse) {
    if (!walkFolder(walk, visitor, "/", recurse, 0)) return false;
    if (visitor.isIncomplete) walk.endIncomplete();
    return !visitor.isIncomplete;
}

class Download final : public Visitor {
public:
    Download(const FtpWalk& walk, const XString& root, int mode)
        : m_walk(walk), m_root(root), m_rule(syncRuleOf(downloadModes, mode, {.all = true})) {}

    bool isHere(const std::string& path) const override { return isInTree(m_root, path); }
    bool visitFile(const qvFileInfo& entry, const std::string& path) override {
        XString local;
        if (!FileSys::combineInside(m_root, path.substr(1), local) || !isWanted(entry, local) ||
            m_walk.isVetoed(&ProgressEvent::DownloadFileBegin, path))
            return true;
        _qvFtp2::Download download;
        // A backslash in a name leads into a directory here.
        download.createLocalDirs = !m_walk.patterns.createAllLocalDirs || entry.path.containsChar('\\');
        download.openNonExclusively = m_walk.log.hasOption("OpenNonExclusive");
        download.allOrNothing = true;
        const bool success = m_walk.engine.downloadToFile(entry.path, local, download, m_walk.io, m_walk.log);
        if (m_walk.isAborted()) return false;
        if (success) {
            m_walk.done(path.substr(1));
            setTime(local, entry);
        } else {
            m_walk.log.LogError("Failed to download file");
            m_walk.log.LogData("failedPath", path);
            if (!download.skip) return false;
            m_walk.log.LogError("Check access permissions for this file");
            m_walk.leaveOut();
            isIncomplete = true;
        }
        m_walk.listener.DownloadFileEnd(path.c_str(), download.bytesReceived);
        return true;
    }

    bool beginFolder(const qvFileInfo&, const std::string& path) override {
        XString local;
        if (path.empty() || !m_walk.patterns.createAllLocalDirs) return true;
        if (FileSys::combineInside(m_root, path.substr(1), local) && ensureDirUtf8(local, m_walk.log)) return true;
        m_walk.log.LogError("Failed to create directory");
        m_walk.log.LogDataX("dir", local);
        return false;
    }

    // What was put into it has changed its time.
    void endFolder(const qvFileInfo& entry, const std::string& path) override {
        XString local;
        LogNull quiet;
        if (!path.empty() && FileSys::combineInside(m_root, path.substr(1), local) &&
            FileSys::checkFileExists(local, quiet))
            setTime(local, entry);
    }

private:
    bool isWanted(const qvFileInfo& entry, const XString& local) const {
        qvFileInfo there;
        LogNull quiet;
        const bool exists = there.loadFileInfoUtf8(local, quiet);
        if (!exists && !there.doesNotExist && !m_rule.all) return false;  // nobody knows
        const SyncRule::File source{int64_t(entry.size), entry.lastModified.unixSeconds};
        const SyncRule::File target{int64_t(there.size), there.lastModified.unixSeconds};
        if (!m_rule.takes(source, exists ? &target : nullptr)) return false;
        // Another size counts, however old the file is.
        return (m_rule.otherSize && exists && source.size != target.size) || source.lastModified >= m_walk.oldest;
    }
    void setTime(const XString& local, const qvFileInfo& entry) const {
        const FileTime64& time = entry.lastModified;
        LogNull quiet;
        if (time.unixSeconds) std::ignore = FileSys::setFileTimes(local, time, time, time, quiet);
    }

    const FtpWalk& m_walk;
    const XString& m_root;
    const SyncRule m_rule;
};

class DeleteMissing final : public Visitor {
public:
    DeleteMissing(const FtpWalk& walk, const XString& root) : m_walk(walk), m_root(root) {}

    bool isHere(const std::string& path) const override { return isInTree(m_root, path); }
    bool visitFile(const qvFileInfo& entry, const std::string& path) override {
        XString local;
        qvFileInfo there;
        LogNull quiet;
        const bool isMissing = !isHere(path) && FileSys::combineInside(m_root, path.substr(1), local) &&
                               !there.loadFileInfoUtf8(local, quiet) && there.doesNotExist;
        if (!isMissing || entry.lastModified.unixSeconds < m_walk.oldest ||
            m_walk.isVetoed(&ProgressEvent::DeleteFileCheck, path))
            return true;
        if (m_walk.engine.deleteFile(entry.path, m_walk.io, m_walk.log)) {
            m_walk.done(path.substr(1));
            return true;
        }
        m_walk.log.LogError("Failed to delete file");
        m_walk.log.LogData("failedPath", path);
        return false;
    }
    bool deletes() const override { return true; }

private:
    const FtpWalk& m_walk;
    const XString& m_root;
};

class WriteXml final : public Visitor {
public:
    explicit WriteXml(StringBuffer& xml) : m_xml(xml) {}

    bool visitFile(const qvFileInfo& entry, const std::string&) override {
        m_xml.append("<file sz=\"");
        m_xml.appendUInt64(entry.size);
        if (entry.lastModified.unixSeconds) {
            QuarvelSysTime time;
            StringBuffer date;
            entry.lastModified.toSystemTime(time);
            time.toLocalTime();
            time.getRfc822String(date);
            m_xml.append2("\" dt=\"", date);
        }
        return m_xml.append3("\">", escaped(entry.path), "</file>");
    }
    bool beginFolder(const qvFileInfo& entry, const std::string&) override {
        return m_xml.append3("<dir name=\"", escaped(entry.path), "\">");
    }
    void endFolder(const qvFileInfo&, const std::string&) override { m_xml.append("</dir>"); }
    bool missFolder(bool isEntered) override { return isEntered; }  // it is there, whatever is in it

private:
    static StringBuffer escaped(const StringBuffer& name) {
        StringBuffer out(name);
        out.removeControlChars();
        for (const auto& [plain, entity] : {std::pair("&", "&amp;"), {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}})
            out.replaceAllOccurrences(plain, entity);
        return out;
    }

    StringBuffer& m_xml;
};

}  // namespace

bool downloadFtpTree(const FtpWalk& walk, const XString& localRoot, int mode, bool recurse) {
    if (!ensureDirUtf8(localRoot, walk.log)) {
        walk.log.LogError("Failed to create local root");
        walk.log.LogDataX("localRoot", localRoot);
        return false;
    }
    Download download(walk, localRoot, mode);
    return walkAll(walk, download, recurse);
}

bool deleteMissingFtpFiles(const FtpWalk& walk, const XString& localRoot) {
    // Without a local tree, a mistyped name would call all remote files missing here.
    qvFileInfo root;
    if (!root.loadFileInfoUtf8(localRoot, walk.log) || !root.isDirectory) {
        walk.log.LogDataX("localRoot", localRoot);
        return fail(walk.log, "There is no such local root directory.");
    }
    DeleteMissing missing(walk, localRoot);
    return walkAll(walk, missing, true);
}

bool writeFtpTreeXml(const FtpWalk& walk, StringBuffer& xml) {
    WriteXml writer(xml);
    return walkFolder(walk, writer, "/", true, 0);
}

}  // namespace quarvel
