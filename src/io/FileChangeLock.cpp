#include "io/FileChangeLock.h"

#include "core/LogBase.h"
#include "platform/Clock.h"
#include "platform/Error.h"
#include "platform/FileSystem.h"

namespace quarvel {

using platform::Path;

bool FileChangeLock::take(TextView path, LogBase& log) {
    constexpr uint32_t patienceMs = 10000, pauseMs = 10;
    std::string name;
    if (!platform::resolveLinks(Path(path.view()), name))
        name = Path(path.view()).text();  // one lock for all its names
    const Path lockPath = Path::exactly(name + ".lock");
    for (const uint32_t start = platform::tickCount();; platform::sleepMs(pauseMs)) {
        if (m_file.open(lockPath, {.write = true, .creation = platform::Creation::existingOrNew, .exclusive = true}))
            return true;
        // One that another user has made can be locked all the same.
        if (platform::lastError() == platform::accessDenied && m_file.open(lockPath, {.read = true, .exclusive = true}))
            return true;
        if (platform::lastError() != platform::sharingViolation) return true;
        if (platform::tickCount() - start < patienceMs) continue;
        log.LogData("path", path);
        return fail(log, "Another program has been changing the file for too long.");
    }
}

}  // namespace quarvel
