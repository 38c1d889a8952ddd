#pragma once

#include <atomic>
#include <cstddef>

namespace quarvel {

// Memory that a short call would spend most of its time on getting. When it is given back, one array of each kind is
// kept for the next who asks. It comes with whatever it held.
template <class T, size_t count, class Kind>
class SpareArray {
public:
    SpareArray() : m_items(spare.exchange(nullptr)) {
        if (!m_items) m_items = new T[count];
    }
    ~SpareArray() { delete[] spare.exchange(m_items); }
    SpareArray(const SpareArray&) = delete;
    SpareArray& operator=(const SpareArray&) = delete;

    T* get() const { return m_items; }
    T& operator[](size_t index) const { return m_items[index]; }

private:
    static inline std::atomic<T*> spare{nullptr};
    T* m_items;
};

}  // namespace quarvel
