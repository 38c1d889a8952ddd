#pragma once

#include <span>

#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// How certificates, requests and their like are signed, as their AlgorithmIdentifier says it.
struct SignatureAlgorithm {
    using Bytes = std::span<const uint8_t>;
    enum class Kind : uint8_t { unknown, rsa, rsaPss, ecdsa, dsa, ed25519 };

    Kind kind = Kind::unknown;
    int hashId = 0;  // HashId; 0 where the algorithm has no digest of its own
    int mgfHashId = 0;
    int saltLength = 20;
    StringBuffer oid;

    // An unknown algorithm loads, and verifies nothing.
    bool load(Bytes algorithmIdentifier);
    // The verdict: false also when the check cannot be made, which the log then tells.
    bool verify(Bytes data, Bytes signature, const _qvPublicKey& key, LogBase& log) const;
};

}  // namespace quarvel
