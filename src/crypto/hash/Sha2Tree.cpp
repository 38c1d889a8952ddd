// The SHA-256 tree hash, by which archives in the cloud check what they store in parts.

#include <vector>

#include "crypto/hash/Sha2.h"
#include "crypto/hash/SourceReader.h"

namespace quarvel {

namespace {

constexpr size_t leafSize = 1 << 20, digestLength = 32;

void appendDigest(std::span<const uint8_t> leaf, std::vector<uint8_t>& digests) {
    digests.resize(digests.size() + digestLength);
    _qvSha2::sha256Bytes(leaf.data(), leaf.size(), &digests[digests.size() - digestLength]);
}

}  // namespace

bool _qvSha2::sha256TreeHash(const void* data, size_t size, uint8_t* out) {
    if (!data || size <= leafSize) return sha256Bytes(data, size, out);
    const Bytes bytes(static_cast<const uint8_t*>(data), size);
    std::vector<uint8_t> digests;
    for (size_t at = 0; at < size; at += leafSize)
        appendDigest(bytes.subspan(at, std::min(leafSize, size - at)), digests);
    return sha256TreeCombine(digests.data(), digests.size(), out);
}

bool _qvSha2::sha256TreeCombine(const void* digests, size_t size, uint8_t* out) {
    if (!out || !digests || size == 0 || size % digestLength != 0) return false;
    const auto first = static_cast<const uint8_t*>(digests);
    std::vector<uint8_t> level(first, first + size);
    // Each level takes the place of the one below it. A digest without a partner goes up as it is.
    for (size_t count = size / digestLength; count > 1; count = (count + 1) / 2) {
        for (size_t i = 0; i + 1 < count; i += 2)
            sha256Bytes(&level[i * digestLength], 2 * digestLength, &level[i / 2 * digestLength]);
        if (count % 2) std::copy_n(&level[(count - 1) * digestLength], digestLength, &level[count / 2 * digestLength]);
    }
    std::copy_n(level.data(), digestLength, out);
    return true;
}

bool _qvSha2::sha256TreeHashSource(_qvDataSource& source, uint8_t* out, ProgressMonitor* monitor, LogBase& log,
                                   DataBuffer* copy) {
    if (!out) return false;
    std::vector<uint8_t> digests;
    SourceReader reader(source, leafSize, monitor, copy);
    while (reader.next(log)) {
        appendDigest(reader.piece(), digests);
        if (reader.stopped("SHA256 tree hash aborted by application", log)) return false;
    }
    return !reader.failed() && sha256TreeCombine(digests.data(), digests.size(), out);
}

}  // namespace quarvel
