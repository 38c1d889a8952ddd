#pragma once

#include <atomic>
#include <mutex>

#include "core/LogBase.h"
#include "tokens/providers/KeyStorage.h"

namespace quarvel {

// The functions of KeyStorage.h, looked up once. Where one is missing, there are none, and only the first who asked is
// told why.
class NcryptApi {
public:
    static NcryptApi& ofProcess();

    [[nodiscard]] bool load(LogBase& log);
    const NcryptFunctions* operator->() const { return &m_functions; }  // after a successful load
    void forget();                                                      // for tests: the next load looks again

private:
    bool findAll(LogBase& log);

    enum State { unknown, complete, incomplete };
    std::mutex m_lock;
    std::atomic<State> m_state{unknown};
    NcryptFunctions m_functions{};
};

// A provider or key that is open.
class KeyStorageHandle {
public:
    explicit KeyStorageHandle(NcryptApi& api) : m_api(api) {}
    KeyStorageHandle(KeyStorageHandle&& other) noexcept
        : m_api(other.m_api), m_handle(std::exchange(other.m_handle, 0)) {}
    ~KeyStorageHandle() { reset(); }

    void reset() {
        if (m_handle) m_api->freeObject(std::exchange(m_handle, 0));
    }
    SystemHandle* out() { return (reset(), &m_handle); }
    operator SystemHandle() const { return m_handle; }

private:
    NcryptApi& m_api;
    SystemHandle m_handle = 0;
};

}  // namespace quarvel
