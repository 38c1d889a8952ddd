#pragma once

#include "crypto/pk/DsaKey.h"

namespace quarvel {

// DSA (FIPS 186-4): keys, signatures, their check.

// Sizes are in bytes. The group has 16 to 64, the modulus more, by less than 512.
bool dsaGenerateKey(int groupSize, int modulusSize, dsa_key& out, LogBase& log);
bool dsaGenerateKeyFromParams(const DataBuffer& paramsDer, int groupSize, dsa_key& out, LogBase& log);
// p, q and g alone.
bool DsaDerToKeyParams(const DataBuffer& paramsDer, dsa_key& out, LogBase& log);
// From hexadecimal numbers. The result is that of dsaVerifyKey.
bool dsaSetKeyExplicit(int groupSize, TextView p, TextView q, TextView g, TextView x, dsa_key& out, LogBase& log);
bool dsaSetPubKeyExplicit(int groupSize, TextView p, TextView q, TextView g, TextView y, dsa_key& out, LogBase& log);
// Tells each step.
bool dsaVerifyKey(const dsa_key& key, LogBase& log);

// Of a hash longer than q its first bits are signed.
bool dsaSignHashRaw(std::span<const uint8_t> hash, const dsa_key& key, mp_int& r, mp_int& s, LogBase& log);
bool dsaSignHashDer(std::span<const uint8_t> hash, const dsa_key& key, DataBuffer& out, LogBase& log);
// 40 bytes, as ssh-dss wants them. Fails for keys whose signatures are longer.
bool dsaSignHashSsh(std::span<const uint8_t> hash, const dsa_key& key, DataBuffer& out, LogBase& log);

// These say whether the check could be made; its verdict is in valid.
bool dsaVerifyHashRaw(const mp_int& r, const mp_int& s, std::span<const uint8_t> hash, const dsa_key& key, bool& valid,
                      LogBase& log);
bool dsaVerifyDerSig(std::span<const uint8_t> signature, std::span<const uint8_t> hash, const dsa_key& key, bool& valid,
                     LogBase& log);
// 40 bytes, or SSH's blob around them. The data are hashed with SHA-1 unless they are a hash.
enum class DssData { message, hash };
bool dssVerifySig(std::span<const uint8_t> signature, std::span<const uint8_t> data, DssData kind, const dsa_key& key,
                  bool& valid, LogBase& log);

// "ssh-dss 1024 " and the MD5 digest of the key's blob.
bool dsaKeyFingerprint(const dsa_key& key, StringBuffer& out);

}  // namespace quarvel
