#include "core/Member.h"

namespace quarvel {

bool callMethod(const Member& member, ClsBase& object, const Arguments& arguments, Result& result,
                ProgressEvent* progress) {
    try {
        member.call(object, arguments, result, progress);
    } catch (const std::exception&) {
        result = {};
        return false;
    }
    if (member.flags & setsSuccessItself) return object.get_LastMethodSuccess();
    if (member.flags & alwaysSucceeds) return true;
    auto* number = std::get_if<int64_t>(&result.value);
    return member.flags & succeedsUnlessNegative ? number && *number >= 0 : result.success;
}

}  // namespace quarvel
