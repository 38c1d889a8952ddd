/*
 * Runs one channel of an SSH connection: its state, its received data and the flow control in both
 * directions. Messages from the server come in through messageReceived and change status and
 * buffers under m_lock; waits look at snapshots of them. Readers take data out, and widen gives
 * the room back to the server. Writers go through send or sendSome, where reserve cuts pieces to
 * the server's window before they are posted. m_postLock keeps the order of data, EOF and CLOSE
 * and is taken before m_lock, so sendSome and sendEnd must not be called with m_lock held.
 */
#include "ssh/transport/SshChannel.h"

#include <algorithm>

#include "core/Format.h"
#include "crypto/pk/SshWire.h"
#include "ssh/transport/SshConnection.h"
#include "ssh/transport/SshMessages.h"

namespace quarvel {

namespace {

constexpr size_t largestPiece = 32768;
constexpr size_t messageFrame = 64;  // some servers count it among the largest packet they take
// Just for channels that collect: the window is raised once it has sunk to this or to half its
// first size, whichever is less.
constexpr uint32_t lowWindow = 0x20000;
constexpr uint32_t patienceMs = 60000;  // with a server that takes no data
constexpr size_t mostUnreadErrors = 1 << 20;

}  // namespace

SshChannelOpening SshChannelOpening::directTcp(TextView host, int port) {
    SshChannelOpening opening;
    opening.channelType = "direct-tcpip";
    opening.directTcpHost = host;
    opening.directTcpHost.trim();
    opening.directTcpPort = port;
    return opening;
}

SshChannel::SshChannel(Ref<SshConnection> connection, uint32_t number, const SshChannelOpening& opening)
    : m_connection(std::move(connection)),
      m_number(number),
      m_opening(opening),
      m_clientWindow(opening.initialWindowSize) {}

SshChannel::~SshChannel() {
    // A channel let go while open says CLOSE, as the server keeps its end until then. The log
    // takes nothing, because no caller is left to read it.
    LogNull log;
    if (m_status.phase == Status::open && !m_status.sentClose) sendClose(log);
    m_connection->forget(*this);
}

SshChannel::Status SshChannel::status() const {
    const std::lock_guard lock(m_lock);
    // A copy, so that conditions can look at it without the lock. The end of the connection and
    // the sizes are not kept in m_status but worked out at each call.
    Status status = m_status;
    status.disconnected = m_connection->packets().hasEnded();
    status.dataSize = m_data.getSize() - m_dataAt;
    status.errorSize = m_errors.getSize();
    return status;
}

bool SshChannel::await(const Condition& condition, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    // The condition runs on a fresh snapshot with m_lock released, so it may itself call methods
    // that lock, such as canSend.
    return m_connection->await([&] { return condition(status()); }, timeoutMs, io, log);
}

bool SshChannel::addWaits(QuarvelFdSet& set, int id, bool forReading) {
    // The Ref keeps the channel alive for as long as somebody holds this condition. A writer is
    // also ready when the channel is closed, so that it wakes up and learns of it.
    const auto isReady = [self = Ref(this), forReading] {
        const Status status = self->status();
        return forReading ? status.dataSize > 0 || status.hasEnded() : status.isClosed() || self->canSend();
    };
    LogNull log;
    const SocketParams io;
    (void)m_connection->await(isReady, pollOnce, io, log);  // takes in what is there
    m_connection->packets().addWaits(set, id, isReady);
    return true;
}

SshChannel::Refusal SshChannel::refusal() const {
    const std::lock_guard lock(m_lock);
    return m_refusal;
}

void SshChannel::logStatus(LogBase& log) const {
    const LogContextExitor context(log, "channelStatus");
    // Taken before the lock, because status locks m_lock itself; appendXml keeps the same order.
    const Status status = this->status();
    const std::lock_guard lock(m_lock);
    log.LogDataUint32("clientChannelNum", m_number);
    log.LogDataUint32("currentWindowSize", m_clientWindow);
    log.LogDataUint32("initialWindowSize", m_opening.initialWindowSize);
    const std::pair<const char*, bool> flags[] = {{"disconnected", status.disconnected},
                                                  {"receivedEof", status.receivedEof},
                                                  {"receivedClose", status.receivedClose},
                                                  {"sentEof", status.sentEof},
                                                  {"sentClose", status.sentClose}};
    for (auto& [name, isSet] : flags)
        if (isSet) log.LogDataLong(name, 1);
    if (status.receivedExitStatus) {
        log.LogDataLong("receivedExitStatus", 1);
        log.LogDataUint32("exitStatus", status.exitStatus);
    }
    if (status.receivedExitSignal) {
        log.LogDataLong("receivedExitSignal", 1);
        log.LogDataSb("signalName", m_exitSignal.name);
        log.LogDataBool("coreDumped", m_exitSignal.coreDumped);
        log.LogDataSb("errorMsg", m_exitSignal.errorMessage);
    }
}

void SshChannel::appendXml(StringBuffer& out) const {
    const Status status = this->status();
    const std::lock_guard lock(m_lock);
    // The exit status is shown as signed: 4294967295 becomes -1. The channel type is added
    // separately, since it has to be escaped to stay within its attribute.
    formatToSb(out,
               "<channel num=\"%d\" receivedEof=\"%b\" receivedClose=\"%b\" sentEof=\"%b\" sentClose=\"%b\" "
               "receivedExitStatus=\"%b\" exitStatus=\"%d\" channelType=\"",
               m_number, status.receivedEof, status.receivedClose, status.sentEof, status.sentClose,
               status.receivedExitStatus, int32_t(status.exitStatus));
    out.appendXmlEscaped(m_opening.channelType);
    formatToSb(out,
               "\" svrChannelNum=\"%d\" clientMaxPacketSize=\"%d\" serverMaxPacketSize=\"%d\" clientWinSize=\"%d\" "
               "serverWinSize=\"%d\"",
               m_serverNumber, m_opening.maxPacketSize, m_serverMaxPacket, m_clientWindow, m_serverWindow);
    if (status.dataSize) formatToSb(out, " dataPickupSz=\"%d\"", status.dataSize);
    if (status.errorSize) formatToSb(out, " exDataPickupSz=\"%d\"", status.errorSize);
    out.append(" />");
}

// Receiving

void SshChannel::received(const std::function<void(DataBuffer& data, DataBuffer& errors)>& use) {
    // The callback sees the data from its first unread byte on and may remove from it; what is
    // gone counts as taken, so 500 bytes before and 200 after make 300. If it leaves more than
    // before, the count is 0. It runs under m_lock and must not call the channel's locking
    // methods.
    size_t taken;
    {
        const std::lock_guard lock(m_lock);
        m_data.removeHead(std::exchange(m_dataAt, 0));
        const size_t before = m_data.getSize();
        use(m_data, m_errors);
        taken = before - std::min(before, m_data.getSize());
    }
    LogNull log;
    widen(taken, log);
}

size_t SshChannel::take(DataBuffer& out, size_t most) {
    size_t taken;
    {
        const std::lock_guard lock(m_lock);
        taken = std::min(most, m_data.getSize() - m_dataAt);
        // The whole buffer changes hands without a copy when out is empty and nothing was read off
        // the front.
        if (out.isEmpty() && m_dataAt == 0 && taken == m_data.getSize()) {
            out.exchangeData(m_data);
            m_data.clear();
        } else {
            out.append(m_data.bytes().subspan(m_dataAt, taken));
            // Of 100 bytes, taking 30 just moves m_dataAt to 30; taking 30 more reaches 60, past
            // the half, and those 60 bytes are cut off.
            m_dataAt += taken;
            // Moved up seldom, so that many small pieces cost no more than one.
            if (m_dataAt >= m_data.getSize() / 2) m_data.removeHead(std::exchange(m_dataAt, 0));
        }
    }
    LogNull log;
    widen(taken, log);
    return taken;
}

size_t SshChannel::takeErrors(DataBuffer& out) {
    const std::lock_guard lock(m_lock);
    // No widen here: the errors' share of the window was counted when they arrived.
    const size_t taken = m_errors.getSize();
    out.appendDb(m_errors);
    m_errors.clear();
    return taken;
}

void SshChannel::setStderrToStdout(bool on) {
    const std::lock_guard lock(m_lock);
    // Holds for errors that arrive from now on; those already in m_errors stay there.
    m_stderrToStdout = on;
}

// So much was taken, or will be without holding up the server: once it is a good deal, the server may send it again.
void SshChannel::widen(size_t taken, LogBase& log) {
    // Small amounts gather in m_taken until a raise is due. Without collecting, a first window of
    // 1'000'000 is raised after 250'000 taken bytes; with it, a first window of 100'000 is raised
    // when it has sunk to 50'000. After EOF or CLOSE no more data is due, so no raise is sent.
    size_t amount;
    {
        const std::lock_guard lock(m_lock);
        m_taken += taken;
        const uint32_t whole = m_opening.initialWindowSize;
        const bool isDue = m_opening.collects ? m_clientWindow <= std::min(lowWindow, whole / 2) : m_taken >= whole / 4;
        if (!isDue || m_taken == 0 || m_status.receivedEof || m_status.receivedClose) return;
        amount = std::exchange(m_taken, 0);
        // Raised before the message goes out, so the count is right when the server's next data
        // arrives in answer to it.
        m_clientWindow += uint32_t(amount);
    }
    DataBuffer message;
    beginMessage(SshMessage::channelWindowAdjust, message);
    packSshUint32(uint32_t(amount), message);
    StringBuffer more;
    formatToSb(more, ", amount %d", amount);
    if (!post("WINDOW_ADJUST", more, message, log)) log.LogError("Error sending window-adjust request");
}

// Messages from the server

SshChannel::Verdict SshChannel::messageReceived(uint8_t type, ByteReader in, LogBase& log) {
    // Gives broken for a message that its handler could not read, or for data that overruns the
    // window by far. A type without a case counts as taken.
    bool isRead = true;
    SshSessionLog& sessionLog = m_connection->packets().sessionLog();
    const auto note = [&](const char* name) {
        if (!sessionLog.isKept()) return;
        StringBuffer line;
        formatToSb(line, "%s: channel %d", name, m_number);
        sessionLog.received(line);
    };
    switch (type) {
        case SshMessage::channelOpenConfirmation:
            note("CHANNEL_OPEN_CONFIRMATION");
            isRead = confirmationReceived(in, log);
            break;
        case SshMessage::channelOpenFailure:
            note("CHANNEL_OPEN_FAILURE");
            isRead = refusalReceived(in, log);
            break;
        case SshMessage::channelWindowAdjust:
            isRead = windowAdjustReceived(in, log);
            break;
        case SshMessage::channelData:
        case SshMessage::channelExtendedData:
            isRead = dataReceived(type, in, log);
            break;
        case SshMessage::channelEof: {
            note("CHANNEL_EOF");
            const std::lock_guard lock(m_lock);
            m_status.receivedEof = true;
            ++m_status.news;
            break;
        }
        case SshMessage::channelClose:
            note("CHANNEL_CLOSE");
            closeReceived(log);
            break;
        case SshMessage::channelRequest:
            isRead = requestReceived(in, log);
            break;
        case SshMessage::channelSuccess:
        case SshMessage::channelFailure:
            note(type == SshMessage::channelSuccess ? "CHANNEL_SUCCESS" : "CHANNEL_FAILURE");
            answerReceived(type == SshMessage::channelSuccess);
            break;
    }
    if (isRead) return Verdict::taken;
    StringBuffer name;
    sshMessageName(type, name);
    log.LogDataSb("mType", name);
    log.LogDataUint32("channelNum", m_number);
    return Verdict::broken;
}

// One that cannot be read fails the opening; the connection is still sound.
bool SshChannel::confirmationReceived(ByteReader in, LogBase& log) {
    const std::lock_guard lock(m_lock);
    // A second confirmation, or one that comes after a refusal, changes nothing.
    if (m_status.phase != Status::opening) return true;
    uint32_t window;
    if (!in.u32(m_serverNumber) || !in.u32(window) || !in.u32(m_serverMaxPacket)) {
        m_status.phase = Status::refused;
        m_refusal.reason = "The server's confirmation cannot be read.";
        return (log.LogError("Error parsing channel open response"), true);
    }
    m_serverWindow = window;
    m_status.phase = Status::open;
    if (log.isVerbose()) {
        log.LogDataUint32("ClientChannelNum", m_number);
        log.LogDataUint32("ServerChannelNum", m_serverNumber);
        log.LogDataUint32("ServerInitialWindowSize", window);
        log.LogDataUint32("serverMaxPacketSize", m_serverMaxPacket);
    }
    return true;
}

bool SshChannel::refusalReceived(ByteReader in, LogBase& log) {
    const std::lock_guard lock(m_lock);
    if (m_status.phase != Status::opening) return true;
    // Set before the parsing, so that an unreadable refusal still ends the opening.
    m_status.phase = Status::refused;
    if (!in.u32(m_refusal.code) || !parseSshString(in, m_refusal.reason))
        log.LogError("Error parsing channel open failure");
    return true;
}

bool SshChannel::dataReceived(uint8_t type, ByteReader in, LogBase& log) {
    const bool isError = type == SshMessage::channelExtendedData;
    ByteReader data;
    // Extended data has a 4-byte type code before the data. It is skipped: whatever its value, the
    // data counts as errors.
    if ((isError && !in.skip(4)) || !in.prefixed32(data))
        return fail(log, isError ? "Failed to parse EXTENDED_DATA message." : "Failed to parse CHANNEL_DATA message.");
    const size_t size = data.left();
    // Without more, so that a run of them becomes one line.
    m_connection->packets().sessionLog().received(isError ? "CHANNEL_EXTENDED_DATA" : "CHANNEL_DATA");
    bool holdsUpNobody = m_opening.collects;
    {
        const std::lock_guard lock(m_lock);
        if (isError && !m_stderrToStdout) {
            // Errors don't wait for a reader who may not care for them.
            holdsUpNobody = true;
            // The limit is looked at before the append, so one last piece may go beyond it.
            // Dropped errors are still given back to the window; otherwise they would use it up
            // for good.
            if (m_opening.collects || m_errors.getSize() < mostUnreadErrors) m_errors.append(data.rest());
        } else {
            // Twice of what it may is no misunderstanding.
            const size_t waiting = m_data.getSize() - m_dataAt;
            if (!m_opening.collects && waiting + size > 2 * size_t(m_opening.initialWindowSize) + largestPiece)
                return fail(log, "The server sends more than the channel's window allows.");
            m_data.append(data.rest());
        }
        // Stops at 0 when more comes than was granted: 1500 bytes on a window of 1000 leave 0, not
        // a huge number.
        m_clientWindow -= uint32_t(std::min<size_t>(m_clientWindow, size));
        ++m_status.news;
    }
    if (holdsUpNobody) widen(size, log);
    return true;
}

bool SshChannel::windowAdjustReceived(ByteReader in, LogBase& log) {
    uint32_t amount;
    if (!in.u32(amount)) return fail(log, "Failed to parse WINDOW_ADJUST message.");
    SshSessionLog& sessionLog = m_connection->packets().sessionLog();
    if (sessionLog.isKept()) {
        StringBuffer line;
        formatToSb(line, "WINDOW_ADJUST: channel %d, numBytes %d", m_number, amount);
        sessionLog.received(line);
    }
    const std::lock_guard lock(m_lock);
    m_serverWindow += amount;
    return true;
}

void SshChannel::closeReceived(LogBase& log) {
    bool answers;
    {
        const std::lock_guard lock(m_lock);
        if (m_status.phase == Status::opening) m_status.phase = Status::refused;
        m_status.receivedClose = true;
        ++m_status.news;
        // SSH wants a CLOSE answered by one, unless ours went out first. A channel that did not
        // open has no server number to answer to.
        answers = !m_status.sentClose && m_status.phase == Status::open;
    }
    // After m_lock is released, since sendEnd takes m_postLock before it; the other order could
    // lock up with a sender.
    if (answers) sendClose(log);
}

bool SshChannel::requestReceived(ByteReader in, LogBase& log) {
    StringBuffer type;
    bool wantsReply;
    if (!parseSshString(in, type) || !parseSshBool(in, wantsReply)) return fail(log, "Failed to parse CHANNEL_REQUEST");
    if (log.isVerbose()) {
        log.LogInfo("Received CHANNEL REQUEST message");
        log.LogDataUint32("channelNum", m_number);
        log.LogDataSb("requestType", type);
        log.LogDataBool("wantReply", wantsReply);
    }
    StringBuffer line;
    bool isKnown = true, isKeepAlive = false;
    {
        const std::lock_guard lock(m_lock);
        wantsReply &= m_status.phase == Status::open;  // else there is no number to answer to
        if (type.equals("exit-status")) {
            if (!in.u32(m_status.exitStatus)) return fail(log, "Failed to parse CHANNEL_REQUEST");
            m_status.receivedExitStatus = true;
            formatToSb(line, "exit-status: channel %d, statusCode %d", m_number, int32_t(m_status.exitStatus));
        } else if (type.equals("exit-signal")) {
            if (!parseSshString(in, m_exitSignal.name) || !parseSshBool(in, m_exitSignal.coreDumped) ||
                !parseSshString(in, m_exitSignal.errorMessage))
                return fail(log, "Failed to parse CHANNEL_REQUEST");
            m_status.receivedExitSignal = true;
            formatToSb(line, "exit-signal: channel %d, signalName %s, coreDumped %b, errorMessage %s", m_number,
                       m_exitSignal.name, m_exitSignal.coreDumped, m_exitSignal.errorMessage);
        } else {
            isKnown = false;
            isKeepAlive = type.containsNoCase("keepalive") || type.containsNoCase("keep-alive");
            formatToSb(line, "%s: channel %d", type, m_number);
        }
        // A keep-alive is not counted, so it does not pass for something that happened on the
        // channel.
        if (!isKeepAlive) ++m_status.news;
    }
    SshSessionLog& sessionLog = m_connection->packets().sessionLog();
    sessionLog.received(line);
    // In SSH, exit-status and exit-signal come without a wish for a reply, so none is sent.
    if (isKnown) return true;
    if (isKeepAlive) m_connection->postIgnore(log);
    if (!wantsReply) return true;
    DataBuffer answer;
    beginMessage(SshMessage::channelFailure, answer);
    if (!post("CHANNEL_FAILURE", "", answer, log)) log.LogError("Error sending channel reply message");
    if (isKeepAlive) sessionLog.event("(this is not actually a failure, it is normal)");
    return true;
}

// Sending

void SshChannel::beginMessage(uint8_t type, DataBuffer& message) const {
    // SSH addresses a channel by the receiver's number, so this needs the server's confirmation
    // first.
    message.appendChar(type);
    packSshUint32(m_serverNumber, message);
}

bool SshChannel::post(TextView name, TextView more, const DataBuffer& message, LogBase& log) const {
    SshPackets& packets = m_connection->packets();
    if (!packets.sessionLog().isKept()) return packets.post(name, message.bytes(), log);
    StringBuffer line;
    formatToSb(line, "%s: channel %d", name, m_number);
    line.append(more);
    return packets.post(line, message.bytes(), log);
}

uint64_t SshChannel::serverWindow() const {
    const std::lock_guard lock(m_lock);
    return m_serverWindow;
}

bool SshChannel::canSend() const {
    // Tells of room, not of permission: the phase and a sent EOF are not looked at, so callers
    // check the status too.
    const std::lock_guard lock(m_lock);
    return m_serverWindow > 0 && m_serverMaxPacket > messageFrame && m_connection->packets().hasRoom();
}

// How much of this may go out now. It is then counted as sent.
size_t SshChannel::reserve(size_t wanted) {
    const std::lock_guard lock(m_lock);
    const Status& status = m_status;
    if (status.phase != Status::open || status.receivedClose || status.sentEof || status.sentClose) return 0;
    if (m_serverMaxPacket <= messageFrame) return 0;
    // With a largest packet of 32'768 and a window of 50'000, a wish for 100'000 gets 32'704, and
    // the next one 17'296. After that it is 0 until the server raises the window.
    const size_t limit = std::min<size_t>(largestPiece, m_serverMaxPacket - messageFrame);
    const size_t count = size_t(std::min<uint64_t>({wanted, limit, m_serverWindow}));
    m_serverWindow -= count;
    return count;
}

size_t SshChannel::sendSome(Bytes bytes, LogBase& log) {
    // Held over reserve and post together, so that pieces go out in the order in which they were
    // reserved and no EOF or CLOSE slips in between. Nothing here waits for the window: the result
    // can be less than asked for, down to 0.
    const std::lock_guard posting(m_postLock);
    SshPackets& packets = m_connection->packets();
    DataBuffer message;
    size_t sent = 0;
    while (sent < bytes.size() && packets.hasRoom()) {
        const size_t count = reserve(bytes.size() - sent);
        if (count == 0) break;
        message.clear();
        beginMessage(SshMessage::channelData, message);
        packSshStringBytes(bytes.subspan(sent, count), message);
        if (!packets.post("CHANNEL_DATA", message.bytes(), log)) break;
        sent += count;
    }
    return sent;
}

bool SshChannel::send(Bytes bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    sent = 0;
    // One send at a time, waits included, so that the bytes of two callers do not mix. m_postLock
    // is not enough for that, as it is free while this one waits for the window.
    const Turn sending(m_senders, timeoutMs, io, log);
    if (!sending) return false;
    io.initFlags();
    while (sent < bytes.size()) {
        const size_t count = sendSome(bytes.subspan(sent), log);
        sent += count;
        if (count && io.monitor() && io.monitor()->consumeProgress(int64_t(count), log)) {
            io.found.aborted = true;
            return fail(log, "aborted by user application.");
        }
        // Nothing went out: the window or the queue is full, or the channel is shut. awaitWindow
        // finds out which, and the loop tries again when there is room.
        if (count == 0 && !awaitWindow(timeoutMs, io, log)) return false;
    }
    // What a slow network has not taken by then goes out with the next call.
    return timeoutMs == pollOnce || m_connection->packets().flush(timeoutMs, io, log) || io.found.timedOut ||
           fail(log, "Error sending data");
}

// Until the server takes more.
bool SshChannel::awaitWindow(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const auto isShut = [](const Status& status) {
        return status.phase != Status::open || status.isClosed() || status.sentEof || status.sentClose;
    };
    const auto isOver = [&] { return isShut(status()) || m_serverMaxPacket <= messageFrame || canSend(); };
    // However long the caller would wait, 60 seconds without room are taken as a server that has
    // stopped reading.
    const uint32_t limit = timeoutMs == pollOnce ? pollOnce : std::min(waitLimit(timeoutMs), patienceMs);
    if (!m_connection->await(isOver, limit, io, log)) {
        if (io.found.aborted) return fail(log, "aborted by user application.");
        return io.found.timedOut && limit != pollOnce && fail(log, "No WINDOW_ADJUST seems to be coming...");
    }
    const Status status = this->status();
    // Here either there is room, or the server's largest packet leaves none beside the frame. That
    // size is fixed with the confirmation, so more waiting would not help.
    if (!isShut(status)) return m_serverMaxPacket > messageFrame || fail(log, "The server takes no data.");
    io.found.sshChannelClosed = status.receivedClose;
    io.found.closed = status.disconnected;
    return fail(log, status.receivedClose  ? "Received CHANNEL_CLOSE"
                     : status.disconnected ? "The SSH connection has ended."
                                           : "The channel is not open for sending.");
}

// EOF or CLOSE
bool SshChannel::sendEnd(uint8_t type, LogBase& log) {
    // The flag is set under m_postLock before the message goes out. A sender gets that lock either
    // earlier, and its data is ahead of EOF, or later, and reserve gives it 0.
    const std::lock_guard posting(m_postLock);
    const bool isEof = type == SshMessage::channelEof;
    {
        const std::lock_guard lock(m_lock);
        if (m_status.phase != Status::open) return fail(log, "The channel is not open.");
        // A repeated call succeeds without a second message, and so does EOF after CLOSE. CLOSE
        // after EOF is still sent.
        bool& sent = isEof ? m_status.sentEof : m_status.sentClose;
        // Behind CLOSE nothing may come.
        if (sent || m_status.sentClose) {
            log.LogInfo(isEof ? "Already sent EOF on this channel..." : "Already sent CLOSE on this channel...");
            return true;
        }
        sent = true;
    }
    DataBuffer message;
    beginMessage(type, message);
    if (!post(isEof ? "CHANNEL_EOF" : "CHANNEL_CLOSE", "", message, log))
        return fail(log, isEof ? "Error sending EOF" : "Error sending CLOSE");
    if (log.isVerbose()) log.LogInfo(isEof ? "Sent SSH Channel EOF" : "Sent SSH Channel CLOSE");
    return true;
}

bool SshChannel::sendEof(LogBase& log) { return sendEnd(SshMessage::channelEof, log); }
bool SshChannel::sendClose(LogBase& log) { return sendEnd(SshMessage::channelClose, log); }

bool SshChannel::close(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "closeChannel");
    // If CLOSE went out before, this just goes on to wait for the server's. Data that arrives
    // meanwhile stays for take.
    if (!sendClose(log)) return false;
    return await([](const Status& status) { return status.isClosed(); }, timeoutMs, io, log) ||
           fail(log, "Failed to readToClose.");
}

}  // namespace quarvel
