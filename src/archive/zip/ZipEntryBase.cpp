/*
 * Holds what archive entries of all kinds share: names, times, copying, and unpacking to disk.
 * inflateToFile is the centre of the last: it builds a path inside the target directory, makes the
 * directories, creates the file, lets the entry's own inflateToOutput fill it, then sets times and
 * attributes. The ZipExtraction passed from entry to entry carries the options along with the
 * count, the directories that failed and whether anything is missing. Name changes go through the
 * archive's lock and its name index.
 */
#include "archive/zip/ZipEntryBase.h"

#include <algorithm>

#include "archive/zip/ZipSystem.h"
#include "io/EnsureDir.h"
#include "io/FileSys.h"
#include "io/OutputFile.h"

namespace quarvel {

ZipEntryBase::ZipEntryBase(ZipSystem& archive, Type type) : m_archive(archive), m_type(type) {}

// Names

std::string ZipEntryBase::withSlashes(TextView name) {
    std::string text(name.view());
    std::ranges::replace(text, '\\', '/');
    return text;
}

// Turns backslashes into slashes and drops the characters < > * ? and |, so "a\b?.txt" becomes
// "a/b.txt".
StringBuffer ZipEntryBase::sanitizedName(TextView name) {
    std::string text = withSlashes(name);
    std::erase_if(text, [](char c) { return std::string_view("<>*?|").find(c) != std::string_view::npos; });
    return StringBuffer(text);
}

void ZipEntryBase::setFileName(TextView name) {
    CritSecExitor lock(m_archive);
    // The entry leaves the index while it still has the old name and returns with the new one.
    // Changing the name in between keeps the index from holding it under a name that it no longer
    // has. Without an index there is nothing to update.
    if (m_archive.m_names) m_archive.m_names->remove(*this);
    m_name = withSlashes(name);
    if (m_archive.m_names) m_archive.m_names->add(*this);
}

StringBuffer ZipEntryBase::getFileNameHex() const {
    const std::string name = plainName();
    StringBuffer hex;
    DataBuffer::encodeHex(name.data(), name.size(), false, hex);
    return hex;
}

// Times

QuarvelSysTime ZipEntryBase::getSourceLastModified() const {
    // An entry with no source time of its own counts as modified now.
    QuarvelSysTime now;
    now.getCurrentLocal();
    return now;
}

QuarvelSysTime ZipEntryBase::getLastModified() const {
    // A time that was set explicitly goes before that of the source. It is kept in DOS form, which
    // has steps of two seconds, so it may come back slightly changed.
    if (!m_lastModified) return getSourceLastModified();
    QuarvelSysTime time;
    time.setFromDosDateTime(m_lastModified->date, m_lastModified->time);
    return time;
}

void ZipEntryBase::setLastModified(const QuarvelSysTime& time) {
    m_lastModified.emplace();
    time.toDosDateTime(true, m_lastModified->date, m_lastModified->time);
}

bool ZipEntryBase::readCompressedData(DataBuffer&, LogBase& log) const {
    return fail(log, "Must be an entry within an opened zip archive.");
}

// Name and comment are asked for through the other entry's methods, the rest is copied directly.
// The name is set without setFileName, so this does not touch the name index.
void ZipEntryBase::takeStateOf(const ZipEntryBase& other) {
    m_id = other.m_id;
    m_name = other.plainName();
    m_comment = other.getComment();
    m_lastModified = other.m_lastModified;
    textFlag = other.textFlag;
    m_compressionLevel = other.m_compressionLevel;
}

std::unique_ptr<ZipEntryBase> ZipEntryBase::copyForReading() const {
    auto copy = makeTwin();
    copy->takeStateOf(*this);
    return copy;
}

// Files

bool ZipEntryBase::buildOutputPath(const XString& baseDir, bool discardPaths, XString& out) const {
    XString name(plainName());
    FileSys::stripRoot(name);
    std::string inner(name.view());
    while (inner.ends_with('/')) inner.pop_back();
    // "docs/a/b.txt" becomes "b.txt". Without a slash, rfind gives npos, and npos + 1 is 0, so
    // nothing is erased. Trailing slashes had to go first, or "docs/a/" would end up empty.
    if (discardPaths) inner.erase(0, inner.rfind('/') + 1);
    if (inner.empty() && isDirectory()) {  // the archive's own root
        out = baseDir;
        return true;
    }
    return FileSys::combineInside(baseDir, inner, out);
}

bool ZipEntryBase::targetFileExists(const XString& baseDir, bool discardPaths, LogBase& log) const {
    XString path;
    // A name that gives no path counts as not existing. The entry thus stays chosen, and
    // inflateToFile reports the bad name.
    return buildOutputPath(baseDir, discardPaths, path) && FileSys::checkFileExists(path, log);
}

bool ZipEntryBase::isNewerThanFile(const XString& baseDir, bool discardPaths) const {
    // Entries that do not come from an opened archive are always taken, and so are those whose
    // target is missing or has no readable time.
    if (m_type != mapped) return true;
    LogNull quiet;
    XString path;
    FileTime64 onDisk, stored;
    if (!buildOutputPath(baseDir, discardPaths, path) || !FileSys::getLastModTimeUtf8(path, onDisk, quiet)) return true;
    getSourceLastModified().toFileTime64(stored);
    // Compared as Unix times, in whole seconds. An equal time is not newer, so unpacking the same
    // archive twice leaves the files alone.
    return FileTime64::compareUnixTime32(stored, onDisk) > 0;
}

bool ZipEntryBase::makeDirectory(const XString& path, std::optional<uint32_t> permissions, ZipExtraction& to,
                                 LogBase& log) const {
    // A directory that failed once is not tried again. If it was to hold 1000 files, they all fail
    // quickly and the log names it once.
    if (to.failedDirs.contains(std::string(path.view()))) return false;
    if (permissions ? ensureUnpackedDir(to.baseDir, path, *permissions, log) : ensureDirUtf8(path, log)) return true;
    to.failedDirs.emplace(path.view());
    log.LogDataX("UnzipFailedDir", path);
    return false;
}

// Some files may be missing without harm. The others count as done, so that the percentage goes on.
bool ZipEntryBase::failToCreate(const XString& path, int reason, ZipExtraction& to, const _qvIoParams& io,
                                LogBase& log) const {
    // This one does not even mark the extraction as incomplete. The cases below do, also where
    // they return true, so that a caller who needs every file still learns of it.
    if (path.endsWithUtf8("Thumbs.db", false)) return true;
    to.isIncomplete = true;
    if (getUncompressedSize() == 0) {
        log.LogInfo("Ignoring error because file size is zero.");
        return true;
    }
    if (reason == FileSys::accessDenied &&
        m_archive.settings.read([](auto& settings) { return settings.ignoreAccessDenied; }))
        return true;
    log.LogDataX("UnzipFailedFilename", path);
    // The entry's bytes will not be inflated, so they are counted here for the progress to reach
    // its total.
    if (io.monitor()) io.monitor()->consumeProgressNoAbort(int64_t(getUncompressedSize()), log);
    return false;
}

bool ZipEntryBase::inflateToFile(ZipExtraction& to, const _qvIoParams& io, LogBase& log) {
    LogContextExitor context(log, m_type == mapped ? "inflateMappedEntry"
                                  : m_type == data ? "inflateDataEntry"
                                                   : "inflateFileEntry");
    // With paths discarded, all files go straight into the target directory, and a directory entry
    // has nothing to make.
    if (isDirectory() && to.discardPaths) return true;
    XString path;
    if (!buildOutputPath(to.baseDir, to.discardPaths, path)) {
        log.LogError("The name of the entry leads out of the directory, or is none.");
        log.LogDataQpStr("UnzipFailedFilename", plainName());
        if (io.monitor()) io.monitor()->consumeProgressNoAbort(int64_t(getUncompressedSize()), log);
        return false;
    }
    FileTime64 modified;
    getLastModified().toFileTime64(modified);
    std::optional<uint32_t> permissions = getPermissions();
    if (isDirectory()) {
        // Directories return from this branch before numUnzipped is raised, so the count is one of
        // files.
        if (!makeDirectory(path, permissions, to, log)) return false;
        FileSys::setAllFileTimes(path, modified, log);
        return true;
    }

    // The target is the very file that the entry is read from. Creating it would destroy the
    // content before it could be read, so it counts as unpacked already.
    if (isSourceFile(path)) {
        ++to.numUnzipped;
        return true;
    }
    if (!to.discardPaths) {
        const size_t slash = path.view().rfind('/');
        const XString parent(path.view().substr(0, slash == std::string_view::npos ? 0 : slash));
        // Archives need not have entries for their directories, so the parent is made here,
        // without permissions of its own.
        if (!parent.isEmpty() && !makeDirectory(parent, {}, to, log)) return false;
    }
    // A wrong password costs no file that is there.
    const bool replaces = FileSys::checkFileExists(path, log);
    if (replaces && verifyEntryPassword(log) == false) {
        log.LogError("Unzip failed");
        log.LogDataX("path", path);
        return false;
    }
    // The new one gets those that somebody chose for the old one. A link has none.
    if (replaces && FileSys::getFileType(path, log) == FileSys::file) permissions.reset();
    // 0200 is the owner's right to write: 0444 becomes 0644.
    if (permissions && to.clearReadOnly) *permissions |= 0200;
    int reason;
    const auto file = OutputFile::createForExtract(path, false, reason, log, permissions);
    if (!file) return failToCreate(path, reason, to, io, log);
    bool ok;
    {
        LogContextExitor inner(log, "inflateToOutput2");
        ok = inflateToOutput(*file, io, log);
    }
    // Set after the last write, which would otherwise change the time again.
    if (ok) file->setFileTime(modified, log);
    // The file is closed first in either case, so that a partial one is no longer open when it is
    // deleted.
    if (!file->closeFile() || !ok) {
        FileSys::deleteFileUtf8(path, log);
        log.LogError("Unzip failed");
        log.LogDataX("path", path);
        return false;
    }
    ++to.numUnzipped;
    const uint32_t attributes = getFileAttributes();
    // Comes last, since a read-only file could hinder the steps before. The content is complete by
    // now, so a failure here is logged but the entry still counts as unpacked.
    if (attributes & platform::readOnly && !to.clearReadOnly && !FileSys::setAttributesUtf8(path, attributes)) {
        log.LogError("Failed to set file attributes");
        log.LogDataX("filename", path);
    }
    return true;
}

}  // namespace quarvel
