#pragma once

#include "core/LogBase.h"

namespace quarvel {

// Wakes a machine: one datagram to everybody in its network. Address and password are hexadecimal; a password may be
// empty.
bool sendWakeOnLan(TextView macAddress, int port, TextView broadcastAddress, TextView password, LogBase& log);

}  // namespace quarvel
