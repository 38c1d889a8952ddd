#pragma once

#include "core/XString.h"

namespace quarvel {

// What the application has chosen. The engine works with a copy, made when a call starts.
struct FtpSettings {
    StringBuffer hostname;
    int port = 21;
    bool ssl = false;  // TLS from the first byte
    XString username = "anonymous";
    XBurnAfterUsing password = "quib";  // only logging in reads it
    XString account;
    bool authTls = false, authSsl = false;    // TLS after the greeting
    StringBuffer dataProtection = "control";  // or "clear", "private"
    bool microsoftTls12Workaround = false;

    uint32_t idleTimeoutMs = 60000;  // of the control connection, and of what is sent
    uint32_t readTimeoutMs = 60000;  // of data that come
    size_t sendBufferSize = 65536;
    bool keepSessionLog = false;
    bool largeFileMeasures = false;  // keeps the control connection alive during long transfers

    // Data connections
    bool passive = true;
    bool passiveUseHostAddr = true;
    bool useEpsv = false, useEpsvSet = false;  // set: by the application, so that FEAT changes nothing
    bool autoSetUseEpsv = false;
    StringBuffer forcePortIpAddress;  // without its "bind-"
    bool bindToForcedAddress = false;
    int activePortRangeStart = 0, activePortRangeEnd = 0;
    bool persistDataListenSocket = false;

    // Transfers
    bool binary = true;
    int crlfMode = 0;
    bool autoXcrc = false;
    bool restartNext = false;  // the next transfer goes on where one stopped
    int64_t nextDownloadStart = -1;
    int64_t allocateSize = 0;
    int64_t progressMonSize = 0;  // what percentages count against where the server names no size

    // Listings
    StringBuffer commandCharset = "ansi", dirListingCharset = "ansi";
    StringBuffer listPattern = "*";
    bool preferNlst = false;
    bool allowMlsd = true;

    // What the application chose of those that a server changes: for its own session alone.
    struct {
        StringBuffer commandCharset = "ansi", dirListingCharset = "ansi";
        bool allowMlsd = true;
        bool useEpsv = false;
        bool ssl = false, authTls = false, authSsl = false;
    } own;
    void forgetServer() {
        commandCharset = own.commandCharset;
        dirListingCharset = own.dirListingCharset;
        allowMlsd = own.allowMlsd;
        useEpsv = own.useEpsv;
    }
    // For another one, before AutoFix looks at its port
    void forgetTls() {
        ssl = own.ssl;
        authTls = own.authTls;
        authSsl = own.authSsl;
    }

    // Of the call: one of many files, whose steps are logged in verbose mode alone. One that cannot be had is left out.
    bool quiet = false;

    // Takes over what a call has changed for good: it began with one copy and ended with another. The rest stays, since
    // the application may have set it meanwhile.
    void takeChanges(const FtpSettings& before, const FtpSettings& after);
    // The same for what was set for one transfer.
    void takeUsed(const FtpSettings& before, const FtpSettings& after);
};

// Of a scope in which many files are worked on
class FtpQuiet {
public:
    explicit FtpQuiet(FtpSettings& settings, bool quiet = true) : m_quiet(settings.quiet), m_before(m_quiet) {
        m_quiet = quiet;
    }
    ~FtpQuiet() { m_quiet = m_before; }
    FtpQuiet(const FtpQuiet&) = delete;
    FtpQuiet& operator=(const FtpQuiet&) = delete;

private:
    bool& m_quiet;
    const bool m_before;
};

}  // namespace quarvel
