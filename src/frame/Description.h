#pragma once

#include <span>
#include <string>

#include "core/Member.h"

namespace quarvel::frame {

// A line for each class, "Gzip 6", and one for each of its members: "  CompressFile 33 boolean text text" has the name,
// the flags, the result and the parameters, "Cert?" an object that may be none. The declarations of all members are
// made from this.
std::string describe(std::span<const ClassBinding* const> classes);

}  // namespace quarvel::frame
