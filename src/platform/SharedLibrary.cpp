#include "platform/SharedLibrary.h"

#include <dlfcn.h>

namespace quarvel::platform {

bool SharedLibrary::load(const Path& path) {
    m_failure.clear();
    // An empty name would be the program itself.
    m_handle = path.isEmpty() ? nullptr : ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (m_handle) return true;
    const char* reason = path.isEmpty() ? nullptr : ::dlerror();
    m_failure = reason ? reason : "No library is named.";
    return false;
}

void* SharedLibrary::find(const char* name) const { return m_handle ? ::dlsym(m_handle, name) : nullptr; }

}  // namespace quarvel::platform
