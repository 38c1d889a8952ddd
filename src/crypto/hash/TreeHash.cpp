#include "crypto/hash/TreeHash.h"

#include "io/DataSource.h"

namespace quarvel {

namespace {

constexpr size_t fullLeaf = 1 << 20, digestLength = 32;

}  // namespace

void Sha256Tree::initialize() {
    m_leaf.initialize();
    m_leafSize = 0;
    m_digests.clear();
}

void Sha256Tree::endLeaf() {
    m_digests.resize(m_digests.size() + digestLength);
    m_leaf.final(&m_digests[m_digests.size() - digestLength]);
    m_leafSize = 0;
}

void Sha256Tree::absorb(Bytes bytes) {
    if (m_fromDigests) {
        m_digests.insert(m_digests.end(), bytes.begin(), bytes.end());
        return;
    }
    while (!bytes.empty()) {
        const size_t taken = std::min(bytes.size(), fullLeaf - m_leafSize);
        m_leaf.update(bytes.first(taken));
        m_leafSize += taken;
        if (m_leafSize == fullLeaf) endLeaf();
        bytes = bytes.subspan(taken);
    }
}

void Sha256Tree::finish(uint8_t* out) {
    if (!m_fromDigests && (m_leafSize || m_digests.empty())) endLeaf();
    if (!_qvSha2::sha256TreeCombine(m_digests.data(), m_digests.size(), out))
        _qvSha2::sha256Bytes(m_digests.data(), m_digests.size(), out);
}

bool _qvSha2::sha256TreeHash(const void* data, size_t size, uint8_t* out) {
    Sha256Tree().digestBytes(data, size, out);
    return out;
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

bool _qvSha2::sha256TreeHashSource(_qvDataSource& source, uint8_t* out, DataBuffer* copy, ProgressMonitor* monitor,
                                   LogBase& log) {
    const uint64_t before = source.getByteCount();
    return Sha256Tree().digestSource(source, out, copy, monitor, log) && source.getByteCount() > before;
}

}  // namespace quarvel
