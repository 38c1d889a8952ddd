#pragma once

#include "core/TextView.h"

namespace quarvel {

class DataBuffer;
class LogBase;

// Whole buffers under a password, in CBC mode. The output is replaced. Digests are given by name (PasswordKeys.h),
// ciphers by number (CipherId), key lengths in bits.

// PBES1 of RFC 8018, with DES or RC2. The key length says nothing: the cipher has its own.
bool Pbes1Encrypt(const DataBuffer& in, DataBuffer& out, TextView password, TextView hashName, int cipherId,
                  const DataBuffer& salt, int rounds, LogBase& log);
bool Pbes1Decrypt(const DataBuffer& in, DataBuffer& out, TextView password, TextView hashName, int cipherId,
                  int keyLength, const DataBuffer& salt, int rounds, LogBase& log);

// PBES2 of RFC 8018. The cipher 333 is the AES key wrap, which has no IV.
constexpr int aesKeyWrapCipher = 333;
bool Pbes2Encrypt(const DataBuffer& in, DataBuffer& out, TextView password, TextView hashName, int cipherId,
                  int keyLength, int rc2EffectiveKeyLength, const DataBuffer& salt, int rounds, const DataBuffer& iv,
                  LogBase& log);
bool Pbes2Decrypt(const DataBuffer& in, DataBuffer& out, TextView password, TextView hashName, int cipherId,
                  int keyLength, int rc2EffectiveKeyLength, const DataBuffer& salt, int rounds, const DataBuffer& iv,
                  LogBase& log);

// What Java's key stores use. It encrypts, too, when asked.
bool PBEWithMD5AndTripleDES_decrypt(const DataBuffer& in, DataBuffer& out, bool encrypting, TextView password,
                                    const DataBuffer& salt, int rounds, LogBase& log);

}  // namespace quarvel
