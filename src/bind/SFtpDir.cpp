#include "ssh/api/SFtpDir.h"

#include "bind/binding.h"
#include "ssh/api/SFtpFile.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsSFtpDir::get_NumFilesAndDirs>("NumFilesAndDirs"),
    property<&ClsSFtpDir::get_OriginalPath>("OriginalPath"),
    method<&ClsSFtpDir::GetFilename>("GetFilename"),
    method<&ClsSFtpDir::GetFileObject>("GetFileObject"),
    method<&ClsSFtpDir::Sort>("Sort"),
};

extern constinit const ClassBinding sFtpDirBinding =
    classBinding<ClsSFtpDir>("SFtpDir", members, withTaskResult | withoutLog);

}  // namespace quarvel
