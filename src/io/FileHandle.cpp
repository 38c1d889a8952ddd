#include "io/FileHandle.h"

#include <algorithm>

#include "platform/Error.h"

namespace quarvel {

namespace {

using Origin = platform::File::Origin;

// Some systems take no more in one call.
constexpr uint64_t maxPiece = 1 << 30;

bool positionFailed(TextView message, int64_t position, LogBase& log) {
    uint32_t reason = platform::lastError();
    log.LogError(message);
    log.LogWindowsError(reason);
    log.LogDataInt64("position", position);
    return false;
}

}  // namespace

bool QuarvelHandle::readBytes(void* buffer, size_t count, size_t& numRead, bool& endOfFile, LogBase& log) {
    numRead = 0;
    endOfFile = false;
    if (!isHandleOpen()) return fail(log, "No file is open.");
    if (!buffer) return fail(log, "NULL buf pointer.");
    while (numRead < count) {
        size_t got;
        if (!m_file.read(static_cast<uint8_t*>(buffer) + numRead, std::min<size_t>(count - numRead, maxPiece), got))
            return (log.LogLastWindowsError(), false);
        if (got == 0) {
            endOfFile = true;
            break;
        }
        numRead += got;
    }
    return true;
}

bool QuarvelHandle::writeBytes(const void* buffer, uint64_t count, uint64_t* numWritten, LogBase& log) {
    uint64_t total = 0;
    bool written = isHandleOpen();
    if (!written) log.LogError("Failed to write because file is not open.");
    while (written && total < count) {
        size_t piece;
        written = m_file.write(static_cast<const uint8_t*>(buffer) + total, std::min(count - total, maxPiece), piece);
        total += piece;
        if (!written) {
            LogContextExitor context(log, "WriteFileError");
            log.LogLastWindowsError();
        }
    }
    if (numWritten) *numWritten = total;
    return written;
}

bool QuarvelHandle::setFilePointerAbsolute(int64_t position, LogBase& log) {
    if (!isHandleOpen()) return false;
    return m_file.seek(position, Origin::start) ||
           positionFailed("Failed to SetFilePointer to absolute file position", position, log);
}

bool QuarvelHandle::setFilePointerRelative(int64_t distance, bool fromEnd, LogBase& log) {
    if (!isHandleOpen()) return false;
    return m_file.seek(distance, fromEnd ? Origin::end : Origin::current) ||
           positionFailed("Failed to SetFilePointer to relative file position", distance, log);
}

bool QuarvelHandle::setFilePointerToEnd(LogBase& log) {
    if (!isHandleOpen()) return false;
    if (m_file.seek(0, Origin::end)) return true;
    log.LogError("Failed to SetFilePointer to end of file.");
    log.LogLastWindowsError();
    return false;
}

int64_t QuarvelHandle::getFilePosition(LogBase& log) {
    int64_t position = -1;
    if (!isHandleOpen() || m_file.seek(0, Origin::current, &position)) return position;
    log.LogError("Failed to get file position (2)");
    log.LogLastWindowsError();
    return -1;
}

int64_t QuarvelHandle::getFileSize64(LogBase& log) const {
    if (!isHandleOpen()) return -1;
    platform::FileStatus status;
    if (m_file.getStatus(status)) return int64_t(status.size);
    log.LogError(platform::errorText(platform::lastError()));
    log.LogError("Failed to get file size (64)");
    return -1;
}

uint32_t QuarvelHandle::getFileSize32(LogBase& log) const {
    int64_t size = getFileSize64(log);
    return size >= 0 && size < UINT32_MAX ? uint32_t(size) : UINT32_MAX;
}

bool QuarvelHandle::truncateAt(int64_t position, LogBase& log) {
    if (!setFilePointerAbsolute(position, log)) return false;
    return m_file.truncate(position) || positionFailed("Failed to SetEndOfFile", position, log);
}

namespace {

bool getTime(const platform::File& file, int64_t platform::FileStatus::*which, TextView message, FileTime64& out,
             LogBase& log) {
    platform::FileStatus status;
    if (!file.isOpen()) return false;
    if (file.getStatus(status)) {
        out = FileTime64(status.*which);
        return true;
    }
    log.LogError(message);
    log.LogLastWindowsError();
    return false;
}

}  // namespace

bool QuarvelHandle::getCreateTime(FileTime64& out, LogBase& log) const {
    return getTime(m_file, &platform::FileStatus::created, "Failed to get file create time.", out, log);
}

bool QuarvelHandle::getLastAccessTime(FileTime64& out, LogBase& log) const {
    return getTime(m_file, &platform::FileStatus::accessed, "Failed to get file last access time.", out, log);
}

bool QuarvelHandle::getLastModTime(FileTime64& out, LogBase& log) const {
    return getTime(m_file, &platform::FileStatus::modified, "Failed to get file last modification time.", out, log);
}

bool QuarvelHandle::getLastModSysTime(QuarvelSysTime& out, LogBase& log) const {
    FileTime64 time;
    if (!getLastModTime(time, log)) return false;
    time.toSystemTime(out);
    return true;
}

bool QuarvelHandle::getFileTimes(FileTime64& create, FileTime64& access, FileTime64& modify) const {
    platform::FileStatus status;
    if (!isHandleOpen() || !m_file.getStatus(status)) return false;
    create = FileTime64(status.created);
    access = FileTime64(status.accessed);
    modify = FileTime64(status.modified);
    return true;
}

bool QuarvelHandle::setFileTimes(const FileTime64&, const FileTime64& access, const FileTime64& modify, LogBase& log) {
    if (!isHandleOpen()) return fail(log, "Cannot set file time because file is not open. (2)");
    m_file.setTimes(access.unixSeconds, modify.unixSeconds);
    return true;
}

bool QuarvelHandle::setAllFileTimes(const FileTime64& time, LogBase& log) {
    if (!isHandleOpen()) return fail(log, "Cannot set file time because file is not open.");
    m_file.setTimes(time.unixSeconds, time.unixSeconds);
    return true;
}

}  // namespace quarvel
