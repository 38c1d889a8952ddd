#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "core/StringBuffer.h"

namespace quarvel {

class DataBuffer;
class LogBase;

// bcrypt: password hashes that are slow on purpose, "$2a$" and "$2b$", and the key derivation of OpenSSH's private
// keys. A cost one higher takes twice the time.
class _qvBcrypt {
public:
    _qvBcrypt() = default;
    ~_qvBcrypt();

    StringBuffer prefix{"$2a$"};  // of new salts; a hash takes the form that its salt has

    // Hashes with a new salt.
    bool hashWithCost(TextView password, int cost, StringBuffer& out, LogBase& log);
    bool genSalt(int cost, StringBuffer& out, LogBase& log);
    // A whole stored hash serves as the salt, too: the right password then gives that hash again.
    bool hashWithSalt(TextView password, TextView salt, StringBuffer& out, LogBase& log);

    // The bare algorithm: 24 bytes from a salt of 16.
    bool eksBlowfishHash(std::span<const uint8_t> salt, std::span<const uint8_t> key, int cost, DataBuffer& out,
                         LogBase& log);
    bool bcryptPbkdf(std::span<const uint8_t> password, std::span<const uint8_t> salt, uint32_t rounds,
                     size_t keyLength, DataBuffer& out, LogBase& log);

    // bcrypt's own base64, without padding. Decoding stops after 16 bytes, and at the first foreign character.
    static void bcryptB64Encode(std::span<const uint8_t> bytes, StringBuffer& out);
    static void bcryptB64Decode(TextView text, DataBuffer& out);

private:
    void start();
    void expandState(std::span<const uint8_t> salt, std::span<const uint8_t> key);
    void expand0State(std::span<const uint8_t> key) { expandState({}, key); }
    void encipher(uint32_t& left, uint32_t& right) const;
    void encryptBlocks(std::span<uint32_t> words) const;
    void pbkdfBlockHash(const uint8_t* password, const uint8_t* salt, uint8_t* out);

    std::array<uint32_t, 18> m_subkeys{};
    std::array<uint32_t, 1024> m_boxes{};
};

}  // namespace quarvel
