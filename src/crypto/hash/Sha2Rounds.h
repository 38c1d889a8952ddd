#pragma once

#include "core/Memory.h"
#include "crypto/hash/Sha2Constants.h"

namespace quarvel {

// The turns of SHA-256 and SHA-512, whose rounds are the same but for the width of their words.
template <class Word>
struct Sha2Turns;
template <>
struct Sha2Turns<uint32_t> {
    static constexpr int rounds = 64, a[3] = {2, 13, 22}, e[3] = {6, 11, 25}, early[3] = {7, 18, 3},
                         late[3] = {17, 19, 10};
};
template <>
struct Sha2Turns<uint64_t> {
    static constexpr int rounds = 80, a[3] = {28, 34, 39}, e[3] = {14, 18, 41}, early[3] = {1, 8, 7},
                         late[3] = {19, 61, 6};
};

// All that follows is inlined into functions for one kind of processor or another. A word of the schedule may also be
// a vector that holds the words of several messages.

template <class Word, class Words>
[[gnu::always_inline]] inline void addTurned(Words& sum, const Words& x, const int (&turns)[3]) {
    constexpr int bits = 8 * sizeof(Word);
    sum +=
        ((x >> turns[0]) | (x << (bits - turns[0]))) ^ ((x >> turns[1]) | (x << (bits - turns[1]))) ^ (x >> turns[2]);
}

// Turns word i of the last sixteen into the one that follows them.
template <class Word, class Words>
[[gnu::always_inline]] inline void extendSha2(Words (&w)[16], int i) {
    w[i] += w[(i + 9) & 15];
    addTurned<Word>(w[i], w[(i + 1) & 15], Sha2Turns<Word>::early);
    addTurned<Word>(w[i], w[(i + 14) & 15], Sha2Turns<Word>::late);
}

// A round: the values stay in their places and change their names instead. The word has the round's constant in it.
template <class Word>
[[gnu::always_inline]] inline void sha2Round(Word (&v)[8], int i, Word word) {
    using Turns = Sha2Turns<Word>;
    const Word a = v[-i & 7], b = v[(1 - i) & 7], c = v[(2 - i) & 7], e = v[(4 - i) & 7], f = v[(5 - i) & 7],
               g = v[(6 - i) & 7];
    Word &d = v[(3 - i) & 7], &h = v[(7 - i) & 7];
    const Word sum = h + word, chosen = g ^ (e & (f ^ g)),
               turned = std::rotr(e, Turns::e[0]) ^ std::rotr(e, Turns::e[1]) ^ std::rotr(e, Turns::e[2]);
    // The next round waits for this, so all that is known early is added first.
    d = (d + sum + chosen) + turned;
    h = sum + chosen + turned + (b & c) + (a & (b ^ c)) +
        (std::rotr(a, Turns::a[0]) ^ std::rotr(a, Turns::a[1]) ^ std::rotr(a, Turns::a[2]));
}

template <class Word>
[[gnu::always_inline]] inline void sha2Blocks(Word* state, const uint8_t* blocks, size_t count) {
    constexpr size_t size = sizeof(Word);
    Word v[8], w[16];
    for (int i = 0; i < 8; ++i) v[i] = state[i];
    for (; count; --count, blocks += 16 * size) {
        for (int i = 0; i < 16; ++i) w[i] = readUInt<Word, std::endian::big>(blocks + size * i);
        for (int group = 0; group < Sha2Turns<Word>::rounds; group += 16) {
#pragma GCC unroll 16
            for (int i = 0; i < 16; ++i) {
                if (group) extendSha2<Word>(w, i);
                sha2Round<Word>(v, i, w[i] + Word(sha512Constants[group + i] >> (64 - 8 * size)));
            }
        }
        for (int i = 0; i < 8; ++i) state[i] = v[i] += state[i];
    }
}

}  // namespace quarvel
