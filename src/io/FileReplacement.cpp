#include "io/FileReplacement.h"

#include "io/FileSys.h"
#include "platform/Error.h"
#include "platform/SystemRandom.h"

namespace quarvel {

using platform::FileStatus;
using platform::Path;

bool FileReplacement::openTemporary(std::string folder, uint32_t permissions) {
    uint64_t random;
    if (!platform::randomBytes(&random, sizeof random)) return false;
    char name[40];
    snprintf(name, sizeof name, ".new-%016llx.tmp", static_cast<unsigned long long>(random));
    platform::File file;
    if (!file.openTemporary(Path::exactly(folder + name), permissions)) return false;
    m_temporary = folder + name;
    m_new = QuarvelHandle(std::move(file));
    return true;
}

bool FileReplacement::begin(TextView path, int& reason, LogBase& log, bool onlyNew) {
    discard();
    m_onlyNew = onlyNew;
    m_inPlace = false;
    m_kept.reset();
    reason = FileSys::opened;
    auto fail = [&](uint32_t error) {
        log.LogWindowsError(error);
        log.LogData("filePath", path);
        reason = error == platform::accessDenied   ? FileSys::accessDenied
                 : error == platform::pathNotFound ? FileSys::pathNotFound
                                                   : FileSys::otherFailure;
        platform::setLastError(error);
        return false;
    };
    m_target = Path(path.view()).text();
    if (m_target.empty()) return fail(platform::pathNotFound);

    FileStatus old;
    bool exists = platform::getStatus(Path::exactly(m_target), old);
    if (exists && onlyNew) return fail(platform::fileExists);
    if (exists && !old.isRegular() && !old.isLink()) return FileSys::createFileInto(m_new, path, reason, log);
    if (exists && old.isLink()) {
        if (!platform::resolveLinks(m_target, m_target)) return fail(platform::lastError());
        exists = platform::getStatus(Path::exactly(m_target), old);
        if (exists && !old.isRegular()) return FileSys::createFileInto(m_new, m_target, reason, log);
    }
    if (exists) {
        if (!FileSys::openInto(m_old, m_target, {.write = true}, reason, log)) return false;
        m_old.file().getStatus(m_oldStatus);
    }

    std::string folder = m_target.substr(0, m_target.rfind('/') + 1);
    if (openTemporary(folder, exists ? 0600 : 0666)) {
        // Only the administrator can give a file to its old owner.
        FileStatus made;
        m_inPlace = exists && m_new.file().getStatus(made) &&
                    (made.owner != m_oldStatus.owner || made.group != m_oldStatus.group) &&
                    !m_new.file().setOwner(m_oldStatus.owner, m_oldStatus.group);
        return true;
    }
    uint32_t error = platform::lastError();
    m_inPlace = true;
    return (exists && openTemporary(platform::temporaryDirectory() + '/', 0600)) || fail(error);
}

bool FileReplacement::copyInPlace() {
    using Origin = platform::File::Origin;
    platform::File from;
    platform::File& to = m_old.file();
    FileStatus made;
    if (!from.open(Path::exactly(m_temporary), {.read = true}) || !from.getStatus(made)) return false;
    return to.reserve(int64_t(made.size)) && to.seek(0, Origin::start) && platform::copyContent(from, to) &&
           to.truncate(int64_t(made.size)) && (!m_kept || to.setTimes(m_kept->accessed, m_kept->modified)) &&
           to.close();
}

bool FileReplacement::commit(LogBase& log) {
    if (!m_new.isHandleOpen()) return false;
    platform::File& file = m_new.file();
    // New content does not inherit the right to run as its owner.
    if (m_old.isHandleOpen()) file.setPermissions(m_oldStatus.mode & 0777);
    if (m_kept && !m_temporary.empty()) {  // a device keeps its own
        file.setPermissions(m_kept->mode & 0777);
        file.setTimes(m_kept->accessed, m_kept->modified);
    }
    // Some file systems tell only now that there was no room.
    bool done = m_new.closeHandle();
    if (done && !m_temporary.empty()) {
        done = !m_inPlace && platform::rename(Path::exactly(m_temporary), Path::exactly(m_target), !m_onlyNew);
        if (done)
            m_temporary.clear();
        else if (m_old.isHandleOpen())
            done = copyInPlace();
    }
    if (!done) log.LogLastWindowsError();
    discard();
    return done;
}

void FileReplacement::discard() {
    m_new.closeHandle();
    m_old.closeHandle();
    if (!m_temporary.empty()) platform::removeFile(Path::exactly(std::exchange(m_temporary, {})));
}

bool writeSecretFile(TextView path, std::span<const uint8_t> bytes, LogBase& log) {
    FileReplacement file;
    const bool isNew = !FileSys::fileExists(path, nullptr, log);
    if (!file.begin(path, log)) return false;
    if (isNew) file.handle().file().setPermissions(0600);
    return file.handle().writeBytes(bytes.data(), bytes.size(), log) && file.commit(log);
}

}  // namespace quarvel
