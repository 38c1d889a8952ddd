#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

class LogBase;
class _qvPublicKey;

// The files that ssh-keygen writes, "openssh-key-v1". _qvPublicKey::toOpenSshKeyV1 writes them.

bool isOpenSshKeyV1(std::span<const uint8_t> file);
// Of a file with one key. The key's comment is passed over.
bool loadOpenSshKeyV1(std::span<const uint8_t> file, TextView password, _qvPublicKey& key, LogBase& log);

}  // namespace quarvel
