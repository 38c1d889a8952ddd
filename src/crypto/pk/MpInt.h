#pragma once

#include <tommath.h>

#include <span>

#include "core/TextView.h"

namespace quarvel {

class DataBuffer;
class StringBuffer;

// A number of libtommath that owns its digits and wipes them. It goes wherever an mp_int or a pointer to one is
// asked for. Memory that cannot be had throws std::bad_alloc; what the library's functions return is the caller's
// to look at: an error fails the operation.
//
// Such numbers are for records, formats and the search for primes. Their arithmetic takes a time that depends on
// their values: what computes with a secret uses Montgomery.h.
class MpInt {
public:
    MpInt();
    explicit MpInt(uint32_t value);
    explicit MpInt(const mp_int& value);
    MpInt(const MpInt& other);
    MpInt(MpInt&& other);
    ~MpInt();
    MpInt& operator=(const MpInt& other);
    MpInt& operator=(MpInt&& other) { return (mp_exch(&m_value, &other.m_value), *this); }

    mp_int& get() { return m_value; }
    const mp_int& get() const { return m_value; }
    operator mp_int&() { return m_value; }
    operator const mp_int&() const { return m_value; }
    operator mp_int*() { return &m_value; }
    operator const mp_int*() const { return &m_value; }
    explicit operator bool() const = delete;  // ask isZero

    bool isZero() const { return m_value.used == 0; }
    int bitCount() const { return mp_count_bits(&m_value); }
    size_t byteCount() const { return mp_ubin_size(&m_value); }
    void clear() { mp_zero(&m_value); }
    // Room for so many bits. A number that grows leaves its old digits in memory, so a secret gets its room first.
    void reserve(int bits);

private:
    mp_int m_value;
};

// Big numbers and the forms in which they travel. The byte form is the magnitude, big-endian, without leading zero
// bytes; zero has none. Output is appended.

// Never fails; no bytes are zero.
void mpIntFromBytes(std::span<const uint8_t> bigEndian, mp_int& out);
bool mpIntToDb(const mp_int& value, DataBuffer& out);
// As long as asked, with zero bytes in front; false, and nothing appended, for a longer number.
bool mpIntToDbPadded(const mp_int& value, size_t count, DataBuffer& out);
// With a zero byte in front of a set top bit, as DER and SSH write positive numbers.
bool mpIntToPositiveDb(const mp_int& value, DataBuffer& out);

// Text that gives no bytes is refused and changes nothing.
bool mpIntFromBase64(TextView text, mp_int& out);
bool mpIntFromBase64Url(TextView text, mp_int& out);
// On one line, filled up with zero bytes to a minimum; dropZero leaves out one zero byte that makes the count odd.
// Zero has no such form: false.
bool mpIntToBase64(const mp_int& value, size_t minBytes, bool dropZero, StringBuffer& out);
bool mpIntToBase64Url(const mp_int& value, StringBuffer& out);
// As JWK wants the numbers of curves: exactly so many bytes.
bool mpIntToBase64UrlPadded(const mp_int& value, size_t count, StringBuffer& out);

// Radix 2 to 64, else MP_VAL; hexadecimal digits are upper case.
mp_err mpIntToRadixSb(const mp_int& value, int radix, StringBuffer& out);
// An even count of digits.
void mpIntToHexSb(const mp_int& value, StringBuffer& out);
void mpIntToHexSbPadded(const mp_int& value, size_t minBytes, StringBuffer& out);
bool mpIntFromHex(TextView text, mp_int& out);

// A number of so many random bytes.
bool mpIntRandomBytes(size_t count, mp_int& out);
// One that has exactly so many bits, at least 1.
bool mpIntRandomBits(uint32_t bits, mp_int& out);
// A random number from 1 to limit - 1, each as likely as any other: keys and nonces. False without random bytes,
// and for a limit below 2.
bool mpIntRandomBelow(const mp_int& limit, mp_int& out);

}  // namespace quarvel
