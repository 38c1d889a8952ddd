#pragma once

#include <optional>

#include "io/FileHandle.h"

namespace quarvel {

// Writes a file anew, so that a failure leaves the old one whole and nobody ever sees half of the new one:
//
//     FileReplacement replacement;
//     if (!replacement.begin(path, log)) return false;
//     ... write to replacement.handle() ...
//     return replacement.commit(log);      // without it, nothing has happened
//
// The new content grows in a file beside the old one and takes its place, its permissions and its owner at
// the end; the old one can be read until then. A symbolic link is followed to its file. Where the directory
// takes no new file, or the old one cannot be moved away, the content is copied into it at the end. What is
// no regular file (a device, a FIFO) is written as it is.
class FileReplacement {
public:
    FileReplacement() = default;
    ~FileReplacement() { discard(); }
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    [[nodiscard]] bool begin(TextView path, LogBase& log) {
        int reason;
        return begin(path, reason, log);
    }
    // The reason is a FileSys::OpenFailure. With onlyNew a name that is taken fails, now or at the end.
    [[nodiscard]] bool begin(TextView path, int& reason, LogBase& log, bool onlyNew = false);
    QuarvelHandle& handle() { return m_new; }
    // Gives the new file the permissions and the modification time of another.
    void keep(const platform::FileStatus& of) { m_kept = of; }
    [[nodiscard]] bool commit(LogBase& log);
    void discard();

private:
    bool openTemporary(std::string folder, uint32_t permissions);
    bool copyInPlace();

    QuarvelHandle m_new;
    QuarvelHandle m_old;  // what is replaced, held so that nobody takes it meanwhile
    platform::FileStatus m_oldStatus;
    std::optional<platform::FileStatus> m_kept;
    std::string m_target;
    std::string m_temporary;  // empty where the target itself is written
    bool m_onlyNew = false;
    bool m_inPlace = false;
};

// A whole file at once, with keys in it: a new one is for its owner alone.
[[nodiscard]] bool writeSecretFile(TextView path, std::span<const uint8_t> bytes, LogBase& log);

}  // namespace quarvel
