#include "platform/FileStatus.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cstring>

#include "platform/Errno.h"

namespace quarvel::platform {

namespace {

constexpr unsigned wanted = STATX_BASIC_STATS | STATX_BTIME;

void fill(const struct statx& from, FileStatus& out) {
    out.mode = from.stx_mode & 07777;
    out.attributes = from.stx_mode & S_IWUSR ? 0u : readOnly;
    out.size = 0;
    if (S_ISDIR(from.stx_mode)) {
        out.attributes |= directory;
    } else if (S_ISREG(from.stx_mode)) {
        out.attributes |= archive;
        out.size = from.stx_size;
    } else if (!S_ISLNK(from.stx_mode)) {
        out.attributes |= Attribute::device;
    }
    out.accessed = from.stx_atime.tv_sec;
    out.modified = from.stx_mtime.tv_sec;
    out.created =
        from.stx_mask & STATX_BTIME ? from.stx_btime.tv_sec : std::min(from.stx_ctime.tv_sec, from.stx_mtime.tv_sec);
    out.device = makedev(from.stx_dev_major, from.stx_dev_minor);
    out.inode = from.stx_ino;
    out.owner = from.stx_uid;
    out.group = from.stx_gid;
    out.isPipe = S_ISFIFO(from.stx_mode);
}

bool isHidden(const char* path) {
    const char* end = path + strlen(path);
    while (end > path && end[-1] == '/') --end;
    const char* name = end;
    while (name > path && name[-1] != '/') --name;
    size_t size = end - name;
    return size > 0 && *name == '.' && !(size == 1 || (size == 2 && name[1] == '.'));
}

}  // namespace

bool getStatusAt(int handle, const char* name, FileStatus& out) {
    struct statx status;
    if (!name) {
        if (::statx(handle, "", AT_EMPTY_PATH, wanted, &status) != 0) return failErrno();
        fill(status, out);
        return true;
    }
    if (::statx(handle, name, AT_SYMLINK_NOFOLLOW, wanted, &status) != 0) return false;
    uint32_t marks = isHidden(name) ? hidden : 0u;
    if (S_ISLNK(status.stx_mode)) {
        marks |= symbolicLink;
        struct statx target;
        if (::statx(handle, name, 0, wanted, &target) == 0) status = target;
    }
    fill(status, out);
    out.attributes |= marks;
    return true;
}

bool getStatus(const Path& path, FileStatus& out) { return getStatusAt(AT_FDCWD, path.c_str(), out) || failPath(path); }

}  // namespace quarvel::platform
