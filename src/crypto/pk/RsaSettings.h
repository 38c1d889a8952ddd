#pragma once

#include <functional>

#include "crypto/hash/HashNames.h"
#include "crypto/pk/RsaEngine.h"

namespace quarvel {

// How the class Rsa signs and encrypts, and whoever does it the same way: log-ins of clouds, signed requests.
struct RsaSettings {
    bool oaepPadding = false;  // OAEP for encryption and PSS for signatures; else PKCS#1 v1.5 for both
    bool littleEndian = false;
    bool noUnpad = false;  // decryption gives the block with its padding
    int oaepHash = HashId::sha1;
    int oaepMgfHash = HashId::sha1;
    int pssSaltLen = -1;  // that of the digest

    int signaturePadding() const { return oaepPadding ? RsaPadding::pss : RsaPadding::pkcs1; }
};

// What is signed of data: their digest, or the data themselves where there is none. Appends.
void appendSignedHash(const DataBuffer& data, int hashId, DataBuffer& out);

// Digests by their number. The output is replaced.
bool rsaSignHash(const DataBuffer& hash, int hashId, const rsa_key& key, DataBuffer& signature,
                 const RsaSettings& settings, LogBase& log);
// A digest by its name, read leniently.
bool rsaSignData(const DataBuffer& data, TextView hashName, const rsa_key& key, DataBuffer& signature,
                 const RsaSettings& settings, LogBase& log);

// The verdict. The other padding is tried as well, where the first cannot be read.
bool rsaVerifyHash(const DataBuffer& hash, const DataBuffer& signature, TextView hashName, const rsa_key& key,
                   const RsaSettings& settings, LogBase& log);
// Signers name digests wrongly: the usual ones are tried when this one does not fit.
bool rsaVerifyData(const DataBuffer& data, const DataBuffer& signature, TextView hashName, const rsa_key& key,
                   const RsaSettings& settings, LogBase& log);

// Messages of any length, in as many blocks as they need. The output is replaced.
bool rsaEncryptMessage(const DataBuffer& data, const rsa_key& key, RsaHalf half, DataBuffer& out,
                       const RsaSettings& settings, LogBase& log);
// Somebody else who has the private half may decrypt the blocks.
using RsaBlockDecryptor = std::function<bool(const DataBuffer& block, DataBuffer& plain, const RsaEncryption&)>;
bool rsaDecryptMessage(const DataBuffer& data, const rsa_key& key, RsaHalf half, DataBuffer& out,
                       const RsaSettings& settings, LogBase& log, const RsaBlockDecryptor& decryptor = nullptr);

// Turns the bytes of a signature round.
void reverseBytes(DataBuffer& bytes);

}  // namespace quarvel
