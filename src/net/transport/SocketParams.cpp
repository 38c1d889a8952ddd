#include "net/transport/SocketParams.h"

namespace quarvel {

void SocketParams::initFlags() const {
    found.timedOut = found.aborted = found.fatal = found.closed = found.sendWouldBlock = false;
    found.sshChannelClosed = found.sshChannelEof = found.connectFailed = false;
    found.errorClass = SocketErrorClass::none;
    found.connectFailReason = noFailure;
}

bool SocketParams::queryAbort(LogBase& log) const {
    return log.abortRequested() || (monitor() && monitor()->abortCheck(log));
}

bool SocketParams::checkAborted(LogBase& log) const {
    return found.aborted = _qvIoParams::checkAborted(log) || found.aborted;
}

void SocketParams::logSocketResults(TextView tag, LogBase& log) const {
    const std::pair<bool, const char*> lines[] = {
        {found.timedOut && logTimeouts, "Socket operation timeout."},
        {found.aborted, "Socket operation aborted by application."},
        {found.closed, "Socket connection closed."},
        {found.fatal, "Socket fatal error."},
        {found.sshChannelEof, "SSH channel EOF."},
        {found.sshChannelClosed, "SSH channel closed."},
        {found.sendWouldBlock, "Socket send would block on poll."},
    };
    for (const auto& [happened, text] : lines)
        if (happened) log.LogData(tag, text);
}

}  // namespace quarvel
