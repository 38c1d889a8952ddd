#include "platform/Directory.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <functional>

#include "platform/Errno.h"
#include "platform/FileSystem.h"

namespace quarvel::platform {

namespace {

constexpr int openFlags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

// The names in an open directory, each with a closing zero. The handle stays open.
bool readNames(int handle, std::string& names) {
    int own = ::fcntl(handle, F_DUPFD_CLOEXEC, 0);
    DIR* stream = own < 0 ? nullptr : ::fdopendir(own);
    if (!stream) {
        failErrno();
        if (own >= 0) ::close(own);
        return false;
    }
    errno = 0;
    while (dirent* entry = ::readdir(stream)) {
        const char* name = entry->d_name;
        if (strcmp(name, ".") != 0 && strcmp(name, "..") != 0) names.append(name, strlen(name) + 1);
        errno = 0;
    }
    bool complete = errno == 0 || failErrno();
    ::closedir(stream);
    return complete;
}

}  // namespace

bool Directory::open(const Path& path) {
    close();
    m_handle = ::open(path.c_str(), openFlags);
    if (m_handle < 0) return failPath(path);
    if (!readNames(m_handle, m_text)) return (close(), false);
    for (const char *at = m_text.data(), *end = at + m_text.size(); at < end; at += strlen(at) + 1)
        m_names.push_back(at);
    std::sort(m_names.begin(), m_names.end(), [](const char* a, const char* b) { return strcmp(a, b) < 0; });
    return true;
}

void Directory::close() {
    if (m_handle >= 0) ::close(m_handle);
    m_handle = -1;
    m_text.clear();
    m_names.clear();
    m_next = 0;
    m_current = {};
}

bool Directory::next() {
    m_statusKnown = false;
    if (m_next >= m_names.size()) return (m_current = {}, false);
    m_current = m_names[m_next++];
    return true;
}

const FileStatus& Directory::status() const {
    if (!m_statusKnown) {
        m_statusKnown = true;
        if (m_current.empty() || !getStatusAt(m_handle, m_current.data(), m_status)) m_status = {};
    }
    return m_status;
}

// Works on handles, so that no name on the way can be swapped for a link while it runs.
bool removeTree(const Path& path, const std::function<void(const std::string&, bool)>& failed) {
    struct Level {
        int handle;
        std::string path, names;
        size_t next = 0;
    };
    std::vector<Level> levels;
    bool complete = true;
    auto fail = [&](const std::string& what, bool directory) {
        complete = false;
        if (failed) failed(what, directory);
    };
    auto enter = [&](int parent, const char* name, std::string full) {
        int handle = ::openat(parent, name, openFlags | O_NOFOLLOW);
        if (handle < 0) return failErrno();
        levels.push_back({handle, std::move(full), {}});
        readNames(handle, levels.back().names);
        return true;
    };

    std::string root = path.text();
    while (root.size() > 1 && root.back() == '/') root.pop_back();  // else a link would be followed
    if (root.empty()) return failWith(pathNotFound);
    FileStatus status;
    if (!getStatus(Path::exactly(root), status)) return false;
    if (status.isLink()) return removeFile(Path::exactly(root));
    FileStatus everything;
    if (getStatus("/", everything) && status.isSameFile(everything)) return failWith(accessDenied);
    if (!enter(AT_FDCWD, root.c_str(), root)) return false;

    while (!levels.empty()) {
        Level& level = levels.back();
        if (level.next < level.names.size()) {
            const char* name = level.names.c_str() + level.next;
            level.next += strlen(name) + 1;
            if (::unlinkat(level.handle, name, 0) == 0 || errno == ENOENT) continue;
            std::string full = level.path + '/' + name;
            bool directory = errno == EISDIR || errno == EPERM;
            failErrno();
            if (directory && enter(level.handle, name, full)) continue;
            fail(full, directory);
            continue;
        }
        Level done = std::move(levels.back());
        levels.pop_back();
        ::close(done.handle);
        int parent = levels.empty() ? AT_FDCWD : levels.back().handle;
        const char* name = levels.empty() ? root.c_str() : done.path.c_str() + levels.back().path.size() + 1;
        if (::unlinkat(parent, name, AT_REMOVEDIR) != 0 && errno != ENOENT) {
            failErrno();
            fail(done.path, true);
        }
    }
    return complete;
}

}  // namespace quarvel::platform
