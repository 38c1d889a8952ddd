#include "io/EnsureDir.h"

#include "io/FileSys.h"

namespace quarvel {

namespace {

bool ensureOneDir(const std::string& path, ExtPtrArraySb* created, LogBase& log) {
    bool missing;
    LogNull silent;
    if (path == "." || FileSys::isDirectory(path, &missing, silent)) return true;
    if (!FileSys::createDirWin32(path, log)) return false;
    if (created) created->appendString(path + 'D');
    return true;
}

bool fail(TextView message, const std::string& path, LogBase& log) {
    log.LogError(message);
    log.LogData("path", path);
    return false;
}

}  // namespace

bool ensureDir(TextView directory, ExtPtrArraySb* created, LogBase& log) {
    LogContextExitor context(log, "ensureDir");
    if (StringBuffer(directory).isWhitespaceOnly()) return true;
    std::string path = platform::Path(directory.view()).text();
    while (path.size() > 1 && path.back() == '/') path.pop_back();
    LogNull silent;
    if (ensureOneDir(path, created, silent)) return true;
    // The whole path failed: a directory on the way is missing.
    for (size_t at = path.find('/', 1); at != path.npos; at = path.find('/', at + 1))
        if (std::string part = path.substr(0, at); part.back() != '/' && !ensureOneDir(part, created, log))
            return fail("Cannot ensure directory existence (2)", part, log);
    return ensureOneDir(path, created, log) || fail("Cannot ensure directory existence (3)", path, log);
}

bool ensureFile(TextView filePath, ExtPtrArraySb* created, LogBase& log) {
    LogContextExitor context(log, "ensureFile");
    if (filePath.isNone()) return fail(log, "No filePath");
    size_t cut = filePath.view().find_last_of("/\\");
    return cut == std::string_view::npos || cut == 0 || ensureDir(filePath.view().substr(0, cut), created, log);
}

bool ensureUnpackedDir(TextView root, TextView directory, uint32_t permissions, LogBase& log) {
    const TextView path = directory.view().substr(0, directory.view().find_last_not_of('/') + 1);
    if (!ensureDirUtf8(root, log) || !ensureFileUtf8(path, log)) return false;
    platform::makeDirectory(path.view(), (permissions | (permissions >> 2 & 0111) | 0700) & 0777);
    return ensureDirUtf8(path, log);
}

}  // namespace quarvel
