/*
 * Searches a sliding window of data for earlier strings that begin like the one at the current
 * byte. The caller fills the span from room(), reports the count to arrived(), then takes
 * positions one by one with next() or skip(); both go through insert(), which searches the tables
 * and updates them in one walk. Table entries are growing position numbers, and one that lies
 * m_ring or more back counts as empty, so nothing has to be deleted as the dictionary moves on.
 */
#include "compress/LzmaMatchFinder.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace quarvel {

namespace {

constexpr size_t roomStep = 1 << 20;

// The top bits of the product are the hash, so hash(1, 10) is 632. Clashes do no harm, because
// insert() compares the bytes themselves.
uint32_t hash(uint32_t bytes, unsigned bits) { return (bytes * 0x9E3779B1u) >> (32 - bits); }

}  // namespace

// The system gives zeroed pages when they are first touched, so short data cost little memory.
auto LzmaMatchFinder::makeTable(size_t size) -> Table {
    Table table(static_cast<uint32_t*>(std::calloc(size, sizeof(uint32_t))));
    // calloc reports failure by null, not by an exception. Tables made before this one are freed
    // by their own deleters.
    if (!table) throw std::bad_alloc();
    return table;
}

// Positions start at m_ring so that an empty entry looks too far away: with a dictionary of 4,
// m_ring is 5 and 5 - 0 = 5 is refused, while distances 1 to 4 pass.
LzmaMatchFinder::LzmaMatchFinder(uint32_t dictionary, size_t ahead)
    : m_ring(dictionary + 1),
      m_ahead(ahead),
      m_position(m_ring),
      m_hash2(makeTable(size_t(1) << hashBits2)),
      m_hash3(makeTable(size_t(1) << hashBits3)),
      m_hash4(makeTable(size_t(1) << hashBits4)),
      m_sons(makeTable(size_t(2) * m_ring)) {}

std::span<uint8_t> LzmaMatchFinder::room() {
    // Moves the dictionary to the front when it has travelled its own length, so each byte moves once at most. The
    // byte that is coded next may be the one before the current.
    const size_t kept = size_t(m_ring) + 1;
    if (m_at >= 2 * kept) {
        const size_t dropped = m_at - kept;
        // The tables hold positions, not addresses, so they stay right when bytes move. Pointers
        // taken from current() do not.
        std::memmove(m_data.data(), m_data.data() + dropped, m_end - dropped);
        m_at -= dropped;
        m_end -= dropped;
    }
    if (m_data.size() < m_end + roomStep) m_data.resize(std::max(m_end + roomStep, m_data.size() * 3 / 2));
    return {m_data.data() + m_end, roomStep};
}

// Makes all positions smaller before they overflow.
void LzmaMatchFinder::rebase() {
    // Live entries and m_position fall by the same amount, so distances stay as they were. Entries
    // not above less were out of reach already and become empty.
    const uint32_t less = m_position - m_ring;
    auto lower = [less](const Table& table, size_t size) {
        for (size_t i = 0; i < size; ++i) table[i] = table[i] > less ? table[i] - less : 0;
    };
    lower(m_hash2, size_t(1) << hashBits2);
    lower(m_hash3, size_t(1) << hashBits3);
    lower(m_hash4, size_t(1) << hashBits4);
    lower(m_sons, size_t(2) * m_ring);
    m_position = m_ring;
}

// Puts the current position into its tree, at the root, and splits the tree on the way down.
template <LzmaMatchFinder::Wanted wanted>
void LzmaMatchFinder::insert() {
    const uint8_t* const here = current();
    const uint32_t limit = uint32_t(std::min<size_t>(available(), longestSearched));
    m_count = 0;
    if (limit >= 4) {
        uint32_t bytes;
        std::memcpy(&bytes, here, 4);
        uint32_t& last2 = m_hash2[hash(bytes & 0xFFFF, hashBits2)];
        uint32_t& last3 = m_hash3[hash(bytes & 0xFFFFFF, hashBits3)];
        uint32_t& last4 = m_hash4[hash(bytes, hashBits4)];
        uint32_t longest = 1;
        auto found = [&](uint32_t length, uint32_t distance) {
            longest = length;
            m_matches[m_count++] = {length, distance};
        };

        if (wanted == Wanted::matches) {
            for (uint32_t earlier : {last2, last3}) {
                const uint32_t distance = m_position - earlier;
                if (distance >= m_ring || (m_count && m_matches[m_count - 1].distance == distance)) continue;
                uint32_t length = 0;
                while (length < limit && here[length] == (here - distance)[length]) ++length;
                if (length > longest) found(length, distance);
            }
        }
        // Must be read before the entries are overwritten, or the position would find itself at
        // distance 0.
        uint32_t node = last4;
        last2 = last3 = last4 = m_position;

        uint32_t *larger = &m_sons[2 * m_slot + 1], *smaller = &m_sons[2 * m_slot];
        uint32_t largerLength = 0, smallerLength = 0;
        for (unsigned left = steps;; --left) {
            const uint32_t distance = m_position - node;
            // Giving up after 32 nodes drops the rest of the tree, which bounds the time and can
            // only lose matches.
            if (left == 0 || distance >= m_ring) {
                *larger = *smaller = 0;
                break;
            }
            // The ring wraps: with m_ring 5, slot 1 and distance 3 the node is in slot 1 - 3 + 5 =
            // 3.
            uint32_t* const sons = &m_sons[2 * size_t(m_slot - distance + (distance > m_slot ? m_ring : 0))];
            const uint8_t* const there = here - distance;
            // The remaining nodes sort between the last smaller and the last larger one, so they
            // share at least the lesser of the two lengths with the current bytes.
            uint32_t length = std::min(largerLength, smallerLength);
            while (length < limit && there[length] == here[length]) ++length;
            if (wanted == Wanted::matches && length > longest) found(length, distance);
            if (length == limit) {  // equal as far as it matters: the new node takes its place
                *smaller = sons[0];
                *larger = sons[1];
                break;
            }
            // This node and its smaller sons sort before the new one; only its larger sons are
            // undecided, so the walk goes on there.
            if (there[length] < here[length]) {
                *smaller = node;
                smaller = &sons[1];
                node = *smaller;
                smallerLength = length;
            } else {
                *larger = node;
                larger = &sons[0];
                node = *larger;
                largerLength = length;
            }
        }
    } else {
        // Too few bytes to hash: the position enters no tree, and even a match of two or three
        // bytes goes unreported.
        m_sons[2 * m_slot] = m_sons[2 * m_slot + 1] = 0;
    }
    ++m_at;
    if (++m_slot == m_ring) m_slot = 0;
    if (++m_position == ~0u) rebase();
}

auto LzmaMatchFinder::next() -> std::span<const Match> {
    // The span points into m_matches, so it holds only until the next call of next() or skip().
    insert<Wanted::matches>();
    return {m_matches, m_count};
}

void LzmaMatchFinder::skip(size_t count) {
    for (; count > 0; --count) insert<Wanted::nothing>();
}

}  // namespace quarvel
