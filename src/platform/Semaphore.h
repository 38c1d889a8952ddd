#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace quarvel::platform {

// Counts signals that one thread gives and another waits for. Past nine that nobody took, more are dropped:
// a waiter looks at what there is to do each time it wakes.
class Semaphore {
public:
    explicit Semaphore(bool green = false) : m_count(green) {}

    void giveGreenLight();
    // False when the time passed without a signal.
    bool waitForGreenLight(uint32_t timeoutMs);

private:
    std::mutex m_lock;
    std::condition_variable m_given;
    int m_count;
};

}  // namespace quarvel::platform
