#include "http/api/Url.h"

#include "bind/binding.h"

namespace quarvel {

// The parts of a URL, after ParseUrl.
static constexpr Member members[] = {
    // What stands behind "#".
    property<&ClsUrl::get_Frag>("Frag"),
    // In small letters. An IPv6 address without its brackets.
    property<&ClsUrl::get_Host>("Host"),
    // "dns" for a name, "ipv4" or "ipv6" for an address.
    property<&ClsUrl::get_HostType>("HostType"),
    property<&ClsUrl::get_Login>("Login"),
    secret(property<&ClsUrl::get_Password>("Password")),
    // Without the query.
    property<&ClsUrl::get_Path>("Path"),
    property<&ClsUrl::get_PathWithQueryParams>("PathWithQueryParams"),
    // 80 or 443 where the URL names none.
    property<&ClsUrl::get_Port>("Port"),
    // What stands behind "?".
    property<&ClsUrl::get_Query>("Query"),
    // Whether it begins with "https:".
    property<&ClsUrl::get_Ssl>("Ssl"),
    // Lenient: false only for a URL without a host. A backslash counts as a slash, as in Node's URL; in a login
    // it must be "%5C".
    method<&ClsUrl::ParseUrl>("ParseUrl"),
};

extern constinit const ClassBinding urlBinding = classBinding<ClsUrl>("Url", members, withoutLog);

}  // namespace quarvel
