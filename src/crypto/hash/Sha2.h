#pragma once

#include <memory>
#include <variant>

#include "crypto/hash/BlockDigest.h"

namespace quarvel {

// SHA-256, FIPS 180-4.
class Sha256 final : public BlockDigest<uint32_t, 8, 64> {
public:
    Sha256();
    size_t digestSize() const override { return 32; }
    void initialize() override;

protected:
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "SHA-256 aborted by application"; }
};

// SHA-384 and SHA-512, which differ in where they start and how much they give out.
class Sha512 final : public BlockDigest<uint64_t, 8, 128> {
public:
    explicit Sha512(int bits = 512);
    size_t digestSize() const override { return m_digestSize; }
    void initialize() override;

protected:
    void finish(uint8_t* out) override;
    const char* abortMessage() const override {
        return m_digestSize == 48 ? "SHA-384 aborted by application" : "SHA-512 aborted by application";
    }

private:
    size_t m_digestSize;
};

// Any SHA-2, chosen by its size in bits: 256, 384 or 512. After final it is ready for the next message.
class _qvSha2 final : public Digest {
public:
    explicit _qvSha2(int bits);
    static std::unique_ptr<_qvSha2> createSha256() { return std::make_unique<_qvSha2>(256); }
    static std::unique_ptr<_qvSha2> createSha384() { return std::make_unique<_qvSha2>(384); }
    static std::unique_ptr<_qvSha2> createSha512() { return std::make_unique<_qvSha2>(512); }

    size_t blockSize() const override { return digest().blockSize(); }
    size_t digestSize() const override { return digest().digestSize(); }
    void initialize() override { digest().initialize(); }

    // In one call. False without a place for the digest.
    static bool sha256Bytes(const void* data, size_t size, uint8_t* out);
    static bool sha384Bytes(const void* data, size_t size, uint8_t* out);
    static bool sha512Bytes(const void* data, size_t size, uint8_t* out);
    static bool sha256Data(const DataBuffer& data, uint8_t* out);
    static bool sha384Data(const DataBuffer& data, uint8_t* out);
    static bool sha512Data(const DataBuffer& data, uint8_t* out);
    static bool sha256BufferSet(const _qvBufferSet& set, uint8_t* out);
    static bool sha384BufferSet(const _qvBufferSet& set, uint8_t* out);
    static bool sha512BufferSet(const _qvBufferSet& set, uint8_t* out);
    static bool sha256Source(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                             LogBase& log);
    static bool sha384Source(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                             LogBase& log);
    static bool sha512Source(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                             LogBase& log);

    // The SHA-256 tree hash (TreeHash.h), or its upper part alone, from a row of digests. False also for an empty
    // source and for what is no row of digests.
    static bool sha256TreeHash(const void* data, size_t size, uint8_t* out);
    static bool sha256TreeCombine(const void* digests, size_t size, uint8_t* out);
    static bool sha256TreeHashSource(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                                     LogBase& log);

protected:
    void absorb(Bytes bytes) override { digest().update(bytes); }
    void finish(uint8_t* out) override { digest().final(out); }
    const char* abortMessage() const override;

private:
    const Digest& digest() const {
        if (auto narrow = std::get_if<Sha256>(&m_digest)) return *narrow;
        return *std::get_if<Sha512>(&m_digest);
    }
    Digest& digest() { return const_cast<Digest&>(std::as_const(*this).digest()); }

    std::variant<Sha256, Sha512> m_digest;
};

}  // namespace quarvel
