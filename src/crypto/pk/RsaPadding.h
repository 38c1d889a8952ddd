#pragma once

#include <cstdint>
#include <span>

namespace quarvel {

class DataBuffer;
class LogBase;

// How a message or a digest becomes a block as long as the modulus, and back (RFC 8017). Digests are HashId numbers.
// Encoders replace their output, decoders append to it. Keys too small for a padding are refused.

struct RsaPadding {
    enum : int { pkcs1 = 1, oaep = 2, pss = 3 };
};

// The mask generation function; 0 means SHA-256.
bool mgf1(std::span<const uint8_t> seed, size_t maskLen, int hashId, DataBuffer& out, LogBase& log);

// Block type 1 is for signatures, 2, with random bytes, for encryption.
bool Pkcs1_5_encode(std::span<const uint8_t> message, int blockType, uint32_t modulusBits, DataBuffer& out,
                    LogBase& log);
// The block may lack its leading zero byte. Type 2 is read in a time that tells only whether it was right.
bool Pkcs1_5_decode(std::span<const uint8_t> encoded, int blockType, uint32_t modulusBits, DataBuffer& out,
                    LogBase& log);

bool oaep_encode(std::span<const uint8_t> message, std::span<const uint8_t> label, uint32_t modulusBits, int hashId,
                 int mgfHashId, DataBuffer& out, LogBase& log);
bool oaep_decode(std::span<const uint8_t> encoded, std::span<const uint8_t> label, uint32_t modulusBits, int hashId,
                 int mgfHashId, DataBuffer& out, LogBase& log);

// A negative length means that of the digest; longer salts than fit are shortened.
bool pss_encode(std::span<const uint8_t> hash, int hashId, int saltLen, uint32_t modulusBits, DataBuffer& out,
                LogBase& log);
// Whether the block could be read; valid says whether it belongs to the digest. Any length of salt will do.
bool pss_decode(std::span<const uint8_t> hash, int hashId, std::span<const uint8_t> encoded, int mgfHashId,
                uint32_t modulusBits, bool& valid, LogBase& log);
// The same, and other digests for the mask are tried.
bool pss_verify(std::span<const uint8_t> hash, int hashId, std::span<const uint8_t> encoded, int mgfHashId,
                uint32_t modulusBits, bool& valid, LogBase& log);
uint32_t pssMaxSaltLen(int hashId, uint32_t modulusBits);

}  // namespace quarvel
