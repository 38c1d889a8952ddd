#include "crypto/pk/SshWire.h"

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/Bignum.h"
#include "crypto/pk/MpInt.h"

namespace quarvel {

void packSshStringBytes(std::span<const uint8_t> bytes, DataBuffer& out) {
    out.appendUint32BE(uint32_t(bytes.size()));
    out.append(bytes);
}

void packSshCString(TextView text, DataBuffer& out) {
    packSshStringBytes({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, out);
}

void packSshStringCharset(const XString& text, TextView charset, DataBuffer& out) {
    const StringBuffer name(charset);
    if (name.isEmpty() || name.equalsNoCase("utf-8") || name.equalsNoCase("ansi")) return packSshCString(text, out);
    DataBuffer converted;
    converted.setSecure(text.isSecure());
    text.getConvertedByName(charset, converted);
    packSshString(converted, out);
}

void packSshMpintBytes(std::span<const uint8_t> bigEndian, DataBuffer& out) {
    while (!bigEndian.empty() && !bigEndian[0]) bigEndian = bigEndian.subspan(1);
    const bool topBit = !bigEndian.empty() && bigEndian[0] & 0x80;
    out.appendUint32BE(uint32_t(bigEndian.size() + topBit));
    if (topBit) out.appendChar(0);
    out.append(bigEndian);
}

void packSshMpint(const mp_int& value, DataBuffer& out) {
    SecretBytes bytes;
    mpIntToDb(value, bytes);
    packSshMpintBytes(bytes.bytes(), out);
}

void packSshMpint(const QuarvelBignum& value, DataBuffer& out) {
    SecretBytes body;
    value.appendSshMpintBody(body);
    packSshString(body, out);
}

bool parseSshBytes(ByteReader& in, size_t count, DataBuffer& out) {
    out.clear();
    ByteReader::Bytes bytes;
    return !in.atEnd() && in.bytes(count, bytes) && out.append(bytes);
}

bool parseSshBinaryString(ByteReader& in, DataBuffer& out, LogBase& log) {
    constexpr uint32_t longest = 99'000'000;
    const char* error = nullptr;
    uint32_t length = 0;
    ByteReader body = in;
    ByteReader::Bytes bytes;
    if (in.atEnd())
        error = "Error 1 parsing binary string";
    else if (!body.u32(length))
        error = "Error 2 parsing binary string";
    else if (length > longest)
        error = "Error 3 parsing binary string";
    else if (!body.bytes(length, bytes))
        error = "Error 4 parsing binary string";
    if (!error) return (in = body, out.append(bytes));
    log.LogError(error);
    log.LogDataLong("sz", int64_t(in.left()));
    if (length) log.LogDataUint32("sLen", length);
    return false;
}

bool parseSshString(ByteReader& in, StringBuffer& out) {
    constexpr size_t longest = 65'000;
    out.weakClear();
    ByteReader body = in, text;
    if (!body.prefixed32(text) || text.left() > longest) return false;
    in = body;
    return out.appendN(text.rest().data(), text.left());
}

bool parseSshStringUtf8(ByteReader& in, XString& out) {
    out.clear();
    StringBuffer text;
    return parseSshString(in, text) && out.setFromSbUtf8(text);
}

bool parseSshMpint(ByteReader& in, mp_int& out, LogBase& log) {
    SecretBytes bytes;
    if (!parseSshBinaryString(in, bytes, log)) return false;
    mpIntFromBytes(bytes.bytes(), out);
    return true;
}

bool parseSshMpintBignum(ByteReader& in, QuarvelBignum& out, LogBase& log) {
    SecretBytes bytes;
    return parseSshBinaryString(in, bytes, log) && out.loadBigEndian(bytes.bytes());
}

bool appendMd5Fingerprint(std::span<const uint8_t> blob, StringBuffer& out) {
    uint8_t digest[16];
    doHash(blob.data(), blob.size(), digest, HashId::md5);
    StringBuffer text;
    DataBuffer::encodeHex(digest, sizeof digest, true, text);
    text.toLowerCase();
    return out.append(text);
}

}  // namespace quarvel
