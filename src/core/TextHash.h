#pragma once

#include <cstddef>
#include <string_view>

namespace quarvel {

// For maps by texts that strangers choose. Its key is this process's own: by the library's hash, which everybody can
// compute, a hundred thousand names could be made to fall into one bucket, and each look would take as many steps.
struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const;  // in TextTable.cpp
};

}  // namespace quarvel
