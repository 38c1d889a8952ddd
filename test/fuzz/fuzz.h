#pragma once

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "../unit/ScriptedCarrier.h"
#include "core/Logger.h"
#include "io/Output.h"
#include "net/conn/Socket2.h"

// What the fuzzers share. test/README.md says how to run them, and how to add one.

namespace quarvel {

using Bytes = std::span<const uint8_t>;

// Each fuzzer defines this: one parser reads what a stranger may have sent. The choice, a number below 256, picks
// settings, or one of several ways to read. The log is verbose.
void fuzz(Bytes input, unsigned choice, LogBase& log);

// A rule that holds for every input. Wrong uses of memory need none: the sanitizers see them.
inline void require(bool holds, const char* rule) {
    if (holds) return;
    std::fprintf(stderr, "Broken rule: %s\n", rule);
    std::abort();
}

inline std::string_view textOf(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
inline Bytes bytesOf(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

// A peer who has said all of it already, and hangs up.
inline Ref<ScriptedCarrier> peerWhoSaid(Bytes input) {
    auto peer = makeRef<ScriptedCarrier>();
    peer->arrives(textOf(input));
    peer->closes();
    return peer;
}

// Takes a megabyte, and refuses the rest: few bytes may stand for very many.
class SmallOutput final : public _qvOutput {
public:
    bool writeBytesRaw(const void*, size_t count, const _qvIoParams&, LogBase&) override {
        return (m_size += count) <= 1 << 20;
    }

private:
    size_t m_size = 0;
};

// A folder for files that a run writes, which none of them may leave.
class Cage {
public:
    Cage() { std::filesystem::create_directories(inside); }
    ~Cage() {
        const auto count = std::distance(std::filesystem::directory_iterator(m_home), {});
        // What came may be a folder that only root could empty.
        for (const auto& each : std::filesystem::recursive_directory_iterator(m_home))
            if (each.is_directory() && !each.is_symlink())
                std::filesystem::permissions(each.path(), std::filesystem::perms::owner_all);
        std::filesystem::remove_all(m_home);
        require(count == 1, "Nothing is written outside of the folder.");
    }

private:
    const std::filesystem::path m_home =
        std::filesystem::temp_directory_path() / ("quarvel-fuzz-" + std::to_string(getpid()));

public:
    const std::filesystem::path inside = m_home / "inside";
};

}  // namespace quarvel

// The first byte is the choice.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    quarvel::_qvLogger log;
    log.setVerbose(true);
    quarvel::fuzz({data + 1, size - 1}, data[0], log);
    return 0;
}
