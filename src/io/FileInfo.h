#pragma once

#include "core/LogBase.h"
#include "io/SysTime.h"

namespace quarvel {

// What is known of one file or directory: loaded from here, or filled by whoever reads a server's listing.
class qvFileInfo {
public:
    // False with a flag that says why: not there, or held by somebody else. Without a flag the log says more.
    [[nodiscard]] bool loadFileInfoUtf8(TextView path, LogBase& log);

    bool isReadOnly() const { return attributes & 0x1; }
    bool isHidden() const { return attributes & 0x2; }
    bool isArchive() const { return attributes & 0x20; }
    // When it changed last, a directory when it was made, in local time as zip archives have it.
    void getDosDateTime(uint16_t& date, uint16_t& time) const;

    bool doesNotExist = false;
    bool accessDenied = false;
    bool isDirectory = false;
    bool isSymbolicLink = false;
    StringBuffer path;
    uint64_t size = 0;  // 0 for a directory
    uint32_t attributes = 0;
    FileTime64 lastModified;
    FileTime64 created;
    FileTime64 lastAccess;

    // From listings alone
    bool isRegularFile = false;
    StringBuffer listingFormat;  // "unix", "netware", "openvms" …
    StringBuffer permissions;    // as listed: drwxr-xr-x
    StringBuffer group;
    StringBuffer owner;
};

}  // namespace quarvel
