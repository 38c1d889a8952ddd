#include "platform/Error.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/Errno.h"

namespace quarvel::platform {

namespace {

struct Pair {
    int number;
    uint32_t code;
};

// The first pair with a code gives its text.
constexpr Pair pairs[] = {
    {ENOENT, fileNotFound},
    {ENOTDIR, pathNotFound},
    {EMFILE, tooManyOpenFiles},
    {ENFILE, tooManyOpenFiles},
    {EACCES, accessDenied},
    {EPERM, accessDenied},
    {EROFS, accessDenied},
    {EISDIR, accessDenied},
    {EBADF, invalidHandle},
    {ENOMEM, notEnoughMemory},
    {EXDEV, notSameDevice},
    {ENXIO, deviceNotReady},
    {ENODEV, deviceNotReady},
    {EBUSY, sharingViolation},
    {ETXTBSY, sharingViolation},
    {EWOULDBLOCK, sharingViolation},
    {EOPNOTSUPP, notSupported},
    {ENOSYS, notSupported},
    {EEXIST, fileExists},
    {EEXIST, alreadyExists},
    {EINVAL, invalidParameter},
    {ENOSPC, diskFull},
    {EDQUOT, diskFull},
    {ENOTEMPTY, directoryNotEmpty},
    {ENAMETOOLONG, nameTooLong},
    {EFBIG, fileTooLarge},
    {EIO, ioError},
    {ELOOP, tooManyLinks},
};

struct Last {
    uint32_t code = 0;
    int number = 0;  // errno behind the code, which says more
};
thread_local Last last;

}  // namespace

uint32_t lastError() { return last.code; }

void setLastError(uint32_t code) { last = {code, 0}; }

bool failWith(uint32_t code) {
    setLastError(code);
    return false;
}

bool failErrno() {
    int number = errno;
    last = {generalFailure, number};
    for (const Pair& pair : pairs)
        if (pair.number == number) {
            last.code = pair.code;
            break;
        }
    return false;
}

bool failPath(const Path& path, uint32_t whenTaken) {
    int number = errno;
    failErrno();
    if (number == EEXIST) last.code = whenTaken;
    if (number == ENOENT && !path.isEmpty()) {
        std::string parent = path.text();
        while (parent.size() > 1 && parent.back() == '/') parent.pop_back();
        size_t cut = parent.rfind('/');
        if (cut != std::string::npos && cut > 0) {
            parent.resize(cut);
            if (::access(parent.c_str(), F_OK) != 0 && errno == ENOENT) last.code = pathNotFound;
        }
    }
    return false;
}

std::string errorText(uint32_t code) {
    int number = 0;
    if (code == last.code && last.number)
        number = last.number;
    else
        for (const Pair& pair : pairs)
            if (pair.code == code) {
                number = pair.number;
                break;
            }
    char text[256];
    if (number) return strerror_r(number, text, sizeof text);
    return code == noError ? "Success" : "System error " + std::to_string(code);
}

}  // namespace quarvel::platform
