#include "core/Version.h"

namespace quarvel {

const char* libraryVersion() { return QUARVEL_VERSION; }

const char* libraryDate() { return "Dec 23 2026"; }

}  // namespace quarvel
