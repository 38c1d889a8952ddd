#include "ssh/api/Scp.h"

#include "api/BinData.h"
#include "bind/base.h"
#include "ssh/api/Ssh.h"

namespace quarvel {

// Files on an SSH server that has the program scp: UseSsh gets the connection of an Ssh object that has logged in. SFtp
// can do more, where the server has it. A remote path that does not begin with "/" begins at the user's home.
static constexpr Member members[] = {
    abortCurrent,
    heartbeatMs,
    percentDoneScale,
    // Variables for the remote program, as JSON: {"LANG": "C"}. A transfer fails when the server refuses one.
    property<&ClsScp::get_SendEnv, &ClsScp::put_SendEnv>("SendEnv"),
    // What the last SyncTreeDownload or SyncTreeUpload has moved: paths below its folder, one a line.
    property<&ClsScp::get_SyncedFiles, &ClsScp::put_SyncedFiles>("SyncedFiles"),
    // Which files SyncTreeDownload and SyncTreeUpload take: patterns such as `*.csv; *.txt`. Letter case does not
    // matter. Empty: all.
    property<&ClsScp::get_SyncMustMatch, &ClsScp::put_SyncMustMatch>("SyncMustMatch"),
    // Which folders SyncTreeDownload and SyncTreeUpload enter.
    property<&ClsScp::get_SyncMustMatchDir, &ClsScp::put_SyncMustMatchDir>("SyncMustMatchDir"),
    // Which files SyncTreeDownload and SyncTreeUpload leave out.
    property<&ClsScp::get_SyncMustNotMatch, &ClsScp::put_SyncMustNotMatch>("SyncMustNotMatch"),
    // Which folders SyncTreeDownload and SyncTreeUpload leave out.
    property<&ClsScp::get_SyncMustNotMatchDir, &ClsScp::put_SyncMustNotMatchDir>("SyncMustNotMatchDir"),
    uncommonOptions,
    // The rights of uploaded files in octal digits, such as "644". Empty: those of the local file.
    property<&ClsScp::get_UnixPermOverride, &ClsScp::put_UnixPermOverride>("UnixPermOverride"),
    // Adds the file's bytes to what the object has.
    method<&ClsScp::DownloadBd>("DownloadBd", withAsync),
    method<&ClsScp::DownloadBinary>("DownloadBinary", withAsync),
    // The file's bytes as "base64", "hex" or in another encoding.
    method<&ClsScp::DownloadBinaryEncoded>("DownloadBinaryEncoded", withAsync),
    // Replaces the local file, once all has come. It gets the date and the rights of the remote one.
    method<&ClsScp::DownloadFile>("DownloadFile", withAsync),
    method<&ClsScp::DownloadString>("DownloadString", withAsync),
    // Brings the files of a remote folder that the mode names. 0: all. 1: those that are missing here. 2: missing or
    // newer ones. 3: newer ones. 5: missing ones or those of another size. 6: missing, newer or of another size. Half
    // of a file that somebody is still writing there may come: only 0, 5 and 6 are sure to bring the rest later.
    method<&ClsScp::SyncTreeDownload>("SyncTreeDownload", withAsync),
    // Sends the files of a local folder that the mode names to a remote one, which must be there. 0: all. 1: those that
    // are missing there. 2: missing or newer ones. 3: newer ones. 4: missing ones or those of another size. 5: missing,
    // newer or of another size. A transfer that breaks off leaves part of a file there, which modes 1 to 3 take for
    // done: 4 and 5 send it again.
    method<&ClsScp::SyncTreeUpload>("SyncTreeUpload", withAsync),
    method<&ClsScp::UploadBd>("UploadBd", withAsync),
    method<&ClsScp::UploadBinary>("UploadBinary", withAsync),
    // Bytes that are given as "base64", "hex" or in another encoding.
    method<&ClsScp::UploadBinaryEncoded>("UploadBinaryEncoded", withAsync),
    // The local path comes first here, unlike in the other methods. The folder must be there.
    method<&ClsScp::UploadFile>("UploadFile", withAsync),
    // Writes the text in this charset.
    method<&ClsScp::UploadString>("UploadString", withAsync),
    // Also sets StderrToStdout of that object to false.
    method<&ClsScp::UseSsh>("UseSsh"),
};

extern constinit const ClassBinding scpBinding = classBinding<ClsScp>("Scp", members, withEvents | withTaskCaller);

}  // namespace quarvel
