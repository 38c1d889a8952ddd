#include "archive/api/ZipEntry.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/Stream.h"
#include "api/StringBuilder.h"
#include "bind/base.h"

namespace quarvel {

// A file or folder in a Zip, as FirstEntry, GetEntryByName and AppendData give it. Changes go into the file when the
// Zip is written. After WriteZip, and once it is deleted from the Zip, all is empty and fails.
static constexpr Member members[] = {
    property<&ClsZipEntry::get_Comment, &ClsZipEntry::put_Comment>("Comment"),
    // In bytes; -1 from 4 GB on. As UncompressedLength before it is written.
    property<&ClsZipEntry::get_CompressedLength>("CompressedLength"),
    // In bytes. As UncompressedLength64 before it is written.
    property<&ClsZipEntry::get_CompressedLength64>("CompressedLength64"),
    // From 0 to 9, for when it is written.
    property<&ClsZipEntry::get_CompressionLevel, &ClsZipEntry::put_CompressionLevel>("CompressionLevel"),
    // 8: deflate, as usual. 0: stored as it is. Others: see Zip.ZipxDefaultAlg.
    property<&ClsZipEntry::get_CompressionMethod, &ClsZipEntry::put_CompressionMethod>("CompressionMethod"),
    // The checksum (CRC-32) that the archive has for the contents, as a signed number; 0 for files that are not written
    // yet. ZipCrc makes the same.
    property<&ClsZipEntry::get_Crc>("Crc"),
    // For AES: 128, 192 or 256 bits. 0: no AES.
    property<&ClsZipEntry::get_EncryptionKeyLen>("EncryptionKeyLen"),
    // See Zip.GetEntryByID.
    property<&ClsZipEntry::get_EntryID>("EntryID"),
    // 0: it was in the archive that was opened. 1: a file on the disk that is added. 2: data that are added. 4: a new
    // folder.
    property<&ClsZipEntry::get_EntryType>("EntryType"),
    // The last change, as in "Thu, 02 Sep 2021 13:15:00 +0200".
    property<&ClsZipEntry::get_FileDateTimeStr, &ClsZipEntry::put_FileDateTimeStr>("FileDateTimeStr"),
    // With its path, as in "a/b.txt"; folders end with "/" once they were written. Setting it renames the entry.
    property<&ClsZipEntry::get_FileName, &ClsZipEntry::put_FileName>("FileName"),
    // The name's bytes as the archive has them, for names in a charset that is not known.
    property<&ClsZipEntry::get_FileNameHex>("FileNameHex"),
    heartbeatMs,
    property<&ClsZipEntry::get_IsAesEncrypted>("IsAesEncrypted"),
    property<&ClsZipEntry::get_IsDirectory>("IsDirectory"),
    // What the archive says of it, which changes nothing.
    property<&ClsZipEntry::get_TextFlag, &ClsZipEntry::put_TextFlag>("TextFlag"),
    // In bytes; -1 from 4 GB on.
    property<&ClsZipEntry::get_UncompressedLength>("UncompressedLength"),
    // In bytes.
    property<&ClsZipEntry::get_UncompressedLength64>("UncompressedLength64"),
    // Adds to the end of what it has.
    method<&ClsZipEntry::AppendData>("AppendData", withAsync),
    // Adds to the end of what it has, in this charset.
    method<&ClsZipEntry::AppendString>("AppendString", withAsync),
    // The bytes as the archive has them, compressed. Inflate unpacks.
    method<&ClsZipEntry::Copy>("Copy"),
    // As Copy.
    method<&ClsZipEntry::CopyToBase64>("CopyToBase64"),
    // As Copy.
    method<&ClsZipEntry::CopyToHex>("CopyToHex"),
    // Into a folder, with the path that it has in the archive. Replaces a file that is there.
    method<&ClsZipEntry::Extract>("Extract", withAsync),
    // Right into the folder, which has to exist. Replaces a file that is there.
    method<&ClsZipEntry::ExtractInto>("ExtractInto", withAsync),
    // The time of the last change.
    method<&ClsZipEntry::GetDt>("GetDt"),
    // The bytes of the file. Empty when it failed: ask LastMethodSuccess.
    method<&ClsZipEntry::Inflate>("Inflate", withAsync),
    // Gives null behind the last one.
    method<&ClsZipEntry::NextEntry>("NextEntry"),
    // The pattern is for the whole path; "*" stands for any text. null when there is none any more.
    method<&ClsZipEntry::NextMatchingEntry>("NextMatchingEntry"),
    method<&ClsZipEntry::ReplaceData>("ReplaceData"),
    // In this charset.
    method<&ClsZipEntry::ReplaceString>("ReplaceString"),
    // The time of the last change.
    method<&ClsZipEntry::SetDt>("SetDt"),
    // Adds the file's bytes to what the object has.
    method<&ClsZipEntry::UnzipToBd>("UnzipToBd", withAsync),
    // As UnzipToString. Adds to the text that is there.
    method<&ClsZipEntry::UnzipToSb>("UnzipToSb", withAsync),
    // In a task, so that another can read the stream meanwhile.
    method<&ClsZipEntry::UnzipToStream>("UnzipToStream", withAsync),
    // The text in this charset. lineEnds: 0 leaves them as they are, 1 makes them LF, 2 CRLF.
    method<&ClsZipEntry::UnzipToString>("UnzipToString", withAsync),
};

extern constinit const ClassBinding zipEntryBinding =
    classBinding<ClsZipEntry>("ZipEntry", members, withEvents | withTaskCaller);

}  // namespace quarvel
