#include "ssh/api/Ssh.h"

#include <algorithm>

#include "ssh/transport/SshLogin.h"
#include "ssh/transport/SshTransport.h"

// The connection, and quick commands. Channels are in SshChannels.cpp, SshReading.cpp and SshReceived.cpp.

namespace quarvel {

ClsSsh::ClsSsh() {
    put_TcpNoDelay(true);
    m_terminalModes.change([](SshTerminalModes& modes) { modes.emplace_back("VERASE", 127); });
}

int ClsSsh::get_NumOpenChannels() {
    LogNull quiet;
    m_client.lookForLoss(quiet);
    return int(openChannels().size());
}

int ClsSsh::get_ChannelOpenFailCode() const {
    return m_openFailure.read([](auto& failure) { return int(failure.code); });
}

void ClsSsh::get_ChannelOpenFailReason(XString& out) const {
    m_openFailure.read([&](auto& failure) { return out.setFromUtf8(failure.reason); });
}

void ClsSsh::put_ReqExecCharset(const XString& charset) {
    m_reqExecCharset.change([&](XString& name) { name = charset; });
}

void ClsSsh::put_StderrToStdout(bool on) {
    m_stderrToStdout = on;
    for (auto& entry : m_channels.channels()) entry->channel->setStderrToStdout(on);
}

size_t ClsSsh::getHeapSize() const {
    size_t size = 0;
    m_channels.find([&](const ChannelPool2::Entry& entry) {
        const SshChannel::Status status = entry.channel->status();
        size += status.dataSize + status.errorSize;
        return false;
    });
    return size;
}

void ClsSsh::logServerVersion(LogBase& log) const {
    StringBuffer version;
    m_client.getServerVersion(version);
    if (version.isEmpty())
        log.LogError("No SSH connection.");
    else
        log.LogDataSb("serverVersion", version);
}

Ref<SshConnection> ClsSsh::checkConnected(LogBase& log) {
    Ref<SshConnection> connection = m_client.connection();
    if (!connection) {
        for (const char* line :
             {"Must first connect to the SSH server.",
              "If the connection was inactive for a long period of time, the SSH server may have disconnected.",
              "The lost connection is discovered when the client tries to send a message.",
              "One preventative option is to periodically call SendIgnore to keep the connection active.",
              "An application can also check the IsConnected property and re-connect/re-authenticate/etc. to "
              "auto-recover."})
            log.LogError(line);
        return nullptr;
    }
    if (m_client.isConnected()) return connection;
    log.LogError("No longer connected to the SSH server.");
    m_client.lookForLoss(log);
    return nullptr;
}

// Connecting

bool ClsSsh::finishConnecting(bool success, LogBase& log) {
    StringBuffer version;
    m_client.getServerVersion(version);
    m_wantsBareLf = version.containsNoCase("SSH-2.0-Cisco-1.");
    if (m_wantsBareLf)
        log.LogInfo("Cisco SSH server requires commands sent with bare-LF line endings (not CRLF line endings).");
    return success;
}

bool ClsSsh::Connect(const XString& hostname, int port, ProgressEvent* progress) {
    PeerCall call(*this, "Connect_Ssh", progress);
    m_serverIdentifier.change([](XString& identifier) { identifier.clear(); });
    m_openFailure.change([](SshChannel::Refusal& failure) { failure = {}; });
    m_quickCommands.change([](std::vector<int>& pending) { pending.clear(); });
    if (call.log().isVerbose()) {
        call.log().LogDataLong("idleTimeoutMs", get_IdleTimeoutMs());
        call.log().LogDataLong("connectTimeoutMs", get_ConnectTimeoutMs());
    }
    if (!finishConnecting(connectTo(withoutScheme(hostname), port ? port : 22, call), call.log()))
        return call.finish(false);
    StringBuffer version;
    m_client.getServerVersion(version);
    m_serverIdentifier.change([&](XString& identifier) { identifier.setFromUtf8(version); });
    return call.finish(true);
}

bool ClsSsh::ConnectThroughSsh(ClsSsh& ssh, const XString& hostname, int port, ProgressEvent* progress) {
    PeerCall call(*this, "ConnectThroughSsh_Ssh", progress);
    m_openFailure.change([](SshChannel::Refusal& failure) { failure = {}; });
    m_quickCommands.change([](std::vector<int>& pending) { pending.clear(); });
    return call.finish(finishConnecting(connectThrough(ssh, withoutScheme(hostname), port, call), call.log()));
}

// Servers take no login after this question.
bool ClsSsh::GetAuthMethods(XString& out, ProgressEvent* progress) {
    PeerCall call(*this, "GetAuthMethods", progress);
    out.clear();
    const Ref<SshConnection> connection = checkConnected(call.log());
    if (!connection) {
        m_client.facts.change([](auto& facts) { facts.authFailReason = SshClient::notConnected; });
        return false;
    }
    StringBuffer methods;
    const bool success = SshLogin(*connection, call.io, call.log()).getAuthMethods(methods);
    out.setFromUtf8(methods);
    if (!m_client.handleLostConnection(connection, call.log())) m_client.dropConnection(call.log());
    return call.finish(success);
}

bool ClsSsh::ReKey(ProgressEvent* progress) {
    PeerCall call(*this, "ReKey", progress);
    const Ref<SshConnection> connection = checkConnected(call.log());
    if (!connection) return false;
    const bool success = connection->transport()->reKey(call.io, call.log());
    if (!success) m_client.handleLostConnection(connection, call.log());
    return call.finish(success);
}

// Quick commands

bool ClsSsh::QuickCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* progress) {
    PeerCall call(*this, "QuickCommand", progress);
    LogBase& log = call.log();
    out.clear();
    const Ref<Entry> entry = startQuickCommand(command, call);
    if (!entry) return call.finish(false);
    const auto hasEnded = [](const SshChannel::Status& status) { return status.receivedEof || status.receivedClose; };
    const auto hasExited = [](const SshChannel::Status& status) {
        return status.receivedEof || status.receivedClose || status.receivedExitStatus || status.receivedExitSignal;
    };
    if (!receiveUntil(*entry, hasExited, call)) return call.finish(false);
    if (!hasEnded(entry->channel->status())) {
        log.LogInfo("Waiting for EOF...");
        if (!receiveUntil(*entry, hasEnded, call)) return call.finish(false);
    }
    log.LogDataX("charset", charset);
    DataBuffer output;
    entry->channel->take(output);
    log.LogDataInt64("numOutputBytes", int64_t(output.getSize()));
    out.takeFromEncodedDb(output, charset);
    return call.finish(true);
}

