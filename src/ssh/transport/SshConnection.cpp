/*
 * Shares one SSH connection among its users: it opens channels, sorts the server's messages to the
 * channel or login they belong to, refuses what the server asks for itself, and keeps the line
 * alive during waits. The packets call messageReceived, which passes on or queues what the threads
 * in await are waiting for. m_lock guards the channel map and the login queue and is let go before
 * a wait. An SshLoginMessages must have its turn before login messages are collected; without one
 * they are dropped.
 */
#include "ssh/transport/SshConnection.h"

#include "core/Format.h"
#include "crypto/pk/SshWire.h"
#include "platform/Clock.h"
#include "ssh/transport/SshMessages.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {

namespace {

constexpr size_t mostLoginMessages = 1000;

// One count for the whole process, so that no two connections have a channel of the same number.
std::atomic<uint32_t> nextChannelNumber{100};

}  // namespace

// The raw pointer stays good because m_packets holds a reference to the same object.
SshConnection::SshConnection(Ref<SshTransport> transport) : m_packets(transport), m_transport(transport.get()) {
    m_packets->setReceiver(this);
}

SshConnection::SshConnection(Ref<SshPackets> packets) : m_packets(std::move(packets)), m_transport(nullptr) {
    m_packets->setReceiver(this);
}

// The packets may be held elsewhere and live on, so they must not keep a pointer to this.
SshConnection::~SshConnection() { m_packets->setReceiver(nullptr); }

// Channels

uint32_t SshConnection::newNumber(const SshChannelOpening& opening) {
    // An SFTP channel to such a server gets number 0 while no channel in the map has it; if it is
    // taken, the common count serves.
    if (opening.isSftp && m_packets->serverVersion().containsNoCase("Globalscape")) {
        const std::lock_guard lock(m_lock);
        if (!m_channels.contains(0)) return 0;
    }
    return nextChannelNumber++;
}

Ref<SshChannel> SshConnection::beginChannel(const SshChannelOpening& opening, LogBase& log) {
    auto channel = Ref<SshChannel>::adopt(new SshChannel(Ref(this), newNumber(opening), opening));
    {
        // Entered before the request goes out, because the answer may arrive on another thread
        // before sendOpen returns. The map has weak pointers, so it keeps no channel alive by
        // itself.
        const std::lock_guard lock(m_lock);
        m_channels[channel->number()] = channel->weakPtr();
    }
    if (log.isVerbose()) {
        log.LogDataSb("channelType", opening.channelType);
        log.LogDataUint32("clientChannel", channel->number());
        log.LogDataUint32("clientInitialWindowSize", opening.initialWindowSize);
        log.LogDataUint32("clientMaxPacketSize", opening.maxPacketSize);
    }
    if (channel->sendOpen(log)) return channel;
    log.LogError("Error sending open channel request");
    return nullptr;
}

Ref<SshChannel> SshConnection::openChannel(const SshChannelOpening& opening, uint32_t timeoutMs, const SocketParams& io,
                                           LogBase& log, SshChannel::Refusal* refusal,
                                           const std::function<bool()>& isGivenUp) {
    Ref<SshChannel> channel = beginChannel(opening, log);
    if (!channel) {
        io.initFlags();
        io.found.closed = true;
        return nullptr;
    }
    // Three things end the wait, and the code below tells them apart by reading the status again.
    // Open is looked at first, so a channel that opened is handed out even if it was given up
    // meanwhile.
    const auto isAnswered = [&](const SshChannel::Status& status) {
        return status.phase != SshChannel::Status::opening || status.disconnected || (isGivenUp && isGivenUp());
    };
    if (!channel->await(isAnswered, timeoutMs, io, log)) {
        log.LogError("Error reading channel response.");
        return nullptr;
    }
    const SshChannel::Status status = channel->status();
    if (status.phase == SshChannel::Status::open) return channel;
    // Neither an answer nor a disconnect, so isGivenUp ended the wait. Should the server still
    // confirm the channel once nobody holds it, channelMessageReceived closes it.
    if (status.phase == SshChannel::Status::opening && !status.disconnected) {
        io.found.aborted = true;
        return nullptr;
    }
    if (status.phase == SshChannel::Status::opening) {
        io.found.closed = true;
        log.LogError("The connection ended before the server opened the channel.");
        return nullptr;
    }
    const SshChannel::Refusal given = channel->refusal();
    log.LogDataUint32("reasonCode", given.code);
    log.LogDataSb("errorDescrip", given.reason);
    static constexpr const char* meanings[] = {
        "Server says it is administratively prohibited.",
        "Server says the connect failed (no further details provided by the server).",
        "Server says it is an unknown channel type.", "Server says it has a resource shortage."};
    // Codes start at 1 and the table at 0: code 2 picks the second text, that the connect failed.
    // Code 0 and those above 4 are logged as numbers only.
    if (given.code >= 1 && given.code <= std::size(meanings))
        log.LogData("reasonCodeMeaning", meanings[given.code - 1]);
    if (refusal) *refusal = given;
    return nullptr;
}

