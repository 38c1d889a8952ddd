#include "io/FileSys.h"

#include <algorithm>

#include "io/FileReplacement.h"
#include "platform/Clock.h"
#include "platform/Directory.h"
#include "platform/Error.h"

namespace quarvel {

using platform::Creation;
using platform::FileStatus;
using platform::OpenMode;
using platform::Path;

namespace {

bool meansMissing(uint32_t error) {
    return error == platform::fileNotFound || error == platform::pathNotFound || error == platform::deviceNotReady ||
           error == platform::nameTooLong;
}

bool failedWithSystemError(LogBase& log) { return (log.LogLastWindowsError(), false); }

int reasonFor(uint32_t error) {
    if (error == platform::accessDenied || error == platform::sharingViolation) return FileSys::accessDenied;
    return error == platform::pathNotFound ? FileSys::pathNotFound : FileSys::otherFailure;
}

// A file that somebody holds is tried four times in 150 ms.
bool openWithRetry(QuarvelHandle& handle, TextView path, const OpenMode& mode, LogBase& log) {
    platform::File file;
    for (int tries = 0; !file.open(path.view(), mode); ++tries) {
        uint32_t error = platform::lastError();
        if (error == platform::sharingViolation && tries < 3) {
            platform::sleepMs(50);
            continue;
        }
        log.LogError("Failed to open file (3)");
        log.LogData("filePath", path);
        log.LogData("osErrorInfo", platform::errorText(error));
        platform::setLastError(error);
        return false;
    }
    handle = QuarvelHandle(std::move(file));
    return true;
}

}  // namespace

namespace {

// A line end may come with a name that was read from a text, unless a file has it in its name.
std::string withoutLineEnds(TextView path) {
    std::string name(path.view());
    FileStatus status;
    if (name.find_first_of("\r\n") != std::string::npos && !platform::getStatus(name, status))
        std::erase_if(name, [](char c) { return c == '\r' || c == '\n'; });
    return name;
}

}  // namespace

bool FileSys::openInto(QuarvelHandle& handle, TextView path, const OpenMode& mode, int& reason, LogBase& log) {
    reason = opened;
    if (path.empty()) {
        log.LogError("openFileWin32: file path is empty.");
        reason = otherFailure;
        return false;
    }
    if (openWithRetry(handle, path, mode, log)) return true;
    uint32_t error = platform::lastError();
    if (error == platform::accessDenied && mode.write) {
        uint32_t attributes = getAttributesUtf8(path);
        if (attributes != UINT32_MAX && attributes & platform::readOnly && !(attributes & platform::directory) &&
            setAttributesUtf8(path, attributes & ~platform::readOnly) && openWithRetry(handle, path, mode, log))
            return true;
    }
    reason = reasonFor(error);
    log.LogData("localWindowsFilePath", path);
    platform::setLastError(error);
    return false;
}

bool FileSys::openForReadInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log) {
    return openInto(handle, withoutLineEnds(path), {.read = true}, reason, log);
}

bool FileSys::openForReadWriteInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log) {
    return openInto(handle, path, {.read = true, .write = true, .creation = Creation::existingOrNew}, reason, log);
}

bool FileSys::openForAppendInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log) {
    QuarvelHandle opened;
    if (!openForReadWriteInto(opened, path, reason, log) || !opened.setFilePointerToEnd(log)) return false;
    handle.takeHandle(opened);
    return true;
}

bool FileSys::createFileInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log) {
    return openInto(handle, path, {.write = true, .creation = Creation::makeOrEmpty}, reason, log);
}

bool FileSys::openAnyForReadInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log) {
    return openInto(handle, withoutLineEnds(path), {.read = true, .directories = true}, reason, log);
}

bool FileSys::createFileWithRetry(QuarvelHandle& handle, TextView path, uint32_t access, uint32_t shareMode,
                                  uint32_t creation, uint32_t attributes, LogBase& log) {
    constexpr uint32_t genericRead = 0x80000000, genericWrite = 0x40000000, genericAll = 0x10000000;
    constexpr uint32_t readData = 1, writeData = 2, appendData = 4;
    constexpr uint32_t writeThrough = 0x80000000, deleteOnClose = 0x04000000, backupSemantics = 0x02000000;
    if (creation < 1 || creation > 5) {
        platform::setLastError(platform::invalidParameter);
        return failedWithSystemError(log);
    }
    OpenMode mode;
    mode.read = access & (genericRead | genericAll | readData);
    mode.write = access & (genericWrite | genericAll | writeData);
    mode.append = !mode.write && access & appendData;
    mode.creation = Creation(creation);
    mode.exclusive = shareMode == 0;
    mode.directories = attributes & backupSemantics;
    mode.removeWhenClosed = attributes & deleteOnClose;
    mode.writeThrough = attributes & writeThrough;
    if (attributes & platform::readOnly) mode.permissions = 0444;
    return openWithRetry(handle, path, mode, log);
}

