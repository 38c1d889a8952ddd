#pragma once

#include <string>

#include "core/StringBuffer.h"
#include "core/XString.h"
#include "io/SyncRule.h"

namespace quarvel {

// What SCP tells of a file or directory, before its content comes.
struct ScpFileInfo {
    enum Kind : uint8_t { file, directory, endOfDirectory } kind = file;
    uint32_t permissions = 0644;  // on the wire the lowest nine bits
    uint64_t size = 0;
    bool hasTimes = false;
    int64_t lastModTime = 0, lastAccessTime = 0;  // Unix seconds
    XString filename;                             // a bare name

    SyncRule::File toFile() const { return {int64_t(size), lastModTime}; }

    // The line behind "T": the modification time, zero, the access time, zero.
    [[nodiscard]] bool parseTimes(TextView line);
    // One that begins with "C", "D" or "E", without its end.
    [[nodiscard]] bool parseLine(TextView line, LogBase& log);
    std::string timesLine() const;
    std::string line() const;
    // Whether a line can carry its name.
    bool hasSendableName() const { return filename.view().find('\n') == std::string_view::npos; }
    // A name that stays in its directory: there, or here, where "\\" parts names too.
    bool hasPlainName(std::string_view separators = "/\\") const;
};

// The command that runs the remote program, with a path as one word of the shell.
XString scpCommand(TextView options, TextView path);

}  // namespace quarvel
