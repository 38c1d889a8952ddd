#include "crypto/pk/PrngEngine.h"

#include <algorithm>
#include <cstring>

#include "core/LogBase.h"
#include "core/Memory.h"
#include "core/StringBuffer.h"
#include "crypto/Secrets.h"
#include "crypto/cipher/XorBytes.h"
#include "crypto/random/Random.h"

namespace quarvel {

bool _qvPrngR250::addEntropy(const void* bytes, size_t count, LogBase&) {
    CritSecExitor lock(this);
    return m_collected.append(bytes, count);
}

bool _qvPrngR250::reseed(LogBase&) {
    CritSecExitor lock(this);
    const bool success = r250Reseed(m_collected);
    m_collected.secureClear();
    return success;
}

bool _qvPrngR250::genRandom(size_t count, DataBuffer& out, LogBase& log) { return genRandomBytes(count, out, log); }

bool _qvPrngR250::importEntropy(TextView text, LogBase& log) { return r250ImportEntropy(text, log); }

bool _qvPrngR250::exportEntropy(StringBuffer& out, LogBase&) { return r250ExportEntropy(out); }

_qvPrngFortuna::~_qvPrngFortuna() { wipeMemory(m_key, sizeof m_key); }

bool _qvPrngFortuna::initialize(LogBase&) {
    CritSecExitor lock(this);
    for (auto& pool : m_pools) pool.reset();
    m_nextPool = m_pool0Bytes = m_requests = 0;
    m_reseeds = m_counter[0] = m_counter[1] = 0;
    wipeMemory(m_key, sizeof m_key);
    return true;
}

bool _qvPrngFortuna::addEntropy(const void* bytes, size_t count, LogBase& log) {
    LogContextExitor scope(log, "fortunaAddEntropy");
    if (!bytes || count == 0) return true;
    CritSecExitor lock(this);
    const uint8_t size = uint8_t(std::min<size_t>(count, 32)), head[2] = {0, size};
    auto& pool = m_pools[m_nextPool];
    if (!pool) pool = std::make_unique<_qvSha2>(256);
    pool->update(head, sizeof head);
    pool->update(bytes, size);
    if (m_nextPool == 0) m_pool0Bytes += size;
    m_nextPool = (m_nextPool + 1) % poolCount;
    return true;
}

void _qvPrngFortuna::reseedFromPools() {
    ++m_reseeds;
    _qvSha2 hash(256);
    hash.update(m_key, sizeof m_key);
    uint8_t digest[32];
    for (size_t i = 0; i < poolCount && m_reseeds % (uint64_t(1) << i) == 0; ++i) {
        if (!m_pools[i]) continue;
        m_pools[i]->final(digest);
        hash.update(digest, sizeof digest);
        m_pools[i]->initialize();
        m_pools[i]->update(digest, sizeof digest);
    }
    wipeMemory(digest, sizeof digest);
    hash.final(m_key);
    if (++m_counter[0] == 0) ++m_counter[1];
    m_pool0Bytes = m_requests = 0;
}

bool _qvPrngFortuna::reseed(LogBase& log) {
    LogContextExitor scope(log, "fortunaReseed");
    CritSecExitor lock(this);
    reseedFromPools();
    return true;
}

void _qvPrngFortuna::nextBlocks(const Aes& aes, uint8_t* out, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        writeUInt64(true, m_counter[0], out + 16 * i);
        writeUInt64(true, m_counter[1], out + 16 * i + 8);
        if (++m_counter[0] == 0) ++m_counter[1];
    }
    aes.encryptBlocks(out, out, count);
}

bool _qvPrngFortuna::genRandom(size_t count, DataBuffer& out, LogBase& log) {
    if (count == 0) return true;
    CritSecExitor lock(this);
    if (++m_requests == 10 || m_pool0Bytes >= 64) reseedFromPools();
    uint8_t fresh[sizeof m_key];
    if (!fillRandomBytes(sizeof fresh, fresh)) {
        log.LogError("Reseed failed.");
        return false;
    }
    xorBytes(m_key, m_key, fresh, sizeof fresh);
    wipeMemory(fresh, sizeof fresh);
    Aes aes;
    aes.setKey(m_key);
    uint8_t* to = out.getAppendPtr(count);
    const size_t whole = count / 16, rest = count % 16;
    nextBlocks(aes, to, whole);
    uint8_t last[16];
    if (rest) {
        nextBlocks(aes, last, 1);
        std::memcpy(to + 16 * whole, last, rest);
        wipeMemory(last, sizeof last);
    }
    out.addToSize(count);
    // The key that made these bytes is gone when they are used.
    nextBlocks(aes, m_key, 2);
    return true;
}

bool _qvPrngFortuna::exportEntropy(StringBuffer& out, LogBase&) {
    CritSecExitor lock(this);
    out.clear();
    SecretBytes digests;
    for (auto& pool : m_pools) {
        if (!pool) continue;
        uint8_t digest[32];
        pool->final(digest);
        digests.append(digest, sizeof digest);
        pool->initialize();
        pool->update(digest, sizeof digest);
        wipeMemory(digest, sizeof digest);
    }
    return digests.encodeDB("base64", out);
}

bool _qvPrngFortuna::importEntropy(TextView text, LogBase& log) {
    SecretBytes digests;
    digests.appendEncoded(text, "base64");
    const size_t count = std::min(digests.getSize() / 32, poolCount);
    for (size_t i = 0; i < count; ++i)
        if (!addEntropy(digests.getDataAt(32 * i), 32, log)) return false;
    return true;
}

}  // namespace quarvel
