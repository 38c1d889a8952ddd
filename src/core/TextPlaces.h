#pragma once

#include <algorithm>
#include <vector>

#include "core/Unicode.h"

namespace quarvel {

// Finds characters by number in a UTF-8 text, numbered as JavaScript does (in UTF-16 units), without decoding it from
// its start each time: it remembers a place every few thousand bytes. Who changes the text says from where on.
class TextPlaces {
public:
    size_t lengthOf(std::string_view text) const {
        reach(text, std::string_view::npos);
        return m_places.back().unit;
    }
    // The offset of a unit. That of the second half of a pair is behind the character.
    size_t offsetOf(std::string_view text, size_t unit) const {
        reach(text, unit);
        if (unit >= m_places.back().unit) return text.size();
        auto after = std::upper_bound(m_places.begin(), m_places.end(), unit,
                                      [](size_t wanted, const Place& place) { return wanted < place.unit; });
        const Place from = after[-1];
        const size_t bytes = after->offset - from.offset;
        if (after->unit - from.unit == bytes) return from.offset + (unit - from.unit);  // ASCII
        return from.offset + utf8OffsetOfUnit(text.substr(from.offset, bytes), unit - from.unit);
    }
    // Whole characters will be taken out of the text: what is known of those behind them stays known.
    void removing(std::string_view text, size_t from, size_t to) {
        const size_t units = countUtf16Units(text.substr(from, to - from));
        std::erase_if(m_places, [&](const Place& place) { return place.offset > from && place.offset <= to; });
        for (Place& place : m_places)
            if (place.offset > to) place = {place.unit - units, place.offset - (to - from)};
    }
    void changedFrom(size_t offset) {
        while (!m_places.empty() && m_places.back().offset > offset) m_places.pop_back();
    }

private:
    static constexpr size_t step = 4096;
    struct Place {
        size_t unit = 0, offset = 0;
    };

    // Knows places up to behind the unit, or to the text's end.
    void reach(std::string_view text, size_t unit) const {
        auto isContinuation = [&](size_t offset) { return (uint8_t(text[offset]) & 0xC0) == 0x80; };
        if (m_places.empty()) m_places.push_back({});
        while (m_places.back().offset < text.size() && m_places.back().unit <= unit) {
            const Place from = m_places.back();
            size_t to = std::min(from.offset + step, text.size());
            while (to < text.size() && isContinuation(to)) ++to;  // any other byte begins a character
            m_places.push_back({from.unit + countUtf16Units(text.substr(from.offset, to - from.offset)), to});
        }
    }

    mutable std::vector<Place> m_places;
};

}  // namespace quarvel
