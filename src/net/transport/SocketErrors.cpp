#include "net/transport/SocketErrors.h"

#include "net/names/NetworkErrors.h"
#include "net/transport/SocketParams.h"
#include "platform/NetworkSocket.h"

namespace quarvel {

void logWsaError(int error, const SocketParams& io, LogBase& log) {
    io.found.errorClass = error == platform::connectionReset     ? SocketErrorClass::reset
                          : error == platform::connectionAborted ? SocketErrorClass::aborted
                          : error == platform::wouldBlock        ? SocketErrorClass::wouldBlock
                                                                 : SocketErrorClass::other;
    logNetworkError(error, log);
}

void noteConnectFailure(const SocketParams& io) {
    io.found.connectFailed = true;
    if (io.found.connectFailReason) return;
    io.found.connectFailReason = io.found.aborted    ? connectAborted
                                 : io.found.timedOut ? connectTimedOut
                                                     : connectRejected;
}

void logConnectFailReason(int reason, LogBase& log) {
    constexpr const char* tag = "ConnectFailReason";
    switch (reason) {
        case emptyHostname:
            log.LogData(tag, "Empty hostname");
            break;
        case dnsLookupFailed:
            log.LogData(tag, "DNS lookup failed");
            break;
        case dnsTimeout:
            log.LogData(tag, "DNS timeout");
            break;
        case connectAborted:
            log.LogData(tag, "App aborted in event callback");
            break;
        case noSocket:
            log.LogData(tag, "Internal error");
            break;
        case connectTimedOut:
            log.LogData(tag, "Timeout");
            log.LogInfo("A few possible causes for a connection timeout are:");
            log.LogInfo(
                "- The remote host is not reachable (perhaps a firewall is blocking the connection on the remote "
                "end).");
            log.LogInfo("- Your ISP is blocking the outbound connection (this is common for SMTP port 25).");
            log.LogInfo(
                "- If your timeout is too short, then maybe the server is just too slow to accept the connection.");
            break;
        case connectRejected:
            log.LogData(tag, "Connection rejected");
            log.LogInfo("A few possible causes for a connection being rejected are:");
            log.LogInfo("- A firewall (software or hardware), such as Windows Firewall, is blocking the connection .");
            log.LogInfo("- Nothing is listening at the remote host:port");
            break;
        case noServerCertificate:
            log.LogData(tag, "No server certificate");
            break;
        case serverCertificateInvalid:
            log.LogData(tag, "Server certificate validation failed");
            break;
        case serverRequirementUnmet:
            log.LogData(tag, "App-defined server certificate requirements failure");
            break;
        default:
            log.LogDataLong(tag, reason);
    }
}

}  // namespace quarvel
