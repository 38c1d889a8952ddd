#include "ftp/api/Ftp2.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/SecureString.h"
#include "api/Stream.h"
#include "api/StringBuilder.h"
#include "bind/connection.h"

namespace quarvel {

// Files on an FTP server: Hostname, Username, Password, AuthTls = true, Connect, ChangeRemoteDir, then PutFile(local,
// remote) and GetFile(remote, local); PutTree, SyncRemoteTree and DownloadTree for whole folders. Without AuthTls or
// Ssl the password and all files go in the clear. Remote paths begin at the current remote folder.
static constexpr Member own[] = {
    bandwidthThrottleDown,
    bandwidthThrottleUp,
    clientIpAddress,
    connectFailReason,
    connectTimeout,
    preferIpv6,
    setSslCertRequirement,
    abortCurrent,
    heartbeatMs,
    percentDoneScale,
    uncommonOptions,
    // For the few servers that want one beside name and password.
    property<&ClsFtp2::get_Account, &ClsFtp2::put_Account>("Account"),
    // See ActivePortRangeStart.
    property<&ClsFtp2::get_ActivePortRangeEnd, &ClsFtp2::put_ActivePortRangeEnd>("ActivePortRangeEnd"),
    // For Passive = false: the first port of this machine to which the server may connect. 0, as at first: any.
    property<&ClsFtp2::get_ActivePortRangeStart, &ClsFtp2::put_ActivePortRangeStart>("ActivePortRangeStart"),
    // Bytes to ask room for before each upload, for the few servers that want it. 0, as at first: nothing is asked.
    property<&ClsFtp2::get_AllocateSize, &ClsFtp2::put_AllocateSize>("AllocateSize"),
    // True, as at first, asks servers that know it for listings with exact sizes and times. Set it to false where such
    // listings lack something.
    property<&ClsFtp2::get_AllowMlsd, &ClsFtp2::put_AllowMlsd>("AllowMlsd"),
    // As AsyncBytesReceived64, but it begins again at 4 GB.
    property<&ClsFtp2::get_AsyncBytesReceived>("AsyncBytesReceived"),
    // Of the download under way, or the last one. It can be read while a task works.
    property<&ClsFtp2::get_AsyncBytesReceived64>("AsyncBytesReceived64"),
    // As AsyncBytesSent64, but it begins again at 4 GB.
    property<&ClsFtp2::get_AsyncBytesSent>("AsyncBytesSent"),
    // Of the upload under way, or the last one. It can be read while a task works.
    property<&ClsFtp2::get_AsyncBytesSent64>("AsyncBytesSent64"),
    // The same as AuthTls, for servers that know it by the older name.
    property<&ClsFtp2::get_AuthSsl, &ClsFtp2::put_AuthSsl>("AuthSsl"),
    // Begins TLS after the greeting, as at port 21, and before the login. Set it before Connect. With a ProxyMethod it
    // is the proxy that must know it.
    property<&ClsFtp2::get_AuthTls, &ClsFtp2::put_AuthTls>("AuthTls"),
    // Whether Connect asks the server what it can do. True at first.
    property<&ClsFtp2::get_AutoFeat, &ClsFtp2::put_AutoFeat>("AutoFeat"),
    // Has Connect correct AuthTls and Ssl where they don't fit Port: 990 is for Ssl. Another host or port begins with
    // what you have set. True at first.
    property<&ClsFtp2::get_AutoFix, &ClsFtp2::put_AutoFix>("AutoFix"),
    // Asks for sizes before transfers, so that PercentDone knows the whole. False at first.
    property<&ClsFtp2::get_AutoGetSizeForProgress, &ClsFtp2::put_AutoGetSizeForProgress>("AutoGetSizeForProgress"),
    // Has Connect turn on UTF-8 for names, where the server knows it. True at first.
    property<&ClsFtp2::get_AutoOptsUtf8, &ClsFtp2::put_AutoOptsUtf8>("AutoOptsUtf8"),
    // Has Connect set UseEpsv where the server knows it. False at first.
    property<&ClsFtp2::get_AutoSetUseEpsv, &ClsFtp2::put_AutoSetUseEpsv>("AutoSetUseEpsv"),
    // Whether Connect asks the server for its system. True at first.
    property<&ClsFtp2::get_AutoSyst, &ClsFtp2::put_AutoSyst>("AutoSyst"),
    // Compares checksums after each upload, where the server knows them. False at first.
    property<&ClsFtp2::get_AutoXcrc, &ClsFtp2::put_AutoXcrc>("AutoXcrc"),
    // Of the names that are sent. A server that knows UTF-8 changes it until the next connect.
    property<&ClsFtp2::get_CommandCharset, &ClsFtp2::put_CommandCharset>("CommandCharset"),
    // Whether the last Connect or ConnectOnly has reached the server.
    property<&ClsFtp2::get_ConnectVerified>("ConnectVerified"),
    // What becomes of line ends in downloads after SetTypeAscii. 0, as at first: they stay as the server sends them. 1:
    // CRLF. 2: LF. 3: CR.
    property<&ClsFtp2::get_CrlfMode, &ClsFtp2::put_CrlfMode>("CrlfMode"),
    // Whether files and listings are encrypted, too: "control", as at first, does as the login does; "clear" sends them
    // in the clear, "private" never.
    property<&ClsFtp2::get_DataProtection, &ClsFtp2::put_DataProtection>("DataProtection"),
    // Of the names that are listed. A server that knows UTF-8 changes it until the next connect.
    property<&ClsFtp2::get_DirListingCharset, &ClsFtp2::put_DirListingCharset>("DirListingCharset"),
    // Bytes a second, of the download under way or the last one.
    property<&ClsFtp2::get_DownloadTransferRate>("DownloadTransferRate"),
    // For Passive = false behind a router: the address to which the server shall connect. "bind-" before it also
    // listens there alone. "control": that of the server itself.
    property<&ClsFtp2::get_ForcePortIpAddress, &ClsFtp2::put_ForcePortIpAddress>("ForcePortIpAddress"),
    // What the server said first.
    property<&ClsFtp2::get_Greeting>("Greeting"),
    // Whether the server can compress what is transferred; see SetModeZ.
    property<&ClsFtp2::get_HasModeZ>("HasModeZ"),
    property<&ClsFtp2::get_Hostname, &ClsFtp2::put_Hostname>("Hostname"),
    // How long the server may take for an answer, to the end of each line, and for data that it is sent. 60,000 at
    // first.
    property<&ClsFtp2::get_IdleTimeoutMs, &ClsFtp2::put_IdleTimeoutMs>("IdleTimeoutMs"),
    property<&ClsFtp2::get_IsConnected>("IsConnected"),
    // True collects all that is said on the connection in SessionLog.
    property<&ClsFtp2::get_KeepSessionLog, &ClsFtp2::put_KeepSessionLog>("KeepSessionLog"),
    // Keeps the connection alive during transfers that take many minutes, for routers that forget it. False at first.
    property<&ClsFtp2::get_LargeFileMeasures, &ClsFtp2::put_LargeFileMeasures>("LargeFileMeasures"),
    // The server's words on the last command, or on what it refused when a method has failed. LastErrorText knows the
    // other reasons: no connection, a file that is missing here.
    property<&ClsFtp2::get_LastReply>("LastReply"),
    // Which entries GetDirCount counts and GetFilename and its like number, such as `*.csv`. `*` at first.
    property<&ClsFtp2::get_ListPattern, &ClsFtp2::put_ListPattern>("ListPattern"),
    // Whether the last login was accepted.
    property<&ClsFtp2::get_LoginVerified>("LoginVerified"),
    // Whether the last download has broken off.
    property<&ClsFtp2::get_PartialTransfer>("PartialTransfer"),
    // True, as at first, opens connections for files from here, as nearly all networks want it. False lets the server
    // connect to this machine.
    property<&ClsFtp2::get_Passive, &ClsFtp2::put_Passive>("Passive"),
    // True, as at first, goes for files to the same address as for commands, and not to the one that the server names.
    property<&ClsFtp2::get_PassiveUseHostAddr, &ClsFtp2::put_PassiveUseHostAddr>("PassiveUseHostAddr"),
    // "quib" at first, for "anonymous".
    property<&ClsFtp2::get_Password, &ClsFtp2::put_Password>("Password"),
    // 21 at first. For Ssl it is 990.
    property<&ClsFtp2::get_Port, &ClsFtp2::put_Port>("Port"),
    // Asks for names alone, for servers whose listings are not understood. Sizes and times are missing then.
    property<&ClsFtp2::get_PreferNlst, &ClsFtp2::put_PreferNlst>("PreferNlst"),
    // As ProgressMonSize64.
    property<&ClsFtp2::get_ProgressMonSize, &ClsFtp2::put_ProgressMonSize>("ProgressMonSize"),
    // The bytes that are 100 for PercentDone, for downloads whose size the server doesn't tell.
    property<&ClsFtp2::get_ProgressMonSize64, &ClsFtp2::put_ProgressMonSize64>("ProgressMonSize64"),
    // An FTP proxy; ProxyMethod turns it on.
    property<&ClsFtp2::get_ProxyHostname, &ClsFtp2::put_ProxyHostname>("ProxyHostname"),
    // How to log in at an FTP proxy: from 1 to 9, and DetermineProxyMethod finds out which. 0, as at first: there is
    // none.
    property<&ClsFtp2::get_ProxyMethod, &ClsFtp2::put_ProxyMethod>("ProxyMethod"),
    property<&ClsFtp2::get_ProxyPassword, &ClsFtp2::put_ProxyPassword>("ProxyPassword"),
    // 21 at first.
    property<&ClsFtp2::get_ProxyPort, &ClsFtp2::put_ProxyPort>("ProxyPort"),
    property<&ClsFtp2::get_ProxyUsername, &ClsFtp2::put_ProxyUsername>("ProxyUsername"),
    // Seconds for which a file that comes may stand still. 60 at first.
    property<&ClsFtp2::get_ReadTimeout, &ClsFtp2::put_ReadTimeout>("ReadTimeout"),
    // The next transfer goes on behind what is there already. It fails where that is longer than the file. False again
    // afterwards.
    property<&ClsFtp2::get_RestartNext, &ClsFtp2::put_RestartNext>("RestartNext"),
    // What was said while KeepSessionLog was on, without passwords.
    property<&ClsFtp2::get_SessionLog>("SessionLog"),
    // TLS from the first byte, as at port 990. Set it before Connect.
    property<&ClsFtp2::get_Ssl, &ClsFtp2::put_Ssl>("Ssl"),
    // True when the server's certificate was found to be good.
    property<&ClsFtp2::get_SslServerCertVerified>("SslServerCertVerified"),
    // True, as at first, lets downloads of trees make folders that have no files, too.
    property<&ClsFtp2::get_SyncCreateAllLocalDirs, &ClsFtp2::put_SyncCreateAllLocalDirs>("SyncCreateAllLocalDirs"),
    // Which files PutTree, DownloadTree and the Sync… methods take: patterns such as `*.csv; *.txt`. Letter case does
    // not matter. Empty: all.
    property<&ClsFtp2::get_SyncMustMatch, &ClsFtp2::put_SyncMustMatch>("SyncMustMatch"),
    // Which folders they enter.
    property<&ClsFtp2::get_SyncMustMatchDir, &ClsFtp2::put_SyncMustMatchDir>("SyncMustMatchDir"),
    // Which files they leave out.
    property<&ClsFtp2::get_SyncMustNotMatch, &ClsFtp2::put_SyncMustNotMatch>("SyncMustNotMatch"),
    // Which folders they leave out.
    property<&ClsFtp2::get_SyncMustNotMatchDir, &ClsFtp2::put_SyncMustNotMatchDir>("SyncMustNotMatchDir"),
    // The files that SyncRemoteTree2 with previewOnly would have sent, one a line.
    property<&ClsFtp2::get_SyncPreview>("SyncPreview"),
    // What the last PutTree or Sync… method has moved or deleted: paths below its folder, one a line. DownloadTree adds
    // its own.
    property<&ClsFtp2::get_SyncedFiles, &ClsFtp2::put_SyncedFiles>("SyncedFiles"),
    // Bytes a second, of the upload under way or the last one.
    property<&ClsFtp2::get_UploadTransferRate>("UploadTransferRate"),
    // Has files go by a newer command, which works with IPv6 and some routers. A server changes it until the next
    // connect.
    property<&ClsFtp2::get_UseEpsv, &ClsFtp2::put_UseEpsv>("UseEpsv"),
    // "anonymous" at first.
    property<&ClsFtp2::get_Username, &ClsFtp2::put_Username>("Username"),
    // Adds to the end of the remote file, or makes it.
    method<&ClsFtp2::AppendFile>("AppendFile", withAsync),
    // As AppendFile.
    method<&ClsFtp2::AppendFileFromBinaryData>("AppendFileFromBinaryData", withAsync),
    // As AppendFile, in this charset.
    method<&ClsFtp2::AppendFileFromTextData>("AppendFileFromTextData", withAsync),
    // Look at the answer: when it is false, all that follows goes to the old folder. "/" is the server's root, which is
    // not always your home. Let tasks end first: those that have not begun would do their work in this folder.
    method<&ClsFtp2::ChangeRemoteDir>("ChangeRemoteDir", withAsync),
    // As IsConnected. Noop asks the server itself.
    method<&ClsFtp2::CheckConnection>("CheckConnection", withAsync),
    // Ends the encryption of commands after the login, for routers that have to read them. Files stay encrypted.
    method<&ClsFtp2::ClearControlChannel>("ClearControlChannel", withAsync),
    // Forgets the listing that GetDirCount, GetFilename and their like go by.
    method<&ClsFtp2::ClearDirCache>("ClearDirCache"),
    // Forgets what SessionLog has.
    method<&ClsFtp2::ClearSessionLog>("ClearSessionLog"),
    // Begins TLS if AuthTls or Ssl say so, and logs in. ConnectFailReason has the reason for false: 201 is a failure of
    // AuthTls, also for a certificate that is not to be trusted, and 301 a refused login. Let tasks end first: those
    // that have not begun would do their work on this server.
    method<&ClsFtp2::Connect>("Connect", withAsync),
    // Connect without the login; LoginAfterConnectOnly comes next.
    method<&ClsFtp2::ConnectOnly>("ConnectOnly", withAsync),
    // Begins TLS after ConnectOnly, as AuthTls does it.
    method<&ClsFtp2::ConvertToTls>("ConvertToTls", withAsync),
    // Lists all that PutTree would do, for PutPlan. Transfers nothing.
    method<&ClsFtp2::CreatePlan>("CreatePlan", withAsync),
    // Makes one folder, in one that is there. Mostly false, too, when it is there already.
    method<&ClsFtp2::CreateRemoteDir>("CreateRemoteDir", withAsync),
    // The number of files that were deleted in the current remote folder, or -1. Folders stay.
    method<&ClsFtp2::DeleteMatching>("DeleteMatching", withAsync | succeedsUnlessNegative),
    method<&ClsFtp2::DeleteRemoteFile>("DeleteRemoteFile", withAsync),
    // Deletes all that is in the current remote folder, with everything below it. The folder itself stays. So look at
    // the answer of ChangeRemoteDir before, or at GetCurrentRemoteDir.
    method<&ClsFtp2::DeleteTree>("DeleteTree", withAsync),
    // Tries all with the proxy that is set, and leaves ProxyMethod at the one that works. 0: none does. -1: the proxy
    // cannot be reached.
    method<&ClsFtp2::DetermineProxyMethod>("DetermineProxyMethod", withAsync | succeedsUnlessNegative),
    // Tries the server with every kind of TLS and transfer, at ports 21 and 990, and reports as XML which ones work. It
    // takes up to a minute or more, sends the password in the clear, too, and leaves the settings as they are.
    method<&ClsFtp2::DetermineSettings>("DetermineSettings", withAsync),
    // All files and folders below the current remote folder, with sizes and times, as XML. One listing for each folder.
    method<&ClsFtp2::DirTreeXml>("DirTreeXml", withAsync),
    // At once: tasks that use the connection end, also one that moves a file. DisconnectAsync waits for them.
    method<&ClsFtp2::Disconnect>("Disconnect", withAsync),
    // All that is below the current remote folder. Replaces local files. False also where a file or folder may not be
    // read: what stands behind it comes all the same.
    method<&ClsFtp2::DownloadTree>("DownloadTree", withAsync),
    // What the server can do, in its own words.
    method<&ClsFtp2::Feat>("Feat", withAsync),
    // As GetFilename. Few servers tell it: for others that is the time of the last change.
    method<&ClsFtp2::GetCreateDt>("GetCreateDt", withAsync),
    // As GetCreateDt. Gives null when there is no such entry.
    method<&ClsFtp2::GetCreateDtByName>("GetCreateDtByName", withAsync),
    // As GetCreateDtByName, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsFtp2::GetCreateTimeByNameStr>("GetCreateTimeByNameStr", withAsync),
    // As GetCreateDt, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsFtp2::GetCreateTimeStr>("GetCreateTimeStr", withAsync),
    method<&ClsFtp2::GetCurrentRemoteDir>("GetCurrentRemoteDir", withAsync),
    // How many entries of ListPattern the current remote folder has, for GetFilename and its like; -1 when it failed.
    // The listing is remembered, also after your own PutFile: ClearDirCache has it fetched anew.
    method<&ClsFtp2::GetDirCount>("GetDirCount", withAsync | succeedsUnlessNegative),
    // Replaces a local file. The remote path comes first; localPath needs the file's name, too, in a folder that
    // exists.
    method<&ClsFtp2::GetFile>("GetFile", withAsync),
    // Adds the file's bytes to what the object has.
    method<&ClsFtp2::GetFileBd>("GetFileBd", withAsync),
    // Adds the file's text to what the object has.
    method<&ClsFtp2::GetFileSb>("GetFileSb", withAsync),
    // In a task, so that another can read the stream meanwhile.
    method<&ClsFtp2::GetFileToStream>("GetFileToStream", withAsync),
    // Of an entry in the listing that GetDirCount tells of; the first is 0.
    method<&ClsFtp2::GetFilename>("GetFilename", withAsync),
    // As GetFilename. Empty when the server doesn't tell.
    method<&ClsFtp2::GetGroup>("GetGroup", withAsync),
    // As GetFilename. False, too, when nobody knows: LastMethodSuccess tells.
    method<&ClsFtp2::GetIsDirectory>("GetIsDirectory", withAsync | setsSuccessItself),
    // As GetFilename.
    method<&ClsFtp2::GetIsSymbolicLink>("GetIsSymbolicLink", withAsync | setsSuccessItself),
    // As GetFilename. Many listings have no seconds: GetLastModDtByName asks for them.
    method<&ClsFtp2::GetLastModDt>("GetLastModDt", withAsync),
    // Gives null when there is no such file.
    method<&ClsFtp2::GetLastModDtByName>("GetLastModDtByName", withAsync),
    // As GetLastModDtByName, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsFtp2::GetLastModifiedTimeByNameStr>("GetLastModifiedTimeByNameStr", withAsync),
    // As GetLastModDt, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsFtp2::GetLastModifiedTimeStr>("GetLastModifiedTimeStr", withAsync),
    // As GetFilename. Empty when the server doesn't tell.
    method<&ClsFtp2::GetOwner>("GetOwner", withAsync),
    // In which form GetPermissions has the rights: "unix" ("-rw-r--r--"), "mlsd" ("adfrw") or another one.
    method<&ClsFtp2::GetPermType>("GetPermType", withAsync),
    // As GetFilename. GetPermType tells how to read them.
    method<&ClsFtp2::GetPermissions>("GetPermissions", withAsync),
    // The bytes of the file. What came until then, when it failed: ask LastMethodSuccess.
    method<&ClsFtp2::GetRemoteFileBinaryData>("GetRemoteFileBinaryData", withAsync),
    // The text of a file in this charset.
    method<&ClsFtp2::GetRemoteFileTextC>("GetRemoteFileTextC", withAsync),
    // The text of a file; GetRemoteFileTextC takes a charset.
    method<&ClsFtp2::GetRemoteFileTextData>("GetRemoteFileTextData", withAsync),
    // As GetFilename, in bytes. -1: it failed, or the file has 2 GB or more. 0, too, when there is no such entry.
    method<&ClsFtp2::GetSize>("GetSize", withAsync | succeedsUnlessNegative),
    // As GetSize, for any size.
    method<&ClsFtp2::GetSize64>("GetSize64", succeedsUnlessNegative),
    // In bytes. -1: there is none, nobody knows, or it has 2 GB or more. After an upload the server is asked, while the
    // numbered listing stays as it was.
    method<&ClsFtp2::GetSizeByName>("GetSizeByName", withAsync | succeedsUnlessNegative),
    // As GetSizeByName, for any size.
    method<&ClsFtp2::GetSizeByName64>("GetSizeByName64", succeedsUnlessNegative),
    // As GetSize64, as text.
    method<&ClsFtp2::GetSizeStr>("GetSizeStr", withAsync),
    // As GetSizeByName64, as text, or null.
    method<&ClsFtp2::GetSizeStrByName>("GetSizeStrByName", withAsync),
    // Gives null without TLS.
    method<&ClsFtp2::GetSslServerCert>("GetSslServerCert"),
    // The current remote folder in the server's own words. The pattern is such as "*.csv".
    method<&ClsFtp2::GetTextDirListing>("GetTextDirListing", withAsync),
    // The current remote folder as XML, with names, sizes and times. The pattern is such as "*.csv".
    method<&ClsFtp2::GetXmlDirListing>("GetXmlDirListing", withAsync),
    // Sends the file as many small ones that the server joins, chunkSize bytes each, for networks that cut long
    // transfers.
    method<&ClsFtp2::LargeFileUpload>("LargeFileUpload", withAsync),
    method<&ClsFtp2::LoginAfterConnectOnly>("LoginAfterConnectOnly", withAsync),
    // The files in the current remote folder that match, such as "*.csv", and none below it. localDir has to exist. The
    // result is how many came, or -1 when not all did.
    method<&ClsFtp2::MGetFiles>("MGetFiles", withAsync | succeedsUnlessNegative),
    // The local files that match, such as "out/*.csv". The result is how many were sent, or -1 where the server refused
    // any.
    method<&ClsFtp2::MPutFiles>("MPutFiles", withAsync | succeedsUnlessNegative),
    // The names in the current remote folder, as XML.
    method<&ClsFtp2::NlstXml>("NlstXml", withAsync),
    // Asks the server for a sign of life. Now and then, it keeps a connection open.
    method<&ClsFtp2::Noop>("Noop", withAsync),
    // Replaces a remote file. remotePath needs the file's name, too, not only a folder.
    method<&ClsFtp2::PutFile>("PutFile", withAsync),
    // As PutFile.
    method<&ClsFtp2::PutFileBd>("PutFileBd", withAsync),
    // As PutFile. The remote path comes first.
    method<&ClsFtp2::PutFileFromBinaryData>("PutFileFromBinaryData", withAsync),
    // As PutFile, in this charset. The remote path comes first.
    method<&ClsFtp2::PutFileFromTextData>("PutFileFromTextData", withAsync),
    // As PutFile, in this charset. includeBom begins the file with a byte-order mark.
    method<&ClsFtp2::PutFileSb>("PutFileSb", withAsync),
    // Does what CreatePlan has listed. planLogFilePath names a local file that remembers what is done: the same call
    // again goes on from there. '': none. Files that the server refuses are left out, and tried again with the same
    // log. Then the result is false. Afterwards the current remote folder is the last one of the plan.
    method<&ClsFtp2::PutPlan>("PutPlan", withAsync),
    // Sends all that is in a local folder into the current remote one, and replaces what is there. Files and folders
    // that the server refuses, and folders that can't be read here, are left out, and the result is false. A full disk
    // there, or a file that can't be read here, ends it. Links to files go as files, other links stay here.
    method<&ClsFtp2::PutTree>("PutTree", withAsync),
    // Any command of the protocol, as it is. SendCommand gives the answer, too.
    method<&ClsFtp2::Quote>("Quote", withAsync),
    // Has to be empty.
    method<&ClsFtp2::RemoveRemoteDir>("RemoveRemoteDir", withAsync),
    // Also moves it, and folders. Many servers replace a file that has the new name.
    method<&ClsFtp2::RenameRemoteFile>("RenameRemoteFile", withAsync),
    // Any command of the protocol. Gives the answer, or null when the server refuses.
    method<&ClsFtp2::SendCommand>("SendCommand", withAsync),
    // Compresses what is transferred from now on, where HasModeZ is true.
    method<&ClsFtp2::SetModeZ>("SetModeZ", withAsync),
    // Has DownloadTree, SyncLocalTree and SyncDeleteRemote leave remote files alone that are older, as in "Tue, 05 Mar
    // 2024 14:03:09 +0100". SyncRemoteTree sends files that are missing there whatever their age.
    method<&ClsFtp2::SetOldestDateStr>("SetOldestDateStr"),
    // "Microsoft-TLS-1.2-Workaround" for old servers of that kind with which transfers over TLS fail;
    // "No-Microsoft-TLS-1.2-Workaround" ends it.
    method<&ClsFtp2::SetOption>("SetOption"),
    // As SetRemoteFileDt, in the form "Tue, 05 Mar 2024 14:03:09 +0100".
    method<&ClsFtp2::SetRemoteFileDateTimeStr>("SetRemoteFileDateTimeStr", withAsync),
    // The time of the last change. Not all servers know that.
    method<&ClsFtp2::SetRemoteFileDt>("SetRemoteFileDt", withAsync),
    // As Password.
    method<&ClsFtp2::SetSecurePassword>("SetSecurePassword"),
    // Lets the server change line ends of what is transferred from now on. It damages files that are no text.
    method<&ClsFtp2::SetTypeAscii>("SetTypeAscii", withAsync),
    // Files are transferred as they are, as at first.
    method<&ClsFtp2::SetTypeBinary>("SetTypeBinary", withAsync),
    // A command that this server alone knows, such as "CHMOD 644 a.txt".
    method<&ClsFtp2::Site>("Site", withAsync),
    // Stops the whole program for so long.
    method<&ClsFtp2::SleepMs>("SleepMs"),
    // What the server says of itself.
    method<&ClsFtp2::Stat>("Stat", withAsync),
    // Deletes the files below the current remote folder that are missing in the local one: when that is empty, all of
    // them. Folders stay.
    method<&ClsFtp2::SyncDeleteRemote>("SyncDeleteRemote", withAsync),
    // As SyncLocalTree, without the folders below.
    method<&ClsFtp2::SyncLocalDir>("SyncLocalDir", withAsync),
    // Brings what is below the current remote folder into a local one. Mode 0 gets all, 1 what is missing here, 2
    // missing and newer files, 3 newer ones that are here, 5 missing ones and those of another size, 6 all of these. A
    // server without MLSD names no time zone: which file is newer is right only where its clock shows the same as ours.
    // Mostly it names no seconds, either: what changes there twice within a minute may stay as it was the first time.
    // Half of a file that somebody is still writing there may come: only 0, 5 and 6 are sure to bring the rest later.
    method<&ClsFtp2::SyncLocalTree>("SyncLocalTree", withAsync),
    // Files are sent as by PutTree. Mode 0 sends all, 1 those that are missing, 2 missing and newer ones, 3 newer ones
    // that are there, 4 missing ones and those of another size, 5 all of these: for backups, since an old file may take
    // the place of a newer one. Any other sends all, and none deletes: see SyncDeleteRemote. A file that breaks off
    // stays there in part, and the next call sends it again, where the server knows REST: any that is empty there, or
    // that is the beginning of the local one and ends within a line. So it reads the end of each that is newer and
    // shorter there; over 32 MB, that alone tells. For clocks see SyncLocalTree. Half of a file that is still being
    // written here may go: only 0, 4 and 5 are sure to send the rest.
    method<&ClsFtp2::SyncRemoteTree>("SyncRemoteTree", withAsync),
    // As SyncRemoteTree. descend takes the folders below, too. previewOnly makes missing folders there, but sends no
    // file: SyncPreview lists those that would go.
    method<&ClsFtp2::SyncRemoteTree2>("SyncRemoteTree2", withAsync),
    // The server's system, such as "UNIX Type: L8".
    method<&ClsFtp2::Syst>("Syst", withAsync),
};
static constexpr auto members =
    together(socksMembers, httpProxyMembers, bufferMembers, tlsMembers, tlsPeerMembers, own);

extern constinit const ClassBinding ftp2Binding = classBinding<ClsFtp2>("Ftp2", members, withEvents | withTaskCaller);

}  // namespace quarvel
