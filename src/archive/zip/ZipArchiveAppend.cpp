/*
 * Turns bytes, paths and patterns into new entries of m_system. For paths, an AppendSpec is built
 * from the text and a snapshot of the settings; it tells what the text names, where to look for
 * it, and what the names in the archive begin with. appendFileEx passes a single file on to
 * appendOneFileOrDir, and lists, filters and adds what a directory or pattern yields. A monitor
 * can refuse an entry before it is added, and can stop a listing after a file was added.
 */
#include "archive/zip/ZipArchive.h"
#include "archive/zip/ZipNewEntry.h"
#include "io/FileInfo.h"
#include "io/FileList.h"
#include "io/FileSys.h"

// Adding entries, and the names that files get in the archive.

namespace quarvel {

namespace {

// What a text of the program names: one file, a directory, or the files that a pattern matches.
struct AppendSpec {
    // fullPath is the whole text resolved, baseDir the directory where a listing starts, and
    // fileNamePart the file name or pattern below it. For a directory, baseDir equals fullPath and
    // fileNamePart is "*".
    XString baseDir, fileNamePart, fullPath;
    std::string inzipBase;  // what names in the archive begin with
    // At most one of the three is set. None is set for a pattern, which is looked up only when the
    // files are listed.
    bool isSingleFile = false, isDirectory = false, notFound = false;