std::vector<Ref<SshChannel>> SshConnection::channels() const {
    std::vector<Ref<SshChannel>> found;
    const std::lock_guard lock(m_lock);
    for (auto& [number, weak] : m_channels)
        if (auto channel = weak->lockPointer()) found.push_back(toChannel(std::move(channel)));
    return found;
}

// Hands the reference over without changing the count. The cast holds because beginChannel alone
// fills the map, with weak pointers of channels.
Ref<SshChannel> SshConnection::toChannel(Ref<RefCountedObject> object) {
    return Ref<SshChannel>::adopt(static_cast<SshChannel*>(object.release()));
}

Ref<SshChannel> SshConnection::findChannel(uint32_t number) const {
    Ref<RefCountedObject> channel;
    const std::lock_guard lock(m_lock);
    if (const auto found = m_channels.find(number); found != m_channels.end()) channel = found->second->lockPointer();
    return toChannel(std::move(channel));
}

void SshConnection::forget(const SshChannel& channel) {
    const std::lock_guard lock(m_lock);
    m_channels.erase(channel.number());
}

void SshConnection::appendXml(StringBuffer& out) const {
    const std::vector<Ref<SshChannel>> all = channels();
    for (const bool closed : {false, true}) {
        const char* const tag = closed ? "closedChannels" : "openChannels";
        StringBuffer list;
        int count = 0;
        for (const auto& channel : all) {
            const SshChannel::Status status = channel->status();
            // Closed means here that the server's close has come for a channel that had opened;
            // refused ones and those still waiting for an answer are in neither list.
            if (status.phase != SshChannel::Status::open || status.receivedClose != closed) continue;
            channel->appendXml(list);
            ++count;
        }
        formatToSb(out, "<%s count=\"%d\"", tag, count);
        if (count == 0)
            out.append(" />");
        else
            out.append3(">", list, "</"), out.append2(tag, ">");
    }
}

// What arrives

SshPackets::Receiver::Verdict SshConnection::messageReceived(Bytes payload, LogBase& log) {
    const uint8_t type = payload.empty() ? 0 : payload[0];
    if (isChannelMessage(type)) return channelMessageReceived(type, ByteReader(payload.subspan(1)), log);
    switch (type) {
        case SshMessage::globalRequest:
            return globalRequestReceived(ByteReader(payload.subspan(1)), log);
        case SshMessage::channelOpen:
            return refuseChannel(ByteReader(payload.subspan(1)), log);
        case SshMessage::requestSuccess:  // of what we never ask
        case SshMessage::requestFailure:
            return Verdict::taken;
    }
    // By the numbers of the SSH standard the range is 50 to 79, which takes in the messages of the
    // single login methods. UNIMPLEMENTED belongs here, as a server may answer a login request
    // with it.
    const bool isOfLogin = type == SshMessage::serviceAccept || type == SshMessage::unimplemented ||
                           (type >= SshMessage::userauthRequest && type < SshMessage::globalRequest);
    if (!isOfLogin) return Verdict::unknown;
    const std::lock_guard lock(m_lock);
    if (!m_isLoggingIn) return Verdict::taken;  // late
    // Bounds what a server can pile up while the login is not reading: 1000 messages may wait, one
    // more is an error.
    if (m_loginMessages.size() >= mostLoginMessages) {
        log.LogError("The server floods the login.");
        return Verdict::broken;
    }
    m_loginMessages.emplace_back(payload).setSecure(true);
    return Verdict::taken;
}

SshPackets::Receiver::Verdict SshConnection::channelMessageReceived(uint8_t type, ByteReader in, LogBase& log) {
    uint32_t number;
    if (!in.u32(number)) {
        log.LogError("A message for a channel is cut.");
        return Verdict::broken;
    }
    if (const Ref<SshChannel> channel = findChannel(number)) return channel->messageReceived(type, in, log);
    // Somebody gave up waiting for it.
    uint32_t serverNumber;
    // Say openChannel gave up on 105 and the server now confirms it, with 3 as its own number: the
    // close must name 3, or the server would keep the channel open. Other messages for a channel
    // that is gone are dropped.
    if (type == SshMessage::channelOpenConfirmation && in.u32(serverNumber)) {
        DataBuffer close;
        close.appendChar(SshMessage::channelClose);
        packSshUint32(serverNumber, close);
        m_packets->post("CHANNEL_CLOSE", close.bytes(), log);
    }
    return Verdict::taken;
}

// No request of a server is ever granted.
SshPackets::Receiver::Verdict SshConnection::globalRequestReceived(ByteReader in, LogBase& log) {
    StringBuffer name;
    bool wantsReply;
    if (!parseSshString(in, name) || !parseSshBool(in, wantsReply)) {
        log.LogError("Error parsing global request");
        return Verdict::broken;
    }
    if (log.isVerbose()) {
        log.LogInfo("[SSH] Received GLOBAL_REQUEST");
        log.LogDataSb("GlobalRequestName", name);
        log.LogDataBool("WantReply", wantsReply);
    }
    constexpr uint8_t failure[] = {SshMessage::requestFailure};
    // Replies carry no name and are matched by their order, so a request that wants one gets
    // exactly one.
    if (wantsReply) m_packets->post("SSH2_MSG_REQUEST_FAILURE", failure, log);
    return Verdict::taken;
}

