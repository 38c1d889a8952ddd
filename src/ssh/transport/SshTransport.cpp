#include "ssh/transport/SshTransport.h"

#include "crypto/pk/SshWire.h"
#include "net/transport/QuarvelFdSet.h"
#include "ssh/transport/SshMessages.h"

// Messages out and in, while any number of threads send and one reads.

namespace quarvel {

namespace {

constexpr size_t receiveSize = 131'072;
// What a server may leave unread of answers that nobody waits for.
constexpr size_t longestUnread = 16'000'000;

}  // namespace

SshTransport::SshTransport() = default;
SshTransport::~SshTransport() = default;

Ref<Carrier> SshTransport::carrier() const {
    std::lock_guard lock(m_lock);
    return m_carrier;
}

bool SshTransport::isConnected(LogBase& log) {
    const Ref<Carrier> below = carrier();
    return below && !hasEnded() && below->isConnected(log);
}

bool SshTransport::isLoggedIn() const {
    std::lock_guard lock(m_lock);
    return m_isLoggedIn;
}

bool SshTransport::getSockName(StringBuffer& address, int& port, LogBase& log) const {
    const Ref<Carrier> below = carrier();
    return below && below->tcp() && below->tcp()->getSockName(address, port, log);
}

void SshTransport::close(uint32_t waitMs, LogBase& log) {
    if (const Ref<Carrier> below = carrier()) below->close(waitMs, waitMs == 0, SocketParams(), log);
}

// Sending

bool SshTransport::queue(Bytes payload, LogBase& log) {
    // Such messages may go out at any time.
    const bool isForTransport = !payload.empty() && payload[0] <= SshMessage::debug;
    {
        std::lock_guard lock(m_lock);
        if (!m_writer) return fail(log, "Not connected to an SSH server.");
        if (m_unsent.getSize() + m_heldSize > longestUnread) {
            m_isCutOff = true;  // what is left out would be missed
            return fail(log, "The SSH server reads nothing.");
        }
        if (m_holds && !isForTransport) {
            m_held.emplace_back(payload);
            m_heldSize += payload.size();
            ++m_posted;
            return true;
        }
        if (!m_writer->write(payload, m_unsent, log)) return false;
        if (!m_holds) m_packed = ++m_posted;
    }
    return flushOut(log);
}

// Sends what the network takes now. One thread at a time sends; what others add meanwhile goes with it. False when
// nothing can be sent any more, while there may be something to read.
bool SshTransport::flushOut(LogBase& log) {
    std::unique_lock lock(m_lock);
    if (!m_carrier || m_isCutOff) return false;
    if (m_isFlushing) return true;
    const Ref<Carrier> carrier = m_carrier;
    const uint64_t before = m_gone;
    bool isOpen = true, isFull = false;
    m_isFlushing = true;
    while (isOpen && !isFull) {
        if (m_sendingAt == m_sending.getSize()) {
            m_gone = m_sendingUpTo;
            m_sending.clear();
            m_sendingAt = 0;
            if (m_unsent.isEmpty()) break;
            m_sending.exchangeData(m_unsent);
            m_sendingUpTo = m_packed;
        }
        lock.unlock();
        const SocketParams io;  // nobody's progress, and nobody's receiver
        size_t count = 0;
        const bool sent = carrier->send(m_sending.bytes().subspan(m_sendingAt), count, pollOnce, io, log);
        m_sendingAt += count;
        isOpen = !io.found.fatal && !io.found.closed;
        isFull = !sent;
        lock.lock();
    }
    m_isFlushing = false;
    m_isCutOff |= !isOpen;
    // Who waits until his own is out may have to be told, and who reads sees to the rest.
    if (((isFull || m_isCutOff) && m_isWaiting) || m_gone - before > 1) {
        m_isInterrupted = true;
        if (m_isWaiting) m_wakeup->set();
    }
    return !m_isCutOff;
}

void SshTransport::interrupt() {
    std::lock_guard lock(m_lock);
    m_isInterrupted = true;
    if (m_isWaiting) m_wakeup->set();
}

// Receiving

bool SshTransport::move(uint32_t waitMs, LogBase& log) {
    bool canSend = flushOut(log);
    if (m_arrivedAt > 0) return takePackets(log);  // what came together with the server's identification
    const Ref<Carrier> below = carrier();
    if (!below) return false;
    for (bool waits = waitMs > 0 && m_isDrained && canSend;; waits = true) {
        if (waits) {
            wait(waitMs, log);
            canSend = flushOut(log);
        }
        const SocketParams io;
        const size_t before = m_arrived.getSize();
        if (below->receive(receiveSize, m_arrived, pollOnce, io, log)) {
            m_isDrained = m_arrived.getSize() - before < receiveSize;
            return takePackets(log);
        }
        m_isDrained = true;
        if (io.found.closed || io.found.fatal || !canSend) return fail(log, "The SSH connection was closed.");
        if (waits || waitMs == 0) return true;
    }
}

// Until something arrives, the network takes what is unsent, or another thread has news.
void SshTransport::wait(uint32_t waitMs, LogBase& log) {
    {
        std::lock_guard lock(m_lock);
        if (std::exchange(m_isInterrupted, false)) return;
        m_isWaiting = true;  // from now on who leaves something unsent says so
    }
    QuarvelFdSet set;
    addNetworkWaits(set, 0);
    set.addWakeup(m_wakeup, 0);
    set.fdSetSelect(waitMs, SocketParams(), log);
    std::lock_guard lock(m_lock);
    m_isWaiting = false;
    if (std::exchange(m_isInterrupted, false)) m_wakeup->clear();
}

void SshTransport::addNetworkWaits(QuarvelFdSet& set, int id) {
    std::lock_guard lock(m_lock);
    if (!m_carrier || !m_carrier->addWaits(set, id, true)) return;
    if (!m_isFlushing && (!m_sending.isEmpty() || !m_unsent.isEmpty())) m_carrier->addWaits(set, id, false);
}

// All that have come as a whole, so that nobody who waits for the network overlooks one.
bool SshTransport::takePackets(LogBase& log) {
    for (;;) {
        ByteReader in(m_arrived.bytes().subspan(m_arrivedAt));
        Bytes payload;
        const auto result = m_reader->read(in, payload, log);
        m_arrivedAt = m_arrived.getSize() - in.left();
        if (result == SshPacketReader::Result::broken) return false;
        if (result == SshPacketReader::Result::incomplete) break;
        ++m_received;
        if (!payload.empty() && !takeMessage(payload, log)) return false;
    }
    m_arrived.removeHead(m_arrivedAt);
    m_arrivedAt = 0;
    return true;
}

bool SshTransport::takeMessage(Bytes payload, LogBase& log) {
    const uint8_t type = payload[0];
    if (!isChannelMessage(type) && sessionLog().isKept()) {
        StringBuffer name;
        sshMessageName(type, name);
        sessionLog().received(name);
    }
    constexpr uint8_t firstOfExchange = 20, lastOfExchange = 49;
    // A stranger could have put it there.
    if (m_isStrict && m_exchanges == 0 && (type == SshMessage::ignore || type == SshMessage::debug))
        return fail(log, "A message came that is no part of the first key exchange.");
    switch (type) {
        case SshMessage::disconnect:
            return takeDisconnect(payload, log);
        case SshMessage::ignore:
        case SshMessage::debug:
            return true;
        case SshMessage::userauthSuccess:
            startDelayedCompression(log);
            break;
    }
    // Before the first keys nothing else may come.
    if ((type >= firstOfExchange && type <= lastOfExchange) || m_exchanges == 0)
        return takeExchangeMessage(payload, log);
    switch (deliver(payload, log)) {
        case Receiver::Verdict::taken:
            return true;
        case Receiver::Verdict::unknown: {
            DataBuffer answer;
            answer.appendChar(SshMessage::unimplemented);
            packSshUint32(m_reader->sequence(), answer);
            post("UNIMPLEMENTED", answer.bytes(), log);
            return true;
        }
        default:
            return false;
    }
}

bool SshTransport::takeDisconnect(Bytes payload, LogBase& log) {
    log.LogError("Received DISCONNECT message");
    ByteReader in(payload.subspan(1)), text;
    uint32_t code = 0;
    StringBuffer reason;
    if (!in.u32(code))
        log.LogError("Error parsing disconnect (2)");
    else if (!in.prefixed32(text))
        log.LogError("Error parsing disconnect (3)");
    else
        reason.append({reinterpret_cast<const char*>(text.rest().data()), text.left()});
    log.LogDataSb("DisconnectReason", reason);
    sessionLog().event("Reason: " + std::string(TextView(reason).view()));
    disconnected(code, reason);
    return false;
}

}  // namespace quarvel
