#include "ssh/api/SFtpFile.h"

#include "api/DateTime.h"
#include "bind/binding.h"

namespace quarvel {

// One file of a remote folder, as it was when SFtp.ReadDir listed it.
static constexpr Member members[] = {
    // In local time, as in "Tue, 05 Mar 2024 14:03:09 +0100". Version 3 of the protocol doesn't know it, and gives the
    // time of the last change.
    property<&ClsSFtpFile::get_CreateTimeStr>("CreateTimeStr"),
    property<&ClsSFtpFile::get_Filename>("Filename"),
    // "regular", "directory", "symLink", or what else there is: "fifo", "socket", "charDevice", "blockDevice",
    // "special", "unknown".
    property<&ClsSFtpFile::get_FileType>("FileType"),
    // The group's number, in version 3 of the protocol alone.
    property<&ClsSFtpFile::get_Gid>("Gid"),
    // The group's name, from version 4 of the protocol on. Empty in version 3, which has Gid.
    property<&ClsSFtpFile::get_Group>("Group"),
    // Servers tell this and the like from version 5 of the protocol on: else it is false.
    property<&ClsSFtpFile::get_IsAppendOnly>("IsAppendOnly"),
    // See IsAppendOnly.
    property<&ClsSFtpFile::get_IsArchive>("IsArchive"),
    // Of a folder: its names differ not by letter case alone. See IsAppendOnly.
    property<&ClsSFtpFile::get_IsCaseInsensitive>("IsCaseInsensitive"),
    // On the server's disk. See IsAppendOnly.
    property<&ClsSFtpFile::get_IsCompressed>("IsCompressed"),
    property<&ClsSFtpFile::get_IsDirectory>("IsDirectory"),
    // On the server's disk. See IsAppendOnly.
    property<&ClsSFtpFile::get_IsEncrypted>("IsEncrypted"),
    // See IsAppendOnly. Names that begin with a dot are not marked by that.
    property<&ClsSFtpFile::get_IsHidden>("IsHidden"),
    // Nobody can change or delete it. See IsAppendOnly.
    property<&ClsSFtpFile::get_IsImmutable>("IsImmutable"),
    // See IsAppendOnly; Permissions tells more.
    property<&ClsSFtpFile::get_IsReadOnly>("IsReadOnly"),
    property<&ClsSFtpFile::get_IsRegular>("IsRegular"),
    // See IsAppendOnly.
    property<&ClsSFtpFile::get_IsSparse>("IsSparse"),
    property<&ClsSFtpFile::get_IsSymLink>("IsSymLink"),
    // What is written to it reaches the disk at once. See IsAppendOnly.
    property<&ClsSFtpFile::get_IsSync>("IsSync"),
    // It belongs to the system. See IsAppendOnly.
    property<&ClsSFtpFile::get_IsSystem>("IsSystem"),
    // In local time, as in "Tue, 05 Mar 2024 14:03:09 +0100".
    property<&ClsSFtpFile::get_LastAccessTimeStr>("LastAccessTimeStr"),
    // In local time, as in "Tue, 05 Mar 2024 14:03:09 +0100".
    property<&ClsSFtpFile::get_LastModifiedTimeStr>("LastModifiedTimeStr"),
    // The owner's name, from version 4 of the protocol on. Empty in version 3, which has Uid.
    property<&ClsSFtpFile::get_Owner>("Owner"),
    // With the bits of the file's type: "& 0o777" leaves the rights, such as 0o644.
    property<&ClsSFtpFile::get_Permissions>("Permissions"),
    // -1 from 4 GB on; negative from 2 GB on. Size64 is right for all.
    property<&ClsSFtpFile::get_Size32>("Size32"),
    property<&ClsSFtpFile::get_Size64>("Size64"),
    property<&ClsSFtpFile::get_SizeStr>("SizeStr"),
    // The owner's number, in version 3 of the protocol alone.
    property<&ClsSFtpFile::get_Uid>("Uid"),
    // As CreateTimeStr.
    method<&ClsSFtpFile::GetCreateDt>("GetCreateDt"),
    method<&ClsSFtpFile::GetLastAccessDt>("GetLastAccessDt"),
    method<&ClsSFtpFile::GetLastModifiedDt>("GetLastModifiedDt"),
};

extern constinit const ClassBinding sFtpFileBinding = classBinding<ClsSFtpFile>("SFtpFile", members, withoutLog);

}  // namespace quarvel
