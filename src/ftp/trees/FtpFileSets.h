#pragma once

#include "ftp/trees/FtpWalk.h"

namespace quarvel {

// Files of the current remote directory. The counts are -1 when not all went.

int deleteMatchingFtpFiles(const FtpWalk& walk, const XString& pattern);
int getMatchingFtpFiles(const FtpWalk& walk, const XString& pattern, const XString& localDir);
// Local files that match, or all of a directory
int putMatchingFtpFiles(const FtpWalk& walk, const XString& localPattern);
// All that is in it, and below
[[nodiscard]] bool deleteFtpTree(const FtpWalk& walk);

}  // namespace quarvel
