#pragma once

#include <vector>

#include "net/transport/QuarvelSocket.h"

namespace quarvel {

namespace platform {
class Wakeup;
}

// What to wait for at once: sockets and wake-ups, each with its owner's number, of which one may have several. After a
// wait it holds those that are ready, in their order. It keeps them from being freed meanwhile, so a socket that
// somebody closes is ready, and no stranger takes its place.
class QuarvelFdSet {
public:
    // False without a connection.
    bool addSocketWithId(const QuarvelSocket& socket, int id, bool forReading = true);
    void addWakeup(std::shared_ptr<platform::Wakeup> wakeup, int id);
    // The next wait finds this one ready, and only looks for others.
    void addReady(int id) { m_members.push_back({nullptr, nullptr, id, true}); }
    // Something to let go when the set is cleared: whoever calls the wake-up is to stop then.
    void keep(std::shared_ptr<void> object) { m_kept.push_back(std::move(object)); }
    void clearSets() {
        m_members.clear();
        m_kept.clear();
    }
    size_t getCount() const { return m_members.size(); }
    int getIdAt(size_t index) const { return index < m_members.size() ? m_members[index].id : -1; }

    // An end of the time and an abort are successes with nothing ready.
    bool fdSetSelect(uint32_t timeoutMs, const SocketParams& io, LogBase& log);

private:
    struct Member {
        QuarvelSocket::Handle handle;              // or
        std::shared_ptr<platform::Wakeup> wakeup;  // or it is ready
        int id;
        bool forReading;
    };
    std::vector<Member> m_members;
    std::vector<std::shared_ptr<void>> m_kept;
};

}  // namespace quarvel
