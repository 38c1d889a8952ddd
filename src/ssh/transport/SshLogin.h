#pragma once

#include "core/XString.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

class _qvPublicKey;

// Logs a user in on an SSH connection (RFC 4252 and 4256). Made for one call; a failed attempt leaves the connection as
// it was, for another one. Data for programs stand in the log's JSON record, "authResult" and others.
//
//     SshLogin login(*connection, io, log);
//     if (!login.sshAuthenticatePw(user, password)) reason = login.failReason;
class SshLogin {
public:
    SshLogin(SshConnection& connection, const SocketParams& io, LogBase& log);

    // The methods that the server accepts, with commas between. It is asked for a user "test".
    [[nodiscard]] bool getAuthMethods(StringBuffer& out);
    // By password or, where the server takes none, by its prompts, which are then answered by the password. One that is
    // written as "|old|new|" is changed at the same time.
    [[nodiscard]] bool sshAuthenticatePw(const XString& user, const XBurnAfterUsing& password);
    // By a private key; some servers want a password after it.
    [[nodiscard]] bool sshAuthenticatePk(const XString& user, const _qvPublicKey& key,
                                         const XBurnAfterUsing* password = nullptr);

    // For programs that answer the server's prompts themselves. Both replace the output by an XML text: the next
    // prompts, "<success>…" or "<error>…". False with an error.
    [[nodiscard]] bool startKeyboardAuth(const XString& user, XString& xml);
    [[nodiscard]] bool continueKeyboardAuth(const XBurnAfterUsing& response, XString& xml);

    // What the call found. The reason is what applications read as AuthFailReason.
    enum FailReason {
        noFailure = 0,
        noAnswer = 1,
        unusableKey = 2,
        methodNotAccepted = 3,
        protocolError = 4,
        refused = 5,
        passwordChangeWanted = 7,
    };
    int failReason = noFailure;
    bool passwordChangeRequested = false;
    XString banner;

private:
    SshConnection& m_connection;
    const SocketParams& m_io;
    LogBase& m_log;
};

}  // namespace quarvel
