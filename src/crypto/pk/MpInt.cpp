#include "crypto/pk/MpInt.h"

#include <algorithm>
#include <new>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"
#include "crypto/Secrets.h"
#include "crypto/pk/Words.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

void check(mp_err error) {
    if (error != MP_OKAY) throw std::bad_alloc();
}

}  // namespace

MpInt::MpInt() { check(mp_init(&m_value)); }
MpInt::MpInt(uint32_t value) : MpInt() { mp_set_u32(&m_value, value); }
MpInt::MpInt(const mp_int& value) { check(mp_init_copy(&m_value, &value)); }
MpInt::MpInt(const MpInt& other) : MpInt(other.m_value) {}
MpInt::MpInt(MpInt&& other) : MpInt() { mp_exch(&m_value, &other.m_value); }

MpInt::~MpInt() {
    wipeMemory(m_value.dp, size_t(m_value.alloc) * sizeof *m_value.dp);
    mp_clear(&m_value);
}

MpInt& MpInt::operator=(const MpInt& other) {
    if (this != &other) {
        reserve(other.bitCount());
        check(mp_copy(&other.m_value, &m_value));
    }
    return *this;
}

void MpInt::reserve(int bits) {
    const int digits = (bits + MP_DIGIT_BIT - 1) / MP_DIGIT_BIT;
    if (digits <= m_value.alloc) return;
    MpInt larger;
    check(mp_grow(larger, digits));
    check(mp_copy(&m_value, larger));
    mp_exch(&m_value, larger);
}

// Bytes

void mpIntFromBytes(std::span<const uint8_t> bigEndian, mp_int& out) {
    const Words words = wordsFromBytes(bigEndian, (bigEndian.size() + 7) / 8);
    wordsToMpInt(words, out);
}

bool mpIntToDb(const mp_int& value, DataBuffer& out) { return mpIntToDbPadded(value, mp_ubin_size(&value), out); }

bool mpIntToDbPadded(const mp_int& value, size_t count, DataBuffer& out) {
    if (mp_ubin_size(&value) > count) return false;
    wordsToBytes(wordsFromMpInt(value, (count + 7) / 8), count, out);
    return true;
}

bool mpIntToPositiveDb(const mp_int& value, DataBuffer& out) {
    const size_t bits = size_t(mp_count_bits(&value));
    return mpIntToDbPadded(value, bits ? bits / 8 + 1 : 0, out);
}

// Base64

bool mpIntFromBase64(TextView text, mp_int& out) {
    SecretBytes bytes;
    bytes.appendEncoded(text, "base64");
    if (bytes.isEmpty()) return false;
    mpIntFromBytes(bytes.bytes(), out);
    return true;
}

bool mpIntFromBase64Url(TextView text, mp_int& out) {
    StringBuffer standard;
    standard.setSecure(true);
    standard.append(text);
    standard.base64UrlToStd();
    return mpIntFromBase64(standard, out);
}

bool mpIntToBase64(const mp_int& value, size_t minBytes, bool dropZero, StringBuffer& out) {
    SecretBytes bytes;
    if (mp_iszero(&value)) return false;
    mpIntToDbPadded(value, std::max(minBytes, mp_ubin_size(&value)), bytes);
    if (dropZero && bytes.getSize() % 2 == 1 && bytes.getSize() >= 3 && bytes.firstByte() == 0) bytes.removeHead(1);
    return out.appendBase64(bytes.getData(), bytes.getSize());
}

bool mpIntToBase64Url(const mp_int& value, StringBuffer& out) {
    return !mp_iszero(&value) && mpIntToBase64UrlPadded(value, mp_ubin_size(&value), out);
}

bool mpIntToBase64UrlPadded(const mp_int& value, size_t count, StringBuffer& out) {
    SecretBytes bytes;
    return mpIntToDbPadded(value, count, bytes) && bytes.encodeDB("base64url", out);
}

// Digits

mp_err mpIntToRadixSb(const mp_int& value, int radix, StringBuffer& out) {
    static constexpr char digits[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz+/";
    if (radix < 2 || radix > 64) return MP_VAL;
    MpInt rest;
    check(mp_abs(&value, rest));
    std::string text;
    do {
        mp_digit digit;
        if (const mp_err error = mp_div_d(rest, mp_digit(radix), rest, &digit); error != MP_OKAY) return error;
        text.push_back(digits[digit]);
    } while (!rest.isZero());
    if (mp_isneg(&value)) text.push_back('-');
    std::reverse(text.begin(), text.end());
    out.append(text);
    wipeMemory(text.data(), text.size());
    return MP_OKAY;
}

void mpIntToHexSb(const mp_int& value, StringBuffer& out) { mpIntToHexSbPadded(value, 1, out); }

void mpIntToHexSbPadded(const mp_int& value, size_t minBytes, StringBuffer& out) {
    SecretBytes bytes;
    mpIntToDbPadded(value, std::max(minBytes, mp_ubin_size(&value)), bytes);
    bytes.toHexSb(out);
}

bool mpIntFromHex(TextView text, mp_int& out) {
    SecretBytes bytes;
    bytes.appendEncoded(text, "hex");
    if (bytes.isEmpty()) return false;
    mpIntFromBytes(bytes.bytes(), out);
    return true;
}

// Random numbers

bool mpIntRandomBytes(size_t count, mp_int& out) {
    SecretBytes bytes;
    if (!appendRandomBytes(count, bytes)) return false;
    mpIntFromBytes(bytes.bytes(), out);
    return true;
}

bool mpIntRandomBits(uint32_t bits, mp_int& out) {
    SecretBytes bytes;
    if (bits == 0 || !appendRandomBytes((bits + 7) / 8, bytes)) return false;
    const int top = 1 << ((bits - 1) % 8);
    bytes.getData()[0] = uint8_t((bytes.getData()[0] & (top - 1)) | top);
    mpIntFromBytes(bytes.bytes(), out);
    return true;
}

bool mpIntRandomBelow(const mp_int& limit, mp_int& out) {
    const int bits = mp_count_bits(&limit);
    if (bits < 2 || mp_isneg(&limit)) return false;
    SecretBytes bytes;
    do {
        bytes.clear();
        if (!appendRandomBytes(size_t(bits + 7) / 8, bytes)) return false;
        bytes.getData()[0] &= uint8_t(0xFF >> (-bits & 7));
        mpIntFromBytes(bytes.bytes(), out);
    } while (mp_iszero(&out) || mp_cmp(&out, &limit) != MP_LT);
    return true;
}

}  // namespace quarvel
