#pragma once

#include <deque>

#include "core/Lock.h"

namespace quarvel {

// First in, first out, between threads. T is a pointer of some kind, and null says that the queue is empty;
// a queue of plain pointers deletes nothing, its owner empties it.
template <class T>
class _qvQueue {
public:
    void push(T object) {
        CritSecExitor lock(m_lock);
        m_items.push_back(std::move(object));
    }
    T pop() {
        CritSecExitor lock(m_lock);
        if (m_items.empty()) return nullptr;
        T object = std::move(m_items.front());
        m_items.pop_front();
        return object;
    }
    // The next object, which stays.
    T peek() const {
        CritSecExitor lock(m_lock);
        return m_items.empty() ? nullptr : m_items.front();
    }
    size_t getSize() const {
        CritSecExitor lock(m_lock);
        return m_items.size();
    }

private:
    QuarvelCritSec m_lock;
    std::deque<T> m_items;
};

}  // namespace quarvel
