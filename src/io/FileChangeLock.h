#pragma once

#include "core/TextView.h"
#include "platform/File.h"

namespace quarvel {

class LogBase;

// Keeps everybody else who takes it from changing a file, while this object lives: other processes, and other threads
// of this one. It's for files that are read, changed and written again.
//
// The lock is on an empty file beside it, PATH.lock, which stays there: who removed it would let two in. It ends with
// its process.
class FileChangeLock {
public:
    // Waits up to ten seconds. Where no such file can be made, all goes on without one.
    [[nodiscard]] bool take(TextView path, LogBase& log);

private:
    platform::File m_file;
};

}  // namespace quarvel
