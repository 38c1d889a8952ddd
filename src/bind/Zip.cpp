#include "archive/api/Zip.h"

#include "api/BinData.h"
#include "api/StringArray.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    abortCurrent,
    property<&ClsZip::get_AppendFromDir, &ClsZip::put_AppendFromDir>("AppendFromDir"),
    property<&ClsZip::get_CaseSensitive, &ClsZip::put_CaseSensitive>("CaseSensitive"),
    property<&ClsZip::get_ClearArchiveAttribute, &ClsZip::put_ClearArchiveAttribute>("ClearArchiveAttribute"),
    property<&ClsZip::get_ClearReadOnlyAttr, &ClsZip::put_ClearReadOnlyAttr>("ClearReadOnlyAttr"),
    // An archive that is opened shows its own, if it has one; with the next one yours is back.
    property<&ClsZip::get_Comment, &ClsZip::put_Comment>("Comment"),
    property<&ClsZip::get_DecryptPassword, &ClsZip::put_DecryptPassword>("DecryptPassword"),
    property<&ClsZip::get_DiscardPaths, &ClsZip::put_DiscardPaths>("DiscardPaths"),
    property<&ClsZip::get_EncryptKeyLength, &ClsZip::put_EncryptKeyLength>("EncryptKeyLength"),
    // Encrypts what is written, by AES unless Encryption or PasswordProtect say otherwise. Entries of an opened archive
    // that were in the clear are encrypted, too.
    property<&ClsZip::get_EncryptPassword, &ClsZip::put_EncryptPassword>("EncryptPassword"),
    // 4 is AES, 0 none, whatever the password. An archive that is opened shows its own until you set another; with the
    // next one yours is back.
    property<&ClsZip::get_Encryption, &ClsZip::put_Encryption>("Encryption"),
    property<&ClsZip::get_FileCount>("FileCount"),
    // The file that is written. After CloseZip and WriteZipAndClose it is not written again before this is set, or
    // another archive is begun or opened.
    property<&ClsZip::get_FileName, &ClsZip::put_FileName>("FileName"),
    property<&ClsZip::get_HasZipFormatErrors>("HasZipFormatErrors"),
    heartbeatMs,
    // Whether the other files are packed or unpacked where one may not be read or written. Extract is false all the
    // same.
    property<&ClsZip::get_IgnoreAccessDenied, &ClsZip::put_IgnoreAccessDenied>("IgnoreAccessDenied"),
    property<&ClsZip::get_NumEntries>("NumEntries"),
    property<&ClsZip::get_OemCodePage, &ClsZip::put_OemCodePage>("OemCodePage"),
    property<&ClsZip::get_OverwriteExisting, &ClsZip::put_OverwriteExisting>("OverwriteExisting"),
    // The traditional protection, which every program knows and which is easily broken. Encryption reads 0 meanwhile.
    property<&ClsZip::get_PasswordProtect, &ClsZip::put_PasswordProtect>("PasswordProtect"),
    property<&ClsZip::get_PathPrefix, &ClsZip::put_PathPrefix>("PathPrefix"),
    percentDoneScale,
    property<&ClsZip::get_PwdProtCharset, &ClsZip::put_PwdProtCharset>("PwdProtCharset"),
    property<&ClsZip::get_TempDir, &ClsZip::put_TempDir>("TempDir"),
    property<&ClsZip::get_TextFlag, &ClsZip::put_TextFlag>("TextFlag"),
    uncommonOptions,
    property<&ClsZip::get_Zipx, &ClsZip::put_Zipx>("Zipx"),
    property<&ClsZip::get_ZipxDefaultAlg, &ClsZip::put_ZipxDefaultAlg>("ZipxDefaultAlg"),
    method<&ClsZip::AddNoCompressExtension>("AddNoCompressExtension"),
    method<&ClsZip::AppendBase64>("AppendBase64"),
    method<&ClsZip::AppendBd>("AppendBd"),
    method<&ClsZip::AppendCompressed>("AppendCompressed"),
    method<&ClsZip::AppendData>("AppendData"),
    method<&ClsZip::AppendDataEncoded>("AppendDataEncoded"),
    // An archive that stands in the folder leaves itself out.
    method<&ClsZip::AppendFiles>("AppendFiles", withAsync),
    method<&ClsZip::AppendFilesEx>("AppendFilesEx", withAsync),
    method<&ClsZip::AppendHex>("AppendHex"),
    method<&ClsZip::AppendMultiple>("AppendMultiple", withAsync),
    method<&ClsZip::AppendNew>("AppendNew"),
    method<&ClsZip::AppendNewDir>("AppendNewDir"),
    method<&ClsZip::AppendOneFileOrDir>("AppendOneFileOrDir", withAsync),
    method<&ClsZip::AppendString>("AppendString"),
    method<&ClsZip::AppendString2>("AppendString2"),
    method<&ClsZip::AppendZip>("AppendZip"),
    method<&ClsZip::CloseZip>("CloseZip"),
    method<&ClsZip::DeleteEntry>("DeleteEntry"),
    method<&ClsZip::ExcludeDir>("ExcludeDir"),
    method<&ClsZip::Extract>("Extract", withAsync),
    method<&ClsZip::ExtractInto>("ExtractInto"),
    method<&ClsZip::ExtractMatching>("ExtractMatching"),
    method<&ClsZip::ExtractNewer>("ExtractNewer"),
    method<&ClsZip::FirstEntry>("FirstEntry"),
    method<&ClsZip::FirstMatchingEntry>("FirstMatchingEntry"),
    method<&ClsZip::GetDirectoryAsXML>("GetDirectoryAsXML"),
    method<&ClsZip::GetEntryByID>("GetEntryByID"),
    method<&ClsZip::GetEntryByIndex>("GetEntryByIndex"),
    method<&ClsZip::GetEntryByName>("GetEntryByName"),
    method<&ClsZip::GetExclusions>("GetExclusions"),
    method<&ClsZip::InsertNew>("InsertNew"),
    method<&ClsZip::IsNoCompressExtension>("IsNoCompressExtension"),
    method<&ClsZip::IsPasswordProtected>("IsPasswordProtected"),
    method<&ClsZip::NewZip>("NewZip"),
    method<&ClsZip::OpenBd>("OpenBd"),
    method<&ClsZip::OpenFromByteData>("OpenFromByteData"),
    method<&ClsZip::OpenFromMemory>("OpenFromMemory"),
    method<&ClsZip::OpenZip>("OpenZip", withAsync),
    method<&ClsZip::QuickAppend>("QuickAppend", withAsync),
    method<&ClsZip::RemoveNoCompressExtension>("RemoveNoCompressExtension"),
    method<&ClsZip::SetCompressionLevel>("SetCompressionLevel"),
    method<&ClsZip::SetExclusions>("SetExclusions"),
    // For reading and writing. Set before an archive is opened, it only reads that one.
    method<&ClsZip::SetPassword>("SetPassword"),
    // The number of files that were written, or -1. Files that may not be written are not counted.
    method<&ClsZip::Unzip>("Unzip", withAsync | succeedsUnlessNegative),
    method<&ClsZip::UnzipInto>("UnzipInto", withAsync | succeedsUnlessNegative),
    method<&ClsZip::UnzipMatching>("UnzipMatching", withAsync | succeedsUnlessNegative),
    method<&ClsZip::UnzipMatchingInto>("UnzipMatchingInto", withAsync | succeedsUnlessNegative),
    method<&ClsZip::UnzipNewer>("UnzipNewer", withAsync | succeedsUnlessNegative),
    method<&ClsZip::VerifyPassword>("VerifyPassword"),
    method<&ClsZip::WriteBd>("WriteBd", withAsync),
    method<&ClsZip::WriteToMemory>("WriteToMemory", withAsync),
    method<&ClsZip::WriteZip>("WriteZip", withAsync),
    method<&ClsZip::WriteZipAndClose>("WriteZipAndClose", withAsync),
};

extern constinit const ClassBinding zipBinding = classBinding<ClsZip>("Zip", members, withEvents | withTaskCaller);

}  // namespace quarvel
