#pragma once

#include "ssh/sftp/SFtpFileAttr.h"

namespace quarvel {

// One name of a remote directory.
struct SftpEntry {
    XString filename;
    SFtpFileAttr attributes;
};

// Which names of a directory a listing takes.
struct SftpNameFilter {
    bool includeDotDirs = false;
    XString mustMatch, mustNotMatch;  // patterns between ";", with "*"; letter case does not matter
};

// Appends the entries of a NAME, which stand behind its request's number. The count tells how many the server sent,
// also where some are left out. After a failure those before it stay.
[[nodiscard]] bool loadSshFxpName(ByteReader fields, int version, TextView charset, const SftpNameFilter& filter,
                                  std::vector<SftpEntry>& out, uint32_t& count, LogBase& log);

}  // namespace quarvel
