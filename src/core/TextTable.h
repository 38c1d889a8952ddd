#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace quarvel {

// A set of texts, compared byte for byte, that gives each its place: a small number that stays the text's own
// until it is removed, and is then given to another. What belongs to a text is kept beside at that place.
//
// Its hashes differ from process to process, so that texts from outside cannot be chosen to collide.
class TextTable {
public:
    static constexpr size_t none = SIZE_MAX;

    size_t find(std::string_view text) const;  // none when absent
    // The text's place, and whether it is new.
    std::pair<size_t, bool> insert(std::string_view text);
    // The place that the text had.
    size_t remove(std::string_view text);
    void clear();

    size_t getCount() const { return m_texts.size() - m_free.size(); }
    size_t getPlaces() const { return m_texts.size(); }
    std::string_view textAt(size_t place) const { return m_texts[place].text; }
    // All places, sorted by a fixed and simple hash modulo the buckets, and the newest first in each bucket.
    std::vector<size_t> placesByBucket(uint32_t buckets) const;

private:
    struct Text {
        std::string text;
        uint64_t age = 0;  // 0: removed
    };
    struct Slot {
        uint32_t hash = 0;
        uint32_t place = 0;  // counted from 1; 0 is an empty slot
    };
    size_t slotOf(std::string_view text, uint32_t hash) const;
    void grow();

    std::vector<Text> m_texts;
    std::vector<uint32_t> m_free;
    std::vector<Slot> m_slots;  // a power of two of them; each text is at its hash or the next free slot after
    uint64_t m_newest = 0;
};

}  // namespace quarvel
