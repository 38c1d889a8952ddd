#include "platform/FileSystem.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "platform/Errno.h"

namespace quarvel::platform {

bool makeDirectory(const Path& path, uint32_t permissions) {
    return ::mkdir(path.c_str(), permissions) == 0 || failPath(path, alreadyExists);
}

bool removeDirectory(const Path& path) { return ::rmdir(path.c_str()) == 0 || failPath(path); }

bool removeFile(const Path& path) { return ::unlink(path.c_str()) == 0 || failPath(path); }

bool rename(const Path& from, const Path& to, bool replace) {
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), replace ? 0 : RENAME_NOREPLACE) == 0) return true;
    if (!replace && (errno == EINVAL || errno == ENOSYS)) {
        // The file system cannot do both in one step.
        struct stat status;
        if (::lstat(to.c_str(), &status) == 0) return failWith(alreadyExists);
        if (::rename(from.c_str(), to.c_str()) == 0) return true;
    }
    failPath(from, alreadyExists);
    // A missing name may also be the target's directory.
    struct stat status;
    if (lastError() == fileNotFound && ::lstat(from.c_str(), &status) == 0) return failWith(pathNotFound);
    return false;
}

bool copyContent(File& from, File& to) {
    // Inside the system where it can: some file systems then share the blocks. What it says of the end is not
    // trusted, since files without a size, as in /proc, seem to end at once.
    while (::copy_file_range(from.m_handle, nullptr, to.m_handle, nullptr, 1 << 30, 0) > 0) {
    }
    auto buffer = std::make_unique<char[]>(1 << 18);
    for (size_t count, written;;) {
        if (!from.read(buffer.get(), 1 << 18, count)) return false;
        if (count == 0) return true;
        if (!to.write(buffer.get(), count, written)) return false;
    }
}

bool setPermissions(const Path& path, uint32_t mode) {
    return ::chmod(path.c_str(), mode & 07777) == 0 || failPath(path);
}

bool setTimes(const Path& path, int64_t accessed, int64_t modified) {
    timespec times[2] = {{time_t(accessed), 0}, {time_t(modified), 0}};
    return ::utimensat(AT_FDCWD, path.c_str(), times, 0) == 0 || failPath(path);
}

bool makeSymbolicLink(const std::string& target, const Path& link) {
    return ::symlink(target.c_str(), link.c_str()) == 0 || failPath(link, alreadyExists);
}

bool readSymbolicLink(const Path& link, std::string& target) {
    char text[PATH_MAX];
    const ssize_t size = ::readlink(link.c_str(), text, sizeof text);
    if (size < 0) return failPath(link);
    target.assign(text, size_t(size));
    return true;
}

bool makeHardLink(const Path& file, const Path& name) {
    if (::link(file.c_str(), name.c_str()) == 0) return true;
    struct stat status;
    const int number = errno;
    const Path& missing = ::lstat(file.c_str(), &status) == 0 ? name : file;
    errno = number;
    return failPath(missing, alreadyExists);
}

bool resolveLinks(const Path& path, std::string& out) {
    auto real = [](const std::string& text, std::string& to) {
        std::unique_ptr<char, decltype(&std::free)> found(::realpath(text.c_str(), nullptr), &std::free);
        if (found) to = found.get();
        return bool(found);
    };
    if (real(path.text(), out)) return true;
    if (errno != ENOENT) return failPath(path);
    // The last name is missing, or is a link to a missing one.
    std::string at = path.text();
    for (int links = 0; links < 40; ++links) {
        while (at.size() > 1 && at.back() == '/') at.pop_back();
        size_t cut = at.rfind('/');
        std::string folder = cut == std::string::npos ? "." : cut == 0 ? "/" : at.substr(0, cut);
        if (!real(folder, folder)) return failPath(path);
        if (folder.back() != '/') folder += '/';
        at = folder + at.substr(cut == std::string::npos ? 0 : cut + 1);
        std::string next;
        if (!readSymbolicLink(Path::exactly(at), next)) {
            out = at;
            return true;
        }
        at = next.starts_with('/') ? next : folder + next;
    }
    return failWith(tooManyLinks);
}

std::string currentDirectory() {
    std::unique_ptr<char, decltype(&std::free)> path(::getcwd(nullptr, 0), &std::free);
    if (!path) failErrno();
    return path ? path.get() : "";
}

bool setCurrentDirectory(const Path& path) { return ::chdir(path.c_str()) == 0 || failPath(path); }

std::string temporaryDirectory() {
    const char* chosen = std::getenv("TMPDIR");
    return chosen && *chosen ? chosen : "/tmp";
}

std::string homeDirectory() {
    if (const char* home = std::getenv("HOME"); home && *home) return home;
    char buffer[4096];
    passwd entry, *found = nullptr;
    return ::getpwuid_r(::getuid(), &entry, buffer, sizeof buffer, &found) == 0 && found ? found->pw_dir : "/";
}

}  // namespace quarvel::platform
