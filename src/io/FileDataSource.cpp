#include "io/FileDataSource.h"

#include <algorithm>

#include "io/FileSys.h"

namespace quarvel {

namespace {

constexpr size_t pieceSize = 65536;

}  // namespace

bool _qvFileDataSource::openDataSourceFile(TextView path, LogBase& log) {
    CritSecExitor lock(*this);
    closeFile();
    int reason = FileSys::opened;
    const bool opened = FileSys::openForReadInto(m_file, path, reason, log);
    m_accessDenied = !opened && reason == FileSys::accessDenied;
    if (opened)
        m_path.setString(path);
    else
        log.LogError("Failed to open file data source.");
    return opened;
}

void _qvFileDataSource::closeFile() {
    CritSecExitor lock(*this);
    m_file.closeHandle();
    m_path.clear();
    m_ended = false;
}

int64_t _qvFileDataSource::getFileSize64(LogBase* log) const {
    CritSecExitor lock(*this);
    LogNull quiet;
    return m_file.isHandleOpen() ? m_file.getFileSize64(log ? *log : quiet) : -1;
}

bool _qvFileDataSource::getFileTimes(FileTime64& create, FileTime64& access, FileTime64& modify) const {
    CritSecExitor lock(*this);
    return m_file.isHandleOpen() && m_file.getFileTimes(create, access, modify);
}

bool _qvFileDataSource::getLastModified(QuarvelSysTime& out, LogBase& log) const {
    CritSecExitor lock(*this);
    return m_file.isHandleOpen() && m_file.getLastModSysTime(out, log);
}

int _qvFileDataSource::getFileMode() const {
    CritSecExitor lock(*this);
    bool known;
    return int(FileSys::getUnixPermissions(m_path, known));
}

bool _qvFileDataSource::readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams&,
                                        uint32_t, LogBase& log) {
    CritSecExitor lock(*this);
    count = 0;
    end = false;
    if (!buffer || size == 0 || !m_file.isHandleOpen()) return false;
    const bool read = m_file.readBytes(buffer, size, count, end, log);
    m_ended = end || !read;
    return read;
}

bool _qvFileDataSource::endOfStream() {
    CritSecExitor lock(*this);
    return m_ended || !m_file.isHandleOpen();
}

bool _qvFileDataSource::seekAbsolute(int64_t position, LogBase& log) {
    CritSecExitor lock(*this);
    if (!m_file.setFilePointerAbsolute(position, log)) return false;
    m_ended = false;
    return true;
}

bool _qvFileDataSource::seekRelative(int64_t offset, LogBase& log) {
    CritSecExitor lock(*this);
    if (!m_file.isHandleOpen()) {
        log.LogError("Cannot fseek relative, file already closed.");
        return false;
    }
    if (!m_file.setFilePointerRelative(offset, false, log)) {
        log.LogError("Failed to seek to relative offset in file");
        return false;
    }
    m_ended = false;
    return true;
}

int64_t _qvFileDataSource::getPosition64() {
    CritSecExitor lock(*this);
    LogNull log;
    return m_file.isHandleOpen() ? m_file.getFilePosition(log) : -1;
}

void _qvFileDataSource::rewindSource() {
    LogNull log;
    seekAbsolute(0, log);
}

bool _qvFileDataSource::scanForUInt32(uint32_t value, LogBase& log) {
    CritSecExitor lock(*this);
    const uint8_t wanted[] = {uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16), uint8_t(value >> 24)};
    const int64_t start = getPosition64();
    DataBuffer piece;  // what was read last, behind the three bytes before it
    for (int64_t read = 0;;) {
        piece.keepTail(3);
        size_t count = 0;
        bool end = false;
        if (!m_file.readBytes(piece.getAppendPtr(pieceSize), pieceSize, count, end, log) || count == 0) return false;
        piece.addToSize(count);
        read += int64_t(count);
        if (const uint8_t* found = piece.findBytes(wanted, sizeof wanted)) {
            const int64_t behind = piece.getSize() - size_t(found - piece.bytes().data()) - sizeof wanted;
            return m_file.setFilePointerAbsolute(start + read - behind, log);
        }
    }
}

bool _qvFileDataSource::skipBytes(uint64_t count, const _qvIoParams&, LogBase& log) {
    return seekRelative(int64_t(std::min<uint64_t>(count, INT64_MAX)), log);
}

}  // namespace quarvel
