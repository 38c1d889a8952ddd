#include "core/Int64Util.h"

#include <algorithm>

namespace quarvel::Int64Util {

int64_t parseCrt(TextView text) {
    std::string_view rest = text;
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n\v\f"), rest.size()));
    bool negative = rest.starts_with('-');
    if (negative || rest.starts_with('+')) rest.remove_prefix(1);
    const uint64_t limit = uint64_t(INT64_MAX) + negative;
    uint64_t value = 0;
    for (char c : rest) {
        if (c < '0' || c > '9') break;
        uint64_t digit = uint64_t(c - '0');
        value = value > (limit - digit) / 10 ? limit : value * 10 + digit;
    }
    return int64_t(negative ? 0 - value : value);
}

uint64_t parseOctalField(TextView text) {
    std::string_view rest = text;
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size()));
    uint64_t value = 0;
    for (char c : rest) {
        if (c < '0' || c > '7') break;
        value = value << 3 | uint64_t(c - '0');
    }
    return value;
}

}  // namespace quarvel::Int64Util
