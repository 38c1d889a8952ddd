// Keys from passwords, password hashes and one-time codes.

#include "core/Memory.h"
#include "core/MethodFrame.h"
#include "crypto/cipher/api/Vedor2.h"
#include "crypto/hash/Bcrypt.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/PasswordKeys.h"

namespace quarvel {

bool ClsVedor2::BCryptHash(const XBurnAfterUsing& password, XString& out) {
    MethodFrame frame(*this, "BCryptHash");
    constexpr std::string_view newer = "$2b$";
    _qvBcrypt bcrypt;
    std::string_view text = password.view();
    if (text.starts_with(newer)) {
        bcrypt.prefix.setString(newer);
        text.remove_prefix(newer.size());
    }
    return frame.finish(bcrypt.hashWithCost(text, get_BCryptWorkFactor(), out.getUtf8SbRw(), frame.log()));
}

bool ClsVedor2::BCryptVerify(const XBurnAfterUsing& password, const XString& hash) {
    MethodFrame frame(*this, "BCryptVerify");
    StringBuffer computed;
    computed.setSecure(true);
    const bool same = _qvBcrypt().hashWithSalt(password, hash, computed, frame.log()) &&
                      computed.getSize() == hash.getSizeUtf8() &&
                      equalInConstantTime(reinterpret_cast<const uint8_t*>(computed.getString()),
                                          reinterpret_cast<const uint8_t*>(hash.getUtf8()), computed.getSize());
    return frame.finish(same);
}

// A password's charset may also be an encoding of bytes.
static bool passwordBytes(const XString& password, const XString& charset, DataBuffer& out, LogBase& log) {
    StringBuffer name(charset);
    name.trim();
    if (name.equalsNoCase("hex") || name.equalsNoCase("base64"))
        return _clsEncode::decodeById(_clsEncode::encodingIdFromName(name), password, out, false, log);
    return password.getConvertedByName(name, out);
}

bool ClsVedor2::Pbkdf1(const XBurnAfterUsing& password, const XString& charset, const XString& hashName,
                       const XString& salt, int iterations, int numBits, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "Pbkdf1");
    LogBase& log = frame.log();
    SecretBytes secret, key;
    DataBuffer saltBytes;
    int hashId;
    if (numBits < 0) return frame.finish(fail(log, "The key length is negative."));
    if (!findHash(hashName, hashId, log)) return frame.finish(false);
    if (!passwordBytes(password, charset, secret, log))
        return frame.finish(fail(log, "Failed to convert the password."));
    if (!decodeNamed(salt, encoding, saltBytes, log)) return frame.finish(false);
    const bool done =
        quarvel::Pbkdf1(upToZero(secret.text()), saltBytes, key, hashName, iterations, size_t(numBits) / 8);
    if (log.isVerbose()) log.LogDataInt64("numDerivedBytes", int64_t(key.getSize()));
    return frame.finish(done && encodeNamed(key, encoding, out, log));
}

bool ClsVedor2::Pbkdf2(const XBurnAfterUsing& password, const XString& charset, const XString& hashName,
                       const XString& salt, int iterations, int numBits, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "Pbkdf2");
    LogBase& log = frame.log();
    log.LogDataX("charset", charset);
    log.LogDataX("hashAlg", hashName);
    log.LogDataX("salt", salt);
    log.LogDataLong("iterationCount", iterations);
    log.LogDataLong("outputKeyBitLen", numBits);
    log.LogDataX("encoding", encoding);
    SecretBytes secret, key;
    DataBuffer saltBytes;
    int hashId;
    if (numBits < 0) return frame.finish(fail(log, "The key length is negative."));
    if (!findHash(hashName, hashId, log)) return frame.finish(false);
    if (!passwordBytes(password, charset, secret, log))
        return frame.finish(fail(log, "Failed to convert the password."));
    if (log.isVerbose()) {
        log.LogDataInt64("pwSzUtf8", int64_t(password.getSizeUtf8()));
        log.LogDataInt64("pwNumBytes", int64_t(secret.getSize()));
    }
    if (!decodeNamed(salt, encoding, saltBytes, log)) return frame.finish(false);
    log.LogDataInt64("numBytesSalt", int64_t(saltBytes.getSize()));
    if (!quarvel::Pbkdf2(secret, saltBytes, key, hashName, iterations, size_t(numBits) / 8, log))
        return frame.finish(fail(log, "Pbkdf2 failed."));
    log.LogDataInt64("pbkdf2ResultLen", int64_t(key.getSize()));
    return frame.finish(encodeNamed(key, encoding, out, log));
}

