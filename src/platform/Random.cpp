#include "platform/Random.h"

#include <sys/random.h>

#include <cerrno>

namespace quarvel::platform {

bool randomBytes(void* out, size_t size) {
    auto at = static_cast<char*>(out);
    while (size) {
        ssize_t got = ::getrandom(at, size, 0);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return false;
        at += got;
        size -= size_t(got);
    }
    return true;
}

}  // namespace quarvel::platform
