#include "core/Wildcard.h"

#include "core/Ascii.h"
#include "core/PtrArray.h"
#include "core/StringBuffer.h"

namespace quarvel {

bool matchesWildcard(TextView whole, TextView pattern, bool caseSensitive) {
    if (whole.isNone() || pattern.isNone()) return false;
    constexpr size_t none = std::string_view::npos;
    std::string_view text = whole, rest = pattern;
    auto same = [&](std::string_view a, std::string_view b) {
        return caseSensitive ? a == b : equalIgnoringCase(a, b);
    };
    size_t star = rest.find('*');
    if (star == none) return same(text, rest);
    if (!same(text.substr(0, star), rest.substr(0, star))) return false;
    text.remove_prefix(star);
    rest.remove_prefix(star);
    while (true) {
        rest.remove_prefix(std::min(rest.find_first_not_of('*'), rest.size()));
        if (rest.empty()) return true;
        star = rest.find('*');
        std::string_view part = rest.substr(0, star);
        if (star == none) return part.size() <= text.size() && same(text.substr(text.size() - part.size()), part);
        size_t at = caseSensitive ? text.find(part) : findIgnoringCase(text, part);
        if (at == none) return false;
        text.remove_prefix(at + part.size());
        rest.remove_prefix(star);
    }
}

bool matchesAnyWildcard(TextView text, const ExtPtrArraySb& patterns, bool caseSensitive) {
    return std::any_of(patterns.begin(), patterns.end(), [&](const auto& pattern) {
        return !pattern->isEmpty() && matchesWildcard(text, *pattern, caseSensitive);
    });
}

// Protocol versions

}  // namespace quarvel
