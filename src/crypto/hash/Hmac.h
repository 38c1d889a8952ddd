#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel {

class DataBuffer;
class _qvBufferSet;

// HMAC, RFC 2104, over any digest. A MAC has as many bytes as hashLen says for the digest's number.
//
// Mind the order: the general forms take the message first, those for one digest the key.
class Hmac {
public:
    // False only where there is no place for the MAC.
    static bool doHmac(const void* message, size_t size, const void* key, size_t keySize, int hashId, uint8_t* out);
    // These append the MAC.
    static bool doHmacToDb(const void* message, size_t size, const void* key, size_t keySize, int hashId,
                           DataBuffer& out);
    // The message in pieces, which are all ranges of the set. An empty range does no harm.
    static bool doHmacBufferSet(const _qvBufferSet& message, const void* key, size_t keySize, int hashId, uint8_t* out);
    static bool doHmacBufferSetToDb(const _qvBufferSet& message, const void* key, size_t keySize, int hashId,
                                    DataBuffer& out);

    static bool hmacMd5(const void* key, size_t keySize, const void* message, size_t size, uint8_t* out);
    static bool hmacSha1(const void* key, size_t keySize, const void* message, size_t size, uint8_t* out);
    static bool hmacSha256(const void* key, size_t keySize, const void* message, size_t size, uint8_t* out);
    static bool hmacSha384(const void* key, size_t keySize, const void* message, size_t size, uint8_t* out);
};

}  // namespace quarvel
