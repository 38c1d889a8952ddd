#include <algorithm>

#include "core/Ascii.h"
#include "core/Format.h"
#include "crypto/pk/SshWire.h"
#include "ssh/transport/SshConnection.h"
#include "ssh/transport/SshMessages.h"

// What a client asks of a server for a channel.

namespace quarvel {

namespace {

constexpr std::pair<const char*, uint8_t> terminalModes[] = {
    {"VINTR", 1},           {"VQUIT", 2},   {"VERASE", 3},  {"VKILL", 4},   {"VEOF", 5},     {"VEOL", 6},
    {"VEOL2", 7},           {"VSTART", 8},  {"VSTOP", 9},   {"VSUSP", 10},  {"VDSUSP", 11},  {"VREPRINT", 12},
    {"VWERASE", 13},        {"VLNEXT", 14}, {"VFLUSH", 15}, {"VSWTCH", 16}, {"VSTATUS", 17}, {"VDISCARD", 18},
    {"IGNPAR", 30},         {"PARMRK", 31}, {"INPCK", 32},  {"ISTRIP", 33}, {"INLCR", 34},   {"IGNCR", 35},
    {"ICRNL", 36},          {"IUCLC", 37},  {"IXON", 38},   {"IXANY", 39},  {"IXOFF", 40},   {"IMAXBEL", 41},
    {"ISIG", 50},           {"ICANON", 51}, {"XCASE", 52},  {"ECHO", 53},   {"ECHOE", 54},   {"ECHOK", 55},
    {"ECHONL", 56},         {"NOFLSH", 57}, {"TOSTOP", 58}, {"IEXTEN", 59}, {"ECHOCTL", 60}, {"ECHOKE", 61},
    {"PENDIN", 62},         {"OPOST", 70},  {"OLCUC", 71},  {"ONLCR", 72},  {"OCRNL", 73},   {"ONOCR", 74},
    {"ONLRET", 75},         {"CS7", 90},    {"CS8", 91},    {"PARENB", 92}, {"PARODD", 93},  {"TTY_OP_ISPEED", 128},
    {"TTY_OP_OSPEED", 129},
};

// 0: no such mode
uint8_t terminalModeCode(TextView name) {
    const auto found =
        std::ranges::find_if(terminalModes, [&](auto& mode) { return equalIgnoringCase(name, mode.first); });
    return found == std::end(terminalModes) ? 0 : found->second;
}

void packWindowSize(const SshChannel::WindowSize& size, DataBuffer& message) {
    for (const uint32_t number : {size.columns, size.rows, size.widthPixels, size.heightPixels})
        packSshUint32(number, message);
}

}  // namespace

bool isValidTerminalMode(TextView name) { return terminalModeCode(name) != 0; }

bool SshChannel::sendOpen(LogBase& log) {
    SshPackets& packets = m_connection->packets();
    DataBuffer message;
    message.appendChar(SshMessage::channelOpen);
    packSshStringSb(m_opening.channelType, message);
    packSshUint32(m_number, message);
    packSshUint32(m_opening.initialWindowSize, message);
    packSshUint32(m_opening.maxPacketSize, message);
    StringBuffer line;
    formatToSb(line, "CHANNEL_OPEN: %s, channel %d", m_opening.channelType, m_number);
    if (m_opening.channelType.equals("x11")) {  // an originator that nobody knows
        packSshCString("", message);
        packSshUint32(0, message);
    } else if (m_opening.channelType.equals("direct-tcpip")) {
        StringBuffer address;
        int port = 0;
        packets.getSockName(address, port, log);
        packSshStringSb(m_opening.directTcpHost, message);
        packSshUint32(uint32_t(m_opening.directTcpPort), message);
        packSshStringSb(address, message);
        packSshUint32(uint32_t(port), message);
        formatToSb(line, ", tcp_host %s, tcp_port %d", m_opening.directTcpHost, m_opening.directTcpPort);
        if (log.isVerbose()) {
            log.LogDataSb("directTcpHost", m_opening.directTcpHost);
            log.LogDataLong("directTcpPort", m_opening.directTcpPort);
            log.LogDataSb("originatorIP", address);
            log.LogDataLong("originatorPort", port);
        }
    }
    return packets.post(line, message.bytes(), log);
}

// The request, and how logs call it.
struct SshChannel::Asking {
    TextView request, inLogs;
};

bool SshChannel::request(const Asking& asking, const std::function<void(DataBuffer& message)>& fields,
                         uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const Turn asks(m_requesters, timeoutMs, io, log);
    if (!asks) return false;
    io.initFlags();
    const auto phrase = [&](const char* format) {
        StringBuffer text;
        formatToSb(text, format, asking.inLogs);
        return text;
    };
    uint64_t ticket;
    {
        const std::lock_guard lock(m_lock);
        if (m_status.phase != Status::open || m_status.receivedClose || m_status.sentClose)
            return fail(log, "The channel is not open.");
        // An answer that comes too late for its request is not taken for that to the next one.
        ticket = ++m_numRequests;
    }
    DataBuffer message;
    beginMessage(SshMessage::channelRequest, message);
    packSshCString(asking.request, message);
    packSshBool(true, message);
    fields(message);
    StringBuffer more;
    formatToSb(more, ", %s", asking.request);
    if (!post("CHANNEL_REQUEST", more, message, log)) {
        io.found.closed = true;
        return fail(log, phrase("Error sending %s request"));
    }
    if (log.isVerbose()) log.LogInfo(phrase("Sent %s request"));
    const auto isAnswered = [&] {
        const std::lock_guard lock(m_lock);
        return m_numAnswers >= ticket || m_status.receivedClose;
    };
    if (!m_connection->await(isAnswered, timeoutMs, io, log)) return fail(log, "Error reading channel response.");
    const std::lock_guard lock(m_lock);
    if (m_numAnswers < ticket) return fail(log, "The server closed the channel.");
    if (!m_lastAnswer) return fail(log, phrase("Received FAILURE response to %s request."));
    log.LogInfo(phrase("Received SUCCESS response to %s request."));
    return true;
}

void SshChannel::answerReceived(bool agrees) {
    const std::lock_guard lock(m_lock);
    if (m_numAnswers == m_numRequests) return;
    ++m_numAnswers;
    m_lastAnswer = agrees;
}

bool SshChannel::sendReqExec(TextView command, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const TextView upToZero(command.view().substr(0, command.view().find('\0')));
    log.LogDataQpStr("commandQP", upToZero);
    return request(
        {"exec", "exec"}, [&](DataBuffer& message) { packSshCString(upToZero, message); }, timeoutMs, io, log);
}

bool SshChannel::sendReqShell(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return request(
        {"shell", "shell"}, [](DataBuffer&) {}, timeoutMs, io, log);
}

bool SshChannel::sendReqSubsystem(TextView name, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "sendReqSubsystem");
    log.LogData("subsystemName", name);
    return request(
        {"subsystem", "subsystem"}, [&](DataBuffer& message) { packSshCString(name, message); }, timeoutMs, io, log);
}

