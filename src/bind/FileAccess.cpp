#include "api/FileAccess.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// Files and folders. Most members take a path: ReadEntireTextFile, WriteEntireTextFile, FileCopy, TreeDelete. For parts
// of large files, OpenForRead and its like open one file at a time, which FileRead, FileWrite and FileSeek work on
// until FileClose.
static constexpr Member members[] = {
    // Where relative paths begin: the folder of the whole program.
    property<&ClsFileAccess::get_CurrentDir>("CurrentDir"),
    // True when a read has met the end of the open file. A read that gives exactly the last bytes has not met it yet.
    property<&ClsFileAccess::get_EndOfFile>("EndOfFile"),
    // Why the last open failed. 0: it did not. 1: no right, or somebody has locked the file. 2: there is no such
    // folder, and with FileOpen no such file. 3: anything else, also that there is no file. 7: too many are open.
    property<&ClsFileAccess::get_FileOpenError>("FileOpenError"),
    // The same in words.
    property<&ClsFileAccess::get_FileOpenErrorMsg>("FileOpenErrorMsg"),
    // True keeps other objects, in other programs that use this module, too, from opening the file before FileClose,
    // and fails when one has it open. Programs that don't ask for locks open it all the same. Set it before the file is
    // opened.
    property<&ClsFileAccess::get_LockFileOnOpen, &ClsFileAccess::put_LockFileOnOpen>("LockFileOnOpen"),
    // As AppendText, in UTF-8.
    method<&ClsFileAccess::AppendAnsi>("AppendAnsi"),
    // Writes at the current place, as AppendText.
    method<&ClsFileAccess::AppendBd>("AppendBd"),
    // Writes at the current place, as AppendText.
    method<&ClsFileAccess::AppendSb>("AppendSb"),
    // Writes into the open file at the current place, which is the end only after OpenForAppend. False, with nothing
    // written, when the charset lacks a character.
    method<&ClsFileAccess::AppendText>("AppendText"),
    // The mark at the beginning of files in UTF-16.
    method<&ClsFileAccess::AppendUnicodeBOM>("AppendUnicodeBOM"),
    // The mark that some programs want at the beginning of files in UTF-8.
    method<&ClsFileAccess::AppendUtf8BOM>("AppendUtf8BOM"),
    // Makes the folders in which the file of this path will be; its own name counts as a file's.
    method<&ClsFileAccess::DirAutoCreate>("DirAutoCreate"),
    // Makes one folder, in one that is there. True, too, when it exists already.
    method<&ClsFileAccess::DirCreate>("DirCreate"),
    // Only an empty one. True, too, when there is none.
    method<&ClsFileAccess::DirDelete>("DirDelete"),
    // Makes the folder and those above it, as far as they are missing.
    method<&ClsFileAccess::DirEnsureExists>("DirEnsureExists"),
    method<&ClsFileAccess::FileClose>("FileClose"),
    // False, too, when one can't be read.
    method<&ClsFileAccess::FileContentsEqual>("FileContentsEqual"),
    // With failIfExists, a file that has the new path already stays as it is, and the answer is false; else it is
    // replaced.
    method<&ClsFileAccess::FileCopy>("FileCopy"),
    // True, too, when there is no such file. Folders: DirDelete, TreeDelete.
    method<&ClsFileAccess::FileDelete>("FileDelete"),
    // Also true for folders: FileType tells them apart.
    method<&ClsFileAccess::FileExists>("FileExists"),
    // 0: no. 1: yes, a file or a folder. -1: it can't be found out, such as without the right to look.
    method<&ClsFileAccess::FileExists3>("FileExists3", succeedsUnlessNegative),
    // With the numbers that Windows has for them. accessMode: 0x80000000 reads, 0x40000000 writes. shareMode: 0 locks.
    // createDisposition: 1 makes a new file, 2 makes or empties it, 3 wants one that is there, 4 makes it if need be, 5
    // empties one that is there. attributes: 0. OpenForRead and its like are simpler.
    method<&ClsFileAccess::FileOpen>("FileOpen"),
    // Reads on from the current place; fewer bytes than asked for at the end of the file, and none behind it.
    method<&ClsFileAccess::FileRead>("FileRead"),
    // As FileRead, added to what the object has.
    method<&ClsFileAccess::FileReadBd>("FileReadBd"),
    // Moves, too, but replaces nothing: what has the new path must go first.
    method<&ClsFileAccess::FileRename>("FileRename"),
    // Where the next read or write begins. The offset counts from the beginning for an origin of 0, from the current
    // place for 1, from the end for 2.
    method<&ClsFileAccess::FileSeek>("FileSeek"),
    // 0 when it can't be read, and from 4 GB on. FileSize64 knows larger ones.
    method<&ClsFileAccess::FileSize>("FileSize"),
    // 0, too, when it can't be read: FileSizeStr is null then.
    method<&ClsFileAccess::FileSize64>("FileSize64"),
    // As text, or null when it can't be read.
    method<&ClsFileAccess::FileSizeStr>("FileSizeStr"),
    // 0: there is nothing. 1: a file. 2: a folder. 3: a link. 4: a Windows shortcut (.lnk), also when the path lacks
    // its ending. 99: a device or the like. -1: it can't be found out.
    method<&ClsFileAccess::FileType>("FileType", succeedsUnlessNegative),
    // Writes into the open file at the current place, over what is there.
    method<&ClsFileAccess::FileWrite>("FileWrite"),
    // From an offset of the data on. For 0 bytes, all that follow.
    method<&ClsFileAccess::FileWriteBd>("FileWriteBd"),
    // A number with zeros in front, encoded: index 7 of length 5 in "base64" is "00007", written as "MDAwMDc=". For
    // services that take files in blocks and want IDs of one length.
    method<&ClsFileAccess::GenBlockId>("GenBlockId"),
    // With the slash at its end. Empty when the path has no folder.
    method<&ClsFileAccess::GetDirectoryName>("GetDirectoryName"),
    // With its dot, as in ".gz". A name without a dot comes as a whole.
    method<&ClsFileAccess::GetExtension>("GetExtension"),
    // What stands behind the last slash.
    method<&ClsFileAccess::GetFileName>("GetFileName"),
    // "archive.tar" for "archive.tar.gz".
    method<&ClsFileAccess::GetFileNameWithoutExtension>("GetFileNameWithoutExtension"),
    // which is 0 for the last change, 1 for the last access, 2 for when the file was made.
    method<&ClsFileAccess::GetFileTime>("GetFileTime"),
    method<&ClsFileAccess::GetLastModified>("GetLastModified"),
    // How many blocks of so many bytes the open file has, the last one being shorter. -1: it failed.
    method<&ClsFileAccess::GetNumBlocks>("GetNumBlocks", succeedsUnlessNegative),
    // A path that nothing has yet. The file is not made.
    method<&ClsFileAccess::GetTempFilename>("GetTempFilename"),
    // Begins at the end of the file, which is made if need be.
    method<&ClsFileAccess::OpenForAppend>("OpenForAppend"),
    method<&ClsFileAccess::OpenForRead>("OpenForRead"),
    // Begins at the beginning and leaves what is there. The file is made if need be.
    method<&ClsFileAccess::OpenForReadWrite>("OpenForReadWrite"),
    // Empties the file, or makes it.
    method<&ClsFileAccess::OpenForWrite>("OpenForWrite"),
    // In "base64", "hex" and so on: see BinData.GetEncoded.
    method<&ClsFileAccess::ReadBinaryToEncoded>("ReadBinaryToEncoded"),
    // Of the open file. The first block is 0, the last one may be shorter.
    method<&ClsFileAccess::ReadBlock>("ReadBlock"),
    // As ReadBlock, in place of what the object has.
    method<&ClsFileAccess::ReadBlockBd>("ReadBlockBd"),
    method<&ClsFileAccess::ReadEntireFile>("ReadEntireFile"),
    // Without the byte order mark. One of UTF-16 counts more than "utf-8". Bytes that are no text in the charset become
    // "�".
    method<&ClsFileAccess::ReadEntireTextFile>("ReadEntireTextFile"),
    // Adds the next part of the open file from beginMarker to endMarker, with both, to the object. 1: found. 0: there
    // is no more. -1: it failed. startAtBeginning for the first one.
    method<&ClsFileAccess::ReadNextFragment>("ReadNextFragment", succeedsUnlessNegative),
    // Joins what SplitFile has made, until a number is missing.
    method<&ClsFileAccess::ReassembleFile>("ReassembleFile"),
    // Replaces all occurrences in a file. How many they were, or -1.
    method<&ClsFileAccess::ReplaceStrings>("ReplaceStrings", succeedsUnlessNegative),
    // For the whole program. Better take process.chdir(): process.cwd() and path.resolve() go on with the old folder
    // after this one.
    method<&ClsFileAccess::SetCurrentDir>("SetCurrentDir"),
    // When a file was made can't be changed here: created has no effect.
    method<&ClsFileAccess::SetFileTimes>("SetFileTimes"),
    // Also the time of the last access.
    method<&ClsFileAccess::SetLastModified>("SetLastModified"),
    // Makes files of partSize bytes, named as in "part1.bin", "part2.bin". Further ones of a longer file that was split
    // under the same names are removed.
    method<&ClsFileAccess::SplitFile>("SplitFile"),
    // Makes a link that leads to targetPath.
    method<&ClsFileAccess::SymlinkCreate>("SymlinkCreate"),
    // The whole path, also for Windows shortcuts (.lnk). Null for anything else.
    method<&ClsFileAccess::SymlinkTarget>("SymlinkTarget"),
    // Deletes a folder with all that is in it. A link is deleted, not what it leads to. A path that ends in "." or ".."
    // is refused. True, too, when there is none.
    method<&ClsFileAccess::TreeDelete>("TreeDelete"),
    // Cuts the open file off at the current place.
    method<&ClsFileAccess::Truncate>("Truncate"),
    // Replaces a file that is there.
    method<&ClsFileAccess::WriteEntireFile>("WriteEntireFile"),
    // Replaces a file that is there. includePreamble puts a byte order mark in front. False, with nothing written, when
    // the charset lacks a character.
    method<&ClsFileAccess::WriteEntireTextFile>("WriteEntireTextFile"),
};

extern constinit const ClassBinding fileAccessBinding = classBinding<ClsFileAccess>("FileAccess", members);

}  // namespace quarvel
