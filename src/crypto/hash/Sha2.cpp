#include "crypto/hash/Sha2.h"

#include "crypto/hash/BlockFunctions.h"
#include "crypto/hash/Sha2Rounds.h"

namespace quarvel {

void sha256Portable(uint32_t* state, const uint8_t* blocks, size_t count) { sha2Blocks(state, blocks, count); }
void sha512Portable(uint64_t* state, const uint8_t* blocks, size_t count) { sha2Blocks(state, blocks, count); }

Sha256::Sha256() : BlockDigest(sha256Native() ? sha256Native() : sha256Portable) { initialize(); }

void Sha256::initialize() {
    start({0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19});
}

void Sha256::finish(uint8_t* out) {
    padWithLength<std::endian::big>();
    writeState<std::endian::big>(out);
    initialize();
}

Sha512::Sha512(int bits)
    : BlockDigest(sha512Native() ? sha512Native() : sha512Portable), m_digestSize(bits == 384 ? 48 : 64) {
    initialize();
}

void Sha512::initialize() {
    if (m_digestSize == 48)
        start({0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939, 0x67332667ffc00b31,
               0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4});
    else
        start({0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1, 0x510e527fade682d1,
               0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179});
}

void Sha512::finish(uint8_t* out) {
    padWithLength<std::endian::big>();
    writeState<std::endian::big>(out, m_digestSize / 8);
    initialize();
}

_qvSha2::_qvSha2(int bits) {
    if (bits > 256) m_digest.emplace<Sha512>(bits);
}

const char* _qvSha2::abortMessage() const {
    return digestSize() == 32   ? "SHA-256 aborted by application"
           : digestSize() == 48 ? "SHA-384 aborted by application"
                                : "SHA-512 aborted by application";
}

namespace {

template <class Work>
bool withPlaceFor(uint8_t* out, Work work) {
    if (out) work();
    return out;
}

}  // namespace

bool _qvSha2::sha256Bytes(const void* data, size_t size, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha256().digestBytes(data, size, out); });
}
bool _qvSha2::sha384Bytes(const void* data, size_t size, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha512(384).digestBytes(data, size, out); });
}
bool _qvSha2::sha512Bytes(const void* data, size_t size, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha512(512).digestBytes(data, size, out); });
}
bool _qvSha2::sha256Data(const DataBuffer& data, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha256().digestData(data, out); });
}
bool _qvSha2::sha384Data(const DataBuffer& data, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha512(384).digestData(data, out); });
}
bool _qvSha2::sha512Data(const DataBuffer& data, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha512(512).digestData(data, out); });
}
bool _qvSha2::sha256BufferSet(const _qvBufferSet& set, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha256().digestBufferSet(set, out); });
}
bool _qvSha2::sha384BufferSet(const _qvBufferSet& set, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha512(384).digestBufferSet(set, out); });
}
bool _qvSha2::sha512BufferSet(const _qvBufferSet& set, uint8_t* out) {
    return withPlaceFor(out, [&] { Sha512(512).digestBufferSet(set, out); });
}
bool _qvSha2::sha256Source(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                           LogBase& log) {
    return Sha256().digestSource(source, out, copy, monitor, log);
}
bool _qvSha2::sha384Source(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                           LogBase& log) {
    return Sha512(384).digestSource(source, out, copy, monitor, log);
}
bool _qvSha2::sha512Source(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                           LogBase& log) {
    return Sha512(512).digestSource(source, out, copy, monitor, log);
}

}  // namespace quarvel
