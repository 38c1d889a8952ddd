#include <algorithm>

#include "api/StringArray.h"
#include "core/Ascii.h"
#include "core/Wildcard.h"
#include "ssh/api/Ssh.h"
#include "text/CharsetChoice.h"

// Waiting for what arrives on a channel. Taking it is in SshReceived.cpp.

namespace quarvel {

namespace {

using Status = SshChannel::Status;

int available(const Status& status) { return int(std::min<size_t>(status.dataSize + status.errorSize, INT32_MAX)); }

}  // namespace

// A read: the channel, in its turn.
class ClsSsh::Reading {
public:
    Reading(ClsSsh& ssh, int number, PeerCall& call, bool isQuiet = false)
        : connection(ssh.checkConnected(call.log())), m_call(call) {
        if (!connection) return;
        call.log().LogDataLong("channel", number);
        entry = ssh.findChannel(number);
        if (entry)
            m_turn.emplace(entry->readers, 0, call.io, call.log());
        else if (isQuiet)
            call.log().LogInfo("Channel is no longer open.");
        else
            call.log().LogError("Channel is no longer open.");
    }
    explicit operator bool() const { return m_turn && *m_turn; }

    // Waits for something that nobody has seen yet, and then says how the channel stands. False: the time is over, or
    // worse.
    bool awaitNews(uint32_t timeoutMs, Status& status) {
        const auto isNew = [&](const Status& now) { return now.news > entry->seenByRead || now.isClosed(); };
        const bool success = entry->channel->await(isNew, timeoutMs, m_call.io, m_call.log());
        status = entry->channel->status();
        entry->seenByRead = status.news;
        return success;
    }
    // Whoever reads again and again learns at last that nothing more comes.
    int atEnd(const Status& status, int firstTime) {
        const int count = available(status);
        return count > 0 ? count : entry->metEnd.exchange(true) ? -1 : firstTime;
    }