SshPackets::Receiver::Verdict SshConnection::refuseChannel(ByteReader in, LogBase& log) {
    ByteReader type;
    uint32_t serverNumber;
    if (!in.prefixed32(type) || !in.u32(serverNumber)) {
        log.LogError("The server's CHANNEL_OPEN is cut.");
        return Verdict::broken;
    }
    DataBuffer answer;
    answer.appendChar(SshMessage::channelOpenFailure);
    packSshUint32(serverNumber, answer);
    packSshUint32(1, answer);  // administratively prohibited
    packSshCString("This client opens its channels itself.", answer);
    packSshCString("en", answer);
    m_packets->post("CHANNEL_OPEN_FAILURE", answer.bytes(), log);
    return Verdict::taken;
}

// Waiting and farewells

bool SshConnection::await(const SshPackets::Condition& condition, uint32_t timeoutMs, const SocketParams& io,
                          LogBase& log) {
    const uint64_t limit = timeoutMs == pollOnce ? 0 : waitLimit(timeoutMs), start = platform::tickCount64();
    for (;;) {
        // Waits in steps that end when the next IGNORE is due. With a limit of 30000 ms, an
        // interval of 10000 and 4000 already quiet, the steps are 6000, 10000, 10000 and 4000 if
        // nothing else is sent.
        const uint32_t dueMs = keepAlive(log);
        // The smaller of the two is subtracted, so an overrun gives 0 instead of wrapping round; 0
        // then means one last look at the condition.
        const uint64_t left = limit - std::min(limit, platform::tickCount64() - start);
        const uint32_t step = left == 0 ? pollOnce : uint32_t(std::min<uint64_t>(left, dueMs));
        if (m_packets->await(condition, step, io, log)) return true;
        // Goes round again only after a step that was cut short for the IGNORE; a failure other
        // than a timeout, a poll or the last step ends the wait.
        if (!io.hasOnlyTimedOut() || step == pollOnce || step == left) return false;
    }
}

// Sends an IGNORE when it is time, and says how long until the next one.
uint32_t SshConnection::keepAlive(LogBase& log) {
    const uint32_t interval = m_keepAliveMs;
    if (interval == 0) return UINT32_MAX;
    // Unsigned, so it stays right when the 32-bit tick wraps: from 0xFFFFFF00 to 0x100 are 512 ms.
    const uint32_t quiet = platform::tickCount() - m_packets->lastSendTick();
    if (quiet < interval) return interval - quiet;
    postIgnore(log);
    return interval;
}

bool SshConnection::postIgnore(LogBase& log) {
    constexpr uint8_t ignore[] = {SshMessage::ignore, 0, 0, 0, 0};
    return m_packets->post("IGNORE", ignore, log) || fail(log, "Error sending IGNORE message");
}

bool SshConnection::sendIgnore(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return postIgnore(log) && m_packets->flush(timeoutMs, io, log);
}

bool SshConnection::sendDisconnect(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    DataBuffer message;
    message.appendChar(SshMessage::disconnect);
    packSshUint32(11, message);  // by application
    packSshCString("disconnect by application", message);
    packSshCString("en", message);
    const bool sent = m_packets->post("DISCONNECT", message.bytes(), log) && m_packets->flush(timeoutMs, io, log);
    if (!sent) return fail(log, "Error sending disconnect");
    log.LogInfo("Sent disconnect");
    return true;
}

// Login

SshLoginMessages::SshLoginMessages(SshConnection& connection, uint32_t timeoutMs, const SocketParams& io, LogBase& log)
    : m_connection(connection), m_turn(connection.m_logins, timeoutMs, io, log) {
    // Without the turn another login may be under way, and its queue must stay as it is; the
    // destructor asks the same.
    if (!m_turn) return;
    const std::lock_guard lock(m_connection.m_lock);
    m_connection.m_isLoggingIn = true;
}

SshLoginMessages::~SshLoginMessages() {
    if (!m_turn) return;
    const std::lock_guard lock(m_connection.m_lock);
    m_connection.m_isLoggingIn = false;
    // m_turn is given back after this body, so the next login finds an empty queue and not the
    // late answers of this one.
    m_connection.m_loginMessages.clear();
}

bool SshLoginMessages::next(DataBuffer& payload, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    payload.clear();
    const auto hasCome = [this] {
        const std::lock_guard lock(m_connection.m_lock);
        return !m_connection.m_loginMessages.empty();
    };
    // Called without m_lock, which hasCome and messageReceived take themselves. The queue cannot
    // empty between the wait and the lock below, as only the holder of the turn takes from it.
    if (!m_connection.await(hasCome, timeoutMs, io, log)) return false;
    const std::lock_guard lock(m_connection.m_lock);
    payload.takeDb(m_connection.m_loginMessages.front());
    m_connection.m_loginMessages.pop_front();
    return true;
}

}  // namespace quarvel
