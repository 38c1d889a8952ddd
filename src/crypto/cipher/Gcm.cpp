// GCM (SP 800-38D): counter mode, and a tag over the additional data and the encrypted text.

#include <cstring>

#include "core/Memory.h"
#include "crypto/Secrets.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/cipher/Keystream.h"

namespace quarvel {

namespace {

// Beyond this the 32-bit counter of blocks comes round, and the key stream would repeat.
constexpr uint64_t maxTextSize = (uint64_t(1) << 36) - 32;

// Takes in data that end here: the last block is filled up with zeros.
void absorbAll(const Ghash& hash, uint8_t* sum, std::span<const uint8_t> data) {
    const size_t whole = data.size() / 16, rest = data.size() % 16;
    hash.absorb(sum, data.data(), whole);
    // Data that fill their last block get no extra block of zeros. Of 20 bytes, 16 go in above,
    // and the other 4 are followed by 12 zeros.
    if (rest == 0) return;
    uint8_t last[16] = {};
    std::memcpy(last, data.data() + 16 * whole, rest);
    hash.absorb(sum, last, 1);
}

// The block that closes a hash: both lengths in bits, high byte first, so 20 bytes are written as
// 160. Without it, data that differ only in zeros at the end could give the same sum.
void absorbLengths(const Ghash& hash, uint8_t* sum, uint64_t firstBytes, uint64_t secondBytes) {
    uint8_t lengths[16];
    writeUInt64(false, firstBytes * 8, lengths);
    writeUInt64(false, secondBytes * 8, lengths + 8);
    hash.absorb(sum, lengths, 1);
}

}  // namespace

void _qvCrypt::gcmStart(_qvGcmContext& gcm, _qvSymSettings& settings) {
    uint8_t hashKey[16] = {};
    // The hash key is a block of zeros encrypted with the cipher, so initCrypt must have run
    // before.
    encryptBlock(hashKey, hashKey);
    gcm.hash.setKey(hashKey);
    wipeMemory(hashKey, sizeof hashKey);

    // Nobody set an IV: it is zeros. One of no length at all would show the hash key in the tag.
    static constexpr uint8_t unsetIv[12] = {};
    if (settings.ivLength == 0) settings.setIvBytes(unsetIv, sizeof unsetIv);
    const auto iv = settings.wholeIv();
    std::memset(gcm.counter, 0, 16);
    // An IV of 12 bytes is used as it is, followed by the 32-bit number 1. Any other length is
    // hashed down to 16 bytes, closed by its length.
    if (iv.size() == 12) {
        std::memcpy(gcm.counter, iv.data(), 12);
        gcm.counter[15] = 1;
    } else {
        absorbAll(gcm.hash, gcm.counter, iv);
        absorbLengths(gcm.hash, gcm.counter, 0, iv.size());
    }
    // The first counter block is spent on the mask for the tag. gcm_process counts up before each
    // use, so the text starts with the next one: 2 for an IV of 12 bytes.
    encryptBlock(gcm.counter, gcm.tagMask);

    std::memset(gcm.sum, 0, 16);
    // The additional data are filled up to a whole block, so the text starts on a new one. They
    // must be complete in the settings by now, since nothing adds to them later.
    absorbAll(gcm.hash, gcm.sum, settings.aad.bytes());
    gcm.aadSize = settings.aad.getSize();
    gcm.textSize = 0;
    gcm.active = true;
}

bool _qvCrypt::gcm_encrypt_setup(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) {
    // A tag left from an earlier message must not stay. Decryption skips this step, because there
    // authTag holds the expected value.
    settings.authTag.clear();
    return gcm_decrypt_setup(context, settings, log);
}

bool _qvCrypt::gcm_decrypt_setup(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) {
    if (blockSize != 16) {
        log.LogError("Incompatible encryption algorithm");
        return false;
    }
    gcmStart(context.gcm, settings);
    return true;
}

bool _qvCrypt::gcm_process(bool encrypting, _qvCryptContext& context, Bytes in, DataBuffer& out, LogBase& log) {
    _qvGcmContext& gcm = context.gcm;
    if (!gcm.active) {
        log.LogError("invalid GCM mode");
        return false;
    }
    // textSize never exceeds the limit, so the subtraction cannot go below zero, whereas adding
    // the two sizes could overflow.
    if (in.size() > maxTextSize - gcm.textSize) {
        log.LogError("A text of 64 GB or more is too long for GCM.");
        return false;
    }
    uint32_t count = readUInt32(false, gcm.counter + 12);
    // Only the last 4 bytes count up, and they wrap without a carry into the first 12. The number
    // is raised before it is written, so gcm.counter holds the last one used.
    auto nextCounters = [&](uint8_t* blocks, size_t blockCount) {
        for (; blockCount; --blockCount, blocks += 16) {
            std::memcpy(blocks, gcm.counter, 12);
            writeUInt32(false, ++count, blocks + 12);
        }
    };
    uint8_t* const to = out.getAppendPtr(in.size());
    // The text is cut where blocks of the whole message end, then into pieces that stay near.
    constexpr size_t piece = 4096;
    // With 10 bytes of text so far and 5000 new ones, the cuts are 6 to finish the started block,
    // then 4096, 896 and 2. The last 2 start a block that a later call can continue.
    for (size_t at = 0; at < in.size();) {
        const size_t started = gcm.textSize % 16;
        size_t size = std::min(in.size() - at, started ? 16 - started : piece);
        if (!started && size > 16) size -= size % 16;
        // The place in the key stream follows from textSize and needs no field of its own. When no
        // block is started it is 16, past the end of the old key stream.
        size_t position = started ? started : 16;
        xorKeystream(*this, &in[at], to + at, size, gcm.keystream, position, nextCounters);
        // The tag covers the encrypted text in both directions: the output when encrypting, the
        // input when decrypting.
        const uint8_t* encrypted = encrypting ? to + at : &in[at];
        // A started block gets at most 15 bytes at a time, so a multiple of 16 here means whole
        // blocks from a block boundary.
        if (size % 16 == 0) {
            gcm.hash.absorb(gcm.sum, encrypted, size / 16);
        } else {
            // A started block waits in the sum for its end: absorbing zeros then multiplies it.
            xorBytes(gcm.sum + started, gcm.sum + started, encrypted, size);
            static constexpr uint8_t zeros[16] = {};
            if (started + size == 16) gcm.hash.absorb(gcm.sum, zeros, 1);
        }
        gcm.textSize += size;
        at += size;
    }
    // Stored only after the loop; until then the lambda takes the first 12 bytes from gcm.counter
    // and the number from count.
    writeUInt32(false, count, gcm.counter + 12);
    out.addToSize(in.size());
    return true;
}

bool _qvCrypt::gcmTag(_qvGcmContext& gcm, uint8_t* tag, LogBase& log) {
    if (blockSize != 16) {
        log.LogError("Incompatible encryption algorithm");
        return false;
    }
    if (!gcm.active) {
        log.LogError("invalid GCM mode");
        return false;
    }
    static constexpr uint8_t zeros[16] = {};
    // The missing bytes of the last block count as zeros, which change nothing in an XOR. Only the
    // multiplication is still due.
    if (gcm.textSize % 16) gcm.hash.absorb(gcm.sum, zeros, 1);
    absorbLengths(gcm.hash, gcm.sum, gcm.aadSize, gcm.textSize);
    // The mask hides the bare hash, from which the hash key could be worked out.
    xorBytes(tag, gcm.sum, gcm.tagMask, 16);
    // The sum now includes the lengths, so no more text may follow. gcm_process and a second
    // gcmTag fail until the next setup.
    gcm.active = false;
    return true;
}

// Replaces authTag with the full 16 bytes, where the caller picks the tag up after the text.
bool _qvCrypt::gcm_encrypt_finalize(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) {
    LogContextExitor scope(log, "gcm_encrypt_finalize", log.isVerbose());
    uint8_t tag[16];
    if (!gcmTag(context.gcm, tag, log)) return false;
    settings.authTag.clear();
    return settings.authTag.append(tag, sizeof tag);
}

bool _qvCrypt::gcm_decrypt_finalize(_qvCryptContext& context, _qvSymSettings& settings, LogBase& log) {
    LogContextExitor scope(log, "gcm_decrypt_finalize", log.isVerbose());
    uint8_t tag[16];
    if (!gcmTag(context.gcm, tag, log)) return false;
    // A shortened tag is compared as far as it goes; under 12 bytes it would be easy to guess.
    const DataBuffer& expected = settings.authTag;
    // The upper limit also keeps the comparison inside the 16 bytes of tag. An expected tag that
    // is empty fails like a wrong one.
    const size_t size = expected.getSize();
    if (size >= 12 && size <= 16 && equalInConstantTime(tag, expected.getData(), size)) return true;
    log.LogError("GCM decrypt authentication tag not equal to the expected value.");
    log.LogDataHexDb("expectedTag", expected);
    return false;
}

namespace {

// The settings count the key in bits, so 32 bytes become 256. Choosing the GCM mode here is what
// makes encryptAll and decryptAll set up and finish the tag.
_qvSymSettings gcmSettings(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad) {
    _qvSymSettings settings;
    settings.cipherMode = CipherMode::gcm;
    settings.setIV(iv);
    settings.key.appendDb(key);
    settings.keyLength = int(key.getSize() * 8);
    settings.aad.borrowData(aad.bytes());
    return settings;
}

}  // namespace

bool aesGcmEncrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& plain,
                   DataBuffer& out, DataBuffer& tag, LogBase& log) {
    // Encrypting into a buffer of its own lets out be the same object as plain. After a failure it
    // is empty, because encryptLast takes back its text.
    DataBuffer encrypted;
    _qvSymSettings settings = gcmSettings(key, iv, aad);
    const bool success = createNewCrypt(CipherId::aes)->encryptAll(settings, plain, encrypted, log);
    out.takeDb(encrypted);
    tag.takeDb(settings.authTag);
    return success;
}

bool aesGcmDecrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& encrypted,
                   const DataBuffer& tag, DataBuffer& out, LogBase& log) {
    LogContextExitor scope(log, "aesGcmDecrypt");
    DataBuffer plain;
    bool success = false;
    // Without an expected tag nothing is decrypted at all. The plain text stays empty then, as it
    // does after a tag that does not match.
    if (tag.isEmpty()) {
        log.LogError("Expected auth tag is empty.");
    } else {
        _qvSymSettings settings = gcmSettings(key, iv, aad);
        settings.authTag.appendDb(tag);
        success = createNewCrypt(CipherId::aes)->decryptAll(settings, encrypted, plain, log);
        if (!success) log.LogError("AES GCM decrypt finalize failed.");
    }
    out.takeDb(plain);
    return success;
}

}  // namespace quarvel
