#include "platform/NativePath.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <utility>

namespace quarvel::platform {

namespace {

// Where the names begin that are not there yet: behind the longest directory that is, if its text has a '\', else at
// the first '\'.
size_t startOfNewNames(std::string& text) {
    const size_t first = text.find('\\');
    size_t cut = text.find_last_of("/\\", std::max(first, size_t(PATH_MAX)));
    for (; cut > first; cut = text.find_last_of("/\\", cut - 1)) {
        struct stat status;
        const char separator = std::exchange(text[cut], '\0');
        const bool isThere = ::stat(text.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
        text[cut] = separator;
        if (isThere) break;
    }
    return cut;
}

}  // namespace

Path::Path(std::string_view text) {
    if (text.find('\0') != std::string_view::npos) return;
    m_text = text == "NUL" ? "/dev/null" : text;
    struct stat status;
    if (m_text.find('\\') == std::string::npos || ::lstat(m_text.c_str(), &status) == 0) return;
    std::replace(m_text.begin() + ptrdiff_t(startOfNewNames(m_text)), m_text.end(), '\\', '/');
}

Path Path::exactly(std::string_view text) {
    Path path;
    if (text.find('\0') == std::string_view::npos) path.m_text = text;
    return path;
}

}  // namespace quarvel::platform
