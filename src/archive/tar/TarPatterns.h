#pragma once

#include "core/Wildcard.h"
#include "core/XString.h"

namespace quarvel {

// Which paths go into an archive, or come out of it.
struct TarPatterns {
    XString mustMatch, mustNotMatch;  // empty: everything, nothing
    bool caseSensitive = false;

    // A plain name is also found at the end of a path.
    bool excludes(TextView path) const {
        const auto matches = [this](TextView text, const XString& pattern) {
            return matchesWildcard(text, pattern, caseSensitive);
        };
        if (!mustMatch.isEmpty() && !matches(path, mustMatch)) {
            const size_t slash = path.view().rfind('/');
            const bool isName = mustMatch.view().find_first_of("*/\\") == std::string_view::npos;
            if (!isName || slash == std::string_view::npos || !matches(path.view().substr(slash + 1), mustMatch))
                return true;
        }
        return !mustNotMatch.isEmpty() && matches(path, mustNotMatch);
    }
};

}  // namespace quarvel
