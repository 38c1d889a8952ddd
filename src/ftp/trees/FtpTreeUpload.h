#pragma once

#include "ftp/trees/FtpWalk.h"

namespace quarvel {

// Brings a local tree to the current remote directory. The modes are numbers that applications know; the source has
// them.
struct FtpTreeUpload {
    XString localRoot;
    int mode = 0;
    bool recurse = true;
    bool measuresFirst = false;    // so that percentages count against the whole tree
    XString* preview = nullptr;    // gets the files that would be sent, and none is
    StringBuffer* plan = nullptr;  // gets the steps instead, of all files
};
[[nodiscard]] bool uploadFtpTree(const FtpWalk& walk, const FtpTreeUpload& upload);

// Does what a plan says, and notes in a file, if its path is given, what is done: another run passes that over.
[[nodiscard]] bool runFtpPlan(const FtpWalk& walk, const XString& plan, const XString& logPath);

}  // namespace quarvel
