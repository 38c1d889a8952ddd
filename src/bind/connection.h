#pragma once

#include "bind/binding.h"
#include "net/transport/api/ConnectionBase.h"

// The members that classes which connect share.

namespace quarvel {

inline constexpr Member socksMembers[] = {
    property<&_clsTcp::get_SocksHostname, &_clsTcp::put_SocksHostname>("SocksHostname"),
    property<&_clsTcp::get_SocksPort, &_clsTcp::put_SocksPort>("SocksPort"),
};
inline constexpr Member tlsMembers[] = {
    property<&_clsTls::get_RequireSslCertVerify, &_clsTls::put_RequireSslCertVerify>("RequireSslCertVerify"),
};

}  // namespace quarvel
