#include "platform/NativePath.h"

#include <sys/stat.h>

#include <algorithm>

namespace quarvel::platform {

Path::Path(std::string_view text) {
    if (text.find('\0') != std::string_view::npos) return;
    m_text = text == "NUL" ? "/dev/null" : text;
    struct stat status;
    if (m_text.find('\\') == std::string::npos || ::lstat(m_text.c_str(), &status) == 0) return;
    std::replace(m_text.begin(), m_text.end(), '\\', '/');
}

Path Path::exactly(std::string_view text) {
    Path path;
    if (text.find('\0') == std::string_view::npos) path.m_text = text;
    return path;
}

}  // namespace quarvel::platform
