#include "archive/api/ZipEntry.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/Stream.h"
#include "api/StringBuilder.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsZipEntry::get_Comment, &ClsZipEntry::put_Comment>("Comment"),
    property<&ClsZipEntry::get_CompressedLength>("CompressedLength"),
    property<&ClsZipEntry::get_CompressedLength64>("CompressedLength64"),
    property<&ClsZipEntry::get_CompressionLevel, &ClsZipEntry::put_CompressionLevel>("CompressionLevel"),
    property<&ClsZipEntry::get_CompressionMethod, &ClsZipEntry::put_CompressionMethod>("CompressionMethod"),
    property<&ClsZipEntry::get_Crc>("Crc"),
    property<&ClsZipEntry::get_EncryptionKeyLen>("EncryptionKeyLen"),
    property<&ClsZipEntry::get_EntryID>("EntryID"),
    property<&ClsZipEntry::get_EntryType>("EntryType"),
    property<&ClsZipEntry::get_FileDateTimeStr, &ClsZipEntry::put_FileDateTimeStr>("FileDateTimeStr"),
    property<&ClsZipEntry::get_FileName, &ClsZipEntry::put_FileName>("FileName"),
    property<&ClsZipEntry::get_FileNameHex>("FileNameHex"),
    heartbeatMs,
    property<&ClsZipEntry::get_IsAesEncrypted>("IsAesEncrypted"),
    property<&ClsZipEntry::get_IsDirectory>("IsDirectory"),
    property<&ClsZipEntry::get_TextFlag, &ClsZipEntry::put_TextFlag>("TextFlag"),
    property<&ClsZipEntry::get_UncompressedLength>("UncompressedLength"),
    property<&ClsZipEntry::get_UncompressedLength64>("UncompressedLength64"),
    method<&ClsZipEntry::AppendData>("AppendData", withAsync),
    method<&ClsZipEntry::AppendString>("AppendString", withAsync),
    method<&ClsZipEntry::Copy>("Copy"),
    method<&ClsZipEntry::CopyToBase64>("CopyToBase64"),
    method<&ClsZipEntry::CopyToHex>("CopyToHex"),
    method<&ClsZipEntry::Extract>("Extract", withAsync),
    method<&ClsZipEntry::ExtractInto>("ExtractInto", withAsync),
    method<&ClsZipEntry::GetDt>("GetDt"),
    method<&ClsZipEntry::Inflate>("Inflate", withAsync),
    method<&ClsZipEntry::NextEntry>("NextEntry"),
    method<&ClsZipEntry::NextMatchingEntry>("NextMatchingEntry"),
    method<&ClsZipEntry::ReplaceData>("ReplaceData"),
    method<&ClsZipEntry::ReplaceString>("ReplaceString"),
    method<&ClsZipEntry::SetDt>("SetDt"),
    method<&ClsZipEntry::UnzipToBd>("UnzipToBd", withAsync),
    method<&ClsZipEntry::UnzipToSb>("UnzipToSb", withAsync),
    method<&ClsZipEntry::UnzipToStream>("UnzipToStream", withAsync),
    method<&ClsZipEntry::UnzipToString>("UnzipToString", withAsync),
};

extern constinit const ClassBinding zipEntryBinding =
    classBinding<ClsZipEntry>("ZipEntry", members, withEvents | withTaskCaller);

}  // namespace quarvel
