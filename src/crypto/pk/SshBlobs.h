#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

class LogBase;
class _qvPublicKey;

// Keys as SSH writes them. Writers append.

// What goes over the wire, into known hosts and authorized keys (RFC 4253, 5656 and 8709).
bool keyToPublicKeyBlob(const _qvPublicKey& key, DataBuffer& out, LogBase& log);
// The private half in a PuTTY key file.
bool keyToPuttyPrivateKeyBlob(const _qvPublicKey& key, DataBuffer& out, LogBase& log);
// The entry of an Ed25519 key in an "openssh-key-v1" file; the others have older files.
bool openSshKeyToPrivateKeyBlob(const _qvPublicKey& key, DataBuffer& out, LogBase& log);

// Each reader replaces the key, and leaves none when it fails.
// The entry begins with its type; what follows it, a comment and padding, is for the caller.
bool openSShPrivKeyBlobToKey(std::span<const uint8_t> entry, _qvPublicKey& key, LogBase& log);
bool puttyKeyBlobsToKey(std::span<const uint8_t> publicBlob, std::span<const uint8_t> privateBlob, bool publicOnly,
                        _qvPublicKey& key, LogBase& log);

}  // namespace quarvel
