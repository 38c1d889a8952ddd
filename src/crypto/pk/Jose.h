#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

class ClsJsonObject;
class LogBase;
class _qvPublicKey;

// Compact tokens: signed ones (JWS, RFC 7515), which JWT are, and encrypted ones (JWE, RFC 7516).
//
// A token is never believed what its header says of itself: the caller's key decides. With a secret only HS256, HS384
// and HS512 are accepted; with a key RS256 … ES512, and EdDSA for checking, each for keys of its own type. "none" is no
// signature, and a header that marks something as critical asks for what nobody here understands.

// One of the two.
struct JoseKey {
    std::span<const uint8_t> secret = {};
    const _qvPublicKey* key = nullptr;
};

// The header is JSON with "alg"; it goes into the token as it is. Replaces the output.
bool createJws(TextView header, std::span<const uint8_t> payload, const JoseKey& key, StringBuffer& out, LogBase& log);
// The payload is replaced, and empty unless the signature holds.
bool verifyJws(TextView token, const JoseKey& key, DataBuffer& payload, LogBase& log);
// Whether the claims of a JWT hold now, by "exp" and "nbf".
bool areClaimsValidNow(TextView claims, LogBase& log);

// The header has "alg", "enc" and perhaps "zip"; what the algorithm needs besides is added. The key has the length that
// "alg" names, or is a password for PBES2.
bool encryptJwe(TextView header, std::span<const uint8_t> payload, std::span<const uint8_t> key, StringBuffer& out,
                LogBase& log);
bool decryptJwe(TextView token, std::span<const uint8_t> key, DataBuffer& payload, LogBase& log);

// The parts of tokens: base64url without padding or blanks, with a dot in front of all but the first. These append.
void appendTokenPart(std::span<const uint8_t> bytes, StringBuffer& out);
// Takes a part without dots, in the one way that there is to write it.
bool decodeTokenPart(TextView text, DataBuffer& out);
// The JSON parser takes whatever comes; headers and claims have to be whole objects.
bool loadTokenJson(TextView text, ClsJsonObject& out, LogBase& log);

}  // namespace quarvel
