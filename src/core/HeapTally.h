#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

namespace quarvel {

// Counts the memory that the parts of documents take, of which there are too many to be asked one by one. Each thread
// has a sum of what it took, less what it gave back; whoever has worked on a document adds the sum to that document's.
class HeapTally {
public:
    static void take(size_t bytes) { s_sum += int64_t(bytes); }
    static void giveBack(size_t bytes) { s_sum -= int64_t(bytes); }
    static void addTo(int64_t& total) { total += std::exchange(s_sum, 0); }

private:
    static inline constinit thread_local int64_t s_sum = 0;
};

// For containers whose memory shall count.
template <class T>
struct TallyAllocator {
    using value_type = T;

    TallyAllocator() = default;
    template <class Other>
    TallyAllocator(const TallyAllocator<Other>&) {}
    T* allocate(size_t count) {
        T* memory = std::allocator<T>().allocate(count);
        HeapTally::take(count * sizeof(T));
        return memory;
    }
    void deallocate(T* memory, size_t count) {
        HeapTally::giveBack(count * sizeof(T));
        std::allocator<T>().deallocate(memory, count);
    }
    template <class Other>
    bool operator==(const TallyAllocator<Other>&) const {
        return true;
    }
};

template <class Text>
size_t heapSizeOf(const Text& text) {
    return sizeof text + text.getSize();
}

// What many things of one kind take, judged by a few of them.
template <class SizeOf>
size_t sampledHeapSize(size_t count, SizeOf sizeOf) {
    constexpr size_t samples = 16;
    size_t sum = 0;
    const size_t asked = count < samples ? count : samples;
    for (size_t i = 0; i < asked; ++i) sum += sizeOf(i * count / asked);
    return asked ? sum * count / asked : 0;
}

// The size of a document that several objects share, told by one of them, so that it counts once.
class SharedHeapSize {
public:
    void update() { HeapTally::addTo(m_size); }
    size_t tellTo(const void* object) const {
        if (!m_teller) m_teller = object;
        return m_teller == object && m_size > 0 ? size_t(m_size) : 0;
    }
    void forget(const void* object) {
        if (m_teller == object) m_teller = nullptr;
    }

private:
    int64_t m_size = 0;
    mutable const void* m_teller = nullptr;
};

}  // namespace quarvel