// RFC 4226
bool ClsVedor2::hotp(const XString& secret, const XString& secretEncoding, const XString& counterHex, int numDigits,
                     int truncationOffset, const XString& hashName, XString& out, LogBase& log) const {
    constexpr size_t counterSize = 8;
    DataBuffer counter;
    if (!counterHex.getUtf8Sb().decodeHexToDb(counter)) return fail(log, "counterHex is not a hexadecimal number.");
    if (counter.getSize() > counterSize) return fail(log, "counterHex must be 8 bytes in size, such as 000000001234");
    const uint8_t zeros[counterSize] = {};
    counter.prepend(zeros, counterSize - counter.getSize());

    SecretBytes key, mac;
    if (!decodeNamed(secret, secretEncoding, key, log)) {
        log.LogError("Failed to properly decode the secret.");
        log.LogDataX("secretEnc", secretEncoding);
        return false;
    }
    int hashId;
    if (!findHash(hashName, hashId, log)) return false;
    if (log.isVerbose()) log.LogDataLong("hashAlgId", hashId);
    if (!Hmac::doHmacToDb(counter.getData(), counterSize, key.getData(), key.getSize(), hashId, mac))
        return fail(log, "HMAC failed.");

    size_t offset = mac.lastByte() & 15;
    if (truncationOffset >= 0 && size_t(truncationOffset) + 4 < mac.getSize()) offset = size_t(truncationOffset);
    if (offset + 4 > mac.getSize()) return fail(log, "The digest is too short for one-time codes.");
    const size_t digits = size_t(std::clamp(numDigits, 1, 8));
    uint32_t range = 1;
    for (size_t i = 0; i < digits; ++i) range *= 10;
    StringBuffer code;
    code.appendUInt32((readUInt32(false, mac.getDataAt(offset)) & 0x7FFFFFFF) % range);
    out.clear();
    out.getUtf8SbRw().appendCharN('0', digits - code.getSize());
    return out.appendSbUtf8(code);
}

bool ClsVedor2::Hotp(const XBurnAfterUsing& secret, const XString& secretEncoding, const XString& counterHex,
                     int numDigits, int truncationOffset, const XString& hashName, XString& out) {
    MethodFrame frame(*this, "Hotp");
    return frame.finish(
        hotp(secret, secretEncoding, counterHex, numDigits, truncationOffset, hashName, out, frame.log()));
}

static bool isTimeOrNone(TextView text) {
    StringBuffer digits(text);
    digits.trim();
    if (digits.beginsWith("-") || digits.beginsWith("+")) digits.removeChunk(0, 1);
    return digits.isEmpty() || digits.isDecimalNumber(true);
}

// RFC 6238
bool ClsVedor2::Totp(const XBurnAfterUsing& secret, const XString& secretEncoding, const XString& t0,
                     const XString& time, int timeStep, int numDigits, int truncationOffset, const XString& hashName,
                     XString& out) {
    MethodFrame frame(*this, "Totp");
    constexpr int64_t earliest = -99'999'999, instead = -30;
    if (!isTimeOrNone(t0) || !isTimeOrNone(time))
        return frame.finish(fail(frame.log(), "The time is not a number of seconds."));
    StringBuffer given(time);
    given.trim();
    int64_t start = t0.getUtf8Sb().int64Value();
    if (start < earliest) start = instead;
    FileTime64 now;
    now.setFromCurrentTime();
    const int64_t seconds = std::max({given.isEmpty() ? now.getUnixTime64() : given.int64Value(), int64_t(0), start});
    // Apart by less than 2^64, whatever was given.
    const uint64_t steps = (uint64_t(seconds) - uint64_t(start)) / uint64_t(std::max(timeStep, 1));
    DataBuffer counter;
    counter.appendUint64BE(std::min<uint64_t>(steps, 0xFFFFFFFF));
    XString hex;
    counter.toHexSb(hex.getUtf8SbRw());
    frame.log().LogDataX("counterHex", hex);
    return frame.finish(hotp(secret, secretEncoding, hex, numDigits, truncationOffset, hashName, out, frame.log()));
}

}  // namespace quarvel
