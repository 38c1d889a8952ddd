#pragma once

#include <string>

#include "platform/Error.h"
#include "platform/NativePath.h"

// For the sources of this folder alone.
namespace quarvel::platform {

// Records errno as this thread's last error. Gives false, so that a call can end in it.
bool failErrno();
// The same for a call that was given a path: a missing directory on the way is told from a missing file, and
// what to say of a name that is taken depends on the call.
bool failPath(const Path& path, uint32_t whenTaken = fileExists);
bool failWith(uint32_t code);

}  // namespace quarvel::platform
