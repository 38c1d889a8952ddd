#include "platform/Identity.h"

#include <pwd.h>
#include <unistd.h>

namespace quarvel::platform {

// The texts are never destroyed: a worker thread may ask while the process ends.
const std::string& computerName() {
    static const auto& name = *new std::string([] {
        char text[256] = "";
        return ::gethostname(text, sizeof text - 1) == 0 ? std::string(text) : std::string();
    }());
    return name;
}

const std::string& userName() {
    static const auto& name = *new std::string([] {
        char buffer[4096];
        passwd entry, *found = nullptr;
        bool known = ::getpwuid_r(::geteuid(), &entry, buffer, sizeof buffer, &found) == 0 && found;
        return known ? std::string(found->pw_name) : std::string();
    }());
    return name;
}

}  // namespace quarvel::platform
