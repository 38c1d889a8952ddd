#pragma once

#include <memory>

#include "core/DataBuffer.h"
#include "core/Lock.h"
#include "crypto/cipher/Aes.h"
#include "crypto/hash/Sha2.h"

namespace quarvel {

// A source of random bytes that signing and key generation can be given.
class _qvPrng : public QuarvelCritSec {
public:
    virtual ~_qvPrng() = default;

    virtual bool initialize(LogBase& log) = 0;
    // Entropy waits until the next reseed.
    virtual bool addEntropy(const void* bytes, size_t count, LogBase& log) = 0;
    virtual bool reseed(LogBase& log) = 0;
    // Appends.
    virtual bool genRandom(size_t count, DataBuffer& out, LogBase& log) = 0;
    // Entropy as base64 text, from one generator to another.
    virtual bool importEntropy(TextView text, LogBase& log) = 0;
    virtual bool exportEntropy(StringBuffer& out, LogBase& log) = 0;
};

// The random bytes of the whole module, behind the interface. It may live on the stack.
class _qvPrngR250 final : public _qvPrng {
public:
    _qvPrngR250() { m_collected.setSecure(true); }

    bool initialize(LogBase&) override { return true; }
    bool addEntropy(const void* bytes, size_t count, LogBase& log) override;
    bool reseed(LogBase& log) override;
    bool genRandom(size_t count, DataBuffer& out, LogBase& log) override;
    bool importEntropy(TextView text, LogBase& log) override;
    bool exportEntropy(StringBuffer& out, LogBase& log) override;

private:
    DataBuffer m_collected;
};

// Fortuna, by Ferguson and Schneier: entropy goes round 32 pools, of which pool i takes part in every 2^i-th
// reseed, and AES makes the bytes. Each request also mixes the system's random source into the key: the bytes are
// unpredictable whatever entropy was added, and a copy of the process, from a fork or a snapshot, makes others.
class _qvPrngFortuna final : public _qvPrng {
public:
    _qvPrngFortuna() = default;
    ~_qvPrngFortuna() override;

    bool initialize(LogBase& log) override;
    // Takes 32 bytes at most from each call.
    bool addEntropy(const void* bytes, size_t count, LogBase& log) override;
    bool reseed(LogBase& log) override;
    bool genRandom(size_t count, DataBuffer& out, LogBase& log) override;
    bool importEntropy(TextView text, LogBase& log) override;
    bool exportEntropy(StringBuffer& out, LogBase& log) override;

private:
    static constexpr size_t poolCount = 32;

    void nextBlocks(const Aes& aes, uint8_t* out, size_t count);
    void reseedFromPools();

    std::unique_ptr<_qvSha2> m_pools[poolCount];  // made when entropy first reaches them
    uint8_t m_key[32] = {};
    uint64_t m_counter[2] = {};
    size_t m_nextPool = 0;
    size_t m_pool0Bytes = 0;  // since the last reseed, as the requests are
    unsigned m_requests = 0;
    uint64_t m_reseeds = 0;
};

}  // namespace quarvel
