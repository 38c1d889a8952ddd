#include "ftp/trees/FtpFileSets.h"

#include "io/FileList.h"
#include "io/FileSys.h"

namespace quarvel {

namespace {

// For a directory's name, or a pattern that fits one, servers list what is in there. Files of those names here are none
// of the matter.
bool isMeant(const StringBuffer& name, const XString& pattern) {
    StringBuffer wide(pattern);
    wide.trim();
    if (wide.isEmpty()) return true;
    // Of these others, servers have their own ideas.
    wide.replaceChar('?', '*');
    if (wide.containsChar('[')) {
        wide.truncateTo(size_t(wide.indexOf("[")));
        wide.append("*");
    }
    return wide.equals("*.*") || name.matchesWildcard(wide, false);
}

// The files that match, in a list of our own. False when there is no listing.
bool listMatching(const FtpWalk& walk, const XString& pattern, std::vector<qvFileInfo>& files) {
    StringBuffer text;
    if (!walk.engine.fetchDirListing(pattern, text, walk.io, walk.log)) return false;
    const bool namesAreCommon = walk.engine.listingFormat() == FtpListingFormat::common;
    FtpListing listing = walk.engine.dirCache();
    for (int i = 0; qvFileInfo* entry = listing.at(i); ++i) {
        if (namesAreCommon && !isMeant(entry->path, pattern)) continue;
        if (!walk.engine.probeEntry(*entry, walk.io, walk.log)) return false;
        if (!entry->isDirectory) files.push_back(*entry);
    }
    return true;
}

int failIncomplete(const FtpWalk& walk) {
    walk.endIncomplete();
    walk.log.LogError("Not all files transferred");
    return -1;
}

}  // namespace

int deleteMatchingFtpFiles(const FtpWalk& walk, const XString& pattern) {
    std::vector<qvFileInfo> files;
    if (!listMatching(walk, pattern, files)) {
        walk.log.LogError("Failed.");
        return -1;
    }
    walk.log.LogDataInt64("fileCount", int64_t(files.size()));
    for (const qvFileInfo& file : files) {
        if (walk.log.isVerbose()) walk.log.LogDataSb("filename", file.path);
        if (walk.engine.deleteFile(file.path, walk.io, walk.log)) continue;
        walk.log.LogError("Not all files deleted");
        return -1;
    }
    return int(files.size());
}

int getMatchingFtpFiles(const FtpWalk& walk, const XString& pattern, const XString& localDir) {
    std::vector<qvFileInfo> files;
    if (!listMatching(walk, pattern, files)) return failIncomplete(walk);
    int count = 0;
    bool isComplete = true;
    for (const qvFileInfo& file : files) {
        if (walk.isAborted()) return failIncomplete(walk);
        StringBuffer name(file.path);
        for (const char c : std::string_view(":\"|<>?*")) name.replaceChar(uint8_t(c), '_');
        XString local;
        if (!isPlainFtpName(file.path) || !FileSys::combineInside(localDir, name, local) ||
            walk.isVetoed(&ProgressEvent::DownloadFileBegin, file.path.getString()))
            continue;
        _qvFtp2::Download download;
        download.openNonExclusively = walk.log.hasOption("OpenNonExclusive");
        download.allOrNothing = true;
        if (walk.engine.downloadToFile(file.path, local, download, walk.io, walk.log)) {
            walk.listener.DownloadFileEnd(file.path.getString(), download.bytesReceived);
            ++count;
        } else {
            walk.log.LogDataSb("filename", file.path);
            isComplete = false;
            walk.leaveOut();
            if (!download.skip) break;
        }
        if (walk.isAborted()) return failIncomplete(walk);
    }
    return isComplete ? count : failIncomplete(walk);
}

int putMatchingFtpFiles(const FtpWalk& walk, const XString& localPattern) {
    XString directory, pattern("*"), full;
    FileSys::getFullPathname(localPattern, full);
    LogNull quiet;
    platform::FileStatus status;
    const bool isDirectory = localPattern.view().find('*') == std::string_view::npos &&
                             platform::getStatus(platform::Path(full.view()), status) && status.isDirectory();
    directory.copyFromX(full);
    if (!isDirectory) {
        FileSys::getFilenamePart(localPattern, pattern);
        FileSys::toParentDir(directory);
    }
    _qvFindFile found;
    if (!found.openFind(directory, pattern, walk.log)) {
        walk.log.LogError("Failed to add files, directory may not exist.");
        walk.log.LogDataX("sourceFiles", localPattern);
        return -1;
    }
    std::vector<std::string> names;
    int64_t total = 0;
    while (found.findNext())
        if (found.status().isRegular() && !walk.patterns.skipFile(found.name())) {
            names.emplace_back(found.name());
            total += int64_t(found.getFileSize64());
        }
    // Of two names that differ in the form of their accents alone, each is a file of its own.
    for (const std::string& name : names) {
        const StringBuffer joined = withJoinedAccents(name);
        if (!joined.equals(name) && std::ranges::find(names, joined.view()) != names.end())
            walk.engine.listedNames().erase(joined.getString());
    }
    walk.log.LogDataInt64("fileCount", int64_t(names.size()));
    walk.log.LogDataInt64("totalByteCount", total);
    if (walk.io.monitor()) walk.io.monitor()->progressReset(total);

    int count = 0;
    bool isComplete = true;
    for (const std::string& name : names) {
        const std::string local = std::string(directory.view()) + "/" + name;
        if (walk.isVetoed(&ProgressEvent::UploadFileBegin, local)) continue;
        const uint64_t before = walk.engine.bytesSent;
        _qvFtp2::Upload upload;
        const bool isRefused = name.find_first_of("\r\n") != std::string::npos;  // no command can have that
        if (!isRefused && walk.uploadFile(name, local, upload)) {
            walk.listener.UploadFileEnd(local.c_str(), walk.engine.bytesSent - before);
            ++count;
            continue;
        }
        walk.log.LogDataQpStr("filename", local);
        isComplete = false;
        if (isRefused) continue;
        walk.leaveOut();
        if (!upload.skip) break;
    }
    return isComplete ? count : failIncomplete(walk);
}

namespace {

bool deleteDirContents(const FtpWalk& walk, const std::string& folder, int depth) {
    if (depth > FtpWalk::deepest) return fail(walk.log, "The remote tree is too deep.");
    FtpListing listing;
    if (!walk.listForDeletion(listing)) return false;
    const auto names = walk.engine.listedNames();
    for (const qvFileInfo& entry : listing.entries()) {
        if (entry.isDirectory) continue;
        if (walk.isAborted()) return false;
        const std::string path = folder + entry.path.getString();
        if (walk.isVetoed(&ProgressEvent::DeleteFileCheck, path)) continue;
        if (walk.engine.deleteFile(entry.path, walk.io, walk.log)) continue;
        walk.log.LogError("Failed to delete file");
        walk.log.LogData("filename", path);
        return false;
    }
    for (const qvFileInfo& entry : listing.entries()) {
        if (!entry.isDirectory || entry.path.equals(".") || entry.path.equals("..")) continue;
        if (walk.isAborted()) return false;
        const std::string path = folder + entry.path.getString();
        if (walk.isVetoed(&ProgressEvent::DeleteDirCheck, path)) continue;
        StringBuffer before;
        if (!walk.enter(entry.path, before)) return false;
        if (!deleteDirContents(walk, path + "/", depth + 1) || !walk.leave(before)) {
            walk.returnTo(before);
            return false;
        }
        walk.engine.listedNames() = names;
        // One that the server keeps stays, and the rest goes.
        if (!walk.engine.removeRemoteDir(entry.path, walk.io, walk.log)) walk.log.LogData("keptDir", path);
    }
    return true;
}

}  // namespace

bool deleteFtpTree(const FtpWalk& walk) { return deleteDirContents(walk, "/", 0); }

}  // namespace quarvel
