// From single blocks to runs of bytes: CBC, ECB, CFB, OFB and CTR (SP 800-38A).

#include <cstring>

#include "core/Memory.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/cipher/Keystream.h"
#include "crypto/cipher/XorBytes.h"

namespace quarvel {

// True means refused, with the reason logged, so callers return false on it. Empty input passes.
bool _qvCrypt::refuseUnlessWhole(Bytes in, const char* message, LogBase& log) const {
    if (in.size() % blockSize == 0) return false;
    log.LogError(message);
    log.LogDataInt64("inputLen", int64_t(in.size()));
    log.LogDataInt64("cipherBlockSize", int64_t(blockSize));
    return true;
}

// The chain value is both input and output: it ends as the last cipher block, from which the next
// call goes on. Blocks must go one by one, as each needs the cipher text before it.
void _qvCrypt::encryptCbcBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t count) {
    for (; count; --count, in += blockSize, out += blockSize) {
        xorBytes(chain, chain, in, blockSize);
        encryptBlock(chain, chain);
        std::memcpy(out, chain, blockSize);
    }
}

bool _qvCrypt::encryptCbc(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    if (blockSize < 2) return encryptStream(context, in, out, log);
    if (refuseUnlessWhole(in,
                          algorithmId == CipherId::aes ? "AES CBC input not a multiple of the cipher block size."
                                                       : "CBC input not a multiple of the cipher block size.",
                          log))
        return false;
    // The space is reserved first and counted into the buffer's size only after it has been
    // filled.
    encryptCbcBlocks(context.chainValue, in.data(), out.getAppendPtr(in.size()), in.size() / blockSize);
    out.addToSize(in.size());
    return true;
}

bool _qvCrypt::decryptCbc(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    if (blockSize < 2) return decryptStream(context, in, out, log);
    if (refuseUnlessWhole(in, "CBC decrypt input not a multiple of the cipher block size.", log)) return false;
    // Without this, the copy of the last block below would index before the start of the input.
    if (in.empty()) return true;
    uint8_t* to = out.getAppendPtr(in.size());
    // Piece by piece, while it is near: the plain text is the decrypted block xor the block before.
    constexpr size_t piece = 4096;
    // The block size has to divide 4096 for each piece to be whole blocks. With blocks of 16, an
    // input of 4112 bytes makes a piece of 4096 and one of 16.
    for (size_t at = 0; at < in.size(); at += piece) {
        const size_t size = std::min(piece, in.size() - at);
        decryptBlocks(&in[at], to + at, size / blockSize);
        // The first block of a piece needs the cipher block before it: the chain value for the
        // first piece, otherwise the end of the previous piece, still there in the input.
        xorBytes(to + at, to + at, at ? &in[at - blockSize] : context.chainValue, blockSize);
        // The other blocks take the input shifted by one block. For a piece of a single block the
        // length is zero.
        xorBytes(to + at + blockSize, to + at + blockSize, &in[at], size - blockSize);
    }
    // This must wait until the loop is over, since the first piece still needs the old chain
    // value.
    std::memcpy(context.chainValue, &in[in.size() - blockSize], blockSize);
    out.addToSize(in.size());
    return true;
}

bool _qvCrypt::encryptEcb(Bytes in, DataBuffer& out, LogBase& log) {
    if (refuseUnlessWhole(in, "ECB input not a multiple of the cipher block size.", log)) return false;
    encryptBlocks(in.data(), out.getAppendPtr(in.size()), in.size() / blockSize);
    out.addToSize(in.size());
    return true;
}

bool _qvCrypt::decryptEcb(Bytes in, DataBuffer& out, LogBase& log) {
    if (refuseUnlessWhole(in, "ECB decrypt input not a multiple of the cipher block size.", log)) return false;
    decryptBlocks(in.data(), out.getAppendPtr(in.size()), in.size() / blockSize);
    out.addToSize(in.size());
    return true;
}

// After the xor the chain value holds cipher text, which is encrypted for the next block. Of 20
// bytes in blocks of 16, the last four replace only four bytes of it, and a later call starts a
// new block. So only the last call of a run may end within a block.
bool _qvCrypt::encryptCfb(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    if (blockSize < 2) return encryptStream(context, in, out, log);
    uint8_t* to = out.getAppendPtr(in.size());
    for (size_t at = 0; at < in.size(); at += blockSize) {
        const size_t size = std::min(blockSize, in.size() - at);
        encryptBlock(context.chainValue, context.chainValue);
        xorBytes(context.chainValue, context.chainValue, &in[at], size);
        std::memcpy(to + at, context.chainValue, size);
    }
    out.addToSize(in.size());
    return true;
}

