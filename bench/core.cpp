// The containers beside the standard library's: what each costs, and how the cost grows with the data.

#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdio>
#include <random>
#include <string>
#include <unordered_map>

#include "MustHold.h"
#include "core/DataBuffer.h"
#include "core/HashMap.h"
#include "core/PtrArray.h"
#include "core/TextBlock.h"

using namespace quarvel;

namespace {

// Milliseconds of the best of a few runs.
template <class Work>
double measure(Work work, int runs = 3) {
    // A start value above any real time, so that the first run always replaces it.
    double best = 1e9;
    for (int i = 0; i < runs; ++i) {
        auto start = std::chrono::steady_clock::now();
        work();
        best =
            std::min(best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// Ours divided by theirs, so above 1 means slower here: 30 ms against 20 ms print as 1.50.
void compare(const char* what, double ours, double standard) {
    std::printf("%-40s %9.1f ms   standard %9.1f ms   %5.2f times\n", what, ours, standard, ours / standard);
}

template <class Work>
void growth(const char* what, Work work) {
    // The data grows tenfold, so a linear cost shows as about 10 times, sorting with n log n steps
    // as about 12, and a quadratic one as about 100. The large case runs only twice to save time.
    double small = measure([&] { work(100'000); }), large = measure([&] { work(1'000'000); }, 2);
    std::printf("%-40s %9.1f ms for 100,000   %9.1f ms for 1,000,000   %5.1f times\n", what, small, large,
                large / small);
}

// The standard fixes what this generator yields for a seed, so each run works on the same texts.
// Among a million 32-bit numbers a few repeat, so a map may end up with slightly fewer entries
// than there are texts.
std::vector<std::string> randomTexts(size_t count) {
    std::mt19937 random(1);
    std::vector<std::string> texts(count);
    for (auto& text : texts) text = "key " + std::to_string(random());
    return texts;
}

}  // namespace

int main() {
    // Memory stays with the process between runs: its pages are paid for once, not in each.
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    mallopt(M_MMAP_THRESHOLD, INT_MAX);

    constexpr size_t total = 100'000'000;
    // Each size divides the total evenly, so both sides append exactly 100,000,000 bytes. A single
    // byte goes through the call for one character, the others through that for a block.
    for (size_t piece : {size_t(1), size_t(16), size_t(1000)}) {
        std::string bytes(piece, 'x'), name = "append 100 MB, " + std::to_string(piece) + " bytes each";
        auto ours = [&] {
            DataBuffer data;
            for (size_t i = 0; i < total; i += piece)
                piece == 1 ? data.appendChar('x') : data.append(bytes.data(), piece);
            // Checking the size also uses the result, so the compiler can't drop the work.
            mustHold(data.getSize() >= total, "appending");
        };
        auto standard = [&] {
            std::string data;
            // push_back returns nothing, so the cast gives both arms of the choice the same type.
            for (size_t i = 0; i < total; i += piece)
                piece == 1 ? data.push_back('x') : (void)data.append(bytes.data(), piece);
            mustHold(data.size() >= total, "appending");
        };
        compare(name.c_str(), measure(ours), measure(standard));
    }

    std::string text;
    // Only the letters a to z occur, while the text searched for has blanks. It is therefore never
    // found, and each search has to go through all 100 MB.
    for (std::mt19937 random(2); text.size() < total;) text += char('a' + random() % 26);
    DataBuffer data;
    data.append(text.data(), text.size());
    // Collects results from the work, so that the compiler must carry it out; the exit status
    // depends on it.
    size_t hits = 0;
    compare("search 100 MB", measure([&] { hits += data.findBytes("needle in hay", 13) != nullptr; }),
            measure([&] { hits += memmem(text.data(), text.size(), "needle in hay", 13) != nullptr; }));
    compare("replace 150,000 in 100 MB", measure([&] {
                DataBuffer changed;
                // Replacing changes the buffer, so each run starts from a fresh copy. The standard
                // side makes one too, which keeps the comparison even.
                changed.appendDb(data);
                hits += changed.replaceAllOccurances("abc", 3, "replaced", 8);
            }),
            measure([&] {
                std::string changed = text, copy;
                // Copies the stretch before each match, then the replacement, and goes on three
                // bytes later; without a further match the rest is copied and the loop ends. So
                // "xabcy" becomes "x", "replaced" and "y".
                for (const char *at = changed.data(), *end = at + changed.size();;) {
                    auto next = static_cast<const char*>(memmem(at, size_t(end - at), "abc", 3));
                    copy.append(at, next ? next : end);
                    if (!next) break;
                    copy += "replaced";
                    at = next + 3;
                }
            }));

    // As many texts as the largest count that growth passes, since the work below indexes them up
    // to it.
    const auto texts = randomTexts(1'000'000);
    // Filling, looking up and, as the map goes out of scope, freeing it are all part of the time.
    auto map = [&](size_t count) {
        _qvHashMap map;
        for (size_t i = 0; i < count; ++i) map.insertString(texts[i], "value");
        for (size_t i = 0; i < count; ++i) hits += map.lookup(texts[i]) != nullptr;
    };
    auto table = [&](size_t count) {
        _qvStringTable table;
        for (size_t i = 0; i < count; ++i) table.appendStr(true, texts[i]);
        table.sort(true, true);
    };
    growth("map: insert and look up", map);
    growth("string table: append and sort", table);
    compare("map, a million entries", measure([&] { map(texts.size()); }, 2),
            measure(
                [&] {
                    std::unordered_map<std::string, std::string> standard;
                    for (const auto& key : texts) standard[key] = "value";
                    for (const auto& key : texts) hits += standard.contains(key);
                },
                2));
    compare("string table, a million entries", measure([&] { table(texts.size()); }, 2),
            measure(
                [&] {
                    // The copy is timed as well, since the table on our side also has to take in
                    // its strings first.
                    auto sorted = texts;
                    std::stable_sort(sorted.begin(), sorted.end());
                },
                2));
    // The lookups must have found something, so 0, meaning success, is the normal exit status.
    return hits == 0;
}
