/*
 * Finds which of a fixed set of phrases a text has, so that later questions cost little more than
 * reading a bit. An Index, built once on first use, gives each distinct phrase a number and groups
 * the phrases by their first four letters. The FoundPhrases constructor runs find() over the text
 * and keeps one bit per number. The list queries read these bits in the order of the list, while
 * behindMarker() uses them to rule a marker out before it searches the text.
 */
#include <algorithm>
#include <bitset>
#include <cstring>
#include <unordered_map>

#include "core/Ascii.h"
#include "mail/bounce/BounceCheck.h"

namespace quarvel {

namespace {

char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

// A number of -1 means that the index cannot tell: the text is shorter than four letters, or there
// is no condition.
struct Marker {
    std::string condition, text;  // as they must stand there
    int conditionNumber = -1, number = -1;
    bool isBehindCondition = false;
};

// All phrases by their first four letters.
class Index {
public:
    static const Index& get() {
        static const Index* const index = new Index;
        return *index;
    }

    // A window of four letters slides over the text. Each step shifts one byte in, and the oldest
    // falls out of the 32 bits; three letters are loaded beforehand so that the first step
    // completes a window.
    std::vector<bool> find(const std::string& text) const {
        std::vector<bool> found(m_phrases.size());
        if (text.size() < 4) return found;
        uint32_t begin = 0;
        for (size_t i = 0; i < 3; ++i) begin = begin << 8 | uint8_t(lower(text[i]));
        for (size_t at = 0; at + 4 <= text.size(); ++at) {
            begin = begin << 8 | uint8_t(lower(text[at + 3]));
            // A clear bit proves that no phrase begins like this. A set bit may belong to another
            // beginning with the same hash, so the map decides.
            if (!m_begins[hash(begin)]) continue;
            const auto bucket = m_buckets.find(begin);
            if (bucket == m_buckets.end()) continue;
            for (const int number : bucket->second) {
                const std::string& phrase = m_phrases[size_t(number)];
                if (found[size_t(number)] || phrase.size() > text.size() - at) continue;
                found[size_t(number)] = std::equal(phrase.begin(), phrase.end(), text.begin() + ptrdiff_t(at),
                                                   [](char a, char b) { return a == lower(b); });
            }
        }
        return found;
    }

    // Entry i is the number of phrase i in the same list, which lets first() return the original
    // spelling. These phrases need at least four letters, as first() and firstExact() use the
    // number without testing for -1.
    std::vector<int> lists[size_t(BounceList::recipientMarkers)];
    std::vector<Marker> markers;

private:
    Index() {
        // Patterns are matched as wholes, elsewhere.
        for (size_t list = 0; list < size_t(BounceList::senderPatterns); ++list)
            for (const char* phrase : bouncePhrases(BounceList(list))) lists[list].push_back(add(phrase));
        for (const std::string_view entry : bouncePhrases(BounceList::recipientMarkers)) {
            Marker marker;
            marker.isBehindCondition = entry.starts_with("[[");
            // For "[[to]x" start is 2 and end is 4, which gives the condition "to" and the text
            // "x".
            const size_t start = entry.starts_with('[') ? (marker.isBehindCondition ? 2 : 1) : 0;
            const size_t end = start ? entry.find(']') : entry.npos;
            if (end != entry.npos) {
                marker.condition = entry.substr(start, end - start);
                marker.conditionNumber = add(marker.condition);
            }
            marker.text = entry.substr(end == entry.npos ? start : end + 1);
            marker.number = add(marker.text);
            markers.push_back(std::move(marker));
        }
    }

    int add(std::string_view phrase) {
        std::string text = inSmallLetters(phrase);
        // A phrase that is in several lists shares one number, which is its position in m_phrases.
        const auto [known, isNew] = m_numbers.try_emplace(text, int(m_phrases.size()));
        if (!isNew) return known->second;
        if (text.size() < 4) {  // too short for the index
            m_numbers.erase(known);
            return -1;
        }
        uint32_t begin = 0;
        for (size_t i = 0; i < 4; ++i) begin = begin << 8 | uint8_t(text[i]);
        m_begins[hash(begin)] = true;
        m_buckets[begin].push_back(int(m_phrases.size()));
        m_phrases.push_back(std::move(text));
        return int(m_phrases.size()) - 1;
    }
    static size_t hash(uint32_t begin) { return begin * 2654435761u >> 16; }

    std::vector<std::string> m_phrases;
    std::unordered_map<std::string, int> m_numbers;
    std::bitset<65536> m_begins;
    std::unordered_map<uint32_t, std::vector<int>> m_buckets;
};

}  // namespace

// m_text has to be declared before m_has, because find() reads it here.
FoundPhrases::FoundPhrases(std::string text) : m_text(std::move(text)), m_has(Index::get().find(m_text)) {}

const char* FoundPhrases::first(BounceList list) const {
    const auto& numbers = Index::get().lists[size_t(list)];
    for (size_t i = 0; i < numbers.size(); ++i)
        if (m_has[size_t(numbers[i])]) return bouncePhrases(list)[i];
    return nullptr;
}

const char* FoundPhrases::firstExact(BounceList list) const {
    const auto& numbers = Index::get().lists[size_t(list)];
    for (size_t i = 0; i < numbers.size(); ++i)
        if (m_has[size_t(numbers[i])] && m_text.find(bouncePhrases(list)[i]) != m_text.npos)
            return bouncePhrases(list)[i];
    return nullptr;
}

size_t FoundPhrases::numMarkers() { return Index::get().markers.size(); }

std::optional<size_t> FoundPhrases::behindMarker(size_t index) const {
    const Marker& marker = Index::get().markers[index];
    const auto mayHave = [&](int number) { return number < 0 || m_has[size_t(number)]; };
    if (!mayHave(marker.number) || !mayHave(marker.conditionNumber)) return {};
    size_t start = 0;
    if (!marker.condition.empty()) {
        const size_t condition = m_text.find(marker.condition);
        if (condition == m_text.npos) return {};
        if (marker.isBehindCondition) start = condition + marker.condition.size();
    }
    // The exact spelling must occur somewhere, yet the place returned is behind the first
    // occurrence in any case. For the marker "To:" and the text "to: a To: b" that is 3.
    if (m_text.find(marker.text) == m_text.npos) return {};
    // The first one may have other letters.
    const auto found = std::search(m_text.begin() + ptrdiff_t(start), m_text.end(), marker.text.begin(),
                                   marker.text.end(), [](char a, char b) { return lower(a) == lower(b); });
    if (found == m_text.end()) return {};
    return size_t(found - m_text.begin()) + marker.text.size();
}

}  // namespace quarvel
