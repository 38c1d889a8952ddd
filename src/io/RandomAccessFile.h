#pragma once

#include "io/FileHandle.h"

namespace quarvel {

// Reads a file at any place, as if it were memory. Reads that follow each other cost no seek.
class FileAccess {
public:
    [[nodiscard]] bool openForReadUtf8(TextView path, LogBase& log);
    void closeFile();
    bool isOpen() const { return m_file.isHandleOpen(); }
    int64_t getFileSize64() const;  // -1 when unknown

    // Replace what the output held. The first fails unless all of it is there.
    [[nodiscard]] bool readExact(uint64_t offset, size_t count, DataBuffer& out, LogBase& log);
    [[nodiscard]] bool readAtMost(uint64_t offset, size_t count, DataBuffer& out, LogBase& log);
    // Finds the next place, from an offset on, where these four bytes stand, the lowest first.
    [[nodiscard]] bool scanForUInt32(uint64_t& offset, uint32_t value);

private:
    bool read(uint64_t offset, size_t count, DataBuffer& out, LogBase& log);

    QuarvelHandle m_file;
    uint64_t m_position = 0;
};

}  // namespace quarvel
