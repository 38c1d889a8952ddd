#pragma once

#include "ftp/trees/FtpWalk.h"

namespace quarvel {

// Brings the current remote directory, and what is below it, to a local one. The modes are numbers that applications
// know; the source has them.
[[nodiscard]] bool downloadFtpTree(const FtpWalk& walk, const XString& localRoot, int mode, bool recurse);
// Deletes the remote files that are missing here.
[[nodiscard]] bool deleteMissingFtpFiles(const FtpWalk& walk, const XString& localRoot);
// Appends an element for each file and directory.
[[nodiscard]] bool writeFtpTreeXml(const FtpWalk& walk, StringBuffer& xml);

}  // namespace quarvel
