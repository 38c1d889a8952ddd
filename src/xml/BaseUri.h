#pragma once

#include <string>
#include <string_view>

namespace quarvel {

// The reference that leads from outside a base to where another leads from inside it. Either may be relative, and then
// so is the result.
std::string joinUriReferences(std::string_view base, std::string_view reference);

}  // namespace quarvel
