#pragma once

#include "net/logins/KeptPassword.h"

namespace quarvel {

// What the application has chosen. A session works with a copy, made when a call starts.
struct SmtpSettings {
    StringBuffer host = "localhost";
    int port = 25;
    bool ssl = false;                // TLS from the first byte
    bool startTls = false;           // TLS after the greeting, or no session
    bool startTlsIfPossible = true;  // TLS where the server offers it
    // What the application chose of these. AutoFix and servers change them, each for itself.
    struct {
        bool ssl = false, startTls = false;
    } own;
    void forgetServer() {
        ssl = own.ssl;
        startTls = own.startTls;
    }
    uint32_t idleTimeoutMs = 30000;
    StringBuffer heloHostname;  // empty: this machine's name

    XString username, loginDomain;
    KeptPassword password;
    KeptPassword accessToken;  // of OAuth 2.0
    StringBuffer authMethod;   // in capital letters; empty: the best that the server offers

    bool autoRset = false;   // before a connection is used again
    bool pipelining = true;  // where the server offers it
    bool allOrNone = false;  // one refused recipient refuses the mail
    int sendBufferSize = 32767;
    StringBuffer dsnNotify, dsnEnvid, dsnRet;  // for servers that report deliveries
    XString sentMailLog;                       // a file that gets a copy of all that is sent

    // Makes port and TLS fit each other, as most servers have them, and says so. TLS that was asked for stays.
    void autoFix(LogBase& log);
    // TLS begins in one of two ways.
    void chooseTlsStart();
    void logHints(LogBase& log) const;
};

}  // namespace quarvel
