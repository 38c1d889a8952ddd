#include "io/FileInfo.h"

#include "io/FileSys.h"
#include "platform/Error.h"

namespace quarvel {

bool qvFileInfo::loadFileInfoUtf8(TextView from, LogBase& log) {
    *this = {};
    if (from.isNone()) return false;
    platform::FileStatus status;
    if (!platform::getStatus(from.view(), status)) {
        LogNull silent;
        doesNotExist = !FileSys::fileExists(from, nullptr, silent);
        doesNotExist ? log.LogError("File does not exist.") : log.LogLastWindowsError();
        return false;
    }
    path.setString(from);
    attributes = status.attributes;
    isDirectory = status.isDirectory();
    if (status.isRegular()) {
        QuarvelHandle file;
        int reason;
        if (!FileSys::openForReadInto(file, from, reason, log)) {
            accessDenied = reason == FileSys::accessDenied;
            return false;
        }
    }
    size = status.size;
    lastModified = FileTime64(status.modified);
    created = FileTime64(status.created);
    lastAccess = FileTime64(status.accessed);
    return true;
}

void qvFileInfo::getDosDateTime(uint16_t& date, uint16_t& time) const {
    QuarvelSysTime when;
    (isDirectory ? created : lastModified).toSystemTime(when);
    when.toDosDateTime(true, date, time);
}

}  // namespace quarvel
