#pragma once

#include <string>

namespace quarvel::platform {

// Asked of the system once, then remembered. A name that cannot be had is empty.
const std::string& computerName();
const std::string& userName();

}  // namespace quarvel::platform