bool SshChannel::sendReqSetEnv(TextView name, TextView value, uint32_t timeoutMs, const SocketParams& io,
                               LogBase& log) {
    const auto fields = [&](DataBuffer& message) {
        packSshCString(name, message);
        packSshCString(value, message);
    };
    return request({"env", "env"}, fields, timeoutMs, io, log);
}

bool SshChannel::sendReqPty(TextView terminalType, const WindowSize& size, const SshTerminalModes& modes,
                            uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const auto fields = [&](DataBuffer& message) {
        packSshCString(terminalType, message);
        packWindowSize(size, message);
        DataBuffer encoded;
        for (auto& [name, value] : modes)
            if (const uint8_t code = terminalModeCode(name)) {
                encoded.appendChar(code);
                packSshUint32(value, encoded);
            }
        encoded.appendChar(0);
        packSshString(encoded, message);
    };
    return request({"pty-req", "PTY"}, fields, timeoutMs, io, log);
}

bool SshChannel::sendReqX11Forwarding(bool singleConnection, TextView authProtocol, TextView authCookie,
                                      uint32_t screen, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const auto fields = [&](DataBuffer& message) {
        packSshBool(singleConnection, message);
        packSshCString(authProtocol, message);
        packSshCString(authCookie, message);
        packSshUint32(screen, message);
    };
    return request({"x11-req", "X11 forwarding"}, fields, timeoutMs, io, log);
}

// Without an answer

bool SshChannel::tell(TextView request, const std::function<void(DataBuffer& message)>& fields, LogBase& log) {
    const Status status = this->status();
    if (status.phase != Status::open || status.isClosed() || status.sentClose)
        return fail(log, "The channel is not open.");
    DataBuffer message;
    beginMessage(SshMessage::channelRequest, message);
    packSshCString(request, message);
    packSshBool(false, message);
    fields(message);
    StringBuffer more;
    formatToSb(more, ", %s", request);
    return post("CHANNEL_REQUEST", more, message, log);
}

bool SshChannel::sendReqSignal(TextView name, LogBase& log) {
    const LogContextExitor context(log, "sendReqSignal");
    if (!tell(
            "signal", [&](DataBuffer& message) { packSshCString(name, message); }, log))
        return fail(log, "Error sending signal");
    log.LogInfo("Sent signal...");
    return true;
}

bool SshChannel::sendReqWindowChange(const WindowSize& size, LogBase& log) {
    const LogContextExitor context(log, "sendReqWindowChange");
    if (!tell(
            "window-change", [&](DataBuffer& message) { packWindowSize(size, message); }, log))
        return fail(log, "Error sending window-change request");
    log.LogInfo("Sent window-change request");
    return true;
}

}  // namespace quarvel
