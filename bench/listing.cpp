// Lists a tree of 100,000 files with their sizes and times, beside what find takes for the same.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "MustHold.h"
#include "io/FileList.h"

using namespace quarvel;

template <class Work>
static double best(Work work) {
    double best = 1e9;
    for (int i = 0; i < 5; ++i) {
        auto start = std::chrono::steady_clock::now();
        work();
        best =
            std::min(best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

int main() {
    std::string root = std::filesystem::temp_directory_path() / "quarvel-bench-listing";
    for (int directory = 0; directory < 100; ++directory) {
        std::string path = root + "/directory" + std::to_string(directory);
        std::filesystem::create_directories(path);
        for (int file = 0; file < 1000; ++file) std::ofstream(path + "/file" + std::to_string(file) + ".txt") << file;
    }
    std::string command = "find " + root + " -printf '%s %T@\\n' >/dev/null";
    double find = best([&] { mustHold(std::system(command.c_str()) == 0, "find"); });

    uint64_t count = 0, bytes = 0;
    double ours = best([&] {
        LogNull log;
        FileMatchingSpec spec;
        _qvFileList2 list;
        XString path;
        list.setBaseDir(root);
        list.setRecurse(true);
        mustHold(list.addFiles(spec, nullptr, nullptr, log), "listing the tree");
        for (list.rewind(), count = bytes = 0; list.hasCurrent(); list.nextFile(), ++count) {
            list.getCurrentFullPath(path);
            bytes += list.getCurrentSize() + (list.current().modified > 0);
        }
    });
    printf("%llu entries: %.0f ms, find %.0f ms, ratio %.2f\n", static_cast<unsigned long long>(count), ours, find,
           ours / find);
    std::filesystem::remove_all(root);
}
