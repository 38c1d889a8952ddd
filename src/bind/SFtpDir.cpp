#include "ssh/api/SFtpDir.h"

#include "bind/binding.h"
#include "ssh/api/SFtpFile.h"

namespace quarvel {

// The files of one remote folder, as SFtp.ReadDir gives them.
static constexpr Member members[] = {
    // Links count, too.
    property<&ClsSFtpDir::get_NumFilesAndDirs>("NumFilesAndDirs"),
    // The folder that was listed.
    property<&ClsSFtpDir::get_OriginalPath>("OriginalPath"),
    // The first index is 0. Null: there is none.
    method<&ClsSFtpDir::GetFilename>("GetFilename"),
    // The file with its size, dates and rights. The first index is 0. Null: there is none.
    method<&ClsSFtpDir::GetFileObject>("GetFileObject"),
    // By "name", "nocase" (names, whatever their letter case), "size", "lastModified", "lastAccess" or "create".
    method<&ClsSFtpDir::Sort>("Sort"),
};

extern constinit const ClassBinding sFtpDirBinding =
    classBinding<ClsSFtpDir>("SFtpDir", members, withTaskResult | withoutLog);

}  // namespace quarvel
