#pragma once

#include "api/DateTime.h"
#include "io/FileHandle.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;

// Direct work with files: one open file to read, write and seek in, and operations that take paths.
class ClsFileAccess final : public ClsBase {
public:
    // Open files are few: a program that drops its objects needs them collected before the system has no more.
    size_t getHeapSize() const override { return m_file.isHandleOpen() ? 256 << 10 : 0; }

    void get_CurrentDir(XString& out) const;
    bool get_EndOfFile() const { return m_endOfFile; }
    int get_FileOpenError() const { return m_openError; }
    void get_FileOpenErrorMsg(XString& out) const;
    bool get_LockFileOnOpen() const { return m_lockOnOpen; }
    void put_LockFileOnOpen(bool lock) { m_lockOnOpen = lock; }

    // The open file. Appending writes at the current position, which OpenForAppend puts at the end.
    bool FileOpen(const XString& path, uint32_t accessMode, uint32_t shareMode, uint32_t createDisposition,
                  uint32_t attributes);
    bool OpenForRead(const XString& path);
    bool OpenForWrite(const XString& path);
    bool OpenForReadWrite(const XString& path);
    bool OpenForAppend(const XString& path);
    void FileClose();
    bool FileRead(int64_t maxNumBytes, DataBuffer& out);
    bool FileReadBd(int64_t maxNumBytes, ClsBinData& out);
    bool FileWrite(const DataBuffer& data);
    bool FileWriteBd(ClsBinData& data, int64_t offset, int64_t numBytes);
    bool FileSeek(int64_t offset, int origin);
    bool Truncate();
    bool AppendText(const XString& text, const XString& charset);
    bool AppendAnsi(const XString& text);
    bool AppendSb(ClsStringBuilder& text, const XString& charset);
    bool AppendBd(ClsBinData& data);
    bool AppendUnicodeBOM();
    bool AppendUtf8BOM();

    // Its blocks and fragments
    int GetNumBlocks(int blockSize);
    bool ReadBlock(int blockIndex, int blockSize, DataBuffer& out);
    bool ReadBlockBd(int blockIndex, int blockSize, ClsBinData& out);
    bool GenBlockId(int index, int length, const XString& encoding, XString& out);
    int ReadNextFragment(bool startAtBeginning, const XString& beginMarker, const XString& endMarker,
                         const XString& charset, ClsStringBuilder& out);

    // The content of files
    bool SplitFile(const XString& path, const XString& partPrefix, const XString& partExtension, int64_t partSize,
                   const XString& destDir);
    bool ReassembleFile(const XString& partsDir, const XString& partPrefix, const XString& partExtension,
                        const XString& path);
    int ReplaceStrings(const XString& path, const XString& charset, const XString& value, const XString& replacement);
    bool FileContentsEqual(const XString& path1, const XString& path2);
    bool ReadEntireFile(const XString& path, DataBuffer& out);
    bool ReadEntireTextFile(const XString& path, const XString& charset, XString& out);
    bool ReadBinaryToEncoded(const XString& path, const XString& encoding, XString& out);
    bool WriteEntireFile(const XString& path, const DataBuffer& data);
    bool WriteEntireTextFile(const XString& path, const XString& text, const XString& charset, bool includePreamble);

    // The file system
    bool DirAutoCreate(const XString& filePath);
    bool DirCreate(const XString& path);
    bool DirDelete(const XString& path);
    bool DirEnsureExists(const XString& path);
    bool TreeDelete(const XString& path);
    bool FileCopy(const XString& existingPath, const XString& newPath, bool failIfExists);
    bool FileDelete(const XString& path);
    bool FileRename(const XString& existingPath, const XString& newPath);
    bool FileExists(const XString& path);
    int FileExists3(const XString& path);
    uint32_t FileSize(const XString& path);  // 0 from 4 GB on
    int64_t FileSize64(const XString& path);
    bool FileSizeStr(const XString& path, XString& out);
    int FileType(const XString& path);
    void GetDirectoryName(const XString& path, XString& out);
    void GetExtension(const XString& path, XString& out);
    void GetFileName(const XString& path, XString& out);
    void GetFileNameWithoutExtension(const XString& path, XString& out);
    bool GetTempFilename(const XString& directory, const XString& prefix, XString& out);
    Ref<ClsDateTime> GetFileTime(const XString& path, int which);
    Ref<ClsDateTime> GetLastModified(const XString& path);
    bool SetFileTimes(const XString& path, ClsDateTime& created, ClsDateTime& lastAccess, ClsDateTime& lastModified);
    bool SetLastModified(const XString& path, ClsDateTime& time);
    bool SetCurrentDir(const XString& path);
    bool SymlinkCreate(const XString& targetPath, const XString& linkPath);
    bool SymlinkTarget(const XString& linkPath, XString& out);

private:
    enum OpenFailure { accessDenied = 1, notFound = 2, general = 3, tooManyOpen = 7 };

    void closeFile();
    bool openAs(TextView method, const XString& path, const platform::OpenMode& mode, bool atEnd);
    bool read(int64_t count, DataBuffer& out, LogBase& log);
    bool readBlock(int index, int blockSize, DataBuffer& out, LogBase& log);
    bool write(const void* bytes, size_t count, LogBase& log);
    bool writeText(const XString& text, const XString& charset, LogBase& log);
    static bool fileText(const XString& text, const XString& charset, bool withBom, DataBuffer& out, LogBase& log);
    bool blockedFileSize(int blockSize, int64_t& size, LogBase& log);
    Ref<ClsDateTime> fileTime(const XString& path, int which, LogBase& log);

    QuarvelHandle m_file;
    std::atomic<bool> m_endOfFile{false};
    std::atomic<bool> m_lockOnOpen{false};
    std::atomic<int> m_openError{0};
    int64_t m_scanPosition = 0;
};

}  // namespace quarvel
