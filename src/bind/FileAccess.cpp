#include "api/FileAccess.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsFileAccess::get_CurrentDir>("CurrentDir"),
    property<&ClsFileAccess::get_EndOfFile>("EndOfFile"),
    property<&ClsFileAccess::get_FileOpenError>("FileOpenError"),
    property<&ClsFileAccess::get_FileOpenErrorMsg>("FileOpenErrorMsg"),
    property<&ClsFileAccess::get_LockFileOnOpen, &ClsFileAccess::put_LockFileOnOpen>("LockFileOnOpen"),
    method<&ClsFileAccess::AppendAnsi>("AppendAnsi"),
    method<&ClsFileAccess::AppendBd>("AppendBd"),
    method<&ClsFileAccess::AppendSb>("AppendSb"),
    method<&ClsFileAccess::AppendText>("AppendText"),
    method<&ClsFileAccess::AppendUnicodeBOM>("AppendUnicodeBOM"),
    method<&ClsFileAccess::AppendUtf8BOM>("AppendUtf8BOM"),
    method<&ClsFileAccess::DirAutoCreate>("DirAutoCreate"),
    method<&ClsFileAccess::DirCreate>("DirCreate"),
    method<&ClsFileAccess::DirDelete>("DirDelete"),
    method<&ClsFileAccess::DirEnsureExists>("DirEnsureExists"),
    method<&ClsFileAccess::FileClose>("FileClose"),
    method<&ClsFileAccess::FileContentsEqual>("FileContentsEqual"),
    method<&ClsFileAccess::FileCopy>("FileCopy"),
    method<&ClsFileAccess::FileDelete>("FileDelete"),
    method<&ClsFileAccess::FileExists>("FileExists"),
    method<&ClsFileAccess::FileExists3>("FileExists3", succeedsUnlessNegative),
    method<&ClsFileAccess::FileOpen>("FileOpen"),
    method<&ClsFileAccess::FileRead>("FileRead"),
    method<&ClsFileAccess::FileReadBd>("FileReadBd"),
    method<&ClsFileAccess::FileRename>("FileRename"),
    method<&ClsFileAccess::FileSeek>("FileSeek"),
    method<&ClsFileAccess::FileSize>("FileSize"),
    method<&ClsFileAccess::FileSize64>("FileSize64"),
    method<&ClsFileAccess::FileSizeStr>("FileSizeStr"),
    method<&ClsFileAccess::FileType>("FileType", succeedsUnlessNegative),
    method<&ClsFileAccess::FileWrite>("FileWrite"),
    method<&ClsFileAccess::FileWriteBd>("FileWriteBd"),
    method<&ClsFileAccess::GenBlockId>("GenBlockId"),
    method<&ClsFileAccess::GetDirectoryName>("GetDirectoryName"),
    method<&ClsFileAccess::GetExtension>("GetExtension"),
    method<&ClsFileAccess::GetFileName>("GetFileName"),
    method<&ClsFileAccess::GetFileNameWithoutExtension>("GetFileNameWithoutExtension"),
    method<&ClsFileAccess::GetFileTime>("GetFileTime"),
    method<&ClsFileAccess::GetLastModified>("GetLastModified"),
    method<&ClsFileAccess::GetNumBlocks>("GetNumBlocks", succeedsUnlessNegative),
    method<&ClsFileAccess::GetTempFilename>("GetTempFilename"),
    method<&ClsFileAccess::OpenForAppend>("OpenForAppend"),
    method<&ClsFileAccess::OpenForRead>("OpenForRead"),
    method<&ClsFileAccess::OpenForReadWrite>("OpenForReadWrite"),
    method<&ClsFileAccess::OpenForWrite>("OpenForWrite"),
    method<&ClsFileAccess::ReadBinaryToEncoded>("ReadBinaryToEncoded"),
    method<&ClsFileAccess::ReadBlock>("ReadBlock"),
    method<&ClsFileAccess::ReadBlockBd>("ReadBlockBd"),
    method<&ClsFileAccess::ReadEntireFile>("ReadEntireFile"),
    method<&ClsFileAccess::ReadEntireTextFile>("ReadEntireTextFile"),
    method<&ClsFileAccess::ReadNextFragment>("ReadNextFragment", succeedsUnlessNegative),
    method<&ClsFileAccess::ReassembleFile>("ReassembleFile"),
    method<&ClsFileAccess::ReplaceStrings>("ReplaceStrings", succeedsUnlessNegative),
    method<&ClsFileAccess::SetCurrentDir>("SetCurrentDir"),
    method<&ClsFileAccess::SetFileTimes>("SetFileTimes"),
    method<&ClsFileAccess::SetLastModified>("SetLastModified"),
    // The parts are numbered from 1. Further ones of a longer file that was split under the same names are removed.
    method<&ClsFileAccess::SplitFile>("SplitFile"),
    method<&ClsFileAccess::SymlinkCreate>("SymlinkCreate"),
    method<&ClsFileAccess::SymlinkTarget>("SymlinkTarget"),
    // A link is deleted, not what it leads to. A path that ends in "." or ".." is refused.
    method<&ClsFileAccess::TreeDelete>("TreeDelete"),
    method<&ClsFileAccess::Truncate>("Truncate"),
    method<&ClsFileAccess::WriteEntireFile>("WriteEntireFile"),
    method<&ClsFileAccess::WriteEntireTextFile>("WriteEntireTextFile"),
};

extern constinit const ClassBinding fileAccessBinding = classBinding<ClsFileAccess>("FileAccess", members);

}  // namespace quarvel
