#include "core/TextSort.h"

#include <algorithm>
#include <cstdint>

#include "core/Ascii.h"

namespace quarvel {

std::vector<size_t> sortedOrder(const std::vector<std::string_view>& texts, bool ascending, bool caseSensitive) {
    auto fold = [=](char c) { return caseSensitive ? uint8_t(c) : asciiLower(uint8_t(c)); };

    // Most comparisons are settled by eight bytes that lie in the array itself, taken from where texts begin to
    // differ: file names and addresses often share a long start.
    size_t shared = texts.empty() ? 0 : texts[0].size();
    for (std::string_view text : texts) {
        shared = std::min(shared, text.size());
        size_t same = 0;
        while (same < shared && fold(text[same]) == fold(texts[0][same])) ++same;
        shared = same;
    }
    struct Key {
        uint64_t start;
        size_t index;
    };
    std::vector<Key> keys(texts.size());
    for (size_t i = 0; i < texts.size(); ++i) {
        uint64_t start = 0;
        for (size_t j = 0; j < 8; ++j)
            start = start << 8 | (shared + j < texts[i].size() ? fold(texts[i][shared + j]) : 0);
        keys[i] = {start, i};
    }
    std::stable_sort(keys.begin(), keys.end(), [&](const Key& one, const Key& other) {
        const Key &a = ascending ? one : other, &b = ascending ? other : one;
        if (a.start != b.start) return a.start < b.start;
        std::string_view first = texts[a.index].substr(shared), second = texts[b.index].substr(shared);
        return caseSensitive ? first < second : compareIgnoringCase(first, second) < 0;
    });
    std::vector<size_t> order(texts.size());
    std::ranges::transform(keys, order.begin(), &Key::index);
    return order;
}

}  // namespace quarvel
