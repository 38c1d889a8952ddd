#include "net/names/NetworkErrors.h"

#include "core/LogBase.h"
#include "platform/NetworkSocket.h"

namespace quarvel {

namespace {

constexpr struct {
    int error;
    const char* text;
} texts[] = {
    {10035, "WSAEWOULDBLOCK The socket would block."},
    {10053, "WSAECONNABORTED An established connection was aborted by the software in your host machine."},
    {10050, "WSAENETDOWN The network subsystem or the associated service provider has failed."},
    {10047, "WSAEAFNOSUPPORT The specified address family is not supported."},
    {10057, "WSAENOTCONN A request to send or receive data was disallowed because the socket is not connected."},
    {10036,
     "WSAEINPROGRESS A blocking Windows Sockets 1.1 call is in progress, or the service provider is still processing a "
     "callback function."},
    {10024, "WSAEMFILE No more socket descriptors are available."},
    {10055, "WSAENOBUFS No buffer space is available. The socket cannot be created."},
    {10043, "WSAEPROTONOSUPPORT The specified protocol is not supported."},
    {10041, "WSAEPROTOTYPE The specified protocol is the wrong type for this socket."},
    {10044, "WSAESOCKTNOSUPPORT The specified socket type is not supported in this address family."},
    {10051, "WSAENETUNREACH A socket operation was attempted to an unreachable network."},
    {10060,
     "WSAETIMEDOUT A connection attempt failed because the connected party did not properly respond after a period of "
     "time, or established connection failed because connected host has failed to respond."},
    {10061, "WSAECONNREFUSED No connection could be made because the target machine actively refused it."},
    {10054, "WSAECONNRESET An existing connection was forcibly closed by the remote host."},
    {10048,
     "WSAEADDRINUSE Only one usage of each socket address (protocol/network address/port) is normally permitted."},
    {10013, "WSAEACCES An attempt was made to access a socket in a way forbidden by its access permissions."},
    {10022, "WSAEINVAL An invalid argument was supplied."},
    {10049, "WSAEADDRNOTAVAIL Cannot assign requested address."},
    {11001, "WSAHOST_NOT_FOUND No such host is known."},
    {11002, "WSATRY_AGAIN No name server answered."},
    {11003, "WSANO_RECOVERY The name server failed."},
    {11004, "WSANO_DATA The requested name is valid, but no data of the requested type was found."},
};

}  // namespace

void logNetworkError(int error, LogBase& log) {
    if (error == 0) {
        if (log.isVerbose()) log.LogInfo("No socket error. (errno=0)");
        return;
    }
    for (const auto& entry : texts) {
        if (entry.error != error) continue;
        log.LogData("SocketError", entry.text);
        if (error == platform::noNameData)
            log.LogInfo(
                "WSANO_DATA typically indicates a problem with DNS -- possibly a missing CNAME record for the host.");
        return;
    }
    StringBuffer text("Error 0x");
    text.appendHex(uint32_t(error), true, 0);
    log.LogData("SocketError", text);
    log.LogError("Check to make sure the connection is not blocked by a firewall or anti-virus port filtering.");
}

}  // namespace quarvel
