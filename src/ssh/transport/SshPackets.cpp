#include "ssh/transport/SshPackets.h"

#include <algorithm>
#include <chrono>

#include "net/transport/QuarvelFdSet.h"
#include "platform/Clock.h"
#include "platform/Wakeup.h"

namespace quarvel {

namespace {

constexpr uint32_t stepMs = 50;  // between two questions whether to abort

}  // namespace

bool SshPackets::post(TextView name, Bytes payload, LogBase& log) {
    if (m_ended) return fail(log, "The SSH connection has ended.");
    m_sessionLog.sent(name);
    m_lastSendTick = platform::tickCount();
    return queue(payload, log) || (m_sessionLog.event("Failed to send."), false);
}

bool SshPackets::send(TextView name, Bytes payload, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    if (!await([this] { return hasRoom(); }, timeoutMs, io, log) || !post(name, payload, log)) return false;
    const uint64_t ticket = m_posted;
    return await([=, this] { return m_gone >= ticket; }, timeoutMs, io, log) || !io.found.closed;
}

bool SshPackets::await(const Condition& condition, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    io.initFlags();
    const uint32_t limit = timeoutMs == pollOnce ? 0 : waitLimit(timeoutMs);
    const uint32_t start = platform::tickCount();
    std::unique_lock lock(m_waitLock);
    const auto leave = [&](bool& finding) {
        passOn();
        return !(finding = true);
    };
    for (bool hasLooked = false, isAborted = false;;) {
        if (condition()) {
            passOn();
            return true;
        }
        if (m_ended) return leave(io.found.closed);
        if (isAborted) return leave(io.found.aborted);
        const uint32_t waited = platform::tickCount() - start;
        if (waited >= limit && hasLooked) return leave(io.found.timedOut);
        const uint32_t step = std::min(stepMs, limit - std::min(waited, limit));
        hasLooked = true;
        if (!m_isRead) {
            Reading reading(*this, lock);
            if (!move(step, log)) {
                m_ended = true;
                close(0, log);
            }
            isAborted = io.queryAbort(log);
        } else if (step > 0) {
            Waiter self{condition, {}};
            m_waiters.push_back(&self);
            const bool isCalled =
                self.called.wait_for(lock, std::chrono::milliseconds(step), [&] { return self.isCalled; });
            std::erase(m_waiters, &self);
            if (isCalled) continue;
            lock.unlock();  // the application takes its time
            isAborted = io.queryAbort(log);
            lock.lock();
        }
    }
}

SshPackets::Reading::Reading(SshPackets& packets, std::unique_lock<std::mutex>& lock)
    : m_packets(packets), m_lock(lock) {
    m_packets.m_isRead = true;
    m_lock.unlock();
}

SshPackets::Reading::~Reading() {
    m_lock.lock();
    m_packets.m_isRead = false;
    m_packets.callWhoIsServed();
}

void SshPackets::callWhoIsServed() {
    for (Waiter* waiter : m_waiters) {
        if (waiter->isCalled || !(m_ended || waiter->condition())) continue;
        waiter->isCalled = true;
        waiter->called.notify_one();
    }
    for (Watcher* watcher : m_watchers)
        if (m_ended || watcher->condition()) watcher->wakeup->set();
}

// Somebody leaves: one of the others reads on.
void SshPackets::passOn() {
    if (m_isRead) return;
    if (m_waiters.empty()) {
        for (Watcher* watcher : m_watchers)
            if (!watcher->seesNetwork) watcher->wakeup->set();
        return;
    }
    m_waiters.front()->isCalled = true;
    m_waiters.front()->called.notify_one();
}

void SshPackets::addWaits(QuarvelFdSet& set, int id, Condition condition) {
    std::unique_lock lock(m_waitLock);
    if (m_ended || condition()) return set.addReady(id);
    if (!m_isRead) addNetworkWaits(set, id);
    // Another may begin to read at any time.
    const auto wakeup = platform::Wakeup::open();
    if (!wakeup) return;
    set.addWakeup(wakeup, id);
    const std::shared_ptr<Watcher> watcher(new Watcher{Ref(this), std::move(condition), wakeup, !m_isRead});
    m_watchers.push_back(watcher.get());
    lock.unlock();
    set.keep(watcher);
}

SshPackets::Watcher::~Watcher() {
    const std::lock_guard lock(packets->m_waitLock);
    std::erase(packets->m_watchers, this);
}

bool SshPackets::flush(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return await([this, ticket = m_posted.load()] { return m_gone >= ticket; }, timeoutMs, io, log);
}

void SshPackets::noticeChange() {
    std::lock_guard lock(m_waitLock);
    callWhoIsServed();
    if (m_isRead) interrupt();
}

void SshPackets::end(LogBase& log, uint32_t waitMs) {
    m_ended = m_endedByUs = true;
    close(waitMs, log);
    noticeChange();
}

void SshPackets::disconnected(uint32_t code, TextView reason) {
    std::lock_guard lock(m_waitLock);
    m_disconnect.emplace(code, reason.view());
}

bool SshPackets::restart() {
    std::lock_guard lock(m_waitLock);
    m_disconnect.reset();
    m_posted = m_gone = 0;
    m_ended = false;
    if (m_endedByUs) m_ended = true;
    return !m_ended;
}

bool SshPackets::getDisconnect(uint32_t& code, StringBuffer& reason) const {
    std::lock_guard lock(m_waitLock);
    code = m_disconnect ? m_disconnect->first : 0;
    reason.setString(m_disconnect ? TextView(m_disconnect->second) : "");
    return m_disconnect.has_value();
}

SshPackets::Receiver::Verdict SshPackets::deliver(Bytes payload, LogBase& log) {
    return m_receiver ? m_receiver->messageReceived(payload, log) : Receiver::Verdict::unknown;
}

}  // namespace quarvel