    AppendSpec(const XString& spec, bool saveExtraPath, const ZipSettings& settings, LogBase& log);
};

std::string stripped(const XString& path) {
    XString text(path);
    FileSys::stripRoot(text);
    return std::string(text.view());
}

// Keeps the last slash. Without one, rfind gives npos, and npos + 1 wraps to 0, so "a/b.txt" gives
// "a/" and "b.txt" gives an empty text.
std::string directoryOf(const std::string& path) { return path.substr(0, path.rfind('/') + 1); }

// Without "." and "..": an archive's names begin at its own root.
std::string insideName(const XString& path) {
    XString text(path);
    // Has to come first, so that the later steps meet one kind of separator. A text that is still
    // "../../docs/a.txt" at the loop below ends as "docs/a.txt".
    text.replaceChar('\\', '/');
    if (!text.isEmpty()) FileSys::canonicalizePath(text);
    std::string name = stripped(text);
    while (name.starts_with("../")) name.erase(0, 3);
    // A lone ".." has no slash behind it, so the loop doesn't catch it.
    return name == ".." ? "" : name;
}

// An empty directory adds no slash, as the name would then begin with one. Both "docs" and "docs/"
// with "a.txt" give "docs/a.txt".
std::string joined(const std::string& directory, const std::string& name) {
    return directory.empty() || directory.ends_with('/') ? directory + name : directory + '/' + name;
}

AppendSpec::AppendSpec(const XString& spec, bool saveExtraPath, const ZipSettings& settings, LogBase& log) {
    // Only '*' makes a pattern; a '?' is taken as part of a plain name.
    const bool isAbsolute = FileSys::isAbsolutePath(spec), hasPattern = spec.view().find('*') != std::string_view::npos;
    XString path(spec);
    // appendFromDir applies to relative texts only; an absolute one stays as it is.
    if (!isAbsolute && !settings.appendFromDir.isEmpty()) FileSys::combinePaths(settings.appendFromDir, spec, path);
    FileSys::getFullPathname(path, fullPath);

    const std::string extraPath = settings.discardPaths ? "" : stripped(fullPath);
    const std::string prefix = insideName(settings.pathPrefix);
    if (!hasPattern) {
        isDirectory = FileSys::isDirectory(fullPath, nullptr, log);
        // The listing's names are relative to the directory, so its own name doesn't appear: with
        // the prefix "backup", the file a.txt in /data/docs becomes "backup/a.txt", or
        // "data/docs/a.txt" with saveExtraPath.
        if (isDirectory) {
            baseDir = fullPath;
            fileNamePart = "*";
            inzipBase = saveExtraPath ? extraPath : prefix;
            return;
        }
        isSingleFile = FileSys::checkFileExists(fullPath, log);
        notFound = !isSingleFile;
    }
    FileSys::getFilenamePart(spec, fileNamePart);
    baseDir = fullPath;
    FileSys::toDirectoryPart(baseDir);
    if (isAbsolute)
        inzipBase = saveExtraPath ? directoryOf(extraPath) : prefix;
    else
        inzipBase = settings.discardPaths ? prefix : joined(prefix, directoryOf(insideName(spec)));
}

void logSpec(const AppendSpec& spec, const ZipSettings& settings, LogBase& log) {
    log.LogDataX("AppendFromDir", settings.appendFromDir);
    log.LogDataX("PathPrefix", settings.pathPrefix);
    log.LogDataX("BaseDir", spec.baseDir);
    log.LogData("InzipBase", spec.inzipBase);
    log.LogDataX("FilenamePart", spec.fileNamePart);
    log.LogDataLong("IsSpecificFile", spec.isSingleFile);
}

bool isExcluded(const XString& path, const ZipSettings& settings) {
    StringBuffer text(path);
    // Separators become '/' before the comparison, so the exclusions have to be written with '/',
    // too.
    text.replaceChar('\\', '/');
    return std::ranges::any_of(settings.exclusions,
                               [&](const auto& pattern) { return text.matchesWildcard(pattern, false); });
}

// False where the program wants no more.
bool tellAdded(const XString& path, uint64_t size, ProgressMonitor* monitor) {
    if (!monitor) return true;
    bool abort = false;
    monitor->getProgressEvent().FileAdded(path.getUtf8(), size, abort);
    monitor->progressInfo("fileAdded", path.getUtf8());
    return !abort;
}

// Without a monitor everything is wanted, since skip is changed only by an event.
bool isWanted(const XString& path, bool isDirectory, uint64_t size, ProgressMonitor* monitor) {
    bool skip = false;
    if (monitor && isDirectory) monitor->getProgressEvent().AddingDir(path.getUtf8(), skip);
    if (monitor && !isDirectory) monitor->getProgressEvent().AddingFile(path.getUtf8(), size, skip);
    return !skip;
}

}  // namespace

uint32_t ZipArchive::appendDataEntry(TextView name, std::span<const uint8_t> bytes, LogBase& log) {
    if (name.empty()) return (log.LogError("No filename was provided"), 0);
    return m_system->appendEntry(ZipEntryData::createFromBytes(*m_system, name, bytes)).id();
}

uint32_t ZipArchive::appendCompressedEntry(TextView name, std::span<const uint8_t> deflated, LogBase& log) {
    if (name.empty()) return (log.LogError("No filename was provided."), 0);
    auto entry = ZipEntryData::createFromDeflated(*m_system, name, deflated, log);
    // Where no entry could be made, the result is 0, which is no entry's id.
    return entry ? m_system->appendEntry(std::move(entry)).id() : 0;
}

uint32_t ZipArchive::appendNewDir(TextView name) {
    return m_system->appendEntry(ZipEntryFile::createDirEntry(*m_system, name)).id();
}

bool ZipArchive::appendFileEx(const XString& text, const FileChoice& choice, int& count, const _qvIoParams& io,
                              LogBase& log) {
    LogContextExitor context(log, "appendFileEx");
    count = 0;
    // Names and filters of the whole call come from this one copy, so a change of the settings
    // during an event takes effect with the next call.
    const ZipSettings settings = m_system->settings.snapshot();
    const AppendSpec spec(text, choice.saveExtraPath, settings, log);
    // A file that is named outright passes neither the exclusions nor the choices about hidden,
    // system and archive files; those apply to listings.
    if (spec.isSingleFile) {
        const bool ok = appendOneFileOrDir(text, choice.saveExtraPath, io, log);
        count = ok;
        return ok;
    }
    log.LogDataX("FilePattern", text);
    logSpec(spec, settings, log);
    log.LogDataBool("recurse", choice.recurse);
    if (spec.notFound) return fail(log, "File or directory not found.");

    _qvFileList2 list;
    list.setBaseDir(spec.baseDir);
    list.setPattern(spec.fileNamePart);
    list.setRecurse(choice.recurse);
    list.setArchiveOnly(choice.archiveOnly);
    list.setIncludeHidden(choice.includeHidden);
    list.setIncludeSystem(choice.includeSystem);
    list.setSkipInaccessible(settings.ignoreAccessDenied);
    ExtPtrArrayXs excludedDirs;
    for (const std::string& name : settings.excludedDirNames)
        excludedDirs.appendObject(std::make_unique<XString>(name));
    if (!list.addFiles(FileMatchingSpec(), &excludedDirs, io.monitor(), log)) return fail(log, "Failed to add files.");

    for (list.rewind(); list.hasCurrent(); list.nextFile()) {
        XString path, relative;
        list.getCurrentFullPath(path);
        list.getCurrentRelativePath(relative);
        const bool isDirectory = list.currentIsDirectory();
        // Without paths, directories have no place in the archive. The exclusions see the path
        // below baseDir, before the prefix is added and before discardPaths cuts it down to the
        // file name.
        if ((isDirectory && settings.discardPaths) || isExcluded(relative, settings)) continue;
        if (!isDirectory && !list.current().isRegular()) {  // reading it may never end
            log.LogDataX("neitherFileNorDirectory", path);
            continue;
        }
        if (!isWanted(path, isDirectory, list.getCurrentSize(), io.monitor())) continue;
        // The input is a copy because the result is written to relative itself.
        if (settings.discardPaths) FileSys::getFilenamePart(XString(relative), relative);
        const std::string name = joined(spec.inzipBase, std::string(relative.view()));
        auto entry = ZipEntryFile::createFileEntry(*m_system, isDirectory, path, name, log);
        entry->markAsListed();
        m_system->appendEntry(std::move(entry));
        // Directories count as well, though only files are reported through tellAdded.
        ++count;
        // The entry is in the archive and counted by now, so an abort only stops what would
        // follow.
        if (!isDirectory && !tellAdded(path, list.getCurrentSize(), io.monitor())) {
            log.LogError("Aborted by application callback.");
            break;
        }
    }
    log.LogDataLong("numAdded", count);
    return true;
}

bool ZipArchive::appendOneFileOrDir(const XString& text, bool saveExtraPath, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, "appendOneFileOrDir");
    const ZipSettings settings = m_system->settings.snapshot();
    const AppendSpec spec(text, saveExtraPath, settings, log);
    log.LogDataX("FileNameOrDir", text);
    logSpec(spec, settings, log);
    if (spec.notFound) {
        XString current;
        FileSys::getCurrentDir(current);
        log.LogDataX("currentWorkingDirectory", current);
        return fail(log, "File or directory not found.");
    }
    if (!spec.isSingleFile) {
        log.LogInfo("Appending directory...");
        std::string name = spec.inzipBase;
        // Here the directory itself is the entry, so its own name is needed: /data/docs with the
        // prefix "backup" becomes "backup/docs". With saveExtraPath inzipBase is already
        // "data/docs", unless discardPaths has emptied it.
        if (spec.isDirectory && (!saveExtraPath || settings.discardPaths)) {
            XString own;
            FileSys::getFilenamePart(spec.fullPath, own);
            name = joined(name, std::string(own.view()));
        }
        // "dir/*" is the directory; any other pattern names none.
        if (name.empty() || spec.fileNamePart.view().find_first_not_of('*') != std::string_view::npos)
            return fail(log, "File or directory not found.");
        // Adds the directory alone; unlike appendFileEx, this method doesn't list what is in it.
        appendNewDir(name);
        return true;
    }
    qvFileInfo info;
    if (!info.loadFileInfoUtf8(spec.fullPath, log)) return false;
    // A file that the monitor refuses is no failure: nothing is added, and the result is true.
    if (!isWanted(spec.fullPath, false, info.size, io.monitor())) return true;
    const std::string name = joined(spec.inzipBase, std::string(spec.fileNamePart.view()));
    m_system->appendEntry(ZipEntryFile::createFileEntry(*m_system, false, spec.fullPath, name, log));
    // Nothing follows that could be stopped, so the answer isn't looked at.
    tellAdded(spec.fullPath, info.size, io.monitor());
    return true;
}

}  // namespace quarvel
