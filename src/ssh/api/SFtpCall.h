#pragma once

#include "ssh/api/SFtp.h"

namespace quarvel {

// The frame of the methods that talk by SFTP. The log tells the versions of the server, and the status of the last
// request becomes LastStatusCode and LastStatusMessage. A session that has ended takes its connection along.
//
//     Call call(*this, "RemoveFile", progress);
//     if (!call.begin()) return false;
//     return call.finish(call.session().removeFile(path, call.io, call.log()));
class ClsSFtp::Call : public PeerCall {
public:
    Call(ClsSFtp& object, TextView method, ProgressEvent* progress, int64_t total = 0);
    ~Call();

    // False: there is no session, or the call was stopped before its turn came. The log says it.
    bool begin();
    SftpSession& session() const { return *m_session; }
    // Moves files as the properties say. XferByteCount begins anew.
    SftpTransfers::Settings transferSettings(PerformanceMon& rate);
    SftpTransfers transfers(PerformanceMon& rate) { return {*m_session, transferSettings(rate), io, log()}; }
    // For who leaves half a file behind: the application connects again.
    void disconnectIfAborted();
    bool finish(bool success);

private:
    ClsSFtp& m_object;
    Ref<SshConnection> m_connection;
    Ref<SftpSession> m_session;
    bool m_isFinished = false;
};

}  // namespace quarvel
