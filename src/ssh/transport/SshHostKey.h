#pragma once

#include <span>

#include "core/StringBuffer.h"
#include "ssh/transport/SshAlgorithms.h"

namespace quarvel {

class LogBase;
class SshSessionLog;

// Whether the server has the private half of the host key that it shows: its signature must hold for the exchange's
// hash. The fingerprint is that of the key, also where the signature fails; whether to trust it is the application's
// decision.
bool sshVerifyHostKey(const SshHostKeyType& type, std::span<const uint8_t> hostKey, std::span<const uint8_t> signature,
                      std::span<const uint8_t> exchangeHash, StringBuffer& fingerprint, SshSessionLog& sessionLog,
                      LogBase& log);

}  // namespace quarvel
