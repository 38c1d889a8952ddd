// The members of DataBuffer that read and write files.

#include <algorithm>

#include "core/DataBuffer.h"
#include "core/Memory.h"
#include "io/FileSys.h"

namespace quarvel {

namespace {

// Appends what is left of a file. Its size is only a hint: a FIFO or a file in /proc has none.
bool readRest(QuarvelHandle& file, size_t expected, DataBuffer& out, LogBase& log) {
    out.ensureBuffer(out.getSize() + expected);
    for (bool end = false; !end;) {
        size_t room = std::max<size_t>(out.getCapacity() - out.getSize(), 4096), count;
        if (!file.readBytes(out.getAppendPtr(room), room, count, end, log)) return false;
        out.addToSize(count);
        // A full buffer at the expected end: look for the end before more memory is taken.
        uint8_t more;
        if (!end && (!file.readBytes(&more, 1, count, end, log) || (count && !out.appendChar(more)))) return false;
    }
    return true;
}

bool openFile(QuarvelHandle& file, TextView path, int64_t& size, LogBase& log) {
    int reason;
    if (!FileSys::openForReadInto(file, path, reason, log)) return false;
    size = file.getFileSize64(log);
    return size >= 0;
}

// Reads the header that a file begins with: its length, these four bytes included, and its bytes. An empty file
// has none.
bool readHeader(QuarvelHandle& file, TextView path, size_t maxHeader, DataBuffer& out, LogBase& log) {
    uint8_t lengthBytes[4];
    size_t count;
    bool end;
    if (!file.readBytes(lengthBytes, 4, count, end, log)) return false;
    if (count < 4) return (log.LogError("File is empty or too small"), true);
    uint32_t length = readUInt32(true, lengthBytes);
    if (length < 4 || length > maxHeader) {
        log.LogError("Invalid header size");
        log.LogData("filePath", path);
        return false;
    }
    length -= 4;
    if (!file.readBytes(out.getAppendPtr(length), length, count, end, log)) return false;
    out.addToSize(count);
    if (count == length) return true;
    log.LogError("Failed to read the entire header");
    log.LogDataInt64("numBytesRead", int64_t(count));
    log.LogDataInt64("headerSize", length);
    log.LogData("filePath", path);
    return false;
}

}  // namespace

bool DataBuffer::loadFileUtf8(TextView path, LogBase& log) {
    LogContextExitor context(log, "loadFileX");
    clearWithDeallocate();
    QuarvelHandle file;
    int64_t size;
    if (!openFile(file, path, size, log)) return fail(log, "Failed to open for read.");
    if (readRest(file, size_t(size), *this, log)) return true;
    log.LogData("path", path);
    return false;
}

bool DataBuffer::loadFileX(const XString& path, LogBase& log) { return loadFileUtf8(path, log); }

bool DataBuffer::loadFileChunk(TextView path, int64_t offset, size_t count, LogBase& log) {
    LogContextExitor context(log, "loadFileChunk");
    if (path.isNone() || offset < 0 || count == 0) return false;
    clearWithDeallocate();
    QuarvelHandle file;
    int64_t size;
    if (!openFile(file, path, size, log) || size <= offset) return false;
    count = size_t(std::min<uint64_t>(count, uint64_t(size - offset)));
    size_t numRead;
    bool end;
    if ((offset && !file.setFilePointerAbsolute(offset, log)) ||
        !file.readBytes(getAppendPtr(count), count, numRead, end, log) || numRead != count)
        return false;
    addToSize(count);
    return true;
}

bool DataBuffer::loadFileHeader(TextView path, size_t maxHeader, LogBase& log) {
    clearWithDeallocate();
    QuarvelHandle file;
    int64_t size;
    return openFile(file, path, size, log) && readHeader(file, path, maxHeader, *this, log);
}

bool DataBuffer::loadFileSplitHeader(TextView path, DataBuffer& header, size_t maxHeader, LogBase& log) {
    clearWithDeallocate();
    header.clear();
    QuarvelHandle file;
    int64_t size;
    return openFile(file, path, size, log) && readHeader(file, path, maxHeader, header, log) &&
           readRest(file, size_t(std::max<int64_t>(size - 4 - int64_t(header.getSize()), 0)), *this, log);
}

bool DataBuffer::saveToFileUtf8(TextView path, LogBase& log) const { return FileSys::writeFileDb(path, *this, log); }

}  // namespace quarvel
