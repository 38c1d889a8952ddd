#include "header/RawHeader.h"

#include <algorithm>

#include "core/Ascii.h"

namespace quarvel {

constexpr auto npos = std::string_view::npos;

void copyRawFieldValue(TextView field, StringBuffer& out) {
    std::string_view all = field;
    size_t from = all.find(':');
    if (from == npos) return;
    from += all.substr(from + 1).starts_with(' ') ? 2 : 1;
    size_t end = from;
    do {
        size_t lineEnd = all.find('\n', end);
        end = lineEnd == npos ? all.size() : lineEnd + 1;
    } while (end < all.size() && (all[end] == ' ' || all[end] == '\t'));
    out.append(all.substr(from, end - from));
}

bool findMimeHeaderField(TextView header, TextView name, StringBuffer& out) {
    if (header.isNone() || name.isNone()) return false;
    std::string_view all = header;
    std::string start = "\n" + std::string(name.view()) + ":";
    size_t at = 0;
    if (!equalIgnoringCase(all.substr(0, start.size() - 1), std::string_view(start).substr(1))) {
        at = findIgnoringCase(all, start);
        if (at == npos) return false;
        ++at;
    }
    copyRawFieldValue(all.substr(at), out);
    return true;
}

}  // namespace quarvel
