#include "crypto/hash/HashDispatch.h"

#include <algorithm>

#include "core/DataBufferView.h"
#include "core/LogBase.h"
#include "crypto/hash/SystemHash.h"
#include "crypto/hash/WithDigest.h"
#include "io/DataSource.h"

namespace quarvel {

namespace {

bool canHashSource(int hashId) {
    switch (hashId) {
        case HashId::none:
        case HashId::haval:
        case HashId::gost:
        case HashId::sslShaMd5:
        case HashId::sha256TreeCombine:
            return false;
    }
    return hashId > 0 && hashId <= HashId::sha3_512 && hashId != 14;
}

// What the work writes may be longer than the digest is to be, and secret.
template <class Work>
void digestInto(int hashId, uint8_t* out, Work work) {
    if (!out) return;
    uint8_t whole[Digest::maxDigestSize];
    withDigest(hashId, [&](auto digest) { work(digest, whole); });
    std::copy_n(whole, hashLen(hashId), out);
    wipeMemory(whole, sizeof whole);
}

}  // namespace

void doHashBufferSet(const _qvBufferSet& set, uint8_t* out, int hashId) {
    digestInto(hashId, out, [&](Digest& digest, uint8_t* whole) { digest.digestBufferSet(set, whole); });
}

void doHash(const void* data, size_t size, uint8_t* out, int hashId) {
    if (findBcryptFunction.load(std::memory_order_relaxed)) [[unlikely]] {
        DataBuffer digest;
        LogNull log;
        if (out && msCngHash(hashId, data, size, digest, log)) return void(std::ranges::copy(digest.bytes(), out));
    }
    digestInto(hashId, out, [&](Digest& digest, uint8_t* whole) { digest.digestBytes(data, size, whole); });
}

void doHashToDb(const void* data, size_t size, DataBuffer& out, int hashId) {
    // Not straight into the buffer, which may be the message.
    uint8_t digest[Digest::maxDigestSize];
    doHash(data, size, digest, hashId);
    out.append(digest, hashLen(hashId));
    wipeMemory(digest, sizeof digest);
}

bool hashDataSource(_qvDataSource& source, DataBuffer& out, DataBuffer* copy, int hashId, ProgressMonitor* monitor,
                    LogBase& log) {
    if (!canHashSource(hashId)) {
        log.LogError("Invalid hash algorithm ID for hashing data source");
        log.LogDataLong("hashAlg", hashId);
        return false;
    }
    uint8_t digest[Digest::maxDigestSize];
    const bool ok = hashId == HashId::sha256TreeHash
                        ? _qvSha2::sha256TreeHashSource(source, digest, copy, monitor, log)
                        : createDigest(hashId)->digestSource(source, digest, copy, monitor, log);
    return ok && out.append(digest, hashLen(hashId));
}

std::unique_ptr<Digest> createDigest(int hashId) {
    return withDigest(hashId, [](auto digest) -> std::unique_ptr<Digest> {
        return std::make_unique<decltype(digest)>(std::move(digest));
    });
}

}  // namespace quarvel
