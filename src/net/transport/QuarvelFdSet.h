#pragma once

#include <vector>

#include "net/transport/QuarvelSocket.h"

namespace quarvel {

// Sockets to wait on at once, each with its owner's number. After a wait it holds those that are ready, in their order.
// It keeps them from being freed meanwhile, so a socket that somebody closes is ready, and no stranger takes its place.
class QuarvelFdSet {
public:
    // False without a connection. One that is there already stays as it is.
    bool addSocketWithId(const QuarvelSocket& socket, int id);
    void clearSets() { m_members.clear(); }
    size_t getCount() const { return m_members.size(); }
    int getIdAt(size_t index) const { return index < m_members.size() ? m_members[index].id : -1; }

    // An end of the time and an abort are successes with nothing ready.
    bool fdSetSelect(bool forReading, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

private:
    struct Member {
        QuarvelSocket::Handle handle;
        int id;
    };
    std::vector<Member> m_members;
};

}  // namespace quarvel
