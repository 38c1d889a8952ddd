#pragma once

#include <cstdint>

#include "platform/NativePath.h"

namespace quarvel::platform {

enum Attribute : uint32_t {
    readOnly = 0x1,  // its owner may not write it
    hidden = 0x2,    // its name begins with a dot
    system = 0x4,
    directory = 0x10,
    archive = 0x20,  // every regular file
    device = 0x40,
    normal = 0x80,
    symbolicLink = 0x400,
};

// What the system knows of a file. A symbolic link tells of what it leads to, marked as a link; one that
// leads nowhere tells of itself. Times are Unix seconds.
struct FileStatus {
    uint32_t attributes = 0;
    uint32_t mode = 0;  // permission bits
    uint64_t size = 0;  // 0 for a directory
    int64_t created = 0;
    int64_t accessed = 0;
    int64_t modified = 0;
    uint64_t device = 0;
    uint64_t inode = 0;
    uint32_t owner = 0;
    uint32_t group = 0;
    bool isPipe = false;  // with a name: a FIFO

    bool isDirectory() const { return attributes & directory; }
    bool isLink() const { return attributes & symbolicLink; }
    bool isRegular() const { return attributes & archive; }
    bool isSameFile(const FileStatus& other) const { return device == other.device && inode == other.inode; }
};

bool getStatus(const Path& path, FileStatus& out);
// The status of a name in an open directory, or of an open file when there is no name.
bool getStatusAt(int handle, const char* name, FileStatus& out);

}  // namespace quarvel::platform
