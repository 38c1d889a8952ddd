#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>
#include <vector>

namespace quarvel {

// Finds earlier places in the data that go on like the current one: binary trees of all positions in the dictionary,
// sorted by what follows them, one for each hash of four bytes.
class LzmaMatchFinder {
public:
    struct Match {
        uint32_t length;
        uint32_t distance;  // 1 for the byte before
    };
    static constexpr unsigned longestSearched = 32, steps = 32;

    // Keeps ahead readable bytes behind the current one as long as the data go on.
    LzmaMatchFinder(uint32_t dictionary, size_t ahead);

    // Data arrive: room for more bytes, and how many were put there.
    std::span<uint8_t> room();
    void arrived(size_t count) { m_end += count; }
    bool needsData() const { return m_end - m_at <= m_ahead; }

    // The current byte, with the dictionary before it and available() bytes from it on.
    const uint8_t* current() const { return m_data.data() + m_at; }
    size_t available() const { return m_end - m_at; }

    // Matches at the current byte, each longer than the one before, then moves on by one byte.
    std::span<const Match> next();
    void skip(size_t count);

private:
    enum class Wanted { matches, nothing };
    template <Wanted wanted>
    void insert();
    void rebase();

    static constexpr unsigned hashBits2 = 10, hashBits3 = 16, hashBits4 = 21;

    struct Free {
        void operator()(uint32_t* p) const { std::free(p); }
    };
    using Table = std::unique_ptr<uint32_t[], Free>;
    static Table makeTable(size_t size);

    const uint32_t m_ring;  // positions that the trees hold
    const size_t m_ahead;
    std::vector<uint8_t> m_data;
    size_t m_at = 0, m_end = 0;
    uint32_t m_position;  // of the current byte; more than m_ring above what an empty table entry says
    uint32_t m_slot = 0;  // of the current byte in m_sons
    Table m_hash2, m_hash3, m_hash4, m_sons;
    Match m_matches[longestSearched + 1];
    size_t m_count = 0;
};

}  // namespace quarvel
