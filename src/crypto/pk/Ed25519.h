#pragma once

#include <cstdint>
#include <span>

namespace quarvel {

class DataBuffer;

// Signatures by Ed25519 (RFC 8032) and key agreement by X25519 (RFC 7748). Keys and shared secrets have 32 bytes,
// signatures 64; inputs of another size fail. The private key of Ed25519 is the seed of 32 random bytes.
//
// What computes with a secret takes the same time for all of them.

bool ed25519KeyPairFromSeed(std::span<const uint8_t> seed, std::span<uint8_t, 32> publicKey);
// The public key must be the seed's own: a signature made with another one gives the private key away.
bool ed25519Sign(std::span<const uint8_t> message, std::span<const uint8_t> seed, std::span<const uint8_t> publicKey,
                 std::span<uint8_t, 64> signature);
bool ed25519Verify(std::span<const uint8_t> signature, std::span<const uint8_t> message,
                   std::span<const uint8_t> publicKey);

// The same with the signature in front of the message.
bool ed25519SignAttached(std::span<const uint8_t> message, std::span<const uint8_t> seed,
                         std::span<const uint8_t> publicKey, DataBuffer& out);  // appends
// The message points into what was signed. It is empty unless the signature holds.
bool ed25519Open(std::span<const uint8_t> signedMessage, std::span<const uint8_t> publicKey,
                 std::span<const uint8_t>& message);

bool x25519PublicKey(std::span<const uint8_t> privateKey, std::span<uint8_t, 32> publicKey);
// False, with a secret of zeros, for a peer's key that gives everybody the same one.
bool x25519SharedSecret(std::span<const uint8_t> privateKey, std::span<const uint8_t> peerKey,
                        std::span<uint8_t, 32> secret);

}  // namespace quarvel
