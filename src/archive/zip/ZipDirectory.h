#pragma once

#include <functional>
#include <memory>

#include "archive/zip/ZipFormat.h"
#include "io/MemoryData.h"

namespace quarvel {

// The end of an archive, and the central directory that it leads to.
struct ZipDirectory {
    uint64_t endPosition = 0;  // of the end record
    uint64_t zip64LocatorPosition = 0;
    uint64_t zip64EndPosition = 0;  // 0: none
    uint64_t position = 0;
    uint64_t shift = 0;  // what stands in front of the archive, where its positions don't know of it
    uint64_t size = 0;
    uint64_t numEntries = 0;
    DataBuffer comment;

    bool isZip64() const { return zip64LocatorPosition != 0; }

    [[nodiscard]] bool findEnd(MemoryData& archive, LogBase& log);

    // Gives each header, whose position is that in the file, with what follows it: name, extra fields and comment.
    using Visit = std::function<void(const ZipHeader& header, std::span<const uint8_t> texts)>;
    [[nodiscard]] bool readEntries(MemoryData& archive, const _qvIoParams& io, LogBase& log, const Visit& visit) const;
};

// Appends the records that end an archive. The directory stands right before them. ZIP64 records come where they are
// forced or needed.
void appendEndRecords(uint64_t position, uint64_t size, uint64_t numEntries, bool forceZip64, uint16_t versionNeeded,
                      TextView comment, DataBuffer& out);

}  // namespace quarvel
