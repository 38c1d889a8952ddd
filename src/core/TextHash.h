#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace quarvel {

// A hash that nobody outside this process can foresee, so that texts from outside cannot be chosen to
// fall into one place of a table.
struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const;
};

// The hash that decides in which order a map lists its keys: the same on every machine, and easily foreseen.
uint32_t orderHash(std::string_view text);

}  // namespace quarvel
