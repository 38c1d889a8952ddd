#include "io/OutputFile.h"

#include "io/FileSys.h"

namespace quarvel {

std::unique_ptr<OutputFile> OutputFile::createFileUtf8(TextView path, LogBase& log) {
    QuarvelHandle file;
    int reason;
    if (!FileSys::createFileInto(file, path, reason, log)) return nullptr;
    return std::make_unique<OutputFile>(path, std::move(file));
}

std::unique_ptr<OutputFile> OutputFile::openForAppendUtf8(TextView path, LogBase& log) {
    QuarvelHandle file;
    int reason;
    if (!FileSys::openForAppendInto(file, path, reason, log)) return nullptr;
    return std::make_unique<OutputFile>(path, std::move(file));
}

std::unique_ptr<OutputFile> OutputFile::createForExtract(TextView path, bool hidden, int& reason, LogBase& log) {
    QuarvelHandle file;
    const bool created = hidden ? FileSys::createHiddenFileInto(file, path, reason, log)
                                : FileSys::createFileInto(file, path, reason, log);
    return created ? std::make_unique<OutputFile>(path, std::move(file)) : nullptr;
}

bool OutputFile::closeFile() {
    CritSecExitor lock(*this);
    return m_file.closeHandle();
}

bool OutputFile::isOpen() const {
    CritSecExitor lock(*this);
    return m_file.isHandleOpen();
}

int64_t OutputFile::getFileSize64(LogBase& log) const {
    CritSecExitor lock(*this);
    return m_file.getFileSize64(log);
}

bool OutputFile::setFileTimes(const FileTime64& create, const FileTime64& access, const FileTime64& modify,
                              LogBase& log) {
    CritSecExitor lock(*this);
    if (m_file.isHandleOpen()) return m_file.setFileTimes(create, access, modify, log);
    if (m_path.isEmpty()) log.LogError("Cannot set file time because output file path is empty. (2a)");
    return FileSys::setFileTimes(m_path, create, access, modify, log);
}

bool OutputFile::truncateAt(int64_t position, LogBase& log) {
    CritSecExitor lock(*this);
    return m_file.truncateAt(position, log);
}

bool OutputFile::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) {
    if (!bytes || count == 0) return true;
    CritSecExitor lock(*this);
    m_written = true;
    return m_file.writeBytes(bytes, count, log);
}

bool OutputFile::seekToEnd(LogBase& log) {
    CritSecExitor lock(*this);
    return m_file.setFilePointerToEnd(log);
}

bool OutputFile::seekAbsolute(int64_t position, LogBase& log) {
    CritSecExitor lock(*this);
    return m_file.setFilePointerAbsolute(position, log);
}

int64_t OutputFile::getPosition() {
    CritSecExitor lock(*this);
    LogNull log;
    return m_file.getFilePosition(log);
}

bool OutputFile::resetOutput(LogBase& log) {
    CritSecExitor lock(*this);
    if (!std::exchange(m_written, false)) return true;
    return m_file.truncateAt(0, log);
}

}  // namespace quarvel
