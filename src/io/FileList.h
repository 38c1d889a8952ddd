#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/FileMatchingSpec.h"
#include "core/ProgressMonitor.h"
#include "io/SysTime.h"
#include "platform/Directory.h"

namespace quarvel {

// Directory listings. Names come in byte order and without "." and "..". In a pattern "*" stands for any run of
// characters and "?" for one; letter case does not matter, and "*.*" is everything. A linked directory is
// listed as a directory, and no walk enters it.

// The entries of one directory:
//
//     _qvFindFile find;
//     if (find.openFind(directory, "*.txt", log))
//         while (find.findNext()) ...
class _qvFindFile {
public:
    [[nodiscard]] bool openFind(TextView directory, TextView pattern, LogBase& log);
    [[nodiscard]] bool openDirAll(TextView directory, LogBase& log) { return openFind(directory, "*", log); }
    // Moves to the next entry that matches, after opening to the first one.
    [[nodiscard]] bool findNext();
    void closeFind() { m_listing.close(); }
    bool isOpen() const { return m_listing.isOpen(); }

    std::string_view name() const { return m_listing.name(); }
    void getFileName(XString& out) const { out.setFromUtf8(name()); }
    const platform::FileStatus& status() const { return m_listing.status(); }
    bool isDirectory() const { return status().isDirectory(); }
    bool isLink() const { return status().isLink(); }
    uint64_t getFileSize64() const { return status().size; }
    FileTime64 getCreateTime() const { return FileTime64(status().created); }
    FileTime64 getLastWriteTime() const { return FileTime64(status().modified); }

private:
    platform::Directory m_listing;
    std::string m_pattern;  // empty: everything
};
using _qvFileIterator = _qvFindFile;

// Collects the files of a directory, or of a tree, that pass its filters. With recurse a directory's files come
// first, then its subdirectories, then what is in them.
class _qvFileList2 {
public:
    void setBaseDir(TextView directory);  // else it is the current one
    void setPattern(TextView pattern) { m_pattern.assign(pattern.view()); }
    void setRecurse(bool recurse) { m_recurse = recurse; }
    void setArchiveOnly(bool) {}  // every regular file is to be archived here
    void setIncludeHidden(bool include) { m_includeHidden = include; }
    void setIncludeSystem(bool) {}  // nothing is marked as the system's
    void setDirectoriesOnly(bool only) { m_directoriesOnly = only; }
    void setSkipInaccessible(bool skip) { m_skipInaccessible = skip; }

    // Adds to what the list holds. Directories of the excluded names are neither listed nor entered. A maximum
    // of 0 is none.
    [[nodiscard]] bool addFilesMax(int maxCount, const FileMatchingSpec& spec, const ExtPtrArrayXs* excluded,
                                   ProgressMonitor* monitor, LogBase& log);
    [[nodiscard]] bool addFiles(const FileMatchingSpec& spec, const ExtPtrArrayXs* excluded, ProgressMonitor* monitor,
                                LogBase& log) {
        return addFilesMax(0, spec, excluded, monitor, log);
    }

    // Each directory then stands right before all that is in it.
    void sortByPath();

    // for (list.rewind(); list.hasCurrent(); list.nextFile()) ...
    void rewind() { m_cursor = 0; }
    bool nextFile() { return hasCurrent() && ++m_cursor < m_entries.size(); }
    bool hasCurrent() const { return m_cursor < m_entries.size(); }
    void getCurrentName(XString& out) const { out.setFromUtf8(hasCurrent() ? m_entries[m_cursor].name : ""); }
    void getCurrentFullPath(XString& out) const;
    void getCurrentRelativePath(XString& out) const;  // without the base directory, when one was given
    uint64_t getCurrentSize() const { return current().size; }
    bool currentIsDirectory() const { return current().isDirectory(); }
    bool currentIsLink() const { return current().isLink(); }
    const platform::FileStatus& current() const;
    void clearFiles();

private:
    struct Entry {
        std::string name;
        uint32_t directory;  // index into m_directories
        platform::FileStatus status;
    };

    std::string m_baseDir, m_pattern;
    bool m_baseDirGiven = false;
    bool m_recurse = false;
    bool m_includeHidden = true;
    bool m_directoriesOnly = false;
    bool m_skipInaccessible = false;
    struct Folder {
        std::string path;  // as joined from the base directory on, ending in "/"
        size_t baseSize;   // of what a relative path leaves out
    };
    std::vector<Folder> m_directories;
    std::vector<Entry> m_entries;
    size_t m_cursor = 0;
};

// The full paths of the files, or of the subdirectories that are no links, in one directory. One that cannot be
// read has none.
[[nodiscard]] bool getFilesInDirectory(TextView directory, TextView pattern, const FileMatchingSpec& spec,
                                       ExtPtrArraySb& out, LogBase& log);
[[nodiscard]] bool getDirsInDirectory(TextView directory, TextView pattern, const FileMatchingSpec& spec,
                                      ExtPtrArraySb& out, LogBase& log);

struct TreeSize {
    uint64_t totalBytes = 0;
    uint32_t fileCount = 0;
    uint32_t directoryCount = 0;  // without the root
};
// Measures what a transfer of a tree has before it. False when the monitor aborts it, or the function that is
// asked after each directory says no.
[[nodiscard]] bool treeSize(TextView directory, bool recurse, const FileMatchingSpec& spec, TreeSize& out,
                            ProgressMonitor* monitor, LogBase& log,
                            const std::function<bool(LogBase&)>& continues = {});

}  // namespace quarvel
