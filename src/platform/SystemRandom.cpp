#include "platform/SystemRandom.h"

#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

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

bool mixRandomSource(const void* bytes, size_t size) {
    if (size == 0) return true;
    int file = ::open("/dev/urandom", O_WRONLY | O_CLOEXEC);
    if (file < 0) return false;
    auto at = static_cast<const char*>(bytes);
    while (size) {
        ssize_t written = ::write(file, at, size);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) break;
        at += written;
        size -= size_t(written);
    }
    ::close(file);
    return size == 0;
}

}  // namespace quarvel::platform
