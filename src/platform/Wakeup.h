#pragma once

#include <memory>

namespace quarvel::platform {

// Wakes who waits for sockets (waitForSockets) when something has happened that no socket tells. It stays set until
// somebody clears it: clear it, look at what there is to do, then wait.
class Wakeup {
public:
    // None where the system has no more to give.
    static std::shared_ptr<Wakeup> open();
    ~Wakeup();
    Wakeup(const Wakeup&) = delete;
    Wakeup& operator=(const Wakeup&) = delete;

    void set();
    void clear();
    int number() const { return m_number; }

private:
    explicit Wakeup(int number) : m_number(number) {}

    const int m_number;
};

}  // namespace quarvel::platform
