#include "ssh/api/Scp.h"

#include "api/BinData.h"
#include "bind/base.h"
#include "ssh/api/Ssh.h"

namespace quarvel {

static constexpr Member members[] = {
    abortCurrent,
    heartbeatMs,
    percentDoneScale,
    property<&ClsScp::get_SendEnv, &ClsScp::put_SendEnv>("SendEnv"),
    property<&ClsScp::get_SyncedFiles, &ClsScp::put_SyncedFiles>("SyncedFiles"),
    property<&ClsScp::get_SyncMustMatch, &ClsScp::put_SyncMustMatch>("SyncMustMatch"),
    property<&ClsScp::get_SyncMustMatchDir, &ClsScp::put_SyncMustMatchDir>("SyncMustMatchDir"),
    property<&ClsScp::get_SyncMustNotMatch, &ClsScp::put_SyncMustNotMatch>("SyncMustNotMatch"),
    property<&ClsScp::get_SyncMustNotMatchDir, &ClsScp::put_SyncMustNotMatchDir>("SyncMustNotMatchDir"),
    uncommonOptions,
    property<&ClsScp::get_UnixPermOverride, &ClsScp::put_UnixPermOverride>("UnixPermOverride"),
    method<&ClsScp::DownloadBd>("DownloadBd", withAsync),
    method<&ClsScp::DownloadBinary>("DownloadBinary", withAsync),
    method<&ClsScp::DownloadBinaryEncoded>("DownloadBinaryEncoded", withAsync),
    method<&ClsScp::DownloadFile>("DownloadFile", withAsync),
    method<&ClsScp::DownloadString>("DownloadString", withAsync),
    method<&ClsScp::SyncTreeDownload>("SyncTreeDownload", withAsync),
    // Sends the files of a local folder that the mode names. 0: all. 1: those that are missing there. 2: missing or
    // newer ones. 3: newer ones. 4: missing ones or those of another size. 5: missing, newer or of another size. A
    // transfer that breaks off leaves part of a file there, which modes 1 to 3 take for done: 4 and 5 send it again.
    method<&ClsScp::SyncTreeUpload>("SyncTreeUpload", withAsync),
    method<&ClsScp::UploadBd>("UploadBd", withAsync),
    method<&ClsScp::UploadBinary>("UploadBinary", withAsync),
    method<&ClsScp::UploadBinaryEncoded>("UploadBinaryEncoded", withAsync),
    method<&ClsScp::UploadFile>("UploadFile", withAsync),
    method<&ClsScp::UploadString>("UploadString", withAsync),
    method<&ClsScp::UseSsh>("UseSsh"),
};

extern constinit const ClassBinding scpBinding = classBinding<ClsScp>("Scp", members, withEvents | withTaskCaller);

}  // namespace quarvel
