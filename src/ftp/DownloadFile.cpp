#include "ftp/DownloadFile.h"

#include "io/FileSys.h"

namespace quarvel {

bool DownloadFile::open(TextView path, Mode mode, int& reason, LogBase& log) {
    m_path.setString(path);
    m_mode = mode;
    m_replaces = mode.allOrNothing && !mode.append && !mode.shared;
    if (m_replaces) {
        if (!m_replacement.begin(path, reason, log)) return false;
    } else {
        LogNull quiet;
        m_isNew = !FileSys::checkFileExists(path, quiet);
        const platform::OpenMode how{
            .read = true, .write = true, .creation = platform::Creation::existingOrNew, .exclusive = !mode.shared};
        if (!FileSys::openInto(m_file, path, how, reason, log)) return false;
        if (mode.append && !m_file.setFilePointerToEnd(log)) return false;
    }
    m_output.emplace(handle());
    return true;
}

bool DownloadFile::begin(LogBase& log) {
    m_hasBegun = true;
    return m_mode.append || handle().getFileSize64(log) <= 0 || handle().truncateAt(0, log);
}

void DownloadFile::setTime(const FileTime64& time, LogBase& log) {
    if (!handle().setAllFileTimes(time, log)) log.LogError("Unable to set file date/time");
}

bool DownloadFile::finish(bool success, LogBase& log) {
    if (m_replaces) {
        if (success) return m_replacement.commit(log);
        m_replacement.discard();
        return true;
    }
    const bool isEmpty = m_file.getFileSize64(log) == 0;
    const bool closed = m_file.closeHandle();
    if (success) return closed || fail(log, "Failed to write the whole file.");
    const bool isOfUse = m_hasBegun ? !isEmpty && (m_mode.append || !m_mode.allOrNothing) : !m_isNew;
    platform::FileStatus status;
    const bool isFile = platform::getStatus(platform::Path(m_path.view()), status) && status.isRegular();
    if (!isOfUse && isFile && !FileSys::deleteFileUtf8(m_path, log))
        log.LogInfo("The local file could not be deleted.");
    return true;
}

}  // namespace quarvel
