#include "archive/api/Zip.h"

#include "api/BinData.h"
#include "api/StringArray.h"
#include "bind/base.h"

namespace quarvel {

// Zip archives. To make one: NewZip, AppendFiles or AppendString, WriteZip. To read one: OpenZip, then Unzip, or
// GetEntryByName, which gives a ZipEntry. An archive that was opened can be changed, and written by WriteZip.
static constexpr Member members[] = {
    abortCurrent,
    // The folder in which relative paths of files to add begin; entries are called without it. "." at first.
    property<&ClsZip::get_AppendFromDir, &ClsZip::put_AppendFromDir>("AppendFromDir"),
    // Whether letter case counts when entries are asked for by name, or unpacked by a pattern. False at first.
    property<&ClsZip::get_CaseSensitive, &ClsZip::put_CaseSensitive>("CaseSensitive"),
    // Has no effect.
    property<&ClsZip::get_ClearArchiveAttribute, &ClsZip::put_ClearArchiveAttribute>("ClearArchiveAttribute"),
    // True lets files that are unpacked be written to, whatever the archive says. False at first.
    property<&ClsZip::get_ClearReadOnlyAttr, &ClsZip::put_ClearReadOnlyAttr>("ClearReadOnlyAttr"),
    // An archive that is opened shows its own, if it has one; with the next one yours is back.
    property<&ClsZip::get_Comment, &ClsZip::put_Comment>("Comment"),
    // Opens encrypted entries. VerifyPassword tells whether it is right.
    property<&ClsZip::get_DecryptPassword, &ClsZip::put_DecryptPassword>("DecryptPassword"),
    // True stores files by their names alone, and no folders. False at first.
    property<&ClsZip::get_DiscardPaths, &ClsZip::put_DiscardPaths>("DiscardPaths"),
    // For AES: 128 bits, as at first, 192 or 256.
    property<&ClsZip::get_EncryptKeyLength, &ClsZip::put_EncryptKeyLength>("EncryptKeyLength"),
    // Encrypts what is written, by AES unless Encryption or PasswordProtect say otherwise. Entries of an opened archive
    // that were in the clear are encrypted, too.
    property<&ClsZip::get_EncryptPassword, &ClsZip::put_EncryptPassword>("EncryptPassword"),
    // 4 is AES, 0 none, whatever the password. An archive that is opened shows its own until you set another; with the
    // next one yours is back.
    property<&ClsZip::get_Encryption, &ClsZip::put_Encryption>("Encryption"),
    // Entries that are no folders.
    property<&ClsZip::get_FileCount>("FileCount"),
    // The file that is written. After CloseZip and WriteZipAndClose it is not written again before this is set, or
    // another archive is begun or opened.
    property<&ClsZip::get_FileName, &ClsZip::put_FileName>("FileName"),
    // Whether the archive that was to be opened last is none, or damaged.
    property<&ClsZip::get_HasZipFormatErrors>("HasZipFormatErrors"),
    heartbeatMs,
    // Whether the other files are packed or unpacked where one may not be read or written. True at first: WriteZip is
    // then true, and LastErrorText names what it left out; Extract is false.
    property<&ClsZip::get_IgnoreAccessDenied, &ClsZip::put_IgnoreAccessDenied>("IgnoreAccessDenied"),
    // Files and folders.
    property<&ClsZip::get_NumEntries>("NumEntries"),
    // For names that are not in UTF-8: a number such as 437 or 1252. 65001, as at first, is UTF-8.
    property<&ClsZip::get_OemCodePage, &ClsZip::put_OemCodePage>("OemCodePage"),
    // False lets unpacking leave files alone that are there. True at first.
    property<&ClsZip::get_OverwriteExisting, &ClsZip::put_OverwriteExisting>("OverwriteExisting"),
    // Encrypts in the old way, which every program reads and which is quickly broken: for secrets leave it off.
    // Encryption reads 0 meanwhile.
    property<&ClsZip::get_PasswordProtect, &ClsZip::put_PasswordProtect>("PasswordProtect"),
    // Stands before the names of files that are added from the disk from now on, as in "backup/".
    property<&ClsZip::get_PathPrefix, &ClsZip::put_PathPrefix>("PathPrefix"),
    percentDoneScale,
    // That of passwords in the old way of PasswordProtect.
    property<&ClsZip::get_PwdProtCharset, &ClsZip::put_PwdProtCharset>("PwdProtCharset"),
    // Has no effect: a new archive is written beside the one that it replaces.
    property<&ClsZip::get_TempDir, &ClsZip::put_TempDir>("TempDir"),
    // Marks new entries as text.
    property<&ClsZip::get_TextFlag, &ClsZip::put_TextFlag>("TextFlag"),
    uncommonOptions,
    // True packs new entries by ZipxDefaultAlg, which fewer programs can read. False at first.
    property<&ClsZip::get_Zipx, &ClsZip::put_Zipx>("Zipx"),
    // "deflate", as at first, "bzip2", "lzma" or "ppmd". For Zipx = true.
    property<&ClsZip::get_ZipxDefaultAlg, &ClsZip::put_ZipxDefaultAlg>("ZipxDefaultAlg"),
    // Files whose names end so are stored as they are, as "jpg", "zip", "png" and others are at first. For "docx" and
    // the like that saves time.
    method<&ClsZip::AddNoCompressExtension>("AddNoCompressExtension"),
    // Data that were compressed before, by deflate without any header, in base64. For others there is
    // AppendDataEncoded.
    method<&ClsZip::AppendBase64>("AppendBase64"),
    // As AppendData.
    method<&ClsZip::AppendBd>("AppendBd"),
    // Data that were compressed before, as by zlib.deflateRawSync. For others there is AppendData.
    method<&ClsZip::AppendCompressed>("AppendCompressed"),
    // The name may have folders in it: "a/b.txt". One that is there already stays, beside the new one.
    method<&ClsZip::AppendData>("AppendData"),
    // Data as text in this encoding: "base64", "hex".
    method<&ClsZip::AppendDataEncoded>("AppendDataEncoded"),
    // `a/b` stores the files in it as "c.txt", and `a/b/*` as "a/b/c.txt"; `a/b/*.txt` takes some. With an absolute
    // path they are stored as "c.txt" either way. recurse takes what is in the folders below. True, too, when nothing
    // matches: look at NumEntries. Files are read when the archive is written, and those that have gone by then are
    // left out. An archive that stands in the folder leaves itself out. A link to a file is stored as that file, one to
    // a folder below as an empty folder: add what it leads to, too.
    method<&ClsZip::AppendFiles>("AppendFiles", withAsync),
    // As AppendFiles. saveExtraPath stores absolute paths whole ("home/ann/a/b/c.txt"); without includeHidden, names
    // that begin with a dot are left out. archiveOnly and includeSystem change nothing here.
    method<&ClsZip::AppendFilesEx>("AppendFilesEx", withAsync),
    // As AppendBase64, in hexadecimal digits.
    method<&ClsZip::AppendHex>("AppendHex"),
    // As AppendFiles, for many patterns.
    method<&ClsZip::AppendMultiple>("AppendMultiple", withAsync),
    // An empty file, to be filled by ZipEntry.AppendData.
    method<&ClsZip::AppendNew>("AppendNew"),
    // An empty folder.
    method<&ClsZip::AppendNewDir>("AppendNewDir"),
    // A relative path to a file is stored whole, of an absolute one only the name, unless saveExtraPath is true. Of a
    // folder only itself is added, and nothing in it.
    method<&ClsZip::AppendOneFileOrDir>("AppendOneFileOrDir", withAsync),
    // As AppendData, in UTF-8.
    method<&ClsZip::AppendString>("AppendString"),
    // As AppendData, in this charset.
    method<&ClsZip::AppendString2>("AppendString2"),
    // All entries of another archive.
    method<&ClsZip::AppendZip>("AppendZip"),
    // Lets the file of the archive go. Begin with NewZip or OpenZip again.
    method<&ClsZip::CloseZip>("CloseZip"),
    // It goes from the file when the archive is written.
    method<&ClsZip::DeleteEntry>("DeleteEntry"),
    // Leaves out folders of that name, wherever they are, and what is in them, when files are added.
    method<&ClsZip::ExcludeDir>("ExcludeDir"),
    // Into a folder, with those of the archive, all made where they are missing. False when one file could not be
    // written. Nothing gets outside of the folder. New files and folders get the permissions that the archive has; what
    // is replaced keeps its own. Where a file fails on the way, as on a full disk, the one that it replaces is gone,
    // too.
    method<&ClsZip::Extract>("Extract", withAsync),
    // As Extract, but all files go right into the folder, which has to exist. Of files with the same name the last one
    // stays.
    method<&ClsZip::ExtractInto>("ExtractInto"),
    // As Extract, for paths such as `*.txt` or `a/b/*`; `*` stands for any text, also with "/" in it. True, too, when
    // nothing matches: UnzipMatching counts.
    method<&ClsZip::ExtractMatching>("ExtractMatching"),
    // As Extract, without files that are there and as new.
    method<&ClsZip::ExtractNewer>("ExtractNewer"),
    // NextEntry of the ZipEntry gives the others. null when there is none.
    method<&ClsZip::FirstEntry>("FirstEntry"),
    // The pattern is for the whole path, in letters of any case; "*" stands for any text, also with "/" in it.
    method<&ClsZip::FirstMatchingEntry>("FirstMatchingEntry"),
    // The names of all entries.
    method<&ClsZip::GetDirectoryAsXML>("GetDirectoryAsXML"),
    // By ZipEntry.EntryID, which stays the same until WriteZip.
    method<&ClsZip::GetEntryByID>("GetEntryByID"),
    // The first is 0. Gives null when there is none.
    method<&ClsZip::GetEntryByIndex>("GetEntryByIndex"),
    // With its path, as in "a/b.txt". Gives null when there is none.
    method<&ClsZip::GetEntryByName>("GetEntryByName"),
    // What SetExclusions has set.
    method<&ClsZip::GetExclusions>("GetExclusions"),
    // As AppendNew: the entry comes last, whatever beforeIndex says.
    method<&ClsZip::InsertNew>("InsertNew"),
    // See AddNoCompressExtension.
    method<&ClsZip::IsNoCompressExtension>("IsNoCompressExtension"),
    // Of any archive file, which need not be open.
    method<&ClsZip::IsPasswordProtected>("IsPasswordProtected"),
    // Begins an empty archive. The file is written by WriteZip.
    method<&ClsZip::NewZip>("NewZip"),
    method<&ClsZip::OpenBd>("OpenBd"),
    // As OpenFromMemory.
    method<&ClsZip::OpenFromByteData>("OpenFromByteData"),
    // An archive in memory; WriteZip writes it to FileName.
    method<&ClsZip::OpenFromMemory>("OpenFromMemory"),
    // Reads the names; files are unpacked when you ask for them.
    method<&ClsZip::OpenZip>("OpenZip", withAsync),
    // Adds the entries of this archive to a file that exists, without writing that anew. An archive behind a program is
    // refused. A program that is killed meanwhile leaves an archive that only "zip -FF" can open; WriteZip keeps the
    // old one whole.
    method<&ClsZip::QuickAppend>("QuickAppend", withAsync),
    // See AddNoCompressExtension.
    method<&ClsZip::RemoveNoCompressExtension>("RemoveNoCompressExtension"),
    // From 0 (none) to 9 (smallest and slowest); 6 at first. For all that is added, before and after.
    method<&ClsZip::SetCompressionLevel>("SetCompressionLevel"),
    // Patterns of files that are left out when files are added, such as "*.tmp".
    method<&ClsZip::SetExclusions>("SetExclusions"),
    // For reading and writing. Set before an archive is opened, it only reads that one.
    method<&ClsZip::SetPassword>("SetPassword"),
    // Into a folder, with those of the archive, all made where they are missing. The result is how many files were
    // written, and -1 when one of them failed; the others are there all the same. Folders don't count, nor do files
    // that may not be written. Nothing gets outside of the folder.
    method<&ClsZip::Unzip>("Unzip", withAsync | succeedsUnlessNegative),
    // As Unzip, but all files go right into the folder, which has to exist. Of files with the same name the last one
    // stays.
    method<&ClsZip::UnzipInto>("UnzipInto", withAsync | succeedsUnlessNegative),
    // As Unzip, for paths such as `*.txt` or `a/b/*`; `*` stands for any text, also with "/" in it. verbose makes the
    // log longer.
    method<&ClsZip::UnzipMatching>("UnzipMatching", withAsync | succeedsUnlessNegative),
    // As UnzipMatching, but all files go right into the folder, which has to exist.
    method<&ClsZip::UnzipMatchingInto>("UnzipMatchingInto", withAsync | succeedsUnlessNegative),
    // As Unzip, without files that are there and as new.
    method<&ClsZip::UnzipNewer>("UnzipNewer", withAsync | succeedsUnlessNegative),
    // Whether DecryptPassword opens the archive. True when it is not encrypted.
    method<&ClsZip::VerifyPassword>("VerifyPassword"),
    // Adds the archive to the data that are there.
    method<&ClsZip::WriteBd>("WriteBd", withAsync),
    // Empty when it failed: ask LastMethodSuccess.
    method<&ClsZip::WriteToMemory>("WriteToMemory", withAsync),
    // Writes FileName, and replaces the archive of that name only when the new one is whole. It stays open, but each
    // ZipEntry has to be asked for anew.
    method<&ClsZip::WriteZip>("WriteZip", withAsync),
    // As WriteZip, and lets the file go.
    method<&ClsZip::WriteZipAndClose>("WriteZipAndClose", withAsync),
};

extern constinit const ClassBinding zipBinding = classBinding<ClsZip>("Zip", members, withEvents | withTaskCaller);

}  // namespace quarvel
