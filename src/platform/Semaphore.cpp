#include "platform/Semaphore.h"

#include <chrono>

namespace quarvel::platform {

void Semaphore::giveGreenLight() {
    std::lock_guard lock(m_lock);
    if (m_count > 8) return;
    ++m_count;
    m_given.notify_one();
}

bool Semaphore::waitForGreenLight(uint32_t timeoutMs) {
    std::unique_lock lock(m_lock);
    if (!m_given.wait_for(lock, std::chrono::milliseconds(timeoutMs), [&] { return m_count > 0; })) return false;
    --m_count;
    return true;
}

}  // namespace quarvel::platform
