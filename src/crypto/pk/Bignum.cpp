#include "crypto/pk/Bignum.h"

#include <algorithm>
#include <bit>

#include "crypto/Secrets.h"
#include "crypto/pk/MpInt.h"

namespace quarvel {

void QuarvelBignum::dropZeroWords() {
    while (m_words.size() > 1 && m_words.back() == 0) m_words.pop_back();
}

bool QuarvelBignum::copyFrom(const QuarvelBignum& other) {
    if (other.m_words.size() > maxWords) return false;
    m_words = other.m_words;
    return true;
}

// Byte forms

bool QuarvelBignum::loadBigEndian(std::span<const uint8_t> bytes) {
    clear();
    if (bytes.empty()) return false;
    m_words.resize((bytes.size() + 3) / 4);
    for (size_t i = 0; i < bytes.size(); ++i) m_words[i / 4] |= uint32_t(bytes[bytes.size() - 1 - i]) << (i % 4 * 8);
    dropZeroWords();
    return true;
}

bool QuarvelBignum::appendBigEndian(DataBuffer& out) const {
    for (size_t i = (bitLength() + 7) / 8; i-- > 0;) out.appendChar(getByte(i));
    return true;
}

bool QuarvelBignum::loadMpi(std::span<const uint8_t> bytes) {
    if (bytes.size() < 2) return false;
    const size_t count = (size_t(bytes[0]) * 256 + bytes[1] + 7) / 8;
    return count > 0 && count <= bytes.size() - 2 && loadBigEndian(bytes.subspan(2, count));
}

bool QuarvelBignum::appendMpi(DataBuffer& out) const {
    return bitLength() <= 0xFFFF && out.appendUint16BE(uint16_t(bitLength())) && appendBigEndian(out);
}

bool QuarvelBignum::appendSshMpintBody(DataBuffer& out) const {
    if (isZero()) return true;
    if (bitLength() % 8 == 0) out.appendChar(0);
    return appendBigEndian(out);
}

bool QuarvelBignum::loadNext20Bytes(const uint8_t*& at, size_t& left) {
    constexpr size_t count = 20;
    loadBigEndian({at, count});
    at += count;
    left -= count;
    return true;
}

// Other numbers

bool QuarvelBignum::fromMpInt(const mp_int& value) {
    SecretBytes bytes;
    return mpIntToDb(value, bytes) && loadBigEndian(bytes.bytes());
}

bool QuarvelBignum::toMpInt(mp_int& out) const {
    SecretBytes bytes;
    appendBigEndian(bytes);
    mpIntFromBytes(bytes.bytes(), out);
    return true;
}

bool QuarvelBignum::setUInt32(uint32_t value) {
    if (value == 0) return false;
    m_words.assign(1, value);
    return true;
}

uint32_t QuarvelBignum::toUInt32() const { return m_words.size() == 1 ? m_words[0] : 0; }

// Bits

uint32_t QuarvelBignum::bitLength() const {
    size_t top = m_words.size();
    while (top > 0 && m_words[top - 1] == 0) --top;
    return top == 0 ? 1 : uint32_t(32 * top) - uint32_t(std::countl_zero(m_words[top - 1]));
}

bool QuarvelBignum::isZero() const {
    return std::all_of(m_words.begin(), m_words.end(), [](uint32_t word) { return word == 0; });
}

uint8_t QuarvelBignum::getByte(size_t index) const {
    return index / 4 < m_words.size() ? uint8_t(m_words[index / 4] >> (index % 4 * 8)) : 0;
}

bool QuarvelBignum::setBit(size_t index, bool on) {
    if (index / 32 >= m_words.size()) return false;
    const uint32_t bit = uint32_t(1) << (index % 32);
    m_words[index / 32] = on ? m_words[index / 32] | bit : m_words[index / 32] & ~bit;
    return true;
}

bool QuarvelBignum::setPowerOfTwo(uint32_t exponent) {
    return allocZero(size_t(exponent) / 32 + 1) && setBit(exponent, true);
}

bool QuarvelBignum::allocZero(size_t wordCount) {
    if (wordCount == 0) return false;
    m_words = Value(wordCount);
    return true;
}

bool QuarvelBignum::shiftRightInto(uint32_t bits, QuarvelBignum& out) const {
    if (bits >= bitLength()) return false;
    Value shifted((bitLength() - bits + 31) / 32);
    const auto wordAt = [&](size_t i) { return i < m_words.size() ? uint64_t(m_words[i]) : 0; };
    for (size_t i = 0; i < shifted.size(); ++i)
        shifted[i] = uint32_t((wordAt(i + bits / 32) | wordAt(i + bits / 32 + 1) << 32) >> (bits % 32));
    out.m_words.swap(shifted);
    return true;
}

bool QuarvelBignum::setAllOnesMask(const QuarvelBignum& other) {
    const uint32_t bits = other.isZero() ? 0 : other.bitLength();
    m_words.assign(bits / 32 + 1, ~uint32_t(0));
    m_words.back() = (uint32_t(1) << (bits % 32)) - 1;
    dropZeroWords();
    return true;
}

int QuarvelBignum::compare(const QuarvelBignum& a, const QuarvelBignum& b) {
    for (size_t i = std::max(a.m_words.size(), b.m_words.size()); i-- > 0;) {
        const uint32_t wordA = i < a.m_words.size() ? a.m_words[i] : 0, wordB = i < b.m_words.size() ? b.m_words[i] : 0;
        if (wordA != wordB) return wordA < wordB ? -1 : 1;
    }
    return 0;
}

}  // namespace quarvel
