#include "api/DirTree.h"

#include <climits>

#include "core/MethodFrame.h"
#include "io/FileSys.h"

namespace quarvel {

using platform::Path;

ClsDirTree::ClsDirTree() : m_baseDir(platform::currentDirectory()) {}

void ClsDirTree::get_BaseDir(XString& out) const {
    CritSecExitor lock(*this);
    out.setFromUtf8(m_baseDir);
}

void ClsDirTree::put_BaseDir(const XString& path) {
    CritSecExitor lock(*this);
    XString full;
    FileSys::getFullPathname(path, full);
    m_baseDir = full.view();
}

bool ClsDirTree::BeginIterate() {
    MethodFrame frame(*this, "BeginIterate");
    frame.log().LogData("baseDir", m_baseDir);
    if (m_baseDir.empty()) m_baseDir = platform::currentDirectory();
    m_listing.close();
    m_waiting.assign(1, m_baseDir);
    m_done = false;
    return frame.finish(advance(frame.log()));
}

bool ClsDirTree::AdvancePosition() {
    MethodFrame frame(*this, "AdvancePosition");
    LogNull silent;  // a subdirectory that cannot be read is passed over
    return advance(silent);
}

bool ClsDirTree::advance(LogBase& log) {
    while (!m_done) {
        if (m_listing.isOpen() && m_listing.next()) {
            if (m_recurse && get_IsDirectory() && !m_listing.status().isLink()) m_waiting.push_back(fullPath());
            return true;
        }
        m_listing.close();
        if (m_waiting.empty()) {
            m_done = true;
        } else {
            m_directory = std::move(m_waiting.front());
            m_waiting.pop_front();
            if (!m_listing.open(Path::exactly(m_directory))) log.LogLastWindowsError();
            if (!m_directory.ends_with('/')) m_directory += '/';
        }
    }
    return false;
}

std::string ClsDirTree::fullPath() const { return m_directory + std::string(m_listing.name()); }

bool ClsDirTree::get_IsDirectory() const {
    CritSecExitor lock(*this);
    return !m_done && m_listing.status().isDirectory();
}

int64_t ClsDirTree::get_FileSize64() const {
    CritSecExitor lock(*this);
    return m_done ? 0 : int64_t(m_listing.status().size);
}

int ClsDirTree::get_FileSize32() const {
    int64_t size = get_FileSize64();
    return size <= INT_MAX ? int(size) : 0;
}

void ClsDirTree::get_FileSizeStr(XString& out) const {
    CritSecExitor lock(*this);
    if (!m_done) out.appendInt64(get_FileSize64());
}

void ClsDirTree::get_FullPath(XString& out) const {
    CritSecExitor lock(*this);
    if (!m_done) out.setFromUtf8(fullPath());
}

void ClsDirTree::get_RelativePath(XString& out) const {
    CritSecExitor lock(*this);
    if (m_done) return;
    std::string path = fullPath();
    if (path.starts_with(m_baseDir)) path.erase(0, m_baseDir.size());
    if (path.starts_with('/')) path.erase(0, 1);
    out.setFromUtf8(path);
}

}  // namespace quarvel
