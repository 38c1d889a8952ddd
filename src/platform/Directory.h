#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/FileStatus.h"
#include "platform/NativePath.h"

namespace quarvel::platform {

// The names in one directory, in byte order, without "." and "..".
//
//     Directory directory;
//     if (directory.open(path))
//         while (directory.next()) use(directory.name(), directory.status());
class Directory {
public:
    Directory() = default;
    ~Directory() { close(); }
    Directory(const Directory&) = delete;
    Directory& operator=(const Directory&) = delete;

    bool open(const Path& path);
    void close();
    bool isOpen() const { return m_handle >= 0; }

    // Moves to the next name, the first one after opening.
    bool next();
    std::string_view name() const { return m_current; }
    // Of the current name; a file that went in the meantime has an empty status.
    const FileStatus& status() const;

private:
    int m_handle = -1;
    std::string m_text;  // the names, each with a closing zero
    std::vector<const char*> m_names;
    size_t m_next = 0;
    std::string_view m_current;
    mutable FileStatus m_status;
    mutable bool m_statusKnown = false;
};

}  // namespace quarvel::platform
