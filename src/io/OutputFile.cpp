#include "io/OutputFile.h"

#include "io/FileSys.h"
#include "platform/Error.h"

namespace quarvel {

namespace {

// Whether somebody has the file for himself.
bool isTaken(const std::string& name) {
    platform::File file;
    return !file.open(platform::Path::exactly(name), {.read = true}) &&
           platform::lastError() == platform::sharingViolation;
}

// A file that is there gives way to a new one, so that nobody who has it open sees it change, and two who write the
// same name don't write into one file. What is no file (a device, a FIFO) is opened as it is. Where the name comes from
// outside, links and FIFOs give way too: they would lead elsewhere, or wait for somebody who reads.
bool makeAnew(QuarvelHandle& file, TextView path, bool fromOutside, bool exclusive, std::optional<uint32_t> permissions,
              int& reason, LogBase& log) {
    std::string name = platform::Path(path.view()).text();
    platform::FileStatus old;
    bool exists = !name.empty() && platform::getStatus(platform::Path::exactly(name), old);
    if (exists && old.isLink() && !fromOutside && platform::resolveLinks(platform::Path::exactly(name), name))
        exists = platform::getStatus(platform::Path::exactly(name), old);
    const bool isFile = exists && old.isRegular(), keepsPermissions = isFile && !permissions;
    platform::OpenMode mode{.write = true, .creation = platform::Creation::makeOrEmpty, .exclusive = exclusive};
    if (permissions) mode.permissions = *permissions;
    const bool givesWay = isFile || old.isLink() || (old.isPipe && fromOutside);
    if (!exists || !givesWay || (isFile && isTaken(name))) return FileSys::openInto(file, name, mode, reason, log);

    if (platform::removeFile(platform::Path::exactly(name))) {
        mode.creation = platform::Creation::makeNew;
        if (keepsPermissions) mode.permissions = old.mode & 0777;  // from the start, for those who may not read it
        platform::File made;
        if (made.open(platform::Path::exactly(name), mode)) {
            if (isFile) {
                made.setOwner(old.owner, old.group);  // as the administrator; others keep what they make
                if (keepsPermissions) made.setPermissions(old.mode & 0777);
            }
            file = QuarvelHandle(std::move(made));
            return true;
        }
    } else if (isFile && !fromOutside) {
        // It may be open to those who may change nothing in its directory.
        return FileSys::openInto(file, name, mode, reason, log);
    }
    log.LogLastWindowsError();
    log.LogData("filePath", path);
    reason = FileSys::accessDenied;
    return false;
}

}  // namespace

std::unique_ptr<OutputFile> OutputFile::createFileUtf8(TextView path, LogBase& log) {
    QuarvelHandle file;
    int reason;
    if (!makeAnew(file, path, false, false, {}, reason, log)) return nullptr;
    return std::make_unique<OutputFile>(path, std::move(file));
}

std::unique_ptr<OutputFile> OutputFile::openForAppendUtf8(TextView path, LogBase& log) {
    QuarvelHandle file;
    int reason;
    if (!FileSys::openForAppendInto(file, path, reason, log)) return nullptr;
    return std::make_unique<OutputFile>(path, std::move(file));
}

std::unique_ptr<OutputFile> OutputFile::createForExtract(TextView path, bool hidden, int& reason, LogBase& log,
                                                         std::optional<uint32_t> permissions) {
    QuarvelHandle file;
    if (!makeAnew(file, path, true, hidden, permissions, reason, log)) return nullptr;
    return std::make_unique<OutputFile>(path, std::move(file));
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
