#include <algorithm>

#include "ssh/api/Ssh.h"

// Opening channels, asking for what they are to do, and sending.

namespace quarvel {

bool ClsSsh::serverIs(TextView name) const {
    StringBuffer version;
    m_client.getServerVersion(version);
    return version.containsNoCase(name);
}

// Opening

Ref<ClsSsh::Entry> ClsSsh::openChannel(SshChannelOpening opening, PeerCall& call) {
    LogBase& log = call.log();
    const Ref<SshConnection> connection = checkConnected(log);
    if (!connection) {
        log.LogError("Not connected.");
        return nullptr;
    }
    opening.collects = true;
    opening.maxPacketSize = uint32_t(m_maxPacketSize);
    SshChannel::Refusal refusal;
    const Ref<SshChannel> channel =
        connection->openChannel(opening, uint32_t(get_ReadTimeoutMs()), call.io, log, &refusal);
    m_openFailure.change([&](SshChannel::Refusal& failure) { failure = refusal; });
    if (!channel) {
        m_client.handleLostConnection(connection, log);
        return nullptr;
    }
    channel->setStderrToStdout(m_stderrToStdout);
    return m_channels.addChannel(channel);
}

int ClsSsh::finishOpening(const Ref<Entry>& entry, const char* success, LogBase& log) {
    const int number = entry ? int(entry->channel->number()) : -1;
    if (entry) {
        log.LogInfo(success);
        log.LogDataLong("channelNum", number);
        if (log.isVerbose()) entry->channel->logStatus(log);
    }
    log.LogDataLong("retval", number);
    return number;
}

int ClsSsh::OpenSessionChannel(ProgressEvent* progress) {
    PeerCall call(*this, "OpenSessionChannel", progress);
    return finishOpening(openChannel(SshChannelOpening(), call), "Session channel successfully opened.", call.log());
}

int ClsSsh::OpenDirectTcpIpChannel(const XString& hostname, int port, ProgressEvent* progress) {
    PeerCall call(*this, "OpenDirectTcpIpChannel", progress);
    call.log().LogDataX("hostname", hostname);
    call.log().LogDataLong("port", port);
    return finishOpening(openChannel(SshChannelOpening::directTcp(hostname, port), call),
                         "Direct TCP/IP channel successfully opened.", call.log());
}

int ClsSsh::OpenCustomChannel(const XString& channelType, ProgressEvent* progress) {
    PeerCall call(*this, "OpenCustomChannel", progress);
    call.log().LogDataX("ChannelType", channelType);
    SshChannelOpening opening;
    opening.channelType.setString(channelType);
    return finishOpening(openChannel(opening, call), "Custom channel successfully opened.", call.log());
}

// What applications see of the connection's channels: those of others who share it are among them.
std::vector<Ref<SshChannel>> ClsSsh::openChannels() const {
    const Ref<SshConnection> connection = m_client.connection();
    std::vector<Ref<SshChannel>> channels;
    if (connection) channels = connection->channels();
    std::erase_if(channels, [](auto& channel) {
        const SshChannel::Status status = channel->status();
        return status.phase != SshChannel::Status::open || status.isClosed();
    });
    return channels;
}

int ClsSsh::GetChannelNumber(int index) {
    MethodFrame frame(*this, "GetChannelNumber", MethodFrame::brief);
    const auto channels = openChannels();
    return index >= 0 && size_t(index) < channels.size() ? int(channels[size_t(index)]->number()) : -1;
}

bool ClsSsh::GetChannelType(int index, XString& out) {
    MethodFrame frame(*this, "GetChannelType", MethodFrame::brief);
    const auto channels = openChannels();
    if (index < 0 || size_t(index) >= channels.size()) return false;
    return out.setFromUtf8(channels[size_t(index)]->channelType());
}

// While it is disconnected, everything stays readable.
void ClsSsh::ChannelRelease(int channel) {
    MethodFrame frame(*this, "ChannelRelease", MethodFrame::waiting);
    frame.log().LogDataLong("channel", channel);
    frame.log().LogDataLong("channelFound", m_client.connection() && m_channels.releaseChannel(channel));
}

// Requests

Ref<ClsSsh::Entry> ClsSsh::findChannel(int number) const {
    if (Ref<Entry> entry = m_channels.checkoutChannel(number)) return entry;
    for (auto& channel : openChannels())  // of somebody else who shares the connection
        if (int(channel->number()) == number) return makeRef<Entry>(channel);
    return nullptr;
}

template <class Ask>
bool ClsSsh::request(PeerCall& call, int number, Ask ask) {
    LogBase& log = call.log();
    const Ref<SshConnection> connection = checkConnected(log);
    if (!connection) return call.finish(false);
    log.LogDataLong("channel", number);
    const Ref<Entry> entry = findChannel(number);
    if (!entry || entry->channel->status().isClosed()) {
        log.LogError("The channel is not open.");
        return call.finish(false);
    }
    const bool success = ask(*entry->channel, uint32_t(get_ReadTimeoutMs()));
    if (!success) m_client.handleLostConnection(connection, log);
    return call.finish(success);
}

// A caret and the sign behind it are a control code, as terminals show them: "^C". Other carets stay.
void ClsSsh::applyCaretControl(DataBuffer& bytes) const {
    if (!m_caretControl || bytes.getSize() < 2) return;
    const std::string_view text = std::as_const(bytes).text();
    DataBuffer result;
    for (size_t i = 0; i < text.size(); ++i) {
        const char next = text[i] == '^' && i + 1 < text.size() ? text[i + 1] : 0;
        const bool isCode = (next >= '@' && next <= '_') || next == '?';
        if (isCode) ++i;
        result.appendChar(uint8_t(isCode ? next ^ 0x40 : text[i]));
    }
    bytes.takeDb(result);
}

bool ClsSsh::sendReqExec(SshChannel& channel, const XString& command, const SocketParams& io, LogBase& log) const {
    LogContextExitor context(log, "sendReqExec");
    const XString charsetName = m_reqExecCharset.snapshot();
    log.LogDataX("command", command);
    log.LogDataX("reqExecCharset", charsetName);
    DataBuffer bytes;
    if (!convertToBytesByCharsetName(charsetName, command, bytes, false, log)) return false;
    applyCaretControl(bytes);
    return channel.sendReqExec(std::as_const(bytes).text(), uint32_t(get_ReadTimeoutMs()), io, log);
}

Ref<SshCarrier> ClsSsh::startCommand(const XString& command, const std::vector<Variable>& environment,
                                     const SocketParams& io, LogBase& log) {
    const Ref<SshConnection> connection = checkConnected(log);
    if (!connection) return nullptr;
    const uint32_t timeoutMs = uint32_t(get_ReadTimeoutMs());
    Ref<SshChannel> channel = connection->openChannel(SshChannelOpening(), timeoutMs, io, log);
    bool success = bool(channel);
    for (auto& variable : environment)
        success = success && channel->sendReqSetEnv(variable.name, variable.value, timeoutMs, io, log);
    success = success && sendReqExec(*channel, command, io, log);
    if (success) return makeRef<SshCarrier>(connection, channel);
    m_client.handleLostConnection(connection, log);
    return nullptr;
}

bool ClsSsh::SendReqExec(int channel, const XString& command, ProgressEvent* progress) {
    PeerCall call(*this, "SendReqExec", progress);
    return request(call, channel,
                   [&](SshChannel& to, uint32_t) { return sendReqExec(to, command, call.io, call.log()); });
}

bool ClsSsh::SendReqPty(int channel, const XString& terminalType, int columns, int rows, int pixelWidth,
                        int pixelHeight, ProgressEvent* progress) {
    PeerCall call(*this, "SendReqPty", progress);
    LogBase& log = call.log();
    log.LogDataX("termEnvVar", terminalType);
    const SshChannel::WindowSize size{uint32_t(columns), uint32_t(rows), uint32_t(pixelWidth), uint32_t(pixelHeight)};
    return request(call, channel, [&](SshChannel& to, uint32_t timeoutMs) {
        if ((terminalType.isEmpty() || terminalType.equalsIgnoreCaseUtf8("dumb")) && serverIs("FlowSsh: WinSSHD")) {
            log.LogInfo("WinSSHD has a bug with 'dumb' or empty termEnvVar");
            log.LogInfo("The correct behavior is to NOT send the PTY request.");
            log.LogInfo("Returning SUCCESS because this was skipped.");
            return true;
        }
        return to.sendReqPty(terminalType, size, m_terminalModes.snapshot(), timeoutMs, call.io, log);
    });
}

bool ClsSsh::SendReqSetEnv(int channel, const XString& name, const XString& value, ProgressEvent* progress) {
    PeerCall call(*this, "SendReqSetEnv", progress);
    call.log().LogDataX("envVarName", name);
    call.log().LogDataX("envVarValue", value);
    return request(call, channel, [&](SshChannel& to, uint32_t timeoutMs) {
        return to.sendReqSetEnv(name, value, timeoutMs, call.io, call.log());
    });
}

bool ClsSsh::SendReqShell(int channel, ProgressEvent* progress) {
    PeerCall call(*this, "SendReqShell", progress);
    return request(call, channel,
                   [&](SshChannel& to, uint32_t timeoutMs) { return to.sendReqShell(timeoutMs, call.io, call.log()); });
}

bool ClsSsh::SendReqSubsystem(int channel, const XString& subsystemName, ProgressEvent* progress) {
    PeerCall call(*this, "SendReqSubsystem", progress);
    call.log().LogDataX("subsystem", subsystemName);
    return request(call, channel, [&](SshChannel& to, uint32_t timeoutMs) {
        return to.sendReqSubsystem(subsystemName, timeoutMs, call.io, call.log());
    });
}

bool ClsSsh::SendReqX11Forwarding(int channel, bool singleConnection, const XString& authProtocol,
                                  const XString& authCookie, int screen, ProgressEvent* progress) {
    PeerCall call(*this, "SendReqX11Forwarding", progress);
    return request(call, channel, [&](SshChannel& to, uint32_t timeoutMs) {
        return to.sendReqX11Forwarding(singleConnection, authProtocol, authCookie, uint32_t(screen), timeoutMs, call.io,
                                       call.log());
    });
}

// The server knows signals without their "SIG".
bool ClsSsh::SendReqSignal(int channel, const XString& signalName, ProgressEvent* progress) {
    PeerCall call(*this, "SendReqSignal", progress);
    call.log().LogDataX("signal", signalName);
    XString name(signalName);
    if (name.beginsWithUtf8("SIG", true)) name.replaceAllOccurancesUtf8("SIG", "", false);
    return request(call, channel, [&](SshChannel& to, uint32_t) { return to.sendReqSignal(name, call.log()); });
}

bool ClsSsh::SendReqWindowChange(int channel, int columns, int rows, int pixelWidth, int pixelHeight,
                                 ProgressEvent* progress) {
    PeerCall call(*this, "SendReqWindowChange", progress);
    const SshChannel::WindowSize size{uint32_t(columns), uint32_t(rows), uint32_t(pixelWidth), uint32_t(pixelHeight)};
    return request(call, channel, [&](SshChannel& to, uint32_t) { return to.sendReqWindowChange(size, call.log()); });
}

bool ClsSsh::SendReqXonXoff(int, bool, ProgressEvent* progress) {
    PeerCall call(*this, "SendReqXonXoff", progress);
    call.log().LogError("Only SSH servers send this request, never clients.");
    return call.finish(false);
}

bool ClsSsh::SetTtyMode(const XString& name, int value) {
    MethodFrame frame(*this, "SetTtyMode", MethodFrame::waiting);
    frame.log().LogDataX("TtyModeName", name);
    frame.log().LogDataLong("TtyModeValue", value);
    StringBuffer mode(name);
    mode.trim();
    mode.toUpperCase();
    if (!isValidTerminalMode(mode)) return fail(frame.log(), "Not a valid TTY mode name");
    m_terminalModes.change([&](SshTerminalModes& modes) {
        const auto there = std::ranges::find_if(modes, [&](auto& each) { return each.first.equalsSb(mode); });
        if (there != modes.end())
            there->second = uint32_t(value);
        else
            modes.emplace_back(mode, uint32_t(value));
    });
    return true;
}

void ClsSsh::ClearTtyModes() {
    MethodFrame frame(*this, "ClearTtyModes", MethodFrame::waiting);
    m_terminalModes.change([](SshTerminalModes& modes) { modes.clear(); });
}

// Sending

bool ClsSsh::sendBytes(int number, const DataBuffer& bytes, PeerCall& call) {
    LogBase& log = call.log();
    const Ref<SshConnection> connection = checkConnected(log);
    const Ref<Entry> entry = connection ? findChannel(number) : nullptr;
    if (!entry) return false;
    if (entry->channel->status().receivedClose) return fail(log, "Already received CLOSE on this channel.");
    size_t sent;
    if (entry->channel->send(bytes.bytes(), sent, uint32_t(get_ReadTimeoutMs()), call.io, log)) return true;
    log.LogError("channelSendData failed.");
    m_client.handleLostConnection(connection, log);
    return false;
}

bool ClsSsh::ChannelSendData(int channel, const DataBuffer& data, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelSendData", progress, int64_t(data.getSize()));
    if (call.log().isVerbose()) call.log().LogDataLong("channel", channel);
    return call.finish(sendBytes(channel, data, call));
}

bool ClsSsh::ChannelSendString(int channel, const XString& text, const XString& charset, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelSendString", progress);
    LogBase& log = call.log();
    XString lines(text);
    if (m_wantsBareLf) {
        log.LogInfo("Using bare-LF line endings.");
        lines.crlfToLf();
    }
    if (log.isVerbose()) log.LogDataX("charset", charset);
    DataBuffer bytes;
    if (!convertToBytesByCharsetName(charset, lines, bytes, false, log)) return call.finish(false);
    applyCaretControl(bytes);
    log.LogDataInt64("byteCount", int64_t(bytes.getSize()));
    log.LogDataLong("channel", channel);
    return call.finish(sendBytes(channel, bytes, call));
}

bool ClsSsh::ChannelSendEof(int channel, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelSendEof", progress);
    return sendEnd(channel, &SshChannel::sendEof, call);
}

bool ClsSsh::ChannelSendClose(int channel, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelSendClose", progress);
    const Ref<Entry> entry = findChannel(channel);
    if (entry && entry->channel->status().sentClose) {
        call.log().LogInfo("This channel is already closed.");
        return call.finish(true);
    }
    return sendEnd(channel, &SshChannel::sendClose, call);
}

bool ClsSsh::sendEnd(int number, bool (SshChannel::*send)(LogBase&), PeerCall& call) {
    LogBase& log = call.log();
    log.LogDataLong("channelNum", number);
    const Ref<SshConnection> connection = checkConnected(log);
    if (!connection) return call.finish(false);
    const Ref<Entry> entry = findChannel(number);
    if (!entry) log.LogError("Channel not found");
    const bool success = entry && (entry->channel.get()->*send)(log) &&
                         connection->packets().flush(uint32_t(get_ReadTimeoutMs()), call.io, log);
    if (!success) m_client.handleLostConnection(connection, log);
    return call.finish(success);
}

}  // namespace quarvel
