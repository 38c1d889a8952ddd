#include "core/Version.h"

namespace quarvel {

const char* libraryVersion() { return QUARVEL_VERSION; }

}  // namespace quarvel
