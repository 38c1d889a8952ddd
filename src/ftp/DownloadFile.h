#pragma once

#include <optional>

#include "io/FileReplacement.h"
#include "io/HandleOutput.h"

namespace quarvel {

// The local file of a download. An old one stays as it is until the server begins to send, and with allOrNothing until
// all has come.
class DownloadFile {
public:
    struct Mode {
        bool append = false;  // the old file is the beginning
        bool allOrNothing = false;
        bool shared = false;  // others may read and write it meanwhile
    };
    // The reason is a FileSys::OpenFailure.
    [[nodiscard]] bool open(TextView path, Mode mode, int& reason, LogBase& log);
    _qvOutput& output() { return *m_output; }
    // The data come now.
    [[nodiscard]] bool begin(LogBase& log);
    void setTime(const FileTime64& time, LogBase& log);
    // False when a good download was lost only now. After a bad one, what has come stays for another time, unless that
    // is nothing.
    [[nodiscard]] bool finish(bool success, LogBase& log);

private:
    QuarvelHandle& handle() { return m_replaces ? m_replacement.handle() : m_file; }

    StringBuffer m_path;
    Mode m_mode;
    bool m_replaces = false, m_isNew = false, m_hasBegun = false;
    FileReplacement m_replacement;
    QuarvelHandle m_file;
    std::optional<HandleOutput> m_output;
};

}  // namespace quarvel
