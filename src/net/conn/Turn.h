#pragma once

#include "net/transport/SocketParams.h"

namespace quarvel {

// One side of a connection, held for a scope. Who finds it taken by another thread waits as for the network: by the
// time-out, and until the application stops it.
class Turn {
public:
    Turn(const QuarvelCritSec& side, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    ~Turn() {
        if (m_side) m_side->leaveCriticalSection();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    explicit operator bool() const { return m_side != nullptr; }

private:
    const QuarvelCritSec* m_side = nullptr;
};

}  // namespace quarvel
