#include "platform/DebugFile.h"

#include <fcntl.h>
#include <unistd.h>

namespace quarvel::platform {

void appendDebugLine(const char* path, std::string_view line) {
    int file = ::open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
    if (file < 0) return;
    [[maybe_unused]] auto written = ::write(file, line.data(), line.size());
    ::close(file);
}

}  // namespace quarvel::platform
