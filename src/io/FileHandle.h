#pragma once

#include "core/LogBase.h"
#include "io/SysTime.h"
#include "platform/File.h"

namespace quarvel {

// One open file, closed with the object. FileSys opens them.
//
// A failure is told in the log. A read that meets the end of the file is none: it sets the end flag and gives
// what was left.
class QuarvelHandle {
public:
    QuarvelHandle() = default;
    explicit QuarvelHandle(platform::File file) : m_file(std::move(file)) {}
    QuarvelHandle(QuarvelHandle&&) noexcept = default;
    QuarvelHandle& operator=(QuarvelHandle&&) noexcept = default;

    bool isHandleOpen() const { return m_file.isOpen(); }
    // False when written data were lost only now, as some file systems tell it.
    bool closeHandle() { return m_file.close(); }
    // Takes the other's file and leaves it closed.
    void takeHandle(QuarvelHandle& other) { m_file = std::move(other.m_file); }

    [[nodiscard]] bool readBytes(void* buffer, size_t count, size_t& numRead, bool& endOfFile, LogBase& log);
    [[nodiscard]] bool writeBytes(const void* buffer, uint64_t count, uint64_t* numWritten, LogBase& log);
    [[nodiscard]] bool writeBytes(const void* buffer, uint64_t count, LogBase& log) {
        return writeBytes(buffer, count, nullptr, log);
    }

    [[nodiscard]] bool setFilePointerAbsolute(int64_t position, LogBase& log);
    [[nodiscard]] bool setFilePointerRelative(int64_t distance, bool fromEnd, LogBase& log);
    [[nodiscard]] bool setFilePointerToEnd(LogBase& log);
    int64_t getFilePosition(LogBase& log);       // -1 when unknown
    int64_t getFileSize64(LogBase& log) const;   // -1 when unknown
    uint32_t getFileSize32(LogBase& log) const;  // 0xFFFFFFFF when unknown or more
    // Cuts, or extends with zeros, and leaves the position there.
    [[nodiscard]] bool truncateAt(int64_t position, LogBase& log);

    bool getCreateTime(FileTime64& out, LogBase& log) const;
    bool getLastAccessTime(FileTime64& out, LogBase& log) const;
    bool getLastModTime(FileTime64& out, LogBase& log) const;
    bool getLastModSysTime(QuarvelSysTime& out, LogBase& log) const;
    bool getFileTimes(FileTime64& create, FileTime64& access, FileTime64& modify) const;
    // True on an open file, whatever became of it. The system sets the creation time itself.
    bool setFileTimes(const FileTime64& create, const FileTime64& access, const FileTime64& modify, LogBase& log);
    bool setAllFileTimes(const FileTime64& time, LogBase& log);

    platform::File& file() { return m_file; }

private:
    platform::File m_file;
};

}  // namespace quarvel
