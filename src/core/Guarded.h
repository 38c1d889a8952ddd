#pragma once

#include <mutex>
#include <utility>

namespace quarvel {

// The settings of an object that works: a plain struct under a lock of its own, held for the copy alone, so that
// nobody who reads or sets one waits for the work. A method takes one snapshot at its start.
template <class T>
class Guarded {
public:
    Guarded() = default;
    explicit Guarded(T value) : m_value(std::move(value)) {}

    T snapshot() const {
        std::lock_guard lock(m_lock);
        return m_value;
    }
    // One field, without a copy of all: read([&](auto& settings) { out = settings.name; }).
    template <class Read>
    auto read(Read read) const {
        std::lock_guard lock(m_lock);
        return read(m_value);
    }
    template <class Change>
    auto change(Change change) {
        std::lock_guard lock(m_lock);
        return change(m_value);
    }

private:
    mutable std::mutex m_lock;
    T m_value;
};

}  // namespace quarvel
