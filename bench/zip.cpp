// Measures zip archives in one run: a large file against gzip, which packs with the same engine, and many entries.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>
#include <vector>

#include "MustHold.h"
#include "archive/zip/ZipArchive.h"
#include "compress/GzipStream.h"

using namespace quarvel;

namespace {

// The best of three rounds for each. Other work on the machine hits all of them alike.
std::vector<double> seconds(const std::vector<std::function<bool()>>& works) {
    std::vector<double> best(works.size(), 1e9);
    for (int round = 0; round < 3; ++round)
        for (size_t i = 0; i < works.size(); ++i) {
            const auto start = std::chrono::steady_clock::now();
            mustHold(works[i](), "the work");
            const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
            best[i] = std::min(best[i], taken.count());
        }
    return best;
}

// Words in changing order: about as dense as a log.
void makeText(const std::string& path, size_t size) {
    std::ofstream out(path);
    std::mt19937 random(1);
    for (size_t written = 0; written < size;) {
        const std::string line = std::to_string(random() % 5000) + " request " + std::to_string(random() % 100) +
                                 (random() % 3 ? " was answered at once\n" : " is waiting for its turn\n");
        out << line;
        written += line.size();
    }
}

}  // namespace

int main() {
    char name[] = "/tmp/bench-zip-XXXXXX";
    if (!mkdtemp(name)) return 1;
    const std::string folder = std::string(name) + '/';
    LogNull log;
    int count;

    makeText(folder + "text", 1'000'000'000);
    ZipArchive large;
    const auto largeTimes = seconds(
        {[&] { return gzipFile(folder + "text", folder + "text.gz", nullptr, log); },
         [&] {
             large.newZip(folder + "large.zip");
             return large.appendOneFileOrDir(XString(folder + "text"), false, {}, log) && large.writeZip({}, log);
         },
         [&] { return unGzipFile(folder + "text.gz", folder + "text.out", nullptr, log); },
         [&] { return large.unzipFromBaseDir(XString(folder + "out"), {}, count, {}, log); }});
    std::printf("1 GB: zip %.2f s, %.2f of gzip's time; unzip %.2f s, %.2f (wanted: at most 1.1)\n", largeTimes[1],
                largeTimes[1] / largeTimes[0], largeTimes[3], largeTimes[3] / largeTimes[2]);

    constexpr int many = 100'000;
    const auto nameOf = [](int i) { return "folder" + std::to_string(i % 100) + "/file" + std::to_string(i) + ".txt"; };
    ZipArchive small;
    small.newZip(folder + "small.zip");
    const uint8_t content[] = "a few words in a file";
    for (int i = 0; i < many; ++i) small.appendDataEntry(nameOf(i), content, log);
    mustHold(small.writeZip({}, log), "writing small files");
    const auto times = seconds({[&] { return small.openZip(folder + "small.zip", false, {}, log); },
                                [&] {
                                    bool found = small.openZip(folder + "small.zip", false, {}, log);
                                    for (int i = 0; i < many; ++i) found &= small.findEntryByName(nameOf(i), log) != 0;
                                    return found;
                                }});
    std::printf("100,000 entries: open %.3f s (wanted: 0.2), find each by its name %.3f s (wanted: 1)\n", times[0],
                times[1]);
    std::filesystem::remove_all(folder);
}