bool _qvCrypt::decryptCfb(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    if (blockSize < 2) return decryptStream(context, in, out, log);
    uint8_t* to = out.getAppendPtr(in.size());
    // The key stream is the encryption of the block before, which is at hand for all of them.
    uint8_t blocks[1024];
    for (size_t at = 0; at < in.size(); at += sizeof blocks) {
        // Rounded up, so that a short end gets a block of key stream too: 20 bytes in blocks of 16
        // make two.
        const size_t size = std::min(sizeof blocks, in.size() - at), count = (size + blockSize - 1) / blockSize;
        std::memcpy(blocks, context.chainValue, blockSize);
        // One block fewer than count, because the chain value fills the first place. The last
        // cipher block serves the next round instead.
        std::memcpy(blocks + blockSize, &in[at], (count - 1) * blockSize);
        // This comes after the old chain value has been copied out above. A round that ends within
        // a block can only be the last, and leaves the chain value alone.
        if (size % blockSize == 0) std::memcpy(context.chainValue, &in[at + size - blockSize], blockSize);
        encryptBlocks(blocks, blocks, count);
        xorBytes(to + at, &in[at], blocks, size);
    }
    wipeMemory(blocks, sizeof blocks);
    out.addToSize(in.size());
    return true;
}

// The chain value is the key stream itself and no data enters it, so the same code encrypts and
// decrypts. What a short end leaves of a block is not used later.
bool _qvCrypt::cryptOfb(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    if (blockSize < 2) return encryptStream(context, in, out, log);
    uint8_t* to = out.getAppendPtr(in.size());
    for (size_t at = 0; at < in.size(); at += blockSize) {
        encryptBlock(context.chainValue, context.chainValue);
        xorBytes(to + at, &in[at], context.chainValue, std::min(blockSize, in.size() - at));
    }
    out.addToSize(in.size());
    return true;
}

bool _qvCrypt::cryptCtr(_qvCryptContext& context, Bytes in, DataBuffer& out, LogBase&) {
    CtrModeContext& ctr = context.ctr;
    // The counter is big-endian. In blocks of 8 bytes both reads hit the same bytes; low alone is
    // then written back, and the carry into high has no effect.
    uint64_t low = readUInt64(false, ctr.counter + blockSize - 8), high = readUInt64(false, ctr.counter);
    auto nextCounters = [&](uint8_t* blocks, size_t count) {
        for (; count; --count, blocks += blockSize) {
            if (blockSize == 16) writeUInt64(false, high, blocks);
            writeUInt64(false, low, blocks + blockSize - 8);
            if (++low == 0) ++high;
        }
    };
    // The context stores 0 for a used-up block where xorKeystream expects the block size; the
    // remainder below turns it back. After 20 bytes in blocks of 16 the position is 4, the counter
    // has moved on by two, and the next call begins with keystream[4].
    size_t position = ctr.position ? ctr.position : blockSize;
    xorKeystream(*this, in.data(), out.getAppendPtr(in.size()), in.size(), ctr.keystream, position, nextCounters);
    ctr.position = position % blockSize;
    if (blockSize == 16) writeUInt64(false, high, ctr.counter);
    writeUInt64(false, low, ctr.counter + blockSize - 8);
    out.addToSize(in.size());
    return true;
}

void _qvCrypt::cryptCtrLittleEndian(std::span<uint8_t> data, uint8_t* counter, size_t counterLength, uint8_t* keystream,
                                    size_t& position) {
    // Returns without a word and leaves the data as it was. A position beyond 16 would make the
    // count of bytes left wrap round; 16 itself means that none are left.
    if (blockSize != 16 || position > 16) return;
    auto nextCounters = [&](uint8_t* blocks, size_t count) {
        for (; count; --count, blocks += 16) {
            // Adds one before the copy, so the first block used is the given counter plus one,
            // unlike in cryptCtr. The carry moves on only while a byte wraps to zero: FF 00
            // becomes 00 01. Bytes from counterLength on stay fixed.
            for (size_t i = 0; i < std::min<size_t>(counterLength, 16) && ++counter[i] == 0; ++i) {
            }
            std::memcpy(blocks, counter, 16);
        }
    };
    xorKeystream(*this, data.data(), data.data(), data.size(), keystream, position, nextCounters);
}

// The context may be null, and in other modes its counter is not touched.
void _qvCrypt::initCounter(const _qvSymSettings& settings, _qvCryptContext* context) const {
    if (context && (settings.cipherMode == CipherMode::ctr || settings.cipherMode == CipherMode::zipCtr))
        context->ctr.init(settings.iv.bytes(), blockSize);
}

}  // namespace quarvel
