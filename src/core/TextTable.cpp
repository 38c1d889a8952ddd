#include "core/TextTable.h"

#include <algorithm>
#include <bit>
#include <new>
#include <random>

#include "core/Memory.h"
#include "core/TextHash.h"

namespace quarvel {

namespace {

struct HashKey {
    uint64_t low, high;
    HashKey() {
        std::random_device random;
        auto word = [&] { return uint64_t(random()) << 32 | random(); };
        low = word();
        high = word();
    }
};

// SipHash with one round for a word and three at the end.
uint32_t hashOf(std::string_view text) {
    static const HashKey key;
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
    return uint32_t(a ^ b ^ c ^ d);
}

uint32_t simpleHash(std::string_view text) {
    uint32_t hash = 5381;
    for (char c : text) hash = hash * 33 + uint32_t(int8_t(c));
    return hash;
}

}  // namespace

size_t TextHash::operator()(std::string_view text) const { return hashOf(text); }

// The slot that holds the text, or the empty one where it belongs.
size_t TextTable::slotOf(std::string_view text, uint32_t hash) const {
    const size_t mask = m_slots.size() - 1;
    for (size_t i = hash & mask;; i = (i + 1) & mask) {
        const Slot& slot = m_slots[i];
        if (!slot.place || (slot.hash == hash && m_texts[slot.place - 1].text == text)) return i;
    }
}

size_t TextTable::find(std::string_view text) const {
    if (m_slots.empty()) return none;
    return size_t(m_slots[slotOf(text, hashOf(text))].place) - 1;
}

std::pair<size_t, bool> TextTable::insert(std::string_view text) {
    if ((getCount() + 1) * 4 > m_slots.size() * 3) grow();
    const uint32_t hash = hashOf(text);
    const size_t at = slotOf(text, hash);
    if (m_slots[at].place) return {m_slots[at].place - 1, false};
    size_t place = m_texts.size();
    if (m_free.empty()) {
        if (place >= UINT32_MAX) throw std::bad_alloc();
        m_texts.push_back({std::string(text), ++m_newest});
    } else {
        place = m_free.back();
        m_texts[place] = {std::string(text), ++m_newest};
        m_free.pop_back();
    }
    m_slots[at] = {hash, uint32_t(place + 1)};
    return {place, true};
}

size_t TextTable::remove(std::string_view text) {
    if (m_slots.empty()) return none;
    const size_t mask = m_slots.size() - 1;
    size_t hole = slotOf(text, hashOf(text));
    if (!m_slots[hole].place) return none;
    const uint32_t place = m_slots[hole].place - 1;
    m_free.push_back(place);
    m_texts[place] = {};
    // Later texts move up where the hole would cut them off from their own slot.
    for (size_t i = (hole + 1) & mask; m_slots[i].place; i = (i + 1) & mask) {
        size_t home = m_slots[i].hash & mask;
        if (((i - home) & mask) < ((i - hole) & mask)) continue;
        m_slots[hole] = m_slots[i];
        hole = i;
    }
    m_slots[hole] = {};
    return place;
}

void TextTable::clear() {
    m_texts.clear();
    m_free.clear();
    m_slots.clear();
}

void TextTable::grow() {
    std::vector<Slot> old(std::max<size_t>(m_slots.size() * 2, 16));
    old.swap(m_slots);
    const size_t mask = m_slots.size() - 1;
    for (const Slot& slot : old) {
        if (!slot.place) continue;
        size_t i = slot.hash & mask;
        while (m_slots[i].place) i = (i + 1) & mask;
        m_slots[i] = slot;
    }
}

std::vector<size_t> TextTable::placesByBucket(uint32_t buckets) const {
    struct Key {
        uint32_t bucket;
        uint64_t age;
        size_t place;
    };
    std::vector<Key> keys;
    keys.reserve(getCount());
    for (size_t i = 0; i < m_texts.size(); ++i)
        if (m_texts[i].age) keys.push_back({simpleHash(m_texts[i].text) % buckets, m_texts[i].age, i});
    std::ranges::sort(
        keys, [](const Key& a, const Key& b) { return a.bucket != b.bucket ? a.bucket < b.bucket : a.age > b.age; });
    std::vector<size_t> places;
    places.reserve(keys.size());
    for (const Key& key : keys) places.push_back(key.place);
    return places;
}

}  // namespace quarvel
