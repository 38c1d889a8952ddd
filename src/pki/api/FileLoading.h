#pragma once

#include "core/LogBase.h"
#include "crypto/Secrets.h"

namespace quarvel {

// Gives the bytes of a file to a load. A file that cannot be read leaves an object as empty as a damaged one does.
template <class Load>
bool loadFromFile(const XString& path, LogBase& log, Load load) {
    SecretBytes bytes;
    if (bytes.loadFileX(path, log)) return load(bytes, log);
    LogNull quiet;
    bytes.clear();
    (void)load(bytes, quiet);
    return false;
}

}  // namespace quarvel
