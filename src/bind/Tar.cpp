#include "archive/api/Tar.h"

#include "api/BinData.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsTar::get_CaptureXmlListing, &ClsTar::put_CaptureXmlListing>("CaptureXmlListing"),
    property<&ClsTar::get_Charset, &ClsTar::put_Charset>("Charset"),
    // Unset, folders keep the permissions that they have on the disk.
    property<&ClsTar::get_DirMode, &ClsTar::put_DirMode>("DirMode"),
    property<&ClsTar::get_DirPrefix, &ClsTar::put_DirPrefix>("DirPrefix"),
    // Unset, files keep the permissions that they have on the disk.
    property<&ClsTar::get_FileMode, &ClsTar::put_FileMode>("FileMode"),
    property<&ClsTar::get_GroupId, &ClsTar::put_GroupId>("GroupId"),
    property<&ClsTar::get_GroupName, &ClsTar::put_GroupName>("GroupName"),
    heartbeatMs,
    property<&ClsTar::get_UntarCaseSensitive, &ClsTar::put_UntarCaseSensitive>("MatchCaseSensitive"),
    property<&ClsTar::get_MustMatch, &ClsTar::put_MustMatch>("MustMatch"),
    property<&ClsTar::get_MustNotMatch, &ClsTar::put_MustNotMatch>("MustNotMatch"),
    property<&ClsTar::get_NoAbsolutePaths, &ClsTar::put_NoAbsolutePaths>("NoAbsolutePaths"),
    property<&ClsTar::get_NumDirRoots>("NumDirRoots"),
    percentDoneScale,
    // For files whose names end with .sh, .csh, .bash or .bsh. Unset, they keep the permissions that they have on the
    // disk.
    property<&ClsTar::get_ScriptFileMode, &ClsTar::put_ScriptFileMode>("ScriptFileMode"),
    property<&ClsTar::get_SuppressOutput, &ClsTar::put_SuppressOutput>("SuppressOutput"),
    property<&ClsTar::get_UntarCaseSensitive, &ClsTar::put_UntarCaseSensitive>("UntarCaseSensitive"),
    property<&ClsTar::get_UntarDebugLog, &ClsTar::put_UntarDebugLog>("UntarDebugLog"),
    property<&ClsTar::get_UntarDiscardPaths, &ClsTar::put_UntarDiscardPaths>("UntarDiscardPaths"),
    property<&ClsTar::get_UntarFromDir, &ClsTar::put_UntarFromDir>("UntarFromDir"),
    property<&ClsTar::get_UntarMaxCount, &ClsTar::put_UntarMaxCount>("UntarMaxCount"),
    property<&ClsTar::get_UserId, &ClsTar::put_UserId>("UserId"),
    property<&ClsTar::get_UserName, &ClsTar::put_UserName>("UserName"),
    property<&ClsTar::get_WriteFormat, &ClsTar::put_WriteFormat>("WriteFormat"),
    property<&ClsTar::get_XmlListing, &ClsTar::put_XmlListing>("XmlListing"),
    method<&ClsTar::AddDirRoot>("AddDirRoot"),
    method<&ClsTar::AddDirRoot2>("AddDirRoot2"),
    method<&ClsTar::AddFile>("AddFile"),
    method<&ClsTar::AddFile2>("AddFile2"),
    method<&ClsTar::ClearDirRootsAndFiles>("ClearDirRootsAndFiles"),
    method<&ClsTar::CreateDeb>("CreateDeb"),
    method<&ClsTar::GetDirRoot>("GetDirRoot"),
    method<&ClsTar::ListXml>("ListXml", withAsync),
    method<&ClsTar::Untar>("Untar", withAsync | succeedsUnlessNegative),
    method<&ClsTar::UntarBz2>("UntarBz2", withAsync),
    method<&ClsTar::UntarFirstMatchingToBd>("UntarFirstMatchingToBd"),
    method<&ClsTar::UntarFirstMatchingToMemory>("UntarFirstMatchingToMemory"),
    method<&ClsTar::UntarFromMemory>("UntarFromMemory", withAsync | succeedsUnlessNegative),
    method<&ClsTar::UntarGz>("UntarGz", withAsync),
    method<&ClsTar::UntarZ>("UntarZ", withAsync),
    method<&ClsTar::VerifyTar>("VerifyTar", withAsync),
    method<&ClsTar::WriteTar>("WriteTar", withAsync),
    method<&ClsTar::WriteTarBz2>("WriteTarBz2", withAsync),
    method<&ClsTar::WriteTarGz>("WriteTarGz", withAsync),
};

extern constinit const ClassBinding tarBinding = classBinding<ClsTar>("Tar", members, withEvents | withTaskCaller);

}  // namespace quarvel
