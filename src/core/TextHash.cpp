#include "core/TextHash.h"

#include <bit>
#include <random>

#include "core/Memory.h"

namespace quarvel {

namespace {

struct Key {
    uint64_t low, high;
    Key() {
        std::random_device random;
        auto word = [&] { return uint64_t(random()) << 32 | random(); };
        low = word();
        high = word();
    }
};

}  // namespace

// SipHash with one round for a word and three at the end.
size_t TextHash::operator()(std::string_view text) const {
    static const Key key;
    uint64_t a = key.low ^ 0x736f6d6570736575, b = key.high ^ 0x646f72616e646f6d;
    uint64_t c = key.low ^ 0x6c7967656e657261, d = key.high ^ 0x7465646279746573;
    auto round = [&] {
        a += b, b = std::rotl(b, 13) ^ a, a = std::rotl(a, 32);
        c += d, d = std::rotl(d, 16) ^ c;
        a += d, d = std::rotl(d, 21) ^ a;
        c += b, b = std::rotl(b, 17) ^ c, c = std::rotl(c, 32);
    };
    auto mix = [&](uint64_t word) {
        d ^= word;
        round();
        a ^= word;
    };
    size_t i = 0;
    for (; i + 8 <= text.size(); i += 8) mix(readUInt64(true, text.data() + i));
    uint64_t last = uint64_t(text.size()) << 56;
    for (size_t shift = 0; i < text.size(); ++i, shift += 8) last |= uint64_t(uint8_t(text[i])) << shift;
    mix(last);
    c ^= 0xFF;
    for (int i = 0; i < 3; ++i) round();
    return a ^ b ^ c ^ d;
}

uint32_t orderHash(std::string_view text) {
    uint32_t hash = 5381;
    for (char c : text) hash = hash * 33 + uint32_t(int8_t(c));
    return hash;
}

}  // namespace quarvel