bool FileSys::GetAttributes(TextView path, uint32_t& attributes, uint32_t& error, LogBase& log) {
    attributes = UINT32_MAX;
    error = 0;
    if (path.empty()) return fail(log, "GetAttributes: filename is empty");
    attributes = getAttributesUtf8(path);
    if (attributes == UINT32_MAX) error = platform::lastError();
    return error == 0;
}

uint32_t FileSys::getAttributesUtf8(TextView path) {
    FileStatus status;
    return platform::getStatus(path.view(), status) ? status.attributes : UINT32_MAX;
}

bool FileSys::setAttributesUtf8(TextView path, uint32_t attributes) {
    FileStatus status;
    if (!platform::getStatus(path.view(), status)) return false;
    bool readOnly = attributes & platform::readOnly;
    if (readOnly == bool(status.attributes & platform::readOnly)) return true;
    return platform::setPermissions(path.view(), readOnly ? status.mode & ~0222u : status.mode | 0200u);
}

uint32_t FileSys::getUnixPermissions(TextView path, bool& known) {
    FileStatus status;
    known = platform::getStatus(path.view(), status);
    return known ? status.mode & 0777 : 0644;
}

bool FileSys::setReadOnlyFromMode(TextView path, uint32_t mode) {
    return platform::setPermissions(path.view(), mode & 0777);
}

bool FileSys::fileExists(TextView path, bool* unableToCheck, LogBase&) {
    if (unableToCheck) *unableToCheck = false;
    FileStatus status;
    if (path.empty()) return false;
    if (platform::getStatus(path.view(), status)) return true;
    if (meansMissing(platform::lastError())) return false;
    if (unableToCheck) *unableToCheck = true;
    return true;
}

bool FileSys::mayBePath(TextView textOrPath) {
    constexpr size_t longestPath = 4096;
    const std::string_view text = textOrPath;
    return text.size() < longestPath && text.find_first_of("\r\n") == text.npos;
}

bool FileSys::checkFileExists(TextView path, LogBase& log, bool* unableToCheck) {
    bool unable;
    bool exists = fileExists(path, &unable, log);
    if (!path.empty() && (!exists || unable)) log.LogLastWindowsError();
    if (unable) {
        log.LogData("checkFileExists", path);
        log.LogDataBool("unableToCheck", true);
    }
    if (unableToCheck) *unableToCheck = unable;
    return exists;
}

bool FileSys::isDirectory(TextView path, bool* notFound, LogBase& log) {
    uint32_t attributes, error;
    bool found = GetAttributes(path, attributes, error, log);
    if (notFound) *notFound = !found;
    return found && attributes & platform::directory;
}

int FileSys::getFileType(TextView path, LogBase& log) {
    if (path.empty()) return missing;
    FileStatus status;
    if (!platform::getStatus(path.view(), status)) {
        bool gone = meansMissing(platform::lastError());
        log.LogLastWindowsError();
        return gone ? missing : unknownType;
    }
    if (status.isLink()) return symbolicLink;
    return status.isDirectory() ? directory : status.isRegular() ? file : otherType;
}

uint64_t FileSys::fileSize64(TextView path, bool& ok, LogBase& log) {
    FileStatus status;
    ok = platform::getStatus(path.view(), status);
    // A directory has no size, nor has a link that leads nowhere.
    if (ok && !(status.attributes & (platform::archive | platform::device))) {
        ok = false;
        platform::setLastError(status.isDirectory() ? platform::accessDenied : platform::fileNotFound);
    }
    if (!ok) log.LogLastWindowsError();
    return ok ? status.size : 0;
}

uint32_t FileSys::fileSize32(TextView path, bool& ok, LogBase& log) {
    uint64_t size = fileSize64(path, ok, log);
    ok = ok && size < UINT32_MAX;
    return ok ? uint32_t(size) : 0;
}

namespace {

bool readTime(TextView path, int64_t FileStatus::*which, FileTime64& out, LogBase& log) {
    FileStatus status;
    if (!platform::getStatus(path.view(), status)) return failedWithSystemError(log);
    out = FileTime64(status.*which);
    return true;
}

}  // namespace

