#pragma once

#include <string>

#include "platform/NativePath.h"

namespace quarvel::platform {

// A library that is chosen while the program runs: a token's module, the client of a service. Once loaded it stays
// until the program ends, since its threads and handlers may outlive whoever asked for it.
class SharedLibrary {
public:
    // A path names a file; a bare name is looked for where the system keeps its libraries. On failure the object has
    // none, and failure() says why, in the system's words.
    bool load(const Path& path);
    bool isLoaded() const { return m_handle; }
    const std::string& failure() const { return m_failure; }

    // Null when the library has none of this name: auto* open = library.function<int(const char*)>("open_it");
    template <class Function>
    Function* function(const char* name) const {
        return reinterpret_cast<Function*>(find(name));
    }

private:
    void* find(const char* name) const;

    void* m_handle = nullptr;
    std::string m_failure;
};

}  // namespace quarvel::platform
