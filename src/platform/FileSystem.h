#pragma once

#include <functional>
#include <string>

#include "platform/File.h"
#include "platform/FileStatus.h"
#include "platform/NativePath.h"

namespace quarvel::platform {

// Names in the file system. A failed call leaves its reason in lastError().

bool makeDirectory(const Path& path, uint32_t permissions = 0777);
bool removeDirectory(const Path& path);
bool removeFile(const Path& path);
// Removes a directory and what is below it, without ever following a link. What cannot be removed is told and
// passed over; true when nothing was left.
bool removeTree(const Path& path, const std::function<void(const std::string& path, bool directory)>& failed);

// Within one device. Without replace a name that is taken stays.
bool rename(const Path& from, const Path& to, bool replace);
// Copies from one file's position to its end, to the other's position.
bool copyContent(File& from, File& to);

bool setPermissions(const Path& path, uint32_t mode);
bool setTimes(const Path& path, int64_t accessed, int64_t modified);

bool makeSymbolicLink(const std::string& target, const Path& link);
// What stands in a link, letter for letter.
bool readSymbolicLink(const Path& link, std::string& target);
// One more name for a file, on the same device. A symbolic link gets it itself, not what it leads to.
bool makeHardLink(const Path& file, const Path& name);
// The path behind all links. The file at the end may be missing.
bool resolveLinks(const Path& path, std::string& out);

std::string currentDirectory();  // empty when it is gone
bool setCurrentDirectory(const Path& path);
std::string temporaryDirectory();
std::string homeDirectory();

}  // namespace quarvel::platform
