#include "crypto/pk/Words.h"

#include <algorithm>
#include <new>

#include "core/DataBuffer.h"

namespace quarvel {

Words wordsFromBytes(std::span<const uint8_t> bigEndian, size_t count) {
    Words words(count);
    const size_t used = std::min(bigEndian.size(), count * 8);
    for (size_t i = 0; i < used; ++i) words[i / 8] |= uint64_t(bigEndian[bigEndian.size() - 1 - i]) << (i % 8 * 8);
    return words;
}

void wordsToBytes(std::span<const uint64_t> words, size_t byteCount, DataBuffer& out) {
    uint8_t* at = out.getAppendPtr(byteCount);
    for (size_t i = 0; i < byteCount; ++i)
        at[byteCount - 1 - i] = i / 8 < words.size() ? uint8_t(words[i / 8] >> (i % 8 * 8)) : 0;
    out.addToSize(byteCount);
}

// libtommath's digits have fewer bits than a word.

Words wordsFromMpInt(const mp_int& value, size_t count) {
    Words words(count);
    for (size_t i = 0; i < size_t(value.used); ++i) {
        const size_t word = i * MP_DIGIT_BIT / 64, shift = i * MP_DIGIT_BIT % 64;
        if (word < count) words[word] |= value.dp[i] << shift;
        if (shift + MP_DIGIT_BIT > 64 && word + 1 < count) words[word + 1] |= value.dp[i] >> (64 - shift);
    }
    return words;
}

void wordsToMpInt(std::span<const uint64_t> words, mp_int& out) {
    mp_zero(&out);
    const size_t digits = (words.size() * 64 + MP_DIGIT_BIT - 1) / MP_DIGIT_BIT;
    if (mp_grow(&out, int(digits)) != MP_OKAY) throw std::bad_alloc();
    for (size_t i = 0; i < digits; ++i) {
        const size_t word = i * MP_DIGIT_BIT / 64, shift = i * MP_DIGIT_BIT % 64;
        uint64_t digit = words[word] >> shift;
        if (shift + MP_DIGIT_BIT > 64 && word + 1 < words.size()) digit |= words[word + 1] << (64 - shift);
        out.dp[i] = digit & MP_MASK;
        if (out.dp[i]) out.used = int(i) + 1;
    }
}

}  // namespace quarvel