bool FileSys::getCreateTimeUtf8(TextView path, FileTime64& out, LogBase& log) {
    return readTime(path, &FileStatus::created, out, log);
}

bool FileSys::getLastAccessTimeUtf8(TextView path, FileTime64& out, LogBase& log) {
    return readTime(path, &FileStatus::accessed, out, log);
}

bool FileSys::getLastModTimeUtf8(TextView path, FileTime64& out, LogBase& log) {
    return readTime(path, &FileStatus::modified, out, log);
}

bool FileSys::setAllFileTimes(TextView path, const FileTime64& time, LogBase& log) {
    return setFileTimes(path, time, time, time, log);
}

bool FileSys::setFileTimes(TextView path, const FileTime64&, const FileTime64& access, const FileTime64& modify,
                           LogBase& log) {
    return platform::setTimes(path.view(), access.unixSeconds, modify.unixSeconds) || failedWithSystemError(log);
}

bool FileSys::createDirWin32(TextView path, LogBase& log) {
    FileStatus status;
    if (platform::makeDirectory(path.view())) return true;
    uint32_t error = platform::lastError();
    if (error == platform::alreadyExists && platform::getStatus(path.view(), status) && status.isDirectory())
        return true;
    LogContextExitor context(log, "createDirWin32");
    log.LogWindowsError(error);
    platform::setLastError(error);
    return false;
}

bool FileSys::removeDirWin32(TextView path, LogBase& log) {
    return platform::removeDirectory(path.view()) ||
           (!path.empty() && platform::lastError() == platform::fileNotFound) || failedWithSystemError(log);
}

bool FileSys::deleteFileX(TextView path, LogBase& log) {
    if (platform::removeFile(path.view()) || (!path.empty() && platform::lastError() == platform::fileNotFound))
        return true;
    log.LogLastWindowsError();
    log.LogData("failedToDeleteFilepath", path);
    return false;
}

void FileSys::deleteMatching(TextView pattern, bool listOnly, LogBase& log) {
    if (!pattern.view().ends_with("*.*")) {
        log.LogError("expected wildcarded path ending in *.*");
        log.LogData("deleteMatchingPath", pattern);
        return;
    }
    std::string folder = Path(pattern.view()).text();
    folder.resize(folder.size() - 3);
    const size_t folderSize = folder.rfind('/') + 1;
    const std::string beginning = folder.substr(folderSize);
    folder.resize(folderSize);
    platform::Directory listing;
    if (!listing.open(folder.empty() ? "." : folder)) return;
    while (listing.next()) {
        if (listing.status().isDirectory() && !listing.status().isLink()) continue;
        if (!std::string_view(listing.name()).starts_with(beginning)) continue;
        std::string path = folder + std::string(listing.name());
        if (!listOnly) platform::removeFile(Path::exactly(path));
        log.LogData("deleteFile", path);
    }
}

bool FileSys::deleteTree(TextView directory, LogBase& log) {
    if (directory.view().find('*') != std::string_view::npos)
        return fail(log, "Cannot use wildcards when deleting a directory tree.");
    if (StringBuffer(directory).isWhitespaceOnly()) return fail(log, "No directory is given.");
    // "a/b/.." is all of a, and "link/." what the link leads to: nobody means that.
    std::string name = platform::Path(directory.view()).text();
    while (name.ends_with('/')) name.pop_back();
    name.erase(0, name.rfind('/') + 1);
    if (name == "." || name == "..") return fail(log, "A directory is deleted by its name, not by \".\" or \"..\".");
    bool told = false;
    bool complete = platform::removeTree(directory.view(), [&](const std::string& path, bool isDirectory) {
        if (!told || log.isVerbose()) log.LogLastWindowsError();
        if (!told || log.isVerbose()) log.LogData(isDirectory ? "failedToDeleteDir" : "failedToDeleteFile", path);
        told = true;
    });
    if (complete || (!told && platform::lastError() == platform::fileNotFound)) return true;
    if (!told) {
        log.LogLastWindowsError();
        log.LogData("failedToDeleteDir", directory);
    }
    return false;
}

bool FileSys::isSameFile(TextView a, TextView b) {
    FileStatus first, second;
    return platform::getStatus(a.view(), first) && platform::getStatus(b.view(), second) && first.isRegular() &&
           first.isSameFile(second);
}

