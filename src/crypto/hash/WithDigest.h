#pragma once

#include "crypto/hash/Blake2b.h"
#include "crypto/hash/HashNames.h"
#include "crypto/hash/Md2.h"
#include "crypto/hash/Md4.h"
#include "crypto/hash/Md5.h"
#include "crypto/hash/Ripemd.h"
#include "crypto/hash/Sha1.h"
#include "crypto/hash/Sha2.h"
#include "crypto/hash/Sha3.h"
#include "crypto/hash/TreeHash.h"

namespace quarvel {

// Calls a function with a new digest of the type that the number names: the one place where numbers become types.
// Numbers without a digest of their own get SHA-1.
template <class Work>
auto withDigest(int hashId, Work work) {
    switch (hashId) {
        case HashId::sha384:
            return work(Sha512(384));
        case HashId::sha512:
            return work(Sha512(512));
        case HashId::md2:
            return work(_qvMd2());
        case HashId::md5:
            return work(_qvMd5());
        case HashId::sha256:
            return work(Sha256());
        case HashId::md4:
            return work(_qvMd4());
        case HashId::ripemd128:
            return work(Ripemd128());
        case HashId::ripemd160:
            return work(Ripemd160());
        case HashId::ripemd256:
            return work(Ripemd256());
        case HashId::ripemd320:
            return work(Ripemd320());
        case HashId::sha256TreeHash:
            return work(Sha256Tree());
        case HashId::sha256TreeCombine:
            return work(Sha256Tree(true));
        case HashId::sha3_224:
            return work(_qvSha3(224));
        case HashId::sha3_256:
            return work(_qvSha3(256));
        case HashId::sha3_384:
            return work(_qvSha3(384));
        case HashId::sha3_512:
            return work(_qvSha3(512));
        case HashId::blake2b128:
        case HashId::blake2b224:
        case HashId::blake2b256:
        case HashId::blake2b384:
        case HashId::blake2b512:
            return work(_qvBlake2b(hashLen(hashId)));
        default:
            return work(_qvSha1());
    }
}

}  // namespace quarvel
