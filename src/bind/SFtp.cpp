#include "ssh/api/SFtp.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/StringBuilder.h"
#include "bind/ssh.h"
#include "json/api/JsonObject.h"
#include "ssh/api/SFtpDir.h"
#include "ssh/api/Ssh.h"

namespace quarvel {

// Files on an SSH server: Connect, compare HostKeyFingerprint, AuthenticatePk or AuthenticatePw, InitializeSftp, then
// UploadFileByName, DownloadFileByName and the rest. A remote path that does not begin with "/" begins at the user's
// home.
static constexpr Member own[] = {
    bandwidthThrottleDown,
    bandwidthThrottleUp,
    percentDoneScale,
    // What AccumulateBytes has read.
    property<&ClsSFtp::get_AccumulateBuffer>("AccumulateBuffer"),
    // Asks the server once about a file, and then remembers its size, dates and rights until something is changed from
    // here. False at first.
    property<&ClsSFtp::get_EnableCache, &ClsSFtp::put_EnableCache>("EnableCache"),
    // That of the names on the server. Empty: UTF-8. Some servers tell theirs, which InitializeSftp then sets.
    property<&ClsSFtp::get_FilenameCharset, &ClsSFtp::put_FilenameCharset>("FilenameCharset"),
    // True, as at first, speaks version 3 of the protocol, as most servers do. False allows later ones, which know
    // creation times, and owners by name. Set it before InitializeSftp.
    property<&ClsSFtp::get_ForceV3, &ClsSFtp::put_ForceV3>("ForceV3"),
    // Whether ReadDir lists "." and "..", too. False at first.
    property<&ClsSFtp::get_IncludeDotDirs, &ClsSFtp::put_IncludeDotDirs>("IncludeDotDirs"),
    // Why the server opened no channel for InitializeSftp: the numbers are those of Ssh.ChannelOpenFailCode. 0: it did.
    property<&ClsSFtp::get_InitializeFailCode>("InitializeFailCode"),
    property<&ClsSFtp::get_InitializeFailReason>("InitializeFailReason"),
    // What the server said to the last request. 0: success. 2: no such file. 3: denied. 4: any other failure, such as a
    // full disk.
    property<&ClsSFtp::get_LastStatusCode>("LastStatusCode"),
    // The server's own words for LastStatusCode.
    property<&ClsSFtp::get_LastStatusMessage>("LastStatusMessage"),
    // The most bytes that the server may put into one message; 32,768 at first. Set it before InitializeSftp.
    property<&ClsSFtp::get_MaxPacketSize, &ClsSFtp::put_MaxPacketSize>("MaxPacketSize"),
    // Gives uploaded and downloaded files the date of the original. False at first: they are of today.
    property<&ClsSFtp::get_PreserveDate, &ClsSFtp::put_PreserveDate>("PreserveDate"),
    // From 3 to 6, after InitializeSftp.
    property<&ClsSFtp::get_ProtocolVersion>("ProtocolVersion"),
    // Which names ReadDir lists: patterns such as `*.csv; *.txt`. Letter case does not matter. Empty: all.
    property<&ClsSFtp::get_ReadDirMustMatch, &ClsSFtp::put_ReadDirMustMatch>("ReadDirMustMatch"),
    // Which names ReadDir leaves out.
    property<&ClsSFtp::get_ReadDirMustNotMatch, &ClsSFtp::put_ReadDirMustNotMatch>("ReadDirMustNotMatch"),
    // True, as at first, lets SyncTreeDownload make folders that have no files, too.
    property<&ClsSFtp::get_SyncCreateAllLocalDirs, &ClsSFtp::put_SyncCreateAllLocalDirs>("SyncCreateAllLocalDirs"),
    // "UploadIgnoreLocalOpenFailures" lets SyncTreeUpload leave out files that cannot be read here. "NoUploadPreSend"
    // waits for the server's word on each piece of an upload, for servers that need it.
    property<&ClsSFtp::get_SyncDirectives, &ClsSFtp::put_SyncDirectives>("SyncDirectives"),
    // What the last SyncTreeDownload or SyncTreeUpload has moved, made or deleted: paths below the remote folder, one a
    // line.
    property<&ClsSFtp::get_SyncedFiles, &ClsSFtp::put_SyncedFiles>("SyncedFiles"),
    // Which files SyncTreeDownload and SyncTreeUpload take: patterns such as `*.csv; *.txt`. Letter case does not
    // matter. Empty: all.
    property<&ClsSFtp::get_SyncMustMatch, &ClsSFtp::put_SyncMustMatch>("SyncMustMatch"),
    // Which folders SyncTreeDownload enters. SyncTreeUpload enters all.
    property<&ClsSFtp::get_SyncMustMatchDir, &ClsSFtp::put_SyncMustMatchDir>("SyncMustMatchDir"),
    // Which files SyncTreeDownload and SyncTreeUpload leave out.
    property<&ClsSFtp::get_SyncMustNotMatch, &ClsSFtp::put_SyncMustNotMatch>("SyncMustNotMatch"),
    // Which folders SyncTreeDownload leaves out.
    property<&ClsSFtp::get_SyncMustNotMatchDir, &ClsSFtp::put_SyncMustNotMatchDir>("SyncMustNotMatchDir"),
    // Bytes in one message of an upload; 32,000 at first.
    property<&ClsSFtp::get_UploadChunkSize, &ClsSFtp::put_UploadChunkSize>("UploadChunkSize"),
    // False, as at first, gives the dates of remote files in local time, true in UTC. Those of ReadDir are local.
    property<&ClsSFtp::get_UtcMode, &ClsSFtp::put_UtcMode>("UtcMode"),
    // Bytes that the transfer under way, or the last one, has moved. It stops at 4 GB; XferByteCount64 does not.
    property<&ClsSFtp::get_XferByteCount>("XferByteCount"),
    property<&ClsSFtp::get_XferByteCount64>("XferByteCount64"),
    // Reads on from an open file and adds the bytes to AccumulateBuffer. The result is how many they were, or -1.
    method<&ClsSFtp::AccumulateBytes>("AccumulateBytes", withAsync | succeedsUnlessNegative),
    // The sum of two whole numbers that are written as texts, for offsets.
    method<&ClsSFtp::Add64>("Add64"),
    method<&ClsSFtp::ClearAccumulateBuffer>("ClearAccumulateBuffer"),
    // See EnableCache.
    method<&ClsSFtp::ClearCache>("ClearCache"),
    method<&ClsSFtp::ClearSessionLog>("ClearSessionLog"),
    // Closes what OpenFile or OpenDir has opened. A file that was written is safe only when this is true.
    method<&ClsSFtp::CloseHandle>("CloseHandle", withAsync),
    // The port is 22 for 0. Compare HostKeyFingerprint, then log in. Take an object for each server: this ends the
    // connection that there is, and a task that still waits for a thread would meet the new one.
    method<&ClsSFtp::Connect>("Connect", withAsync),
    // Connects from the server of an Ssh object, which must have logged in there and has to stay connected.
    method<&ClsSFtp::ConnectThroughSsh>("ConnectThroughSsh", withAsync),
    // Gives a remote file the dates of a local one. With isHandle, remoteFile is a handle of OpenFile in place of a
    // path.
    method<&ClsSFtp::CopyFileAttr>("CopyFileAttr", withAsync),
    // Makes one folder, in one that is there. False, too, when it is there already.
    method<&ClsSFtp::CreateDir>("CreateDir", withAsync),
    // Adds the file's bytes to what the object has.
    method<&ClsSFtp::DownloadBd>("DownloadBd", withAsync),
    // Takes a handle of OpenFile; DownloadFileByName takes a path.
    method<&ClsSFtp::DownloadFile>("DownloadFile", withAsync),
    // Replaces a local file. When it breaks off, ResumeDownloadFileByName gets the rest.
    method<&ClsSFtp::DownloadFileByName>("DownloadFileByName", withAsync),
    // Adds the file's text to what the object has.
    method<&ClsSFtp::DownloadSb>("DownloadSb", withAsync),
    // Whether the last read of an open file has met its end. True, too, for a handle that is closed or was none.
    method<&ClsSFtp::Eof>("Eof", alwaysSucceeds),
    // 0: there is none, or it is hidden from you. 1: a file. 2: a folder. 3: a link, unless followLinks has it looked
    // behind. Higher ones are devices and the like. -1: nobody knows, such as without a connection.
    method<&ClsSFtp::FileExists>("FileExists", withAsync | setsSuccessItself | succeedsUnlessNegative),
    // Has the server write an open file to its disk. OpenSSH knows that, few others do.
    method<&ClsSFtp::Fsync>("Fsync", withAsync),
    // Servers of version 3 don't know it, and give the time of the last change. With isHandle, the file is a handle of
    // OpenFile in place of a path.
    method<&ClsSFtp::GetFileCreateDt>("GetFileCreateDt", withAsync),
    // As GetFileCreateDt, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsSFtp::GetFileCreateTimeStr>("GetFileCreateTimeStr", withAsync),
    // Its number in version 3 of the protocol, else its name.
    method<&ClsSFtp::GetFileGroup>("GetFileGroup", withAsync),
    // With isHandle, the file is a handle of OpenFile in place of a path.
    method<&ClsSFtp::GetFileLastAccessDt>("GetFileLastAccessDt", withAsync),
    // In the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsSFtp::GetFileLastAccessStr>("GetFileLastAccessStr", withAsync),
    // With isHandle, the file is a handle of OpenFile in place of a path.
    method<&ClsSFtp::GetFileLastModifiedDt>("GetFileLastModifiedDt", withAsync),
    // In the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsSFtp::GetFileLastModifiedStr>("GetFileLastModifiedStr", withAsync),
    // A number in version 3 of the protocol, else a name.
    method<&ClsSFtp::GetFileOwner>("GetFileOwner", withAsync),
    // With the bits of the file's type: "& 0o777" leaves the rights, such as 0o644. -1: it failed. With isHandle, the
    // file is a handle of OpenFile in place of a path.
    method<&ClsSFtp::GetFilePermissions>("GetFilePermissions", withAsync | succeedsUnlessNegative),
    // -1: it failed, or the file has 2 GB or more.
    method<&ClsSFtp::GetFileSize32>("GetFileSize32", succeedsUnlessNegative),
    // -1: it failed. followLinks looks at what a link leads to. With isHandle, the file is a handle of OpenFile in
    // place of a path.
    method<&ClsSFtp::GetFileSize64>("GetFileSize64", succeedsUnlessNegative),
    // The same as text.
    method<&ClsSFtp::GetFileSizeStr>("GetFileSizeStr"),
    // A second name for a file. OpenSSH knows that, few others do.
    method<&ClsSFtp::HardLink>("HardLink", withAsync),
    // Starts SFTP, once after each login. All that works with files needs it.
    method<&ClsSFtp::InitializeSftp>("InitializeSftp", withAsync),
    // Of an open file. True, too, for a handle that is closed or was none.
    method<&ClsSFtp::LastReadFailed>("LastReadFailed", alwaysSucceeds),
    // Bytes that the last read of an open file gave.
    method<&ClsSFtp::LastReadNumBytes>("LastReadNumBytes"),
    // Gives a handle for ReadDir; close it by CloseHandle.
    method<&ClsSFtp::OpenDir>("OpenDir", withAsync),
    // Gives a handle to read and write by. The access is "readOnly", "writeOnly" or "readWrite"; createDisposition is
    // "openExisting", "createTruncate" (makes it anew), "openOrCreate", "createNew" (fails when it is there) or
    // "truncateExisting". "openOrCreate, appendData" has all that is written go to the end.
    method<&ClsSFtp::OpenFile>("OpenFile", withAsync),
    // All that is in the folder which OpenDir has opened. A second one finds nothing: open it again.
    method<&ClsSFtp::ReadDir>("ReadDir", withAsync),
    // As ReadFileBytes, added to what the object has.
    method<&ClsSFtp::ReadFileBd>("ReadFileBd", withAsync),
    // Reads on from where the last read ended. Fewer bytes than asked for, or none, mean the end of the file.
    method<&ClsSFtp::ReadFileBytes>("ReadFileBytes", withAsync),
    // Reads from an offset, of which 0 is the first byte; -1 reads on.
    method<&ClsSFtp::ReadFileBytes32>("ReadFileBytes32"),
    // As ReadFileBytes32.
    method<&ClsSFtp::ReadFileBytes64>("ReadFileBytes64"),
    // As ReadFileBytes64, with the offset as text.
    method<&ClsSFtp::ReadFileBytes64s>("ReadFileBytes64s"),
    // Reads on from where the last read ended. A character that numBytes would cut is left for the next read.
    method<&ClsSFtp::ReadFileText>("ReadFileText", withAsync),
    // Reads from an offset in bytes, of which 0 is the first; -1 reads on.
    method<&ClsSFtp::ReadFileText32>("ReadFileText32"),
    // As ReadFileText32.
    method<&ClsSFtp::ReadFileText64>("ReadFileText64"),
    // As ReadFileText64, with the offset as text.
    method<&ClsSFtp::ReadFileText64s>("ReadFileText64s"),
    // Where a link leads.
    method<&ClsSFtp::ReadLink>("ReadLink", withAsync),
    // The whole path of a file, without ".." and links. RealPath(".", "") is where relative paths begin: the user's
    // home.
    method<&ClsSFtp::RealPath>("RealPath", withAsync),
    // Only an empty one.
    method<&ClsSFtp::RemoveDir>("RemoveDir", withAsync),
    method<&ClsSFtp::RemoveFile>("RemoveFile", withAsync),
    // Moves, too. OpenSSH and others replace nothing: remove what has the new name before.
    method<&ClsSFtp::RenameFileOrDir>("RenameFileOrDir", withAsync),
    // Adds what the local file lacks, and trusts that the rest is right. Without a local file, all of it.
    method<&ClsSFtp::ResumeDownloadFileByName>("ResumeDownloadFileByName", withAsync),
    // Adds what the remote file lacks, and trusts that the rest is right. Without a remote file, all of it.
    method<&ClsSFtp::ResumeUploadFileByName>("ResumeUploadFileByName", withAsync),
    // Servers of version 3 don't know it: then it fails.
    method<&ClsSFtp::SetCreateDt>("SetCreateDt", withAsync),
    // As SetCreateDt, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsSFtp::SetCreateTimeStr>("SetCreateTimeStr", withAsync),
    // In version 3 of the protocol, the time of the last change becomes the same. With isHandle, the file is a handle
    // of OpenFile in place of a path.
    method<&ClsSFtp::SetLastAccessDt>("SetLastAccessDt", withAsync),
    // As SetLastAccessDt, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsSFtp::SetLastAccessTimeStr>("SetLastAccessTimeStr", withAsync),
    // In version 3 of the protocol, the time of the last access becomes the same. With isHandle, the file is a handle
    // of OpenFile in place of a path.
    method<&ClsSFtp::SetLastModifiedDt>("SetLastModifiedDt", withAsync),
    // As SetLastModifiedDt, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsSFtp::SetLastModifiedTimeStr>("SetLastModifiedTimeStr", withAsync),
    // Numbers in version 3 of the protocol, else names. Only root may give files away. With isHandle, the file is a
    // handle of OpenFile in place of a path.
    method<&ClsSFtp::SetOwnerAndGroup>("SetOwnerAndGroup", withAsync),
    // As in chmod: 0o644, say. With isHandle, the file is a handle of OpenFile in place of a path.
    method<&ClsSFtp::SetPermissions>("SetPermissions", withAsync),
    // Makes a link of the name newPath that leads to oldPath.
    method<&ClsSFtp::SymLink>("SymLink", withAsync),
    // Brings the files of a remote folder that the mode names. 0: all. 1: those that are missing here. 2: missing or
    // newer ones. 3: newer ones. 5: missing ones or those of another size. 6: missing, newer or of another size. 99
    // brings nothing: it deletes the files there that are missing here. Links are left out. recurse takes the folders
    // below, too. Half of a file that somebody is still writing there may come: only 0, 5 and 6 are sure to bring the
    // rest later.
    method<&ClsSFtp::SyncTreeDownload>("SyncTreeDownload", withAsync),
    // Sends the files of a local folder that the mode names to a remote one, which must be there. 0: all. 1: those that
    // are missing there. 2: missing or newer ones. 3: newer ones. 4: missing ones or those of another size. 5: missing,
    // newer or of another size. A file that breaks off stays there in part, and the next call sends it again: any that
    // is empty there, or that is the beginning of the local one and ends within a line. For the rights of new files see
    // UploadFileByName. Half of a file that is still being written here may go: only 0, 4 and 5 are sure to send the
    // rest.
    method<&ClsSFtp::SyncTreeUpload>("SyncTreeUpload", withAsync),
    // Replaces the remote file, whose path comes last here.
    method<&ClsSFtp::UploadBd>("UploadBd", withAsync),
    // Takes a handle of OpenFile; UploadFileByName takes a path.
    method<&ClsSFtp::UploadFile>("UploadFile", withAsync),
    // The remote path comes first. What is there is replaced; when that breaks off, part of the file is there, and
    // ResumeUploadFileByName sends the rest. A new file gets the rights that the server gives, whatever the local one
    // has: mostly others there can read it, unless its folder is closed to them. SetPermissions changes that.
    method<&ClsSFtp::UploadFileByName>("UploadFileByName", withAsync),
    // Replaces the remote file, whose path comes second here. includeBom puts a byte order mark before texts in UTF-8
    // or UTF-16.
    method<&ClsSFtp::UploadSb>("UploadSb", withAsync),
    // As WriteFileBytes.
    method<&ClsSFtp::WriteFileBd>("WriteFileBd", withAsync),
    // Writes behind what was written last by this handle, and at first behind what the file has.
    method<&ClsSFtp::WriteFileBytes>("WriteFileBytes", withAsync),
    // Writes at an offset, of which 0 is the first byte, over what is there; -1 goes on behind the last write.
    method<&ClsSFtp::WriteFileBytes32>("WriteFileBytes32"),
    // As WriteFileBytes32.
    method<&ClsSFtp::WriteFileBytes64>("WriteFileBytes64"),
    // As WriteFileBytes64, with the offset as text.
    method<&ClsSFtp::WriteFileBytes64s>("WriteFileBytes64s"),
    // Writes behind what was written last by this handle, and at first behind what the file has.
    method<&ClsSFtp::WriteFileText>("WriteFileText", withAsync),
    // Writes at an offset in bytes, of which 0 is the first, over what is there; -1 goes on behind the last write.
    method<&ClsSFtp::WriteFileText32>("WriteFileText32"),
    // As WriteFileText32.
    method<&ClsSFtp::WriteFileText64>("WriteFileText64"),
    // As WriteFileText64, with the offset as text.
    method<&ClsSFtp::WriteFileText64s>("WriteFileText64s"),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, sshLoginMembers, sshClientMembers, own);

extern constinit const ClassBinding sFtpBinding = classBinding<ClsSFtp>("SFtp", members, withEvents | withTaskCaller);

}  // namespace quarvel
