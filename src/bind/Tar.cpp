#include "archive/api/Tar.h"

#include "api/BinData.h"
#include "bind/base.h"

namespace quarvel {

// Tar archives. To make one: AddDirRoot or AddFile, then WriteTar or WriteTarGz. To unpack one: UntarFromDir, then
// Untar or UntarGz. All lists and settings stay for the next archive.
static constexpr Member members[] = {
    // Has Untar and its like put into XmlListing what is in the archive. False at first.
    property<&ClsTar::get_CaptureXmlListing, &ClsTar::put_CaptureXmlListing>("CaptureXmlListing"),
    // That of names in archives that are read; "utf-8" at first. Those that are written have UTF-8.
    property<&ClsTar::get_Charset, &ClsTar::put_Charset>("Charset"),
    // Permissions of folders in new archives, such as 0o755. Unset, they keep those that they have on the disk.
    property<&ClsTar::get_DirMode, &ClsTar::put_DirMode>("DirMode"),
    // A folder in the archive into which all goes but what AddFile2 adds, as in "app-1.0".
    property<&ClsTar::get_DirPrefix, &ClsTar::put_DirPrefix>("DirPrefix"),
    // Permissions of files in new archives, such as 0o644. Unset, they keep those that they have on the disk.
    property<&ClsTar::get_FileMode, &ClsTar::put_FileMode>("FileMode"),
    // Of all that is written; 1000 at first.
    property<&ClsTar::get_GroupId, &ClsTar::put_GroupId>("GroupId"),
    // Of all that is written; at first the name of the user who runs the program.
    property<&ClsTar::get_GroupName, &ClsTar::put_GroupName>("GroupName"),
    heartbeatMs,
    // Whether letter case counts in MustMatch, MustNotMatch and the patterns of methods. False at first.
    property<&ClsTar::get_UntarCaseSensitive, &ClsTar::put_UntarCaseSensitive>("MatchCaseSensitive"),
    // Which files are packed and unpacked: a pattern such as `*.txt` for the path (on the disk, or in the archive), or
    // the name of a file. `*` stands for any text, also with "/" in it. Empty: all.
    property<&ClsTar::get_MustMatch, &ClsTar::put_MustMatch>("MustMatch"),
    // Which ones are left out: a pattern for the whole path, as in `*.tmp` or `*secret.txt`. A name alone is not
    // enough.
    property<&ClsTar::get_MustNotMatch, &ClsTar::put_MustNotMatch>("MustNotMatch"),
    // True, as at first, takes "/etc/x" in an archive for "etc/x", which counts for MustMatch. Nothing gets outside of
    // UntarFromDir either way.
    property<&ClsTar::get_NoAbsolutePaths, &ClsTar::put_NoAbsolutePaths>("NoAbsolutePaths"),
    property<&ClsTar::get_NumDirRoots>("NumDirRoots"),
    percentDoneScale,
    // For files whose names end with .sh, .csh, .bash or .bsh. Unset, they keep the permissions that they have on the
    // disk.
    property<&ClsTar::get_ScriptFileMode, &ClsTar::put_ScriptFileMode>("ScriptFileMode"),
    // True lets Untar count, and write nothing. False at first.
    property<&ClsTar::get_SuppressOutput, &ClsTar::put_SuppressOutput>("SuppressOutput"),
    // The same as MatchCaseSensitive.
    property<&ClsTar::get_UntarCaseSensitive, &ClsTar::put_UntarCaseSensitive>("UntarCaseSensitive"),
    // Has LastErrorText name each file that is unpacked.
    property<&ClsTar::get_UntarDebugLog, &ClsTar::put_UntarDebugLog>("UntarDebugLog"),
    // True puts all files right into UntarFromDir, without the folders of the archive. False at first.
    property<&ClsTar::get_UntarDiscardPaths, &ClsTar::put_UntarDiscardPaths>("UntarDiscardPaths"),
    // The folder into which archives are unpacked; "." at first. It is made when it is missing.
    property<&ClsTar::get_UntarFromDir, &ClsTar::put_UntarFromDir>("UntarFromDir"),
    // Unpacks so many entries of a plain .tar archive at most, and all of any other. 0, as at first: all.
    property<&ClsTar::get_UntarMaxCount, &ClsTar::put_UntarMaxCount>("UntarMaxCount"),
    // Of all that is written; 1000 at first.
    property<&ClsTar::get_UserId, &ClsTar::put_UserId>("UserId"),
    // Of all that is written; at first that of who runs the program.
    property<&ClsTar::get_UserName, &ClsTar::put_UserName>("UserName"),
    // "gnu", as at first, "pax" or "ustar".
    property<&ClsTar::get_WriteFormat, &ClsTar::put_WriteFormat>("WriteFormat"),
    // What CaptureXmlListing has caught.
    property<&ClsTar::get_XmlListing, &ClsTar::put_XmlListing>("XmlListing"),
    // Adds what is in the folder, with all below it, to the next archive. The folder's own name is not stored:
    // AddDirRoot2('app', 'dist/app') does that.
    method<&ClsTar::AddDirRoot>("AddDirRoot"),
    // As AddDirRoot. All goes into the folder pathPrefix of the archive.
    method<&ClsTar::AddDirRoot2>("AddDirRoot2"),
    // Stored by its name alone; AddFile2 gives a path.
    method<&ClsTar::AddFile>("AddFile"),
    // pathInTar is the whole path in the archive, as in "docs/readme.txt".
    method<&ClsTar::AddFile2>("AddFile2"),
    // Forgets what AddDirRoot and AddFile have added, which otherwise goes into the next archive, too.
    method<&ClsTar::ClearDirRootsAndFiles>("ClearDirRootsAndFiles"),
    // A Debian package of two .tar.gz archives: that with the control files, and that with what is to be installed.
    method<&ClsTar::CreateDeb>("CreateDeb"),
    // The first is 0.
    method<&ClsTar::GetDirRoot>("GetDirRoot"),
    // Names, sizes, times and all else that the archive says of its files.
    method<&ClsTar::ListXml>("ListXml", withAsync),
    // A plain .tar file into UntarFromDir. The result is how many files, folders and links were made, or -1. It ends at
    // a file that `tar --sparse` has stored without its gaps.
    method<&ClsTar::Untar>("Untar", withAsync | succeedsUnlessNegative),
    // As Untar, for .tar.bz2.
    method<&ClsTar::UntarBz2>("UntarBz2", withAsync),
    // The first file of a plain .tar that matches, such as "*.txt". Adds its bytes to the data.
    method<&ClsTar::UntarFirstMatchingToBd>("UntarFirstMatchingToBd"),
    // As UntarFirstMatchingToBd, of an archive in memory. Empty when there is none.
    method<&ClsTar::UntarFirstMatchingToMemory>("UntarFirstMatchingToMemory"),
    // As Untar.
    method<&ClsTar::UntarFromMemory>("UntarFromMemory", withAsync | succeedsUnlessNegative),
    // As Untar, for .tar.gz.
    method<&ClsTar::UntarGz>("UntarGz", withAsync),
    // As Untar, for .tar.Z.
    method<&ClsTar::UntarZ>("UntarZ", withAsync),
    // Whether a plain .tar file is whole. Writes nothing.
    method<&ClsTar::VerifyTar>("VerifyTar", withAsync),
    // Replaces a file that is there. False when a file could not be read.
    method<&ClsTar::WriteTar>("WriteTar", withAsync),
    // As WriteTar, smaller and much slower than WriteTarGz.
    method<&ClsTar::WriteTarBz2>("WriteTarBz2", withAsync),
    // As WriteTar, compressed.
    method<&ClsTar::WriteTarGz>("WriteTarGz", withAsync),
};

extern constinit const ClassBinding tarBinding = classBinding<ClsTar>("Tar", members, withEvents | withTaskCaller);

}  // namespace quarvel