    const Ref<SshConnection> connection;
    Ref<Entry> entry;

private:
    PeerCall& m_call;
    std::optional<Turn> m_turn;
};

int ClsSsh::giveCount(int count, LogBase& log) {
    log.LogDataLong("retval", count);
    return count;
}

// One read: until something new has come for the channel.
int ClsSsh::readOnce(int number, uint32_t timeoutMs, PeerCall& call) {
    LogBase& log = call.log();
    Reading reading(*this, number, call);
    if (!reading) return giveCount(-1, log);
    Status status = reading.entry->channel->status();
    if (status.isClosed()) {
        reading.entry->channel->logStatus(log);
        call.io.found.sshChannelEof = status.receivedEof;
        call.io.found.sshChannelClosed = status.receivedClose;
        return giveCount(reading.atEnd(status, 0), log);
    }
    if (!reading.awaitNews(timeoutMs, status)) {
        if (call.io.hasOnlyTimedOut()) return giveCount(-2, log);
        log.LogError("ReadChannelData Failed");
        m_client.handleLostConnection(reading.connection, log);
        return giveCount(-1, log);
    }
    if (log.isVerbose()) {
        log.LogDataInt64("dataPickupSize", int64_t(status.dataSize));
        log.LogDataInt64("extendedDataPickupSize", int64_t(status.errorSize));
    }
    if (status.disconnected) m_client.handleLostConnection(reading.connection, log);
    return giveCount(status.isClosed() ? reading.atEnd(status, -1) : available(status), log);
}

int ClsSsh::ChannelRead(int channel, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelRead", progress);
    return readOnce(channel, uint32_t(get_ReadTimeoutMs()), call);
}

int ClsSsh::ChannelPoll(int channel, int pollTimeoutMs, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelPoll", progress);
    if (call.log().isVerbose()) call.log().LogDataLong("pollTimeoutMs", pollTimeoutMs);
    return readOnce(channel, pollTimeoutMs > 0 ? uint32_t(pollTimeoutMs) : pollOnce, call);
}

int ClsSsh::ChannelReadAndPoll(int channel, int pollTimeoutMs, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelReadAndPoll", progress);
    return readBurst(channel, pollTimeoutMs, 0, call);
}

int ClsSsh::ChannelReadAndPoll2(int channel, int pollTimeoutMs, int maxNumBytes, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelReadAndPoll2", progress);
    call.log().LogDataLong("maxNumBytes", maxNumBytes);
    return readBurst(channel, pollTimeoutMs, maxNumBytes, call);
}

// Waits for the first bytes, then for as long as more come within the poll time.
int ClsSsh::readBurst(int number, int pollTimeoutMs, int most, PeerCall& call) {
    LogBase& log = call.log();
    Reading reading(*this, number, call, true);
    if (!reading) return giveCount(-1, log);
    const auto isEnough = [&](const Status& status) {
        return status.hasEnded() || (most > 0 && available(status) >= most);
    };
    const auto give = [&](const Status& status, int otherwise) {
        if (status.disconnected) m_client.handleLostConnection(reading.connection, log);
        if (status.hasEnded()) return giveCount(reading.atEnd(status, 0), log);
        return giveCount(available(status) > 0 ? available(status) : otherwise, log);
    };
    Status status = reading.entry->channel->status();
    if (status.hasEnded()) return give(status, 0);
    if (available(status) == 0) {
        if (!reading.awaitNews(uint32_t(get_IdleTimeoutMs()), status)) {
            const bool isLate = call.io.hasOnlyTimedOut();
            log.LogError(isLate ? "Initial read timed out." : "Initial read failed.");
            m_client.handleLostConnection(reading.connection, log);
            return giveCount(isLate ? -2 : -1, log);
        }
    }
    const uint32_t start = ProgressMonitor::clock(), limit = uint32_t(get_ReadTimeoutMs());
    while (!isEnough(status)) {
        if (limit && ProgressMonitor::clock() - start > limit) {
            log.LogError("readTimeoutMs exceeded.");
            log.LogDataLong("readTimeoutMs", limit);
            break;
        }
        if (reading.awaitNews(pollTimeoutMs > 0 ? uint32_t(pollTimeoutMs) : pollOnce, status)) continue;
        if (call.io.hasOnlyTimedOut()) break;
        if (call.io.found.aborted) {
            log.LogInfo("Aborted by application.");
            return giveCount(available(status), log);
        }
        log.LogError("Failed to read channel.");
        m_client.handleLostConnection(reading.connection, log);
        return giveCount(-1, log);
    }
    return give(status, -2);
}

// Reading on until something holds

bool ClsSsh::receiveUntil(Entry& entry, const SshChannel::Condition& condition, PeerCall& call) {
    if (entry.channel->await(condition, uint32_t(get_ReadTimeoutMs()), call.io, call.log())) return true;
    m_client.handleLostConnection(m_client.connection(), call.log());
    return false;
}

bool ClsSsh::ChannelReceiveToClose(int channel, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelReceiveToClose", progress);
    Reading reading(*this, channel, call, true);
    if (!reading) return call.finish(false);
    SshChannel& from = *reading.entry->channel;
    if (const Status status = from.status(); status.isClosed()) {
        call.log().LogInfo(status.receivedClose ? "Channel already closed." : "Channel already disconnected.");
        return call.finish(status.receivedClose);
    }
    const bool success = receiveUntil(
        *reading.entry, [](const Status& status) { return status.receivedClose; }, call);
    reading.entry->seenByRead = from.status().news;
    return call.finish(success);
}

// What to look for in one of a channel's buffers. It may come in pieces: a text is searched for in what is new and a
// little before it, a pattern in all.
class ClsSsh::Search {
public:
    Search(std::vector<std::string> patterns, bool caseSensitive)
        : m_patterns(std::move(patterns)), m_caseSensitive(caseSensitive) {
        m_hasWildcards = std::ranges::any_of(m_patterns, [](auto& each) { return each.find('*') != each.npos; });
        for (std::string& pattern : m_patterns) {
            m_longest = std::max(m_longest, pattern.size());
            // Anywhere in what was received
            if (pattern.find('*') == pattern.npos) continue;
            if (!pattern.ends_with('*')) pattern += '*';
            if (!pattern.starts_with('*')) pattern.insert(0, 1, '*');
        }
    }
    bool find(const DataBuffer& buffer) {
        const std::string_view text = buffer.text();
        if (text.empty()) return false;
        const size_t from =
            std::min(std::exchange(m_searched, text.size() - std::min(text.size(), m_longest)), text.size());
        return std::ranges::any_of(m_patterns, [&](const std::string& pattern) {
            if (m_hasWildcards) return matchesWildcard(text.substr(0, text.find('\0')), pattern, m_caseSensitive);
            const std::string_view fresh = text.substr(from);
            return (m_caseSensitive ? fresh.find(pattern) : findIgnoringCase(fresh, pattern)) != fresh.npos;
        });
    }

private:
    std::vector<std::string> m_patterns;
    const bool m_caseSensitive;
    bool m_hasWildcards = false;
    size_t m_longest = 1, m_searched = 0;
};

bool ClsSsh::receiveUntilMatch(int channel, const std::vector<XString>& patterns, const XString& charset,
                               bool caseSensitive, PeerCall& call) {
    LogBase& log = call.log();
    Reading reading(*this, channel, call, true);
    if (!reading) return false;
    log.LogDataX("charset", charset);
    log.LogDataBool("caseSensitive", caseSensitive);
    std::vector<std::string> wanted;
    for (const XString& pattern : patterns) {
        DataBuffer bytes;
        log.LogDataX("matchPattern", pattern);
        if (!toCharset(pattern, charset, bytes)) return fail(log, "The pattern has characters that the charset lacks.");
        wanted.emplace_back(std::as_const(bytes).text());
    }
    Search inData(wanted, caseSensitive), inErrors(wanted, caseSensitive);
    const uint32_t start = ProgressMonitor::clock(), limit = uint32_t(get_ReadTimeoutMs());
    for (;;) {
        // Looked at before the search: what comes behind it is news.
        Status status = reading.entry->channel->status();
        bool isFound = false;
        reading.entry->channel->received([&](const DataBuffer& data, const DataBuffer& errors) {
            isFound = inData.find(data) || inErrors.find(errors);
        });
        reading.entry->seenByRead = status.news;
        if (isFound) return true;
        if (status.hasEnded() || status.receivedExitStatus || status.receivedExitSignal) {
            reading.entry->channel->logStatus(log);
            if (status.disconnected) m_client.handleLostConnection(reading.connection, log);
            if (status.hasEnded()) return false;
        }
        const uint32_t waited = ProgressMonitor::clock() - start;
        if (limit && waited >= limit) {
            log.LogError("readTimeoutMs exceeded.");
            log.LogDataLong("readTimeoutMs", limit);
            return false;
        }
        if (!reading.awaitNews(limit ? limit - waited : 0, status) && !status.isClosed()) {
            m_client.handleLostConnection(reading.connection, log);
            return false;
        }
    }
}

bool ClsSsh::ChannelReceiveUntilMatch(int channel, const XString& pattern, const XString& charset, bool caseSensitive,
                                      ProgressEvent* progress) {
    PeerCall call(*this, "ChannelReceiveUntilMatch", progress);
    const bool success = receiveUntilMatch(channel, {pattern}, charset, caseSensitive, call);
    if (!success) call.log().LogError("Failed to receive until match.");
    return call.finish(success);
}

bool ClsSsh::ChannelReceiveUntilMatchN(int channel, ClsStringArray& patterns, const XString& charset,
                                       bool caseSensitive, ProgressEvent* progress) {
    PeerCall call(*this, "ChannelReceiveUntilMatchN", progress);
    std::vector<XString> wanted(size_t(patterns.get_Count()));
    for (size_t i = 0; i < wanted.size(); ++i) patterns.GetString(int(i), wanted[i]);
    if (wanted.empty()) {
        call.log().LogError("No patterns in string array object.");
        return call.finish(false);
    }
    return call.finish(receiveUntilMatch(channel, wanted, charset, caseSensitive, call));
}

int ClsSsh::WaitForChannelMessage(int pollTimeoutMs, ProgressEvent* progress) {
    PeerCall call(*this, "WaitForChannelMessage", progress);
    LogBase& log = call.log();
    const Ref<SshConnection> connection = checkConnected(log);
    if (!connection) return -2;
    log.LogDataLong("pollTimeoutMs", pollTimeoutMs);
    const auto hasNews = [&] { return bool(m_channels.findNews()); };
    const uint32_t timeoutMs = pollTimeoutMs > 0 ? uint32_t(pollTimeoutMs) : pollOnce;
    const bool success = connection->await(hasNews, timeoutMs, call.io, log);
    if (const Ref<Entry> entry = success ? m_channels.findNews() : nullptr) {
        entry->seenByWait = entry->channel->status().news;
        entry->reportedAt = ++m_reports;
        log.LogDataUint32("channelNum", entry->channel->number());
        return int(entry->channel->number());
    }
    if (success || call.io.hasOnlyTimedOut()) return (log.LogError("Timeout."), -1);
    log.LogError("Error.");
    m_client.handleLostConnection(connection, log);
    return -2;
}

// How a channel stands

template <class T>
T ClsSsh::ask(const char* method, int channel, T (*answer)(const SshChannel::Status& status, LogBase& log)) {
    MethodFrame frame(*this, method, MethodFrame::waiting);
    frame.log().LogDataLong("channel", channel);
    if (const Ref<Entry> entry = findChannel(channel)) return answer(entry->channel->status(), frame.log());
    frame.log().LogError("Channel is no longer open.");
    return T();
}

bool ClsSsh::ChannelIsOpen(int channel) {
    LogNull quiet;
    m_client.lookForLoss(quiet);
    return ask<bool>("ChannelIsOpen", channel,
                     [](const Status& status, LogBase&) { return !status.isClosed() && !status.sentClose; });
}

bool ClsSsh::ChannelReceivedClose(int channel) {
    return ask<bool>("ChannelReceivedClose", channel,
                     [](const Status& status, LogBase&) { return status.receivedClose; });
}

bool ClsSsh::ChannelReceivedEof(int channel) {
    return ask<bool>("ChannelReceivedEof", channel, [](const Status& status, LogBase&) { return status.receivedEof; });
}

bool ClsSsh::ChannelReceivedExitStatus(int channel) {
    return ask<bool>("ChannelReceivedExitStatus", channel,
                     [](const Status& status, LogBase&) { return status.receivedExitStatus; });
}

int ClsSsh::GetChannelExitStatus(int channel) {
    return ask<int>("GetChannelExitStatus", channel, [](const Status& status, LogBase& log) {
        if (!status.receivedExitStatus) log.LogError("Exit status has not yet been received.");
        return int(status.exitStatus);
    });
}

}  // namespace quarvel
