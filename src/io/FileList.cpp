#include "io/FileList.h"

#include <algorithm>

#include "io/FileSys.h"
#include "platform/Clock.h"
#include "platform/Error.h"

namespace quarvel {

namespace {

// In lower case, or empty for a pattern that everything matches.
std::string preparePattern(TextView pattern) {
    if (pattern.empty() || pattern.view() == "*" || pattern.view() == "*.*") return {};
    XString lower(pattern);
    lower.toLowerCase();
    return lower.getUtf8();
}

size_t characterSize(std::string_view text, size_t at) {
    size_t size = 1;
    while (at + size < text.size() && (uint8_t(text[at + size]) & 0xC0) == 0x80) ++size;
    return size;
}

bool matches(std::string_view name, const std::string& pattern) {
    if (pattern.empty()) return true;
    XString lower(name);
    lower.toLowerCase();
    std::string_view text = lower.view();
    // On a mismatch the last star takes one character more.
    size_t at = 0, in = 0, star = std::string::npos, starAt = 0;
    while (at < text.size()) {
        if (in < pattern.size() && pattern[in] == '*') {
            star = in++;
            starAt = at;
        } else if (in < pattern.size() && pattern[in] == '?') {
            at += characterSize(text, at);
            ++in;
        } else if (in < pattern.size() && pattern[in] == text[at]) {
            ++at;
            ++in;
        } else if (star != std::string::npos) {
            at = ++starAt;
            in = star + 1;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', in) == std::string::npos;
}

std::string withSlash(TextView directory) {
    std::string text = platform::Path(directory.view()).text();
    if (!text.empty() && text.back() != '/') text += '/';
    return text;
}

}  // namespace

bool _qvFindFile::openFind(TextView directory, TextView pattern, LogBase& log) {
    m_pattern = preparePattern(pattern);
    if (m_listing.open(directory.view())) return true;
    log.LogLastWindowsError();
    log.LogBracketed("ffWin32OpenDir_longPath", directory);
    return false;
}

bool _qvFindFile::findNext() {
    while (m_listing.next())
        if (matches(m_listing.name(), m_pattern)) return true;
    return false;
}

void _qvFileList2::setBaseDir(TextView directory) {
    m_baseDir = platform::Path(directory.view()).text();
    m_baseDirGiven = true;
}

bool _qvFileList2::addFilesMax(int maxCount, const FileMatchingSpec& spec, const ExtPtrArrayXs* excluded,
                               ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "addFilesMax");
    if (!m_baseDirGiven) m_baseDir = platform::currentDirectory();
    std::string pattern = preparePattern(m_pattern);
    size_t first = m_entries.size();
    auto isFull = [&] { return maxCount > 0 && m_entries.size() - first >= size_t(maxCount); };

    platform::Directory listing;
    // Directories wait there in the order in which they were met.
    size_t next = m_directories.size();
    std::string base = withSlash(m_baseDir);
    const size_t baseSize = m_baseDirGiven ? base.size() : 0;
    m_directories.push_back({std::move(base), baseSize});
    for (; next < m_directories.size(); ++next) {
        std::string directory = m_directories[next].path;
        if (!listing.open(platform::Path::exactly(directory.empty() ? "." : directory))) {
            uint32_t error = platform::lastError();
            if (!m_recurse) return true;
            if (m_skipInaccessible && (error == platform::accessDenied || error == platform::sharingViolation))
                continue;
            log.LogError("FindFirst on sub-directory failed.");
            log.LogData("dir", directory);
            log.LogData("winError", platform::errorText(error));
            return false;
        }
        // Subdirectories are listed behind the files.
        std::vector<Entry> subdirectories;
        while (listing.next()) {
            if (monitor && monitor->abortCheck(log)) return fail(log, "Aborted by application callback.");
            std::string_view name = listing.name();
            bool fits = matches(name, pattern);
            if (!fits && !m_recurse) continue;
            const platform::FileStatus& status = listing.status();
            bool shown = m_includeHidden || !(status.attributes & platform::hidden);
            if (!status.isDirectory()) {
                if (fits && shown && !m_directoriesOnly && !spec.skipFile(name))
                    m_entries.push_back({std::string(name), uint32_t(next), status});
                if (isFull()) return true;
                continue;
            }
            if (spec.skipDirectory(name) || (excluded && excluded->containsUtf8(name, true))) continue;
            if (shown && (m_recurse || m_directoriesOnly))
                subdirectories.push_back({std::string(name), uint32_t(next), status});
            if (m_recurse && !status.isLink()) m_directories.push_back({directory + std::string(name) + '/', baseSize});
        }
        for (Entry& subdirectory : subdirectories) {
            m_entries.push_back(std::move(subdirectory));
            if (isFull()) return true;
        }
    }
    return true;
}

void _qvFileList2::sortByPath() {
    std::vector<std::pair<std::string, Entry>> sorted;
    sorted.reserve(m_entries.size());
    for (Entry& entry : m_entries) {
        std::string path = m_directories[entry.directory].path + entry.name;
        std::ranges::replace(path, '/', '\0');  // before all that a name can have
        sorted.emplace_back(std::move(path), std::move(entry));
    }
    std::ranges::sort(sorted, {}, &std::pair<std::string, Entry>::first);
    for (size_t i = 0; i < sorted.size(); ++i) m_entries[i] = std::move(sorted[i].second);
}

const platform::FileStatus& _qvFileList2::current() const {
    static const platform::FileStatus none;
    return hasCurrent() ? m_entries[m_cursor].status : none;
}

void _qvFileList2::getCurrentFullPath(XString& out) const {
    out.clear();
    if (hasCurrent()) out.setFromUtf8(m_directories[m_entries[m_cursor].directory].path + m_entries[m_cursor].name);
}

void _qvFileList2::getCurrentRelativePath(XString& out) const {
    getCurrentFullPath(out);
    if (hasCurrent())
        out.setFromUtf8(std::string(out.view().substr(m_directories[m_entries[m_cursor].directory].baseSize)));
}

void _qvFileList2::clearFiles() {
    m_entries.clear();
    m_directories.clear();
    m_cursor = 0;
}

namespace {

bool listPaths(TextView directory, TextView pattern, const FileMatchingSpec& spec, bool directories, ExtPtrArraySb& out,
               LogBase& log) {
    _qvFileList2 list;
    list.setBaseDir(directory);
    list.setPattern(pattern);
    list.setDirectoriesOnly(directories);
    if (!list.addFiles(spec, nullptr, nullptr, log)) return fail(log, "Failed to add files.");
    XString path;
    for (list.rewind(); list.hasCurrent(); list.nextFile()) {
        if (directories && list.currentIsLink()) continue;
        list.getCurrentFullPath(path);
        out.appendString(path);
    }
    return true;
}

}  // namespace

bool getFilesInDirectory(TextView directory, TextView pattern, const FileMatchingSpec& spec, ExtPtrArraySb& out,
                         LogBase& log) {
    LogContextExitor context(log, "getFilesInDirectory");
    return listPaths(directory, pattern, spec, false, out, log);
}

bool getDirsInDirectory(TextView directory, TextView pattern, const FileMatchingSpec& spec, ExtPtrArraySb& out,
                        LogBase& log) {
    LogContextExitor context(log, "getDirsInDirectory");
    return listPaths(directory, pattern, spec, true, out, log);
}

bool treeSize(TextView directory, bool recurse, const FileMatchingSpec& patterns, TreeSize& out,
              ProgressMonitor* monitor, LogBase& log, const std::function<bool(LogBase&)>& continues) {
    LogContextExitor context(log, "treeSize");
    FileMatchingSpec spec;
    spec.copyPatternsFrom(patterns);
    spec.parsePatterns();
    uint32_t start = platform::tickCount();
    out = {};
    std::vector<std::string> waiting{withSlash(directory)};
    platform::Directory listing;
    while (!waiting.empty()) {
        std::string at = std::move(waiting.back());
        waiting.pop_back();
        if (listing.open(platform::Path::exactly(at)))
            while (listing.next()) {
                if (monitor && monitor->abortCheck(log)) return false;
                const platform::FileStatus& status = listing.status();
                if (!status.isDirectory()) {
                    if (spec.skipFile(listing.name())) continue;
                    ++out.fileCount;
                    out.totalBytes += status.size;
                } else if (recurse && !status.isLink() && !spec.skipDirectory(listing.name())) {
                    ++out.directoryCount;
                    waiting.push_back(at + std::string(listing.name()) + '/');
                }
            }
        if (continues && !continues(log)) return false;
    }
    log.LogElapsedMs("treeSize", start);
    return true;
}

}  // namespace quarvel
