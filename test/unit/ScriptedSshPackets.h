#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <string>
#include <vector>

#include "crypto/pk/SshWire.h"
#include "net/transport/QuarvelFdSet.h"
#include "platform/Wakeup.h"
#include "ssh/transport/SshMessages.h"
#include "ssh/transport/SshPackets.h"

namespace quarvel {

// A message, field by field: numbers are uint32, texts strings, and a char stands for itself.
template <class... Fields>
std::string message(int type, const Fields&... fields) {
    DataBuffer out;
    out.appendChar(uint8_t(type));
    [[maybe_unused]] const auto add = [&](const auto& field) {
        using Field = std::decay_t<decltype(field)>;
        if constexpr (std::is_same_v<Field, char> || std::is_same_v<Field, bool>)
            out.appendChar(uint8_t(field));
        else if constexpr (std::is_integral_v<Field>)
            packSshUint32(uint32_t(field), out);
        else
            packSshStringBytes(
                {reinterpret_cast<const uint8_t*>(std::string_view(field).data()), std::string_view(field).size()},
                out);
    };
    (add(fields), ...);
    return std::string(out.text());
}

inline uint32_t numberAt(std::string_view text, size_t at) {
    uint32_t number = 0;
    for (size_t i = at; i < at + 4; ++i) number = number << 8 | uint8_t(text[i]);
    return number;
}

// An SSH connection without a network and keys: a test plays the server, message by message.
//
//     auto server = makeRef<ScriptedSshPackets>();
//     server->setReceiver(&channels);
//     server->answer = [&](std::string_view message) {        // to each message that is sent
//         if (message[0] == SshMessage::channelOpen) server->arrives(confirmation);
//     };
//
// What arrives is delivered by whoever waits. Any thread may let something arrive.
class ScriptedSshPackets final : public SshPackets {
public:
    std::function<void(std::string_view message)> answer;
    std::vector<std::string> sent;  // look at it while nobody sends
    StringBuffer version = "SSH-2.0-Script";
    bool takes = true;  // else what is sent waits, as for a server that reads nothing; set it before others use this

    void arrives(std::string_view message) {
        std::lock_guard lock(m_lock);
        m_arrived.emplace_back(message);
        notify();
    }
    // After what has arrived
    void closes() {
        std::lock_guard lock(m_lock);
        m_closed = true;
        notify();
    }
    // The server takes leave, and closes.
    void disconnects(uint32_t code, TextView reason) {
        disconnected(code, reason);
        closes();
    }
    // The server reads again what was held up.
    void takesAgain() {
        takes = true;
        m_gone = m_posted.load();
        interrupt();
    }

    const StringBuffer& serverVersion() const override { return version; }
    bool getSockName(StringBuffer& address, int& port, LogBase&) const override {
        address.setString("127.0.0.1");
        port = 40000;
        return true;
    }

private:
    void notify() {
        m_news.notify_all();
        m_wakeup->set();
    }
    bool queue(Bytes payload, LogBase&) override {
        const std::string_view message(reinterpret_cast<const char*>(payload.data()), payload.size());
        {
            std::lock_guard lock(m_lock);
            if (m_closed && m_arrived.empty()) return false;
            sent.emplace_back(message);
            ++m_posted;
            if (takes) ++m_gone;
        }
        if (answer) answer(message);
        return true;
    }
    bool move(uint32_t waitMs, LogBase& log) override {
        std::unique_lock lock(m_lock);
        m_news.wait_for(lock, std::chrono::milliseconds(waitMs),
                        [&] { return m_closed || m_interrupted || !m_arrived.empty(); });
        m_interrupted = false;
        while (!m_arrived.empty()) {
            const std::string message = std::move(m_arrived.front());
            m_arrived.pop_front();
            lock.unlock();
            const Bytes payload(reinterpret_cast<const uint8_t*>(message.data()), message.size());
            const auto verdict = deliver(payload, log);
            if (verdict == Receiver::Verdict::broken) return false;
            if (verdict == Receiver::Verdict::unknown) post("UNIMPLEMENTED", unimplemented, log);
            lock.lock();
        }
        if (!m_closed) m_wakeup->clear();
        return !m_closed;
    }
    void addNetworkWaits(QuarvelFdSet& set, int id) override {
        std::lock_guard lock(m_lock);
        set.addWakeup(m_wakeup, id);
    }
    void interrupt() override {
        std::lock_guard lock(m_lock);
        m_interrupted = true;
        m_news.notify_all();
    }
    void close(uint32_t, LogBase&) override { closes(); }

    static constexpr uint8_t unimplemented[] = {SshMessage::unimplemented, 0, 0, 0, 0};

    std::mutex m_lock;
    std::condition_variable m_news;
    const std::shared_ptr<platform::Wakeup> m_wakeup = platform::Wakeup::open();  // set while there is news
    std::deque<std::string> m_arrived;
    bool m_closed = false, m_interrupted = false;
};

}  // namespace quarvel
