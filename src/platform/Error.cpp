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

// Those that the system has no number for: of stored keys.
constexpr struct {
    uint32_t code;
    const char* text;
} texts[] = {
    {259, "No more items"},
    {0x80090003, "Bad key"},
    {0x80090008, "The algorithm is not known to the provider"},
    {0x8009000A, "Not of a type that the provider has"},
    {0x8009000B, "The key may not be exported"},
    {0x8009000D, "The container has no such key"},
    {0x8009000F, "There is a key of this name already"},
    {0x80090015, "The public key does not match"},
    {0x80090016, "There is no key of this name"},
    {0x80090019, "There is no provider of this name"},
    {0x8009001B, "The provider is of another type"},
    {0x8009001E, "There is no storage provider of this name"},
    {0x80090020, "The key provider failed"},
    {0x80090026, "Not a handle of a key or provider"},
    {0x80090027, "Invalid parameter"},
    {0x80090029, "The key provider does not support this"},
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
    if (!number)
        for (const auto& row : texts)
            if (row.code == code) return row.text;
    char text[256];
    if (number) return strerror_r(number, text, sizeof text);
    return code == noError ? "Success" : "System error " + std::to_string(code);
}

}  // namespace quarvel::platform
