#include "archive/tar/TarUnpacker.h"

#include <algorithm>

#include "io/EnsureDir.h"
#include "io/FileSys.h"
#include "io/OutputFile.h"

namespace quarvel {

std::string TarUnpacker::toText(TextView stored) const {
    XString text;
    text.appendFromCharset(stored, m_settings.charset);
    std::string path(text.view());
    std::ranges::replace(path, '\\', '/');
    return path;
}

TarUnpacker::Place TarUnpacker::place(const TarHeader& entry) const {
    std::string path = toText(entry.path);
    if (m_settings.discardsPaths) {
        const size_t end = path.find_last_not_of('/');
        const size_t slash = end == path.npos ? path.npos : path.rfind('/', end);
        if (slash != path.npos) path.erase(0, slash + 1);
    }
    if (m_settings.noAbsolutePaths) path.erase(0, path.find_first_not_of('/'));
    Place place;
    place.entryPath.setFromUtf8(path);
    XString inner(place.entryPath);
    FileSys::stripRoot(inner);
    place.isExcluded = !FileSys::combineInside(m_settings.directory, inner, place.outputPath) ||
                       m_settings.patterns.excludes(place.entryPath);
    return place;
}

bool TarUnpacker::makeDirectory(const Place& place, const TarHeader& entry, LogBase& log) const {
    return ensureUnpackedDir(m_settings.directory, place.outputPath, entry.mode, log);
}

std::unique_ptr<OutputFile> TarUnpacker::createFile(const Place& place, const TarHeader& entry, LogBase& log) {
    int reason;
    auto file = OutputFile::createForExtract(place.outputPath, false, reason, log, entry.mode & 0777);
    if (file) m_files[toKey(toText(entry.path))] = place.outputPath.view();
    return file;
}

bool TarUnpacker::finishFile(OutputFile& file, const TarHeader& entry, LogBase& log) {
    const auto known = [&](int64_t time) { return FileTime64(time ? time : entry.modified); };
    file.setFileTimes(known(entry.changed), known(entry.accessed), FileTime64(entry.modified), log);
    return file.closeFile() || fail(log, "Failed to write the last data of a file.");
}

// Links

// The path without its root, "." and "..".
std::string TarUnpacker::toKey(std::string path) {
    XString text(path);
    FileSys::stripRoot(text);
    FileSys::canonicalizePath(text);
    return std::string(text.view());
}

void TarUnpacker::addLink(const Place& place, const TarHeader& entry) {
    const std::string path = toText(entry.path);
    std::string target = toText(entry.linkName);
    // A symbolic link begins where it stands, a hard one at the archive's root.
    if (entry.typeFlag == TarHeader::symbolicLink && !target.starts_with('/'))
        target.insert(0, path, 0, path.rfind('/') + 1);
    m_links.push_back({toKey(path), toKey(target), place.outputPath});
}

bool TarUnpacker::makeLink(const Link& link, const std::string& target, LogBase& log) const {
    if (FileSys::isSameFile(target, link.outputPath)) return true;
    bool made = ensureFileUtf8(link.outputPath, log);
    if (made) {
        platform::removeFile(link.outputPath.view());
        made = platform::makeHardLink(platform::Path::exactly(target), link.outputPath.view());
        if (!made) log.LogLastWindowsError();
    }
    if (made) return true;
    log.LogError("Failed to make a link.");
    log.LogDataX("filePath", link.outputPath);
    return false;
}

bool TarUnpacker::makeLinks(LogBase& log) {
    // A link may lead to another one, which then comes first.
    std::unordered_multimap<std::string, const Link*, TextHash> waiting;
    std::vector<const Link*> ready;
    for (const Link& link : m_links) {
        if (m_files.contains(link.target))
            ready.push_back(&link);
        else
            waiting.emplace(link.target, &link);
    }
    while (!ready.empty()) {
        const Link& link = *ready.back();
        ready.pop_back();
        if (!makeLink(link, m_files[link.target], log)) return false;
        m_files[link.name] = link.outputPath.view();
        const auto [first, last] = waiting.equal_range(link.name);
        for (auto next = first; next != last; ++next) ready.push_back(next->second);
        waiting.erase(first, last);
    }
    if (!waiting.empty()) {
        log.LogInfo("Links are left out that lead to no unpacked file.");
        log.LogDataInt64("numLinks", int64_t(waiting.size()));
        m_numLeftOut += uint32_t(waiting.size());
        size_t shown = 0;
        for (const Link& link : m_links) {
            if (shown == 20) break;
            if (m_files.contains(link.name)) continue;
            log.LogData("link", link.name);
            ++shown;
        }
    }
    m_links.clear();
    return true;
}

}  // namespace quarvel
