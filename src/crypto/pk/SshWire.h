#pragma once

#include <tommath.h>

#include "core/ByteReader.h"
#include "core/DataBuffer.h"
#include "core/XString.h"

namespace quarvel {

class LogBase;
class QuarvelBignum;

// The data types of SSH (RFC 4251, section 5), for its messages, key blobs and SFTP packets. Each writer appends.
// A reader that fails has left the input where it was.

inline void packSshUint32(uint32_t value, DataBuffer& out) { out.appendUint32BE(value); }
inline void packSshUint64(uint64_t value, DataBuffer& out) { out.appendUint64BE(value); }
inline void packSshBool(bool value, DataBuffer& out) { out.appendChar(value); }
void packSshStringBytes(std::span<const uint8_t> bytes, DataBuffer& out);
inline void packSshString(const DataBuffer& bytes, DataBuffer& out) { packSshStringBytes(bytes.bytes(), out); }
void packSshCString(TextView text, DataBuffer& out);
inline void packSshStringSb(const StringBuffer& text, DataBuffer& out) { packSshCString(text, out); }
// "utf-8" or no name, "ansi", or any other charset.
void packSshStringCharset(const XString& text, TextView charset, DataBuffer& out);
// A number that is not negative.
void packSshMpintBytes(std::span<const uint8_t> bigEndian, DataBuffer& out);
void packSshMpint(const mp_int& value, DataBuffer& out);
void packSshMpint(const QuarvelBignum& value, DataBuffer& out);

inline bool parseSshByte(ByteReader& in, uint8_t& out) { return in.u8(out); }
inline bool parseSshBool(ByteReader& in, bool& out) {
    uint8_t byte;
    return in.u8(byte) && ((out = byte != 0), true);
}
inline bool parseSshUint32(ByteReader& in, uint32_t& out) { return (out = 0, in.u32(out)); }
inline bool parseSshUint64(ByteReader& in, uint64_t& out) { return (out = 0, in.u64(out)); }
bool parseSshBytes(ByteReader& in, size_t count, DataBuffer& out);
bool parseSshBinaryString(ByteReader& in, DataBuffer& out, LogBase& log);  // appends; up to 99,000,000 bytes
bool parseSshString(ByteReader& in, StringBuffer& out);                    // up to 65,000 bytes
bool parseSshStringUtf8(ByteReader& in, XString& out);
bool parseSshMpint(ByteReader& in, mp_int& out, LogBase& log);
bool parseSshMpintBignum(ByteReader& in, QuarvelBignum& out, LogBase& log);  // zero fails

// The MD5 digest in pairs with colons, as fingerprints end.
bool appendMd5Fingerprint(std::span<const uint8_t> blob, StringBuffer& out);

}  // namespace quarvel
