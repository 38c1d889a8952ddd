// The ChaCha20 code, for vectors of the width that the including file has. It is compiled once for each, with the
// processor's instructions that make that width fast (ROW_TARGET).
//
// Included after all other headers, inside an anonymous namespace.

// A vector holds one word of the state, for as many blocks as it has lanes.
constexpr size_t lanes = sizeof(Row) / 4, batch = 64 * lanes;

template <int bits>
ROW_TARGET inline __attribute__((always_inline)) void rotate(Row& x) {
    x = x << bits | x >> (32 - bits);
}

ROW_TARGET inline __attribute__((always_inline)) void quarterRound(Row& a, Row& b, Row& c, Row& d) {
    (a += b, d ^= a, rotate<16>(d));
    (c += d, b ^= c, rotate<12>(b));
    (a += b, d ^= a, rotate<8>(d));
    (c += d, b ^= c, rotate<7>(b));
}

// Exchanges the squares of this size that lie beside the diagonal of two vectors.
template <size_t size, size_t... i>
ROW_TARGET inline __attribute__((always_inline)) void exchange(Row& a, Row& b, std::index_sequence<i...>) {
    const Row first = __builtin_shufflevector(a, b, (i & size ? lanes + i - size : i)...);
    b = __builtin_shufflevector(a, b, (i & size ? lanes + i : i + size)...);
    a = first;
}

// Turns squares of words and blocks round, so that a vector holds words of one block.
template <size_t size = 1>
ROW_TARGET inline __attribute__((always_inline)) void transpose(Row* x) {
    if constexpr (size < lanes) {
#pragma GCC unroll 16
        for (size_t i = 0; i < 16; ++i)
            if (!(i & size)) exchange<size>(x[i], x[i + size], std::make_index_sequence<lanes>());
        transpose<2 * size>(x);
    }
}

ROW_TARGET void chachaXor(uint32_t* state, const uint8_t* in, uint8_t* out, size_t size) {
    uint8_t rest[batch];
    while (size) {
        const size_t now = size < batch ? size : batch;
        const uint8_t* from = in;
        uint8_t* to = out;
        if (now < batch) {
            std::memcpy(rest, in, now);
            from = to = rest;
        }

        Row x[16], counters[2];
        for (size_t i = 0; i < lanes; ++i) {
            const uint64_t counter = (uint64_t(state[13]) << 32 | state[12]) + i;
            counters[0][i] = uint32_t(counter);
            counters[1][i] = uint32_t(counter >> 32);
        }
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) x[i] = Row{} + state[i];
        x[12] = counters[0];
        x[13] = counters[1];
        for (int twoRounds = 0; twoRounds < 10; ++twoRounds) {
#pragma GCC unroll 4
            for (int i = 0; i < 4; ++i) quarterRound(x[i], x[4 + i], x[8 + i], x[12 + i]);
#pragma GCC unroll 4
            for (int i = 0; i < 4; ++i) quarterRound(x[i], x[4 + (i + 1) % 4], x[8 + (i + 2) % 4], x[12 + (i + 3) % 4]);
        }
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) x[i] += i == 12 || i == 13 ? counters[i - 12] : Row{} + state[i];
        transpose(x);
#pragma GCC unroll 16
        for (size_t i = 0; i < 16; ++i) {
            const size_t at = 64 * (i % lanes) + 4 * lanes * (i / lanes);
            Row data;
            std::memcpy(&data, from + at, sizeof data);
            data ^= x[i];
            std::memcpy(to + at, &data, sizeof data);
        }

        if (now < batch) {
            std::memcpy(out, rest, now);
            wipeMemory(rest, sizeof rest);
        }
        in += now;
        out += now;
        size -= now;
        const size_t used = (now + 63) / 64;
        if ((state[12] += uint32_t(used)) < used) ++state[13];
    }
}
