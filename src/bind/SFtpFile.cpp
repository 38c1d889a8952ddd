#include "ssh/api/SFtpFile.h"

#include "api/DateTime.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsSFtpFile::get_CreateTimeStr>("CreateTimeStr"),
    property<&ClsSFtpFile::get_Filename>("Filename"),
    property<&ClsSFtpFile::get_FileType>("FileType"),
    property<&ClsSFtpFile::get_Gid>("Gid"),
    property<&ClsSFtpFile::get_Group>("Group"),
    property<&ClsSFtpFile::get_IsAppendOnly>("IsAppendOnly"),
    property<&ClsSFtpFile::get_IsArchive>("IsArchive"),
    property<&ClsSFtpFile::get_IsCaseInsensitive>("IsCaseInsensitive"),
    property<&ClsSFtpFile::get_IsCompressed>("IsCompressed"),
    property<&ClsSFtpFile::get_IsDirectory>("IsDirectory"),
    property<&ClsSFtpFile::get_IsEncrypted>("IsEncrypted"),
    property<&ClsSFtpFile::get_IsHidden>("IsHidden"),
    property<&ClsSFtpFile::get_IsImmutable>("IsImmutable"),
    property<&ClsSFtpFile::get_IsReadOnly>("IsReadOnly"),
    property<&ClsSFtpFile::get_IsRegular>("IsRegular"),
    property<&ClsSFtpFile::get_IsSparse>("IsSparse"),
    property<&ClsSFtpFile::get_IsSymLink>("IsSymLink"),
    property<&ClsSFtpFile::get_IsSync>("IsSync"),
    property<&ClsSFtpFile::get_IsSystem>("IsSystem"),
    property<&ClsSFtpFile::get_LastAccessTimeStr>("LastAccessTimeStr"),
    property<&ClsSFtpFile::get_LastModifiedTimeStr>("LastModifiedTimeStr"),
    property<&ClsSFtpFile::get_Owner>("Owner"),
    property<&ClsSFtpFile::get_Permissions>("Permissions"),
    property<&ClsSFtpFile::get_Size32>("Size32"),
    property<&ClsSFtpFile::get_Size64>("Size64"),
    property<&ClsSFtpFile::get_SizeStr>("SizeStr"),
    property<&ClsSFtpFile::get_Uid>("Uid"),
    method<&ClsSFtpFile::GetCreateDt>("GetCreateDt"),
    method<&ClsSFtpFile::GetLastAccessDt>("GetLastAccessDt"),
    method<&ClsSFtpFile::GetLastModifiedDt>("GetLastModifiedDt"),
};

extern constinit const ClassBinding sFtpFileBinding = classBinding<ClsSFtpFile>("SFtpFile", members, withoutLog);

}  // namespace quarvel
