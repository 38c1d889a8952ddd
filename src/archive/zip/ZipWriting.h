#pragma once

#include <algorithm>

#include "archive/zip/ZipFormat.h"
#include "archive/zip/ZipSystem.h"
#include "io/Output.h"

namespace quarvel {

// One write of an archive: what its entries write to and go by, and what they leave.
struct ZipWriting {
    // The output can seek; positions in the archive are its positions.
    ZipWriting(ZipSystem& archive, _qvOutput& out)
        : out(out), settings(archive.settings.snapshot()), password(archive.encryptPassword()) {}

    _qvOutput& out;
    ZipSettings settings;
    XBurnAfterUsing password;
    bool encryptsCopies = false;  // entries of opened archives, too, unless they are encrypted
    bool forceZip64 = false;
    XString target;  // the file that is written: entries of whole folders leave it out

    // Puts the entry that was just written into the central directory. False when its texts are too long.
    [[nodiscard]] bool addRecord(const ZipHeader& header, TextView name, std::span<const uint8_t> extra,
                                 TextView comment, LogBase& log) {
        if (!header.writeCentral(name, extra, comment, centralDir))
            return fail(log, "The entry's name or comment is too long.");
        ++numRecords;
        versionNeeded = std::max(versionNeeded, header.versionNeeded);
        compressedSize = header.compressedSize;
        return true;
    }

    DataBuffer centralDir;
    uint64_t numRecords = 0;
    uint16_t versionNeeded = 45;  // the highest one of the records, for the ZIP64 record
    uint64_t compressedSize = 0;  // of the entry that was written last
};

}  // namespace quarvel
