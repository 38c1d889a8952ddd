#include "platform/File.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/Errno.h"

namespace quarvel::platform {

File& File::operator=(File&& other) noexcept {
    if (this != &other) {
        close();
        m_handle = std::exchange(other.m_handle, -1);
        m_removeWhenClosed = std::exchange(other.m_removeWhenClosed, {});
    }
    return *this;
}

bool File::close() {
    if (m_handle < 0) return true;
    // Linux gives the descriptor up even when close fails: never a second time.
    bool closed = ::close(std::exchange(m_handle, -1)) == 0 || errno == EINTR;
    if (!closed) failErrno();
    if (!m_removeWhenClosed.empty()) ::unlink(std::exchange(m_removeWhenClosed, {}).c_str());
    return closed;
}

// A file system without locks goes without.
bool File::lock(bool exclusive) {
    while (::flock(m_handle, (exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0) {
        if (errno == EWOULDBLOCK) return failErrno();
        if (errno != EINTR) break;
    }
    return true;
}

bool File::open(const Path& path, const OpenMode& mode) {
    close();
    if (path.isEmpty()) return failWith(pathNotFound);
    bool empties = mode.creation == Creation::makeOrEmpty || mode.creation == Creation::emptyExisting;
    bool writes = mode.write || mode.append;
    if (empties && !writes) return failWith(invalidParameter);

    int flags = O_CLOEXEC | O_NOCTTY | (writes ? mode.read ? O_RDWR : O_WRONLY : O_RDONLY);
    if (mode.creation == Creation::makeNew) flags |= O_CREAT | O_EXCL;
    if (mode.creation == Creation::makeOrEmpty || mode.creation == Creation::existingOrNew) flags |= O_CREAT;
    if (mode.append) flags |= O_APPEND;
    if (mode.writeThrough) flags |= O_SYNC;
    do m_handle = ::open(path.c_str(), flags, mode.permissions);
    while (m_handle < 0 && errno == EINTR);
    if (m_handle < 0) return failPath(path);

    struct stat status;
    if (::fstat(m_handle, &status) != 0) return (failErrno(), close(), false);
    if (S_ISDIR(status.st_mode) && !mode.directories) return (close(), failWith(accessDenied));
    if (S_ISREG(status.st_mode)) {
        if (!lock(mode.exclusive) || (empties && status.st_size > 0 && ::ftruncate(m_handle, 0) != 0 && !failErrno())) {
            uint32_t reason = lastError();
            close();
            return failWith(reason);
        }
        if (mode.removeWhenClosed) m_removeWhenClosed = path.text();
    }
    return true;
}

bool File::openTemporary(const Path& path, uint32_t permissions) {
    close();
    m_handle = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, permissions);
    return isOpen() || failPath(path);
}

bool File::read(void* out, size_t size, size_t& count) {
    ssize_t got;
    do got = ::read(m_handle, out, size);
    while (got < 0 && errno == EINTR);
    count = got > 0 ? size_t(got) : 0;
    return got >= 0 || failErrno();
}

bool File::write(const void* bytes, size_t size, size_t& count) {
    count = 0;
    auto at = static_cast<const char*>(bytes);
    while (count < size) {
        ssize_t written = ::write(m_handle, at + count, size - count);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return written < 0 ? failErrno() : failWith(diskFull);
        count += size_t(written);
    }
    return true;
}

bool File::seek(int64_t offset, Origin origin, int64_t* position) {
    constexpr int whence[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    off_t at = ::lseek(m_handle, offset, whence[int(origin)]);
    if (position) *position = at;
    return at >= 0 || failErrno();
}

bool File::truncate(int64_t size) { return ::ftruncate(m_handle, size) == 0 || failErrno(); }

bool File::reserve(int64_t size) {
    return size <= 0 || ::fallocate(m_handle, FALLOC_FL_KEEP_SIZE, 0, size) == 0 || errno != ENOSPC || failErrno();
}

bool File::setTimes(int64_t accessed, int64_t modified) {
    timespec times[2] = {{time_t(accessed), 0}, {time_t(modified), 0}};
    return ::futimens(m_handle, times) == 0 || failErrno();
}

bool File::setPermissions(uint32_t mode) { return ::fchmod(m_handle, mode & 07777) == 0 || failErrno(); }

bool File::setOwner(uint32_t owner, uint32_t group) { return ::fchown(m_handle, owner, group) == 0 || failErrno(); }

}  // namespace quarvel::platform
