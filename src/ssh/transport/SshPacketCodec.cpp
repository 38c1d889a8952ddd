#include "ssh/transport/SshPacketCodec.h"

#include <algorithm>

#include "compress/Inflate.h"
#include "crypto/cipher/ChaCha20.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/hash/HmacKey.h"
#include "crypto/hash/Poly1305.h"
#include "crypto/hash/WithDigest.h"
#include "crypto/random/Random.h"
#include "io/Output.h"

namespace quarvel {

// Ciphers and MACs

class SshPacketCipher::Authenticator {
public:
    virtual ~Authenticator() = default;
    virtual void compute(uint32_t sequence, Bytes packet, uint8_t* out) = 0;
};

template <class D>
class SshPacketCipher::AuthenticatorOf final : public Authenticator {
public:
    AuthenticatorOf(const D& digest, Bytes key) : m_key(digest, key, digest.digestSize()) {}
    void compute(uint32_t sequence, Bytes packet, uint8_t* out) override {
        uint8_t number[4];
        writeUInt32(false, sequence, number);
        D& digest = m_key.begin();
        digest.update(number, sizeof number);
        digest.update(packet);
        m_key.end(out);
    }

private:
    HmacKey<D> m_key;
};

SshPacketCipher::SshPacketCipher() = default;

SshPacketCipher::~SshPacketCipher() {
    wipeMemory(m_text, sizeof m_text);
    wipeMemory(m_length, sizeof m_length);
    wipeMemory(m_tagKey, sizeof m_tagKey);
}

bool SshPacketCipher::install(SshProtection protection, bool encrypting, LogBase& log) {
    m_encrypting = encrypting;
    m_protection = std::move(protection);
    m_cipher.reset();
    m_context.reset();
    m_authenticator.reset();
    const SshCipher& cipher = *m_protection.cipher;
    const SecretBytes& key = m_protection.key;
    if (cipher.isChaChaPoly()) {
        if (key.getSize() != cipher.keySize) {
            log.LogDataLong("keySize", int64_t(key.getSize()));
            return fail(log, encrypting ? "chacha20 outgoing key size not equal to 64 bytes."
                                        : "chacha20 incoming key size not equal to 64 bytes.");
        }
        for (int half = 0; half < 2; ++half) {
            uint32_t* state = half ? m_length : m_text;
            for (int i = 0; i < 4; ++i) state[i] = readUInt32(true, &"expand 32-byte k"[4 * i]);
            for (int i = 0; i < 8; ++i) state[4 + i] = readUInt32(true, key.getData() + 32 * half + 4 * i);
        }
        return true;
    }
    m_settings = _qvSymSettings();
    m_settings.cipherMode = cipher.mode;
    m_settings.key.appendDb(key);
    m_settings.setKeyLength(int(8 * cipher.keySize), cipher.cipherId);
    m_settings.setIV(m_protection.iv);
    m_settings.arc4Drop1536 = cipher.cipherId == CipherId::arc4;
    m_context = std::make_unique<_qvCryptContext>();
    m_cipher = createNewCrypt(cipher.cipherId);
    if (!m_cipher || !m_cipher->beginMessage(encrypting, m_settings, *m_context, log))
        return fail(log, "Failed to set the key of the packets' cipher.");
    const SshMac& mac = *m_protection.mac;
    if (mac.size == 0) return true;
    m_authenticator = withDigest(mac.hashId, [&](const auto& digest) -> std::unique_ptr<Authenticator> {
        return std::make_unique<AuthenticatorOf<std::decay_t<decltype(digest)>>>(digest, m_protection.macKey.bytes());
    });
    return true;
}

bool SshPacketCipher::crypt(Bytes in, DataBuffer& out, LogBase& log) {
    if (!m_cipher) return out.append(in);
    return m_encrypting ? m_cipher->encryptSegment(*m_context, m_settings, in, out, log)
                        : m_cipher->decryptSegment(*m_context, m_settings, in, out, log);
}

void SshPacketCipher::computeMac(uint32_t sequence, Bytes packet, uint8_t* out) {
    uint8_t whole[Digest::maxDigestSize];
    if (!m_authenticator) return;
    m_authenticator->compute(sequence, packet, whole);
    std::copy_n(whole, mac().size, out);
}

void SshPacketCipher::beginChaChaPoly(uint32_t sequence) {
    uint8_t number[4], block[64] = {};
    writeUInt32(false, sequence, number);
    for (uint32_t* state : {m_text, m_length}) {
        state[12] = state[13] = state[14] = 0;
        state[15] = readUInt32(true, number);
    }
    // The first block makes the key of the tag, the text begins with the second.
    chacha20()(m_text, block, block, sizeof block);
    std::copy_n(block, sizeof m_tagKey, m_tagKey);
    wipeMemory(block, sizeof block);
}

void SshPacketCipher::cryptLength(uint8_t* length) { chacha20()(m_length, length, length, 4); }

void SshPacketCipher::cryptRest(const uint8_t* in, uint8_t* out, size_t size) { chacha20()(m_text, in, out, size); }

void SshPacketCipher::computeTag(Bytes encrypted, uint8_t* tag) {
    _qvPoly1305::poly1305(m_tagKey, encrypted.data(), encrypted.size(), tag);
}

// Writing

bool SshPacketWriter::install(SshProtection protection, LogBase& log) {
    const bool isCompressed = protection.compression != SshCompression::none;
    if (!m_cipher.install(std::move(protection), true, log)) return false;
    m_deflate.reset();
    if (isCompressed) startCompression();
    return true;
}

void SshPacketWriter::startCompression() {
    m_deflate = std::make_unique<QuarvelDeflate>();
    m_deflate->level = 3;
    m_deflateBegins = true;
}

// Whatever hardly shrinks is stored, and the next packets with it.
bool SshPacketWriter::compress(Bytes& payload, LogBase& log) {
    constexpr size_t worthCompressing = 64;
    constexpr int packetsToStore = 16;
    LogNull quiet;
    DataBuffer plain;
    plain.borrowData(payload);
    m_compressed.clear();
    if (std::exchange(m_deflateBegins, false)) m_deflate->beginZlibCompress(m_compressed, quiet);
    const bool isStored = m_storedPacketsLeft > 0;
    if (isStored) --m_storedPacketsLeft;
    if (!m_deflate->compressChunkFullFlush(plain, isStored, m_compressed, nullptr, quiet))
        return fail(log, "Failed to compress the SSH packet.");
    if (!isStored && payload.size() > worthCompressing && m_compressed.getSize() + payload.size() / 8 > payload.size())
        m_storedPacketsLeft = packetsToStore;
    payload = m_compressed.bytes();
    return true;
}

bool SshPacketWriter::write(Bytes payload, DataBuffer& out, LogBase& log) {
    if (m_deflate && !payload.empty() && !compress(payload, log)) return false;
    const bool isChaChaPoly = m_cipher.cipher().isChaChaPoly();
    // The length field counts for the blocks, except where it is encrypted by itself.
    const size_t block = m_cipher.cipher().blockSize, aligned = payload.size() + (isChaChaPoly ? 1 : 5);
    constexpr size_t leastPadding = 4, leastPacket = 16;
    size_t padding = leastPadding + (block - (aligned + leastPadding) % block) % block;
    if (!isChaChaPoly && payload.size() + 5 + padding < leastPacket) padding += block;

    const size_t size = payload.size() + 5 + padding, start = out.getSize();
    DataBuffer& packet = isChaChaPoly ? out : m_packet;
    if (!isChaChaPoly) m_packet.clear();
    packet.getAppendPtr(size + m_cipher.tagSize());
    packet.appendUint32BE(uint32_t(size - 4));
    packet.appendChar(uint8_t(padding));
    packet.append(payload);
    if (!appendRandomBytes(padding, packet)) return fail(log, "Failed to generate random bytes.");

    uint8_t tag[Digest::maxDigestSize];
    if (isChaChaPoly) {
        uint8_t* const at = out.getData() + start;
        m_cipher.beginChaChaPoly(m_sequence);
        m_cipher.cryptLength(at);
        m_cipher.cryptRest(at + 4, at + 4, size - 4);
        m_cipher.computeTag({at, size}, tag);
    } else {
        m_cipher.computeMac(m_sequence, packet.bytes(), tag);
        if (!m_cipher.crypt(packet.bytes(), out, log)) return false;
    }
    out.append(tag, m_cipher.tagSize());
    ++m_sequence;
    return true;
}

// Reading

SshPacketReader::SshPacketReader() = default;
SshPacketReader::~SshPacketReader() = default;

bool SshPacketReader::install(SshProtection protection, LogBase& log) {
    const bool isCompressed = protection.compression != SshCompression::none;
    if (!m_cipher.install(std::move(protection), false, log)) return false;
    m_inflate.reset();
    if (isCompressed) startCompression();
    return true;
}

void SshPacketReader::startCompression() { m_inflate = std::make_unique<InflateState>(true); }

SshPacketReader::Result SshPacketReader::read(ByteReader& arrived, Bytes& payload, LogBase& log) {
    Bytes bytes;
    if (m_left == 0) {
        const size_t first = m_cipher.cipher().isChaChaPoly() ? 4 : m_cipher.cipher().blockSize;
        if (!arrived.bytes(first, bytes)) return Result::incomplete;
        if (!begin(bytes, log)) return Result::broken;
    }
    if (m_left > 0 && !arrived.bytes(m_left, bytes)) return Result::incomplete;
    const Bytes rest = m_left > 0 ? bytes : Bytes();
    m_left = 0;
    if (!finish(rest, log)) return Result::broken;

    const size_t padding = m_packet.byteAt(4), size = m_packet.getSize() - 5;
    if (padding > size) {
        log.LogError("The SSH packet is shorter than its padding.");
        return Result::broken;
    }
    ++m_sequence;
    payload = m_packet.bytes().subspan(5, size - padding);
    return payload.empty() || !m_inflate || inflate(payload, log) ? Result::packet : Result::broken;
}

// The first block, which tells the packet's length.
bool SshPacketReader::begin(Bytes first, LogBase& log) {
    const bool isChaChaPoly = m_cipher.cipher().isChaChaPoly();
    m_packet.clear();
    if (isChaChaPoly) {
        std::copy_n(first.data(), sizeof m_sealedLength, m_sealedLength);
        m_packet.append(first);
        m_cipher.beginChaChaPoly(m_sequence);
        m_cipher.cryptLength(m_packet.getData());
    } else if (!m_cipher.crypt(first, m_packet, log)) {
        return false;
    }
    const uint32_t length = readUInt32(false, m_packet.getData());
    const size_t block = m_cipher.cipher().blockSize, aligned = isChaChaPoly ? length : size_t(length) + 4;
    if (length > longestSshPacket || aligned < block || aligned % block || length < 2) {
        log.LogHex("packetLen", length);
        return fail(log, "Invalid packet length");
    }
    m_left = size_t(length) + 4 - first.size() + m_cipher.tagSize();
    return true;
}

bool SshPacketReader::finish(Bytes rest, LogBase& log) {
    const size_t tagSize = m_cipher.tagSize();
    const Bytes text = rest.first(rest.size() - tagSize), received = rest.last(tagSize);
    uint8_t tag[Digest::maxDigestSize];
    if (m_cipher.cipher().isChaChaPoly()) {
        // The tag is over the encrypted length too, which stands elsewhere: it takes its old place for that.
        const uint32_t length = readUInt32(false, m_packet.getData());
        m_packet.clear();
        m_packet.append(m_sealedLength, sizeof m_sealedLength);
        m_packet.append(text);
        m_cipher.computeTag(m_packet.bytes(), tag);
        if (!equalInConstantTime(tag, received.data(), tagSize)) return fail(log, "Poly1305 mac is invalid.");
        uint8_t* const packet = m_packet.getData();
        writeUInt32(false, length, packet);
        m_cipher.cryptRest(packet + 4, packet + 4, text.size());
        return true;
    }
    if (!m_cipher.crypt(text, m_packet, log)) return false;
    if (tagSize == 0) return true;
    m_cipher.computeMac(m_sequence, m_packet.bytes(), tag);
    return equalInConstantTime(tag, received.data(), tagSize) || fail(log, "The MAC of the SSH packet is invalid.");
}

bool SshPacketReader::inflate(Bytes& payload, LogBase& log) {
    // Takes as much as one packet may hold.
    class Output final : public _qvOutput {
    public:
        explicit Output(DataBuffer& data) : m_data(data) {}
        bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase&) override {
            return count <= longestSshPayload - m_data.getSize() && m_data.append(bytes, count);
        }

    private:
        DataBuffer& m_data;
    };
    m_inflated.clear();
    Output output(m_inflated);
    LogNull quiet;
    size_t unconsumed = 0;
    if (!m_inflate->inflateBlock(payload, unconsumed, output, _qvIoParams(), quiet) || unconsumed > 0)
        return fail(log, "Failed to continue zlib decompression.");
    payload = m_inflated.bytes();
    return true;
}

}  // namespace quarvel
