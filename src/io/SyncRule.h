#pragma once

#include <cstdint>

namespace quarvel {

// Which files a transfer of a whole tree takes, by what stands at its other end. Each class that synchronises trees has
// numbers of its own for such rules:
//
//     constexpr SyncRule missingOrNewer{.missing = true, .newer = true};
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

}  // namespace quarvel
