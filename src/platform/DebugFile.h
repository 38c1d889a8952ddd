#pragma once

#include <string_view>

namespace quarvel::platform {

// Appends one line to a file in a single write, so that lines of several writers stay whole.
// A file that cannot be opened is passed over.
void appendDebugLine(const char* path, std::string_view line);

}  // namespace quarvel::platform
