#pragma once

namespace quarvel {

// The version of package.json, such as "1.0.0".
const char* libraryVersion();

}  // namespace quarvel
