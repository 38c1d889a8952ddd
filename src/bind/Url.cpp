#include "http/api/Url.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsUrl::get_Frag>("Frag"),
    property<&ClsUrl::get_Host>("Host"),
    property<&ClsUrl::get_HostType>("HostType"),
    property<&ClsUrl::get_Login>("Login"),
    secret(property<&ClsUrl::get_Password>("Password")),
    property<&ClsUrl::get_Path>("Path"),
    property<&ClsUrl::get_PathWithQueryParams>("PathWithQueryParams"),
    property<&ClsUrl::get_Port>("Port"),
    property<&ClsUrl::get_Query>("Query"),
    property<&ClsUrl::get_Ssl>("Ssl"),
    method<&ClsUrl::ParseUrl>("ParseUrl"),
};

extern constinit const ClassBinding urlBinding = classBinding<ClsUrl>("Url", members, withoutLog);

}  // namespace quarvel
