// Measures digests and keys from passwords against the host's own crypto and zlib: 64 MB, the best of several runs,
// ours and theirs right after each other. A ratio above 1 means that we are faster.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "MustHold.h"
#include "core/Adler32.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/PasswordKeys.h"
#include "crypto/hash/ZipCrcEngine.h"

using namespace quarvel;

namespace {

constexpr int runs = 7;

double seconds(const std::function<void()>& work) {
    double best = 1e9;
    for (int i = 0; i < runs; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

double hostSeconds(const std::string& expression) {
    const std::string program =
        "node -e \"const crypto = require('crypto'), zlib = require('zlib'), data = Buffer.alloc(64e6, 7);"
        "let best = 1e9; for (let i = 0; i < " +
        std::to_string(runs) + "; i++) { const start = performance.now(); " + expression +
        "; best = Math.min(best, performance.now() - start); } console.log(best / 1000);\"";
    double result = 0;
    std::FILE* host = popen(program.c_str(), "r");
    mustHold(host && std::fscanf(host, "%lf", &result) == 1, "the host's work");
    pclose(host);
    return result;
}

void compare(const char* what, const std::function<void()>& ours, const std::string& theirs, double megabytes) {
    const double mine = seconds(ours), other = hostSeconds(theirs);
    if (megabytes > 0)
        std::printf("%-22s %8.0f MB/s   ratio %.2f\n", what, megabytes / mine, other / mine);
    else
        std::printf("%-22s %8.1f ms     ratio %.2f\n", what, 1000 * mine, other / mine);
    std::fflush(stdout);
}

}  // namespace

int main() {
    const std::vector<uint8_t> data(64'000'000, 7);
    const std::pair<int, const char*> digests[] = {{HashId::md5, "md5"},
                                                   {HashId::sha1, "sha1"},
                                                   {HashId::sha256, "sha256"},
                                                   {HashId::sha512, "sha512"},
                                                   {HashId::sha3_256, "sha3-256"},
                                                   {HashId::sha3_512, "sha3-512"},
                                                   {HashId::blake2b512, "blake2b512"},
                                                   {HashId::ripemd160, "ripemd160"}};
    uint8_t out[64];
    volatile uint32_t sum = 0;
    compare(
        "crc32", [&] { sum = ZipCRC::bufferCRC(data.data(), data.size()); }, "zlib.crc32(data)", 64);
    std::printf("%-22s %8.0f MB/s\n", "adler32", 64 / seconds([&] { sum = adler32(1, data.data(), data.size()); }));
    for (auto [id, name] : digests)
        compare(
            name, [&, id = id] { doHash(data.data(), data.size(), out, id); },
            "crypto.createHash('" + std::string(name) + "').update(data).digest()", 64);

    DataBuffer salt, key;
    salt.appendStr("salt");
    LogNull log;
    for (const char* name : {"sha1", "sha256", "sha512"})
        compare(("pbkdf2 600000 " + std::string(name)).c_str(),
                [&] { mustHold(pbkdf2Str("password", salt, key, name, 600'000, 32, log), name); },
                "crypto.pbkdf2Sync('password', 'salt', 600000, 32, '" + std::string(name) + "')", 0);
}