Ref<ClsSsh::Entry> ClsSsh::startQuickCommand(const XString& command, PeerCall& call) {
    const Ref<Entry> entry = openChannel(SshChannelOpening(), call);
    if (!entry) return nullptr;
    call.log().LogDataUint32("channel", entry->channel->number());
    if (sendReqExec(*entry->channel, command, call.io, call.log())) return entry;
    m_client.handleLostConnection(m_client.connection(), call.log());
    return nullptr;
}

int ClsSsh::QuickCmdSend(const XString& command, ProgressEvent* progress) {
    PeerCall call(*this, "QuickCmdSend", progress);
    const Ref<Entry> entry = startQuickCommand(command, call);
    if (!call.finish(bool(entry))) return -1;
    const int number = int(entry->channel->number());
    m_quickCommands.change([&](std::vector<int>& pending) { pending.push_back(number); });
    return number;
}

int ClsSsh::QuickCmdCheck(int pollTimeoutMs, ProgressEvent* progress) {
    PeerCall call(*this, "QuickCmdCheck", progress);
    LogBase& log = call.log();
    const auto give = [&](int result) {
        log.LogDataLong("retval", result);
        return result;
    };
    std::vector<int> pending = m_quickCommands.snapshot();
    if (pending.empty()) return (log.LogError("No quick command channels exist."), give(-2));
    std::erase_if(pending, [&](int number) {
        if (m_channels.checkoutChannel(number)) return false;
        log.LogError("Quick command channel does not exist.");
        log.LogDataLong("clientChannelNum", number);
        m_quickCommands.change([&](std::vector<int>& all) { return std::erase(all, number); });
        return true;
    });
    if (pending.empty()) return (log.LogError("No quick command channels exist.."), give(-2));

    const auto findFinished = [&] {
        return m_channels.find([&](const Entry& entry) {
            return std::ranges::find(pending, int(entry.channel->number())) != pending.end() &&
                   entry.channel->status().isClosed();
        });
    };
    Ref<Entry> finished = findFinished();
    if (!finished && pollTimeoutMs != 0) {
        const Ref<SshConnection> connection = m_client.connection();
        if (!connection) return (log.LogError("The connection is gone."), give(-2));
        log.LogDataLong("pollTimeoutMs", pollTimeoutMs);
        const auto hasFinished = [&] { return bool(findFinished()); };
        const bool success = connection->await(hasFinished, uint32_t(std::max(pollTimeoutMs, 1)), call.io, log);
        finished = findFinished();
        if (!success && !finished && !call.io.hasOnlyTimedOut()) {
            m_client.handleLostConnection(connection, log);
            return give(-2);
        }
    }
    // Each is told once, also where several threads ask.
    const int number = finished ? int(finished->channel->number()) : -1;
    const bool isTold =
        finished && m_quickCommands.change([&](std::vector<int>& all) { return std::erase(all, number); }) > 0;
    return give(isTold ? number : -1);
}

int ClsSsh::QuickShell(ProgressEvent* progress) {
    PeerCall call(*this, "QuickShell", progress);
    LogBase& log = call.log();
    const Ref<Entry> entry = openChannel(SshChannelOpening(), call);
    if (!entry) return (call.finish(false), -1);
    SshChannel& channel = *entry->channel;
    log.LogDataUint32("channel", channel.number());
    const uint32_t timeoutMs = uint32_t(get_ReadTimeoutMs());
    const bool refusesTerminals = serverIs("FlowSsh: WinSSHD");
    const bool success = (refusesTerminals || channel.sendReqPty("dumb", {80, 24, 0, 0}, m_terminalModes.snapshot(),
                                                                 timeoutMs, call.io, log)) &&
                         channel.sendReqShell(timeoutMs, call.io, log);
    if (!success) m_client.handleLostConnection(m_client.connection(), log);
    return call.finish(success) ? int(channel.number()) : -1;
}

}  // namespace quarvel
