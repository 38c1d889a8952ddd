#pragma once

#include <string>

#include "net/transport/ConnectionSettings.h"

namespace quarvel {

// What is asked of a server when TLS begins, and shown to it, as a text to compare. An open connection that was made
// under other demands is none for those of today.
std::string tlsDemands(const ConnectionSettings::Tls& tls);

}  // namespace quarvel
