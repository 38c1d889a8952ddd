#pragma once

#include "core/LogBase.h"
#include "core/PtrArray.h"

namespace quarvel {

// Make every directory of a path that is missing; "File" takes the path of a file that is to be written there.
// A list, when given, gets each directory that was made, parents first, as its path with a "D" behind it.
[[nodiscard]] bool ensureDir(TextView directory, ExtPtrArraySb* created, LogBase& log);
[[nodiscard]] bool ensureFile(TextView filePath, ExtPtrArraySb* created, LogBase& log);

inline bool ensureDirUtf8(TextView directory, LogBase& log) { return ensureDir(directory, nullptr, log); }
inline bool ensureFileUtf8(TextView filePath, LogBase& log) { return ensureFile(filePath, nullptr, log); }

// For a directory of an archive that is unpacked below a root. A new one gets the permissions that it had, less what
// the process masks, but its owner can fill it, and who may read it may enter it.
[[nodiscard]] bool ensureUnpackedDir(TextView root, TextView directory, uint32_t permissions, LogBase& log);

}  // namespace quarvel
