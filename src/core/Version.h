#pragma once

namespace quarvel {

// The version of package.json, such as "1.0.0".
const char* libraryVersion();

// The day of the release, such as "Dec 23 2026".
const char* libraryDate();

}  // namespace quarvel
