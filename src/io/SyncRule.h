#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "core/LogBase.h"

namespace quarvel {

class _qvOutput;

// Which files a transfer of a whole tree takes, by what stands at its other end.
struct SyncRule {
    bool all = false;
    bool missing = false;    // what the other end lacks; else only files that it has
    bool newer = false;      // what changed later than the file at the other end
    bool otherSize = false;  // what has another size than that one

    struct File {
        int64_t size = 0;
        int64_t lastModified = 0;  // Unix seconds
    };
    // The target is null where the other end has none.
    bool takes(const File& source, const File* target) const {
        if (all || !target) return all || missing;
        return (newer && source.lastModified > target->lastModified) || (otherSize && source.size != target->size);
    }
};

// An upload that broke off leaves the beginning of its source, newer than that: a rule may take it for the whole file.
// So the last bytes of such a target are compared, and the first ones unless they cost too much. The reader gives so
// many from a place on, where they are there, or more.
using PartReader = std::function<bool(int64_t start, int64_t count, _qvOutput& out)>;
[[nodiscard]] bool brokeOff(TextView sourcePath, const SyncRule::File& source, const SyncRule::File& target,
                            const PartReader& readTarget, LogBase& log, bool readsBeginning = true);

// A rule as programs name it, by a number, and as logs do.
struct SyncMode {
    int number;
    const char* description;
    SyncRule rule;
};
inline constexpr SyncMode uploadModes[] = {
    {0, "mode 0: Upload all files.", {.all = true}},
    {1, "mode 1: Upload only missing files.", {.missing = true}},
    {2, "mode 2: Upload missing and newer files.", {.missing = true, .newer = true}},
    {3, "mode 3: Upload only newer (already existing) files.", {.newer = true}},
    {4, "mode 4: Upload missing or files with size differences.", {.missing = true, .otherSize = true}},
    {5,
     "mode 5: Upload missing, newer, or files with size differences.",
     {.missing = true, .newer = true, .otherSize = true}},
};
inline constexpr SyncMode downloadModes[] = {
    {0, "mode 0: Download all files.", {.all = true}},
    {1, "mode 1: Download only missing files.", {.missing = true}},
    {2, "mode 2: Download missing and newer files.", {.missing = true, .newer = true}},
    {3, "mode 3: Download only newer (already existing) files.", {.newer = true}},
    {5, "mode 5: Download missing or files with size differences.", {.missing = true, .otherSize = true}},
    {6,
     "mode 6: Download missing, newer, or files with size differences.",
     {.missing = true, .newer = true, .otherSize = true}},
};

// Null for a number that none of them has.
constexpr const SyncMode* findSyncMode(std::span<const SyncMode> modes, int number) {
    for (const SyncMode& mode : modes)
        if (mode.number == number) return &mode;
    return nullptr;
}
constexpr SyncRule syncRuleOf(std::span<const SyncMode> modes, int number, SyncRule otherwise) {
    const SyncMode* const mode = findSyncMode(modes, number);
    return mode ? mode->rule : otherwise;
}

}  // namespace quarvel
