// The members of FileAccess that take paths and need no open file.

#include "api/FileAccess.h"
#include "core/MethodFrame.h"
#include "io/EnsureDir.h"
#include "io/FileSys.h"
#include "io/Shortcut.h"

namespace quarvel {

bool ClsFileAccess::DirAutoCreate(const XString& filePath) {
    MethodFrame frame(*this, "DirAutoCreate");
    return frame.finish(ensureFileUtf8(filePath, frame.log()));
}

bool ClsFileAccess::DirCreate(const XString& path) {
    MethodFrame frame(*this, "DirCreate");
    return FileSys::createDirWin32(path, frame.log());
}

bool ClsFileAccess::DirDelete(const XString& path) {
    MethodFrame frame(*this, "DirDelete");
    return FileSys::removeDirWin32(path, frame.log());
}

bool ClsFileAccess::DirEnsureExists(const XString& path) {
    MethodFrame frame(*this, "DirEnsureExists");
    if (frame.log().isVerbose()) frame.log().LogDataX("dirPath", path);
    return frame.finish(ensureDirUtf8(path, frame.log()));
}

bool ClsFileAccess::TreeDelete(const XString& path) {
    MethodFrame frame(*this, "TreeDelete");
    return frame.finish(FileSys::deleteTree(path, frame.log()));
}

bool ClsFileAccess::FileCopy(const XString& existingPath, const XString& newPath, bool failIfExists) {
    MethodFrame frame(*this, "FileCopy");
    frame.log().LogDataX("FromFile", existingPath);
    frame.log().LogDataX("ToFile", newPath);
    return FileSys::copyFile(existingPath, newPath, failIfExists, frame.log()) ||
           fail(frame.log(), "Failed to copy file");
}

bool ClsFileAccess::FileDelete(const XString& path) {
    MethodFrame frame(*this, "FileDelete");
    return FileSys::deleteFileUtf8(path, frame.log());
}

bool ClsFileAccess::FileRename(const XString& existingPath, const XString& newPath) {
    MethodFrame frame(*this, "FileRename");
    return FileSys::moveFile(existingPath, newPath, frame.log());
}

bool ClsFileAccess::FileExists(const XString& path) {
    MethodFrame frame(*this, "FileExists");
    bool unable;
    bool exists = FileSys::fileExists(path, &unable, frame.log());
    if (frame.log().isVerbose()) {
        frame.log().LogDataX("path", path);
        frame.log().LogDataBool("retval", exists);
        frame.log().LogDataBool("unableToCheck", unable);
    }
    return exists;
}

int ClsFileAccess::FileExists3(const XString& path) {
    MethodFrame frame(*this, "FileExists3");
    bool unable;
    bool exists = FileSys::fileExists(path, &unable, frame.log());
    int result = unable ? -1 : exists;
    frame.log().LogDataX("path", path);
    frame.log().LogDataLong("retval", result);
    return result;
}

uint32_t ClsFileAccess::FileSize(const XString& path) {
    MethodFrame frame(*this, "FileSize");
    bool known;
    return FileSys::fileSize32(path, known, frame.log());
}

int64_t ClsFileAccess::FileSize64(const XString& path) {
    MethodFrame frame(*this, "FileSize64");
    bool known;
    return int64_t(FileSys::fileSize64(path, known, frame.log()));
}

bool ClsFileAccess::FileSizeStr(const XString& path, XString& out) {
    MethodFrame frame(*this, "FileSizeStr");
    bool known;
    uint64_t size = FileSys::fileSize64(path, known, frame.log());
    return known && out.appendInt64(int64_t(size));
}

namespace {

constexpr int windowsShortcut = 4;

int typeOf(const XString& path, LogBase& log) {
    Shortcut shortcut;
    int type = FileSys::getFileType(path, log);
    if (type == FileSys::file && Shortcut::isShortcutName(path))
        return shortcut.load(path, log) ? windowsShortcut : type;
    if (type != FileSys::missing || path.isEmpty()) return type;
    XString besides(path);
    besides.appendUtf8(".lnk");
    LogNull silent;
    if (FileSys::getFileType(besides, silent) != FileSys::file) return type;
    log.LogInfo("Found shortcut by adding .lnk to path");
    return shortcut.load(besides, log) ? windowsShortcut : type;
}

}  // namespace

int ClsFileAccess::FileType(const XString& path) {
    MethodFrame frame(*this, "FileType");
    return typeOf(path, frame.log());
}

void ClsFileAccess::GetDirectoryName(const XString& path, XString& out) {
    MethodFrame frame(*this, "GetDirectoryName");
    out.copyFromX(path);
    FileSys::toDirectoryPart(out);
    out.getUtf8SbRw().replaceChar('\\', '/');
}

void ClsFileAccess::GetExtension(const XString& path, XString& out) {
    MethodFrame frame(*this, "GetExtension");
    FileSys::getFilenamePart(path, out);
    size_t dot = out.view().rfind('.');
    if (dot != std::string_view::npos) out.setFromUtf8(std::string(out.view().substr(dot)));
}

void ClsFileAccess::GetFileName(const XString& path, XString& out) {
    MethodFrame frame(*this, "GetFileName");
    FileSys::getFilenamePart(path, out);
}

void ClsFileAccess::GetFileNameWithoutExtension(const XString& path, XString& out) {
    MethodFrame frame(*this, "GetFileNameWithoutExtension");
    FileSys::getFilenamePart(path, out);
    out.chopAtLastChar('.');
}

bool ClsFileAccess::GetTempFilename(const XString& directory, const XString& prefix, XString& out) {
    MethodFrame frame(*this, "GetTempFilename");
    return FileSys::getTempFilenameInDir(directory, prefix, out, frame.log());
}

Ref<ClsDateTime> ClsFileAccess::fileTime(const XString& path, int which, LogBase& log) {
    FileTime64 time;
    bool known = which == 2   ? FileSys::getCreateTimeUtf8(path, time, log)
                 : which == 1 ? FileSys::getLastAccessTimeUtf8(path, time, log)
                              : FileSys::getLastModTimeUtf8(path, time, log);
    if (!known) return nullptr;
    auto result = makeRef<ClsDateTime>();
    result->setFromSysTime(QuarvelSysTime::fromUnixSeconds(time.unixSeconds));
    return result;
}

Ref<ClsDateTime> ClsFileAccess::GetFileTime(const XString& path, int which) {
    MethodFrame frame(*this, "GetFileTime");
    auto time = fileTime(path, which, frame.log());
    frame.finish(bool(time));
    return time;
}

Ref<ClsDateTime> ClsFileAccess::GetLastModified(const XString& path) {
    MethodFrame frame(*this, "GetLastModified");
    auto time = fileTime(path, 0, frame.log());
    frame.finish(bool(time));
    return time;
}

bool ClsFileAccess::SetFileTimes(const XString& path, ClsDateTime& created, ClsDateTime& lastAccess,
                                 ClsDateTime& lastModified) {
    MethodFrame frame(*this, "SetFileTimes");
    FileTime64 create, access, modified;
    created.toFileTime64(create);
    lastAccess.toFileTime64(access);
    lastModified.toFileTime64(modified);
    frame.log().LogDataX("path", path);
    create.logTime(frame.log(), "createTime");
    access.logTime(frame.log(), "lastAccessTime");
    modified.logTime(frame.log(), "lastModTime");
    return frame.finish(FileSys::setFileTimes(path, create, access, modified, frame.log()));
}

bool ClsFileAccess::SetLastModified(const XString& path, ClsDateTime& time) {
    MethodFrame frame(*this, "SetLastModified");
    FileTime64 modified;
    time.toFileTime64(modified);
    frame.log().LogDataX("path", path);
    modified.logTime(frame.log(), "lastModifiedTime");
    return frame.finish(FileSys::setAllFileTimes(path, modified, frame.log()));
}

bool ClsFileAccess::SetCurrentDir(const XString& path) { return FileSys::setCurrentDir(path); }

bool ClsFileAccess::SymlinkCreate(const XString& targetPath, const XString& linkPath) {
    MethodFrame frame(*this, "SymlinkCreate");
    return FileSys::createSymlink(targetPath, linkPath, frame.log());
}

bool ClsFileAccess::SymlinkTarget(const XString& linkPath, XString& out) {
    MethodFrame frame(*this, "SymlinkTarget");
    LogBase& log = frame.log();
    Shortcut shortcut;
    int type = typeOf(linkPath, log);
    if (type == FileSys::symbolicLink) return FileSys::getSymlinkTarget(linkPath, out, log);
    if (type != windowsShortcut || !shortcut.load(linkPath, log)) {
        log.LogError("Not a symbolic link");
        log.LogDataX("linkPath", linkPath);
        return false;
    }
    log.LogDataX("shortcutRelPath", shortcut.relativePath);
    log.LogDataX("shortcutWorkingDir", shortcut.workingDir);
    FileSys::combinePaths(shortcut.workingDir, shortcut.relativePath, out);
    return !out.isEmpty() && FileSys::canonicalizePath(out);
}

}  // namespace quarvel
