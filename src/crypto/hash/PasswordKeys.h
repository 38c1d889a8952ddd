#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "core/TextView.h"

namespace quarvel {

class DataBuffer;
class LogBase;
class XString;
class _qvCharset;

// Keys from passwords. All of these replace the output, which is wiped when it goes.

// The passwords of keys and archives end at their first zero byte: what is stored was made so.
TextView upToZero(TextView password);

// RFC 8018. The digest is given by name; one that is not known means SHA-1. No rounds mean one. PBKDF1 gives no more
// bytes than its digest has.
bool Pbkdf1(TextView password, const DataBuffer& salt, DataBuffer& out, TextView hashName, int rounds,
            size_t keyLength);
bool Pbkdf2(const DataBuffer& password, const DataBuffer& salt, DataBuffer& out, TextView hashName, int rounds,
            size_t keyLength, LogBase& log);
bool pbkdf2Str(TextView password, const DataBuffer& salt, DataBuffer& out, TextView hashName, int rounds,
               size_t keyLength, LogBase& log);

// A key and an IV of these lengths, as the program openssl makes them for "enc" without "-pbkdf2": from one round.
void openSslDeriveKeyIv(int hashId, size_t keyLength, size_t ivLength, std::span<const uint8_t> salt,
                        std::span<const uint8_t> password, DataBuffer& key, DataBuffer& iv);

// 32 bytes: the MD5 of the secret, then that of its base64 text. Quick to compute, and so quick to try out: for data
// that others keep in this form already.
void md5KeyMaterial(const DataBuffer& secret, DataBuffer& out);
void md5KeyMaterialFromCStr(TextView secret, DataBuffer& out);
void md5KeyMaterialFromXString(const XString& secret, const _qvCharset& charset, DataBuffer& out);

}  // namespace quarvel