namespace {

bool copyTo(TextView source, TextView target, bool onlyNew, LogBase& log) {
    FileStatus from, to;
    if (!platform::getStatus(source.view(), from)) return failedWithSystemError(log);
    if (platform::getStatus(target.view(), to) && from.isSameFile(to)) {
        log.LogError("The source and the target are the same file.");
        platform::setLastError(platform::sharingViolation);
        return false;
    }
    QuarvelHandle in;
    FileReplacement out;
    int reason;
    if (!FileSys::openForReadInto(in, source, reason, log) || !out.begin(target, reason, log, onlyNew)) return false;
    if (!platform::copyContent(in.file(), out.handle().file())) return failedWithSystemError(log);
    out.keep(from);
    return out.commit(log);
}

bool moveTo(TextView source, TextView target, bool replace, LogBase& log) {
    if (platform::rename(source.view(), target.view(), replace)) return true;
    uint32_t error = platform::lastError();
    FileStatus status;
    if (error == platform::notSameDevice && platform::getStatus(source.view(), status) && !status.isDirectory())
        return copyTo(source, target, !replace, log) &&
               (platform::removeFile(source.view()) || failedWithSystemError(log));
    log.LogWindowsError(error);
    platform::setLastError(error);
    return false;
}

}  // namespace

bool FileSys::copyFile(TextView source, TextView target, bool failIfExists, LogBase& log) {
    return copyTo(source, target, failIfExists, log);
}

bool FileSys::moveFile(TextView source, TextView target, LogBase& log) { return moveTo(source, target, false, log); }

bool FileSys::moveFileReplace(TextView source, TextView target, LogBase& log) {
    return moveTo(source, target, true, log);
}

bool FileSys::writeFileX(TextView path, const void* data, size_t size, LogBase& log) {
    return writeFileWithHeader(path, nullptr, 0, data, size, log);
}

bool FileSys::writeFileWithHeader(TextView path, const void* header, size_t headerSize, const void* data,
                                  size_t dataSize, LogBase& log) {
    if (path.empty()) return false;
    auto fail = [&](TextView message) {
        log.LogData("filename", path);
        log.LogError(message);
        return false;
    };
    FileReplacement file;
    if (!file.begin(path, log)) return fail("Failed to write complete file (7)");
    if (header && headerSize && !file.handle().writeBytes(header, headerSize, log))
        return fail("Failed to write header");
    if (data && dataSize && !file.handle().writeBytes(data, dataSize, log))
        return fail(headerSize ? "Failed to write file data after header." : "Failed to write complete file (1)");
    return file.commit(log) || fail("Failed to write complete file (1)");
}

bool FileSys::appendToFile(TextView path, const void* data, size_t size, LogBase& log) {
    if (!data || size == 0) return true;
    QuarvelHandle file;
    int reason;
    if (!openForAppendInto(file, path, reason, log)) return false;
    if (file.writeBytes(data, size, log) && file.closeHandle()) return true;
    log.LogData("filename", path);
    log.LogError("Failed to write complete file (2)");
    return false;
}

bool FileSys::writeToHandle(QuarvelHandle& handle, const void* data, size_t size, LogBase& log) {
    if (!data || size == 0) return true;
    if (!handle.isHandleOpen()) return fail(log, "File not open");
    return handle.writeBytes(data, size, log);
}

bool FileSys::createSymlink(TextView target, TextView link, LogBase& log) {
    XString full;
    getFullPathname(target, full);
    uint32_t attributes = getAttributesUtf8(full);
    if (log.isVerbose()) {
        log.LogData("targetPath", target);
        log.LogData("linkPath", link);
        log.LogDataX("targetFull", full);
        if (attributes != UINT32_MAX) log.LogDataBool("targetIsDirectory", attributes & platform::directory);
    }
    if (attributes == UINT32_MAX) {
        uint32_t error = platform::lastError();
        log.LogError("Failed to get target file attributes.");
        log.LogWindowsError(error);
        return false;
    }
    return platform::makeSymbolicLink(full.getUtf8(), link.view()) || failedWithSystemError(log);
}

bool FileSys::getSymlinkTarget(TextView path, XString& out, LogBase& log) {
    std::string target;
    FileStatus status;
    bool found = platform::getStatus(path.view(), status) && platform::resolveLinks(path.view(), target);
    out.clear();
    if (!found) return failedWithSystemError(log);
    out.setFromUtf8(target);
    return true;
}

void FileSys::getCurrentDir(XString& out) { out.setFromUtf8(platform::currentDirectory()); }

bool FileSys::setCurrentDir(TextView path) { return platform::setCurrentDirectory(path.view()); }

void FileSys::getTempDir(XString& out) { out.setFromUtf8(platform::temporaryDirectory()); }

}  // namespace quarvel
