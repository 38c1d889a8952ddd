#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>

#include "net/transport/Carrier.h"
#include "net/transport/QuarvelFdSet.h"
#include "platform/Wakeup.h"

namespace quarvel {

// A connection without a network. Alone it plays a peer's script; two that are joined are a line, whose ends two
// threads may use.
//
//     auto peer = makeRef<ScriptedCarrier>();
//     peer->arrives("220 ready\r\n");                       // what the peer says at once
//     peer->answer = [&](std::string_view sent) {           // and to what is sent
//         if (sent == "QUIT\r\n") peer->arrives("221 bye\r\n"), peer->closes();
//     };
class ScriptedCarrier final : public Carrier {
public:
    std::function<void(std::string_view sent)> answer;
    std::string sent;                  // all of it; of a line, that is the other end's to receive
    size_t pieces = SIZE_MAX;          // how much arrives at once: 1 tries every border
    size_t sendFailsAfter = SIZE_MAX;  // bytes that go out before the connection breaks

    void arrives(std::string_view bytes) {
        std::lock_guard lock(m_lock);
        m_arrived.append(bytes);
        notify();
    }
    // After what has arrived
    void closes() {
        std::lock_guard lock(m_lock);
        m_ended = true;
        notify();
    }

    static void join(ScriptedCarrier& a, ScriptedCarrier& b) {
        a.m_other = &b;
        b.m_other = &a;
    }

    ~ScriptedCarrier() override {
        if (m_other) m_other->m_other = nullptr;
    }

    bool receive(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase&) override {
        io.initFlags();
        std::unique_lock lock(m_lock);
        if (!await(lock, timeoutMs)) return ((io.found.timedOut = true), false);
        const size_t count = std::min({most, pieces, m_arrived.size()});
        if (count == 0 && most > 0) return ((io.found.closed = true), false);
        out.append(m_arrived.data(), count);
        m_arrived.erase(0, count);
        if (m_arrived.empty() && !m_ended) m_readable->clear();
        return true;
    }
    bool send(std::span<const uint8_t> bytes, size_t& count, uint32_t, const SocketParams& io, LogBase&) override {
        io.initFlags();
        count = std::min(bytes.size(), m_open ? sendFailsAfter - std::min(sendFailsAfter, sent.size()) : 0);
        const std::string_view text(reinterpret_cast<const char*>(bytes.data()), count);
        sent += text;
        if (m_other) m_other->arrives(text);
        if (count < bytes.size()) return ((io.found.fatal = true), false);
        if (answer) answer(text);
        return true;
    }
    bool waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase&) override {
        io.initFlags();
        std::unique_lock lock(m_lock);
        return await(lock, timeoutMs) || ((io.found.timedOut = true), false);
    }
    bool addWaits(QuarvelFdSet& set, int id, bool forReading) override {
        set.addWakeup(forReading ? m_readable : m_writeable, id);
        return true;
    }
    bool isConnected(LogBase&) override {
        std::lock_guard lock(m_lock);
        return m_open && !(m_ended && m_arrived.empty());
    }
    bool close(uint32_t, bool, const SocketParams&, LogBase&) override {
        if (m_open.exchange(false) && m_other) m_other->closes();
        closes();
        return true;
    }

private:
    void notify() {
        m_news.notify_all();
        m_readable->set();
    }
    // Only another thread can bring more, so a script alone never waits; a line's end at most ten seconds.
    bool await(std::unique_lock<std::mutex>& lock, uint32_t timeoutMs) {
        const uint32_t limit = !m_other || timeoutMs == pollOnce ? 0 : timeoutMs ? std::min(timeoutMs, 10000u) : 10000;
        return m_news.wait_for(lock, std::chrono::milliseconds(limit), [&] { return m_ended || !m_arrived.empty(); });
    }

    static std::shared_ptr<platform::Wakeup> openSet() {
        auto wakeup = platform::Wakeup::open();
        wakeup->set();
        return wakeup;
    }

    std::mutex m_lock;
    std::condition_variable m_news;
    const std::shared_ptr<platform::Wakeup> m_readable = platform::Wakeup::open(), m_writeable = openSet();
    std::string m_arrived;
    bool m_ended = false;
    std::atomic<bool> m_open{true};
    ScriptedCarrier* m_other = nullptr;
};

}  // namespace quarvel
