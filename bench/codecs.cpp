// Measures the codecs against the programs that are known for them, in one run, on 100 MB of this machine's own text
// and programs. A ratio above 1 means that we are faster. The programs' start and their reading of the archive count
// against them; both are small beside seconds of decoding.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>

#include "MustHold.h"
#include "compress/Bzip2.h"
#include "compress/LzmaDecoder.h"
#include "compress/LzmaEncoder.h"
#include "compress/Lzw.h"
#include "compress/PpmdI1Platform.h"
#include "io/DataSource.h"
#include "io/Output.h"

using namespace quarvel;
namespace fs = std::filesystem;

namespace {

using Bytes = std::vector<uint8_t>;
// Counted in decimal, and always the size of the unpacked data, so that speeds of packing and
// unpacking can be compared. The main function goes no further with any other amount.
constexpr size_t total = 100'000'000;

// A file that can't be opened gives an empty result, not an error.
Bytes readFile(const fs::path& path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

Bytes mixedData() {
    Bytes data;
    for (auto [root, share] :
         {std::pair{"/usr/include", 30}, {"/usr/bin", 35}, {"/usr/share", 20}, {"/usr/lib", 100}}) {
        // Each share is a percentage of the total, added to what is there already. If the first
        // folder yields only 10 MB of its 30, the second aims at 45 MB and not 65; the 100 of the
        // last lets it fill whatever is left.
        const size_t end = std::min(total, data.size() + total * size_t(share) / 100);
        const auto options = fs::directory_options::skip_permission_denied;
        for (const auto& entry : fs::recursive_directory_iterator(root, options)) {
            std::error_code error;
            if (data.size() >= end) break;
            // Links are left out, since is_regular_file follows them and would count a file twice.
            // If the size can't be read, file_size returns the largest number there is, which the
            // limit rejects as well. The limit also keeps one file from making up more than 8% of
            // the data.
            if (entry.is_symlink(error) || !entry.is_regular_file(error) || entry.file_size(error) > 8'000'000)
                continue;
            const Bytes file = readFile(entry.path());
            data.insert(data.end(), file.begin(), file.end());
        }
        // The last file may reach beyond the share's end and is cut there. The smaller of both
        // sizes is used, so that a short result isn't padded with zeros.
        data.resize(std::min(data.size(), end));
    }
    return data;
}

double seconds(const std::function<bool()>& work) {
    double best = 1e9;
    for (int i = 0; i < 3; ++i) {
        const auto start = std::chrono::steady_clock::now();
        mustHold(work(), "the work");
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// The parentheses make the redirection cover a whole chain of commands; their error messages still
// appear. Success is that of the chain as a whole.
bool run(const std::string& command) { return std::system(("(" + command + ") >/dev/null").c_str()) == 0; }

void compare(const char* what, const std::function<bool()>& ours, const std::string& theirs) {
    const double mine = seconds(ours), other = seconds([&] { return run(theirs); });
    // Two seconds for the other program against 1.25 for ours give 80.0 MB/s and a ratio of 1.60.
    std::printf("%-14s %7.1f MB/s   ratio %.2f\n", what, double(total) / 1e6 / mine, other / mine);
    std::fflush(stdout);
}

}  // namespace

int main() {
    std::string folder = (fs::temp_directory_path() / "bench-XXXXXX").string();
    // mkdtemp writes the real name over the six X in place, so the string has to be modifiable.
    // The program then moves into the folder, which lets the commands use bare file names.
    if (!mkdtemp(folder.data())) return 1;
    fs::current_path(folder);
    Bytes data = mixedData();
    // The temporary stream is closed at the end of this statement, before the commands below read
    // the file.
    std::ofstream("data", std::ios::binary)
        .write(reinterpret_cast<const char*>(data.data()), std::streamsize(data.size()));
    // The size is checked first, so nothing is packed from data that is too short. The option -k
    // keeps the original, which the commands after it still need.
    if (data.size() != total ||
        !run("xz -T1 --format=lzma -k data && 7z a -tzip -mm=PPMd p.zip data && bzip2 -k data && "
             "compress -c data > data.Z"))
        return 1;

    LogNull log;
    _qvOutput nowhere;
    Bytes packed = readFile("data.lzma");
    // A .lzma file starts with five bytes of properties, then eight with the unpacked size. Those
    // eight are cut out, as the decoder is told that the size is unknown.
    packed.erase(packed.begin() + 5, packed.begin() + 13);
    compare(
        "LZMA decode",
        [&] {
            // A new source for each run, as the one before has been read to its end.
            _qvMemoryDataSource in(packed);
            return lzmaDecompress(nowhere, in, LzmaDecoder::unknownSize, {}, log);
        },
        "xz -dc data.lzma");

    const Bytes zip = readFile("p.zip");
    // The data of a ZIP entry follows 30 fixed bytes, the name and the extra field, whose lengths
    // stand low byte first at 26 and 28. For the name "data" and no extra field that is offset 34.
    const std::span<const uint8_t> entry =
        std::span(zip).subspan(30u + zip[26] + 256u * zip[27] + zip[28] + 256u * zip[29]);
    // PPMd data in a ZIP begins with this word: the order less 1 in the low four bits, the
    // megabytes of memory less 1 in the next eight, the restoration method on top. So 0x00F5 means
    // order 6, 16 MB and method 0.
    const unsigned word = entry[0] + 256u * entry[1];
    compare(
        "PPMd decode",
        [&] {
            _qvMemoryDataSource in(entry.subspan(2));
            return PpmdI1Platform().decompress(word >> 12, (word & 15) + 1, (word >> 4 & 255) + 1, in, nowhere, {},
                                               log);
        },
        "7z t p.zip");
    // Uses the settings that 7z chose, read from its archive, so that both do the same work. The
    // old archive is removed before each run, since 7z would otherwise update it.
    compare(
        "PPMd encode",
        [&] {
            _qvMemoryDataSource in(data);
            return PpmdI1Platform().compress(word >> 12, (word & 15) + 1, (word >> 4 & 255) + 1, in, nowhere, {}, log);
        },
        "rm -f q.zip; 7z a -tzip -mm=PPMd q.zip data");

    const Bytes bz2 = readFile("data.bz2"), z = readFile("data.Z");
    compare(
        "bzip2 decode",
        [&] {
            _qvMemoryDataSource in(bz2);
            return QuarvelBzip2().decompressSource(in, nowhere, {}, log);
        },
        "bzip2 -dc data.bz2");
    compare(
        "LZW decode",
        [&] {
            _qvMemoryDataSource in(z);
            return QuarvelLzw().decompressStream(in, nowhere, true, {}, log);
        },
        "uncompress -c data.Z");
    compare(
        "LZW encode",
        [&] {
            _qvMemoryDataSource in(data);
            return QuarvelLzw().compressStream(in, nowhere, true, {}, log);
        },
        "compress -c data");
    // The program leaves the folder before deleting it, so as not to remove its own working
    // directory.
    fs::current_path("/");
    fs::remove_all(folder);
}
