#include "io/RandomAccessFile.h"

#include <algorithm>

#include "core/DataBuffer.h"
#include "io/FileSys.h"

namespace quarvel {

bool FileAccess::openForReadUtf8(TextView path, LogBase& log) {
    closeFile();
    int reason;
    return !path.empty() && FileSys::openForReadInto(m_file, path, reason, log);
}

void FileAccess::closeFile() {
    m_file.closeHandle();
    m_position = 0;
}

int64_t FileAccess::getFileSize64() const {
    LogNull log;
    return m_file.getFileSize64(log);
}

bool FileAccess::read(uint64_t offset, size_t count, DataBuffer& out, LogBase& log) {
    out.clear();
    if (offset != m_position) {
        if (!m_file.setFilePointerAbsolute(int64_t(offset), log)) return false;
        m_position = offset;
    }
    // What a damaged archive announces takes no memory before it is there.
    if (int64_t size = getFileSize64(); size > 0)
        count = std::min(count, size_t(size - std::min<int64_t>(offset, size)));
    size_t numRead;
    bool end;
    if (!m_file.readBytes(out.getAppendPtr(count), count, numRead, end, log)) {
        m_position = UINT64_MAX;
        return false;
    }
    m_position += numRead;
    out.addToSize(numRead);
    return true;
}

bool FileAccess::readExact(uint64_t offset, size_t count, DataBuffer& out, LogBase& log) {
    if (!isOpen() || !read(offset, count, out, log)) return false;
    if (out.getSize() == count) return true;
    log.LogError("File access error: did not read full requested amount of data.");
    return false;
}

bool FileAccess::readAtMost(uint64_t offset, size_t count, DataBuffer& out, LogBase& log) {
    if (!isOpen()) return fail(log, "File handle is already closed.");
    return read(offset, count, out, log) || fail(log, "Failed to read file bytes to buffer.");
}

bool FileAccess::scanForUInt32(uint64_t& offset, uint32_t value) {
    const uint8_t wanted[] = {uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16), uint8_t(value >> 24)};
    LogNull log;
    DataBuffer piece;
    for (uint64_t at = offset; readAtMost(at, 65536, piece, log) && piece.getSize() >= 4; at += piece.getSize() - 3)
        if (const uint8_t* found = piece.findBytes(wanted, 4)) {
            offset = at + uint64_t(found - piece.getData());
            return true;
        }
    return false;
}

}  // namespace quarvel
