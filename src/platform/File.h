#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>

#include "platform/FileStatus.h"
#include "platform/NativePath.h"

namespace quarvel::platform {

// What is to happen with a file that is there, or not.
enum class Creation { makeNew = 1, makeOrEmpty = 2, existing = 3, existingOrNew = 4, emptyExisting = 5 };

struct OpenMode {
    bool read = false;
    bool write = false;
    bool append = false;  // every write goes to the end
    Creation creation = Creation::existing;
    bool exclusive = false;    // nobody else may have it open through this module
    bool directories = false;  // may be a directory
    bool removeWhenClosed = false;
    bool writeThrough = false;
    uint32_t permissions = 0666;  // of a new file, less what the process masks
};

// One open file, closed with the object. A failed call leaves its reason in lastError().
//
// Opening a regular file locks it, shared or exclusively, without waiting; a file that is taken is a
// sharing violation. A file is emptied only after its lock was had.
class File {
public:
    enum class Origin { start, current, end };

    File() = default;
    File(File&& other) noexcept { *this = std::move(other); }
    File& operator=(File&& other) noexcept;
    ~File() { close(); }

    bool open(const Path& path, const OpenMode& mode);
    // Makes a file that was not there, and that nobody else is to know yet: it is not locked.
    bool openTemporary(const Path& path, uint32_t permissions = 0600);
    bool isOpen() const { return m_handle >= 0; }
    // False when data that had been written were lost only now.
    bool close();

    bool read(void* out, size_t size, size_t& count);  // a count of 0: the end
    bool write(const void* bytes, size_t size, size_t& count);
    bool seek(int64_t offset, Origin origin, int64_t* position = nullptr);
    bool truncate(int64_t size);  // the position stays
    // Makes room on the disk for a file of this size, so that writing it cannot fail for want of room.
    bool reserve(int64_t size);
    bool getStatus(FileStatus& out) const { return getStatusAt(m_handle, nullptr, out); }
    bool setTimes(int64_t accessed, int64_t modified);
    bool setPermissions(uint32_t mode);
    bool setOwner(uint32_t owner, uint32_t group);

private:
    friend bool copyContent(File& from, File& to);
    bool lock(bool exclusive);

    int m_handle = -1;
    std::string m_removeWhenClosed;
};

}  // namespace quarvel::platform
