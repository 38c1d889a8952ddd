#pragma once

#include <memory>

#include "compress/Deflate.h"
#include "core/ByteReader.h"
#include "crypto/Secrets.h"
#include "crypto/cipher/CryptContext.h"
#include "crypto/cipher/SymSettings.h"
#include "ssh/transport/SshAlgorithms.h"

namespace quarvel {

class InflateState;
class _qvCrypt;

// The binary packets of RFC 4253, section 6: one class makes them, the other opens them. Each has the keys of its
// direction and counts its packets.

// What a key exchange settles for one direction.
struct SshProtection {
    const SshCipher* cipher = &sshPlain;
    const SshMac* mac = &sshNoMac;
    SshCompression compression = SshCompression::none;
    SecretBytes key, iv, macKey;
};

// The longest length that a packet may tell, and what it may inflate to.
constexpr uint32_t longestSshPacket = 36'864;
constexpr size_t longestSshPayload = 262'144;

// What both directions share.
class SshPacketCipher {
public:
    using Bytes = std::span<const uint8_t>;

    SshPacketCipher();
    ~SshPacketCipher();

    // Takes new keys for the next packet.
    bool install(SshProtection protection, bool encrypting, LogBase& log);
    // These three say what is in force.
    const SshCipher& cipher() const { return *m_protection.cipher; }
    const SshMac& mac() const { return *m_protection.mac; }
    size_t tagSize() const { return cipher().isChaChaPoly() ? 16 : mac().size; }

    // Whole blocks, in the middle of the stream. Appends.
    bool crypt(Bytes in, DataBuffer& out, LogBase& log);
    // The MAC of a packet as it is before encryption.
    void computeMac(uint32_t sequence, Bytes packet, uint8_t* out);

    // The OpenSSH form of ChaCha20-Poly1305. The length has a key of its own, and both change places.
    void beginChaChaPoly(uint32_t sequence);
    void cryptLength(uint8_t* length);
    void cryptRest(const uint8_t* in, uint8_t* out, size_t size);
    void computeTag(Bytes encrypted, uint8_t* tag);

private:
    class Authenticator;
    template <class D>
    class AuthenticatorOf;

    bool m_encrypting = false;
    SshProtection m_protection;
    std::unique_ptr<_qvCrypt> m_cipher;
    std::unique_ptr<_qvCryptContext> m_context;
    _qvSymSettings m_settings;
    std::unique_ptr<Authenticator> m_authenticator;
    uint32_t m_text[16] = {}, m_length[16] = {};  // states of ChaCha20
    uint8_t m_tagKey[32] = {};
};

class SshPacketWriter {
public:
    using Bytes = std::span<const uint8_t>;

    // Appends the packet of a payload.
    bool write(Bytes payload, DataBuffer& out, LogBase& log);
    bool install(SshProtection protection, LogBase& log);
    void startCompression();
    void restartSequence() { m_sequence = 0; }

    const SshPacketCipher& cipher() const { return m_cipher; }

private:
    bool compress(Bytes& payload, LogBase& log);

    SshPacketCipher m_cipher;
    uint32_t m_sequence = 0;
    DataBuffer m_packet, m_compressed;
    std::unique_ptr<QuarvelDeflate> m_deflate;
    bool m_deflateBegins = false;
    int m_storedPacketsLeft = 0;
};

class SshPacketReader {
public:
    using Bytes = std::span<const uint8_t>;

    SshPacketReader();
    ~SshPacketReader();

    enum class Result { incomplete, packet, broken };
    // Takes the next packet from the front of what has arrived; what has not come as a whole waits for the next call.
    // The payload holds until then. After "broken" nothing can be read any more.
    Result read(ByteReader& arrived, Bytes& payload, LogBase& log);
    bool install(SshProtection protection, LogBase& log);
    void startCompression();
    void restartSequence() { m_sequence = 0; }
    bool isCompressed() const { return m_inflate != nullptr; }

    // Of the packet that was read last.
    uint32_t sequence() const { return m_sequence - 1; }
    const SshPacketCipher& cipher() const { return m_cipher; }

private:
    bool begin(Bytes first, LogBase& log);
    bool finish(Bytes rest, LogBase& log);
    bool inflate(Bytes& payload, LogBase& log);

    SshPacketCipher m_cipher;
    uint32_t m_sequence = 0;
    DataBuffer m_packet, m_inflated;  // the packet begins with its length
    uint8_t m_sealedLength[4] = {};
    size_t m_left = 0;  // bytes of a packet that has begun
    std::unique_ptr<InflateState> m_inflate;
};

}  // namespace quarvel
