#pragma once

#include <cstddef>
#include <cstdint>

#include "core/TextView.h"

namespace quarvel {

class LogBase;
class Oid;
class StringBuffer;

// The numbers by which settings, files and other code name digests.
struct HashId {
    enum : int {
        none = 0,
        sha1 = 1,
        sha384 = 2,
        sha512 = 3,
        md2 = 4,
        md5 = 5,
        haval = 6,
        sha256 = 7,
        md4 = 8,
        ripemd128 = 9,
        ripemd160 = 10,
        ripemd256 = 11,
        ripemd320 = 12,
        gost = 13,  // a name and an object identifier, no digest
        sha1_96 = 15,
        sslShaMd5 = 16,
        sha256TreeHash = 17,
        sha256TreeCombine = 18,
        sha3_224 = 19,
        sha3_256 = 20,
        sha3_384 = 21,
        sha3_512 = 22,
        blake2b128 = 23,
        blake2b224 = 24,
        blake2b256 = 25,
        blake2b384 = 26,
        blake2b512 = 27
    };
};
struct MacId {
    enum : int { hmac = 1, poly1305 = 2, umac = 3 };
};

// The length of the digest in bytes; 16 for a number that names none.
size_t hashLen(int hashId);

// Reads a name as protocols, files and people write it. What it does not know means SHA-1, and so does no name; "none"
// gives 0.
int hashNameToIdLenient(TextView name, bool* found = nullptr);
// The same for names that are to be written properly.
int hashNameToId(TextView name, bool* found = nullptr);
// Appends the name; false, and "sha1", where there is none.
bool hashIdToName(int hashId, StringBuffer& out);
// These replace the text.
void hashIdToDisplayName(int hashId, StringBuffer& out);
void hashIdToDisplayNameNoDash(int hashId, StringBuffer& out);
void logHashAlg(int hashId, LogBase& log);

// Object identifiers. False, and no change, for a digest without one.
bool hashIdToOidArcs(int hashId, Oid& out);
// Appends the text; this one knows GOST's as well.
bool hashAlgToOid(int hashId, StringBuffer& out);
// For the numbers of Windows' CryptoAPI.
bool calgToHashOid(uint32_t calg, Oid& out);
// 0 for any other text.
int hashOidToId(TextView oid);
// Replaces the text; empty for a name without an identifier.
void hashNameToOidText(TextView name, StringBuffer& out);

bool macIdToName(int macId, StringBuffer& out);
int macNameToId(TextView name);

}  // namespace quarvel
