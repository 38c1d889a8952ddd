#include "core/PtrArray.h"

namespace quarvel {

bool ExtPtrArrayXs::containsUtf8(TextView text, bool ignoreCase) const {
    return std::any_of(begin(), end(), [&](const auto& item) {
        return ignoreCase ? item->equalsIgnoreCaseUtf8(text) : item->equalsUtf8(text);
    });
}

}  // namespace quarvel
