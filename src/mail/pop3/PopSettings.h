#pragma once

#include "net/logins/KeptPassword.h"

namespace quarvel {

// What the application has chosen. A session works with a copy, made when a call starts.
struct PopSettings {
    StringBuffer host;
    int port = 110;
    bool ssl = false;   // TLS from the first byte
    bool stls = false;  // TLS after the greeting, or no session
    // What the application chose of these. AutoFix and servers change them, each for itself.
    struct {
        bool ssl = false, stls = false;
    } own;
    void forgetServer() {
        ssl = own.ssl;
        stls = own.stls;
    }
    uint32_t idleTimeoutMs = 30000;

    XString username;
    KeptPassword password;
    KeptPassword accessToken;  // of OAuth 2.0
    bool useApop = false;      // where the server offers it
    bool spa = false;          // NTLM

    XString receivedLog;  // a file that gets a copy of all that is said

    // Makes port and TLS fit each other, as most servers have them, and says so. TLS that was asked for stays.
    void autoFix(LogBase& log);
};

}  // namespace quarvel
