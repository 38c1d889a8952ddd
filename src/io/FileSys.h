#pragma once

#include "core/PtrArray.h"
#include "io/FileHandle.h"
#include "platform/FileSystem.h"

namespace quarvel {

// The module's door to the file system. '\' and '/' both separate names in every path that comes in; results
// have '/'. A failure is told in the log; a LogNull keeps it quiet.
class FileSys {
public:
    // Why a file could not be opened, for callers who tell users.
    enum OpenFailure { opened = 0, accessDenied = 1, pathNotFound = 2, otherFailure = 3 };

    // Opening. A handle that cannot be given a file keeps what it had.
    [[nodiscard]] static bool openForReadInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log);
    // Or makes it
    [[nodiscard]] static bool openForReadWriteInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log);
    // The same, at its end
    [[nodiscard]] static bool openForAppendInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log);
    // Or empties it
    [[nodiscard]] static bool createFileInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log);
    // Or a directory
    [[nodiscard]] static bool openAnyForReadInto(QuarvelHandle& handle, TextView path, int& reason, LogBase& log);
    [[nodiscard]] static bool openInto(QuarvelHandle& handle, TextView path, const platform::OpenMode& mode,
                                       int& reason, LogBase& log);
    // With the numbers of Windows for access, sharing, creation and attributes.
    [[nodiscard]] static bool createFileWithRetry(QuarvelHandle& handle, TextView path, uint32_t access,
                                                  uint32_t shareMode, uint32_t creation, uint32_t attributes,
                                                  LogBase& log);

    // For who takes a text or the path of one: several lines, or a text that is longer than paths are, name no file.
    static bool mayBePath(TextView textOrPath);
    // Existence and kind. What cannot be checked counts as there.
    static bool checkFileExists(TextView path, LogBase& log, bool* unableToCheck = nullptr);
    static bool fileExists(TextView path, bool* unableToCheck, LogBase& log);
    static bool isDirectory(TextView path, bool* notFound, LogBase& log);
    enum FileType { missing = 0, file = 1, directory = 2, symbolicLink = 3, otherType = 99, unknownType = -1 };
    static int getFileType(TextView path, LogBase& log);

    // Attributes are platform::Attribute bits; permissions are the file's own.
    [[nodiscard]] static bool GetAttributes(TextView path, uint32_t& attributes, uint32_t& error, LogBase& log);
    static uint32_t getAttributesUtf8(TextView path);  // all bits set when there is none
    static bool setAttributesUtf8(TextView path, uint32_t attributes);
    static uint32_t getUnixPermissions(TextView path, bool& known);
    static bool setReadOnlyFromMode(TextView path, uint32_t mode);  // all but set-user-id and its like
    // Whether two names lead to one file, which is there and is no device.
    static bool isSameFile(TextView a, TextView b);

    // Sizes and times
    static uint64_t fileSize64(TextView path, bool& ok, LogBase& log);
    static uint64_t fileSizeUtf8_64(TextView path, bool& ok, LogBase& log) { return fileSize64(path, ok, log); }
    static uint32_t fileSize32(TextView path, bool& ok, LogBase& log);  // not ok from 4 GB on
    [[nodiscard]] static bool getCreateTimeUtf8(TextView path, FileTime64& out, LogBase& log);
    [[nodiscard]] static bool getLastAccessTimeUtf8(TextView path, FileTime64& out, LogBase& log);
    [[nodiscard]] static bool getLastModTimeUtf8(TextView path, FileTime64& out, LogBase& log);
    static bool setAllFileTimes(TextView path, const FileTime64& time, LogBase& log);
    static bool setFileTimes(TextView path, const FileTime64& create, const FileTime64& access,
                             const FileTime64& modify, LogBase& log);

    // Making, removing, copying, moving. What is already there or already gone is a success.
    [[nodiscard]] static bool createDirWin32(TextView path, LogBase& log);
    static bool removeDirWin32(TextView path, LogBase& log);
    static bool deleteFileX(TextView path, LogBase& log);
    static bool deleteFileUtf8(TextView path, LogBase& log) { return deleteFileX(path, log); }
    // The files of one directory, "dir/*.*", or those whose names begin alike, "dir/a*.*"
    static void deleteMatching(TextView pattern, bool listOnly, LogBase& log);
    static bool deleteTree(TextView directory, LogBase& log);
    [[nodiscard]] static bool copyFile(TextView source, TextView target, bool failIfExists, LogBase& log);
    [[nodiscard]] static bool moveFile(TextView source, TextView target, LogBase& log);  // never over another file
    [[nodiscard]] static bool moveFileReplace(TextView source, TextView target, LogBase& log);

    // Whole files. One that is there is replaced in one step: see FileReplacement.h.
    [[nodiscard]] static bool writeFileX(TextView path, const void* data, size_t size, LogBase& log);
    [[nodiscard]] static bool writeFileUtf8(TextView path, const void* data, size_t size, LogBase& log) {
        return writeFileX(path, data, size, log);
    }
    [[nodiscard]] static bool writeFileDb(TextView path, const DataBuffer& data, LogBase& log) {
        return writeFileX(path, data.getData(), data.getSize(), log);
    }
    [[nodiscard]] static bool writeFileWithHeader(TextView path, const void* header, size_t headerSize,
                                                  const void* data, size_t dataSize, LogBase& log);
    [[nodiscard]] static bool appendToFile(TextView path, const void* data, size_t size, LogBase& log);
    [[nodiscard]] static bool writeToHandle(QuarvelHandle& handle, const void* data, size_t size, LogBase& log);

    // Names for new files: of base name "a.txt" a_7KQ2.txt, which nobody had a moment ago.
    [[nodiscard]] static bool getTempFilename(TextView baseName, TextView directory, XString& out, LogBase& log);
    [[nodiscard]] static bool getTempFilenameInDir(TextView directory, TextView baseName, XString& out, LogBase& log);
    [[nodiscard]] static bool getTempFilenameInTempDir(TextView baseName, XString& out, LogBase& log);
    [[nodiscard]] static bool getTempFilenameUtf8(TextView baseName, StringBuffer& out, LogBase& log);
    [[nodiscard]] static bool getTempFilenameInDirUtf8(TextView baseName, TextView directory, StringBuffer& out,
                                                       LogBase& log);

    [[nodiscard]] static bool createSymlink(TextView target, TextView link, LogBase& log);
    [[nodiscard]] static bool getSymlinkTarget(TextView path, XString& out, LogBase& log);

    // Texts of paths, not looked up. The output may be an input.
    static void combineDirAndFilename(TextView directory, TextView path, XString& out);
    static void combinePaths(TextView base, TextView relative, XString& out);
    // For a name from outside, such as an archive or a server: false when it leads out of the directory.
    [[nodiscard]] static bool combineInside(TextView directory, TextView name, XString& out);
    static void resolvePath(TextView base, TextView path, XString& out);  // unless it is absolute
    static bool isAbsolutePath(TextView path);
    static void stripRoot(XString& path);
    static bool toParentDir(XString& path);
    static void getFilenamePart(TextView path, XString& out);
    static void toDirectoryPart(XString& path);
    static void getFullPathname(TextView path, XString& out);
    static void buildLongPath(TextView path, XString& out) { getFullPathname(path, out); }
    static bool canonicalizePath(XString& path);
    // Makes a name fit for Windows as well. Never for a file that exists.
    static void sanitizeWindowsPath(XString& path, bool checkDeviceNames, LogBase& log);

    // A name from outside as the file system takes it: cut before its extension, with room for a number behind it.
    static std::string shortenName(std::string_view name);

    static void getCurrentDir(XString& out);
    [[nodiscard]] static bool setCurrentDir(TextView path);
    static void getTempDir(XString& out);
};

}  // namespace quarvel
