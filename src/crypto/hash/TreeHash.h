#pragma once

#include <vector>

#include "crypto/hash/Sha2.h"

namespace quarvel {

// The SHA-256 tree hash, by which archives in the cloud check what they store in parts: SHA-256 of each MiB, then of
// each pair of digests, up to a single one. Data of up to a MiB have their plain SHA-256.
//
// From digests, it makes the upper part of the tree alone. The message is then a row of them; any other message has
// its plain SHA-256.
class Sha256Tree final : public Digest {
public:
    explicit Sha256Tree(bool fromDigests = false) : m_fromDigests(fromDigests) {}

    size_t blockSize() const override { return 64; }
    size_t digestSize() const override { return 32; }
    void initialize() override;

protected:
    void absorb(Bytes bytes) override;
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "SHA256 tree hash aborted by application"; }

private:
    void endLeaf();

    bool m_fromDigests;
    Sha256 m_leaf;
    size_t m_leafSize = 0;
    std::vector<uint8_t> m_digests;
};

}  // namespace quarvel
