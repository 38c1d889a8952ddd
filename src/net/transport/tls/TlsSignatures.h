#pragma once

#include "net/transport/tls/TlsMessages.h"

namespace quarvel {

class Certificate;
class _qvPublicKey;

// How a handshake is signed. TLS 1.2 names the digest with each signature. Before, RSA signs MD5 and SHA-1 side by
// side, 36 bytes, and keys of other kinds take the SHA-1 at their end. So that is what "hash" holds below.

// The digest that a scheme names, as a HashId; 0 for MD5, which is no longer taken, and for what is unknown.
int tlsSchemeHash(TlsSignatureScheme scheme);
// What a key of this kind calls a digest; zeros when it cannot.
TlsSignatureScheme tlsSignatureScheme(int hashId, const _qvPublicKey& key);

// Replaces the signature.
bool signTlsHash(TlsVersion version, int hashId, std::span<const uint8_t> hash, const _qvPublicKey& key,
                 DataBuffer& signature, LogBase& log);
// The same by the key of a certificate that stays on its card or token.
bool signTlsHashOnDevice(TlsVersion version, int hashId, std::span<const uint8_t> hash, const Certificate& certificate,
                         const _qvPublicKey& publicKey, DataBuffer& signature, LogBase& log);
// False when the check could not be made; its verdict is in valid. Up to TLS 1.2.
bool verifyTlsHash(TlsVersion version, TlsSignatureScheme scheme, std::span<const uint8_t> hash,
                   std::span<const uint8_t> signature, const _qvPublicKey& key, bool& valid, LogBase& log);

}  // namespace quarvel
