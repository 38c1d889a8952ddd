#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace quarvel {

// The memory that a PPMd model lives in: text grows from the bottom, units of 12 bytes from both ends of the
// area above it. Which block an allocation gets decides when memory runs out, and with it the coded stream, so
// the order of every step here is part of the format.
//
// Everything is addressed by its offset from the start of the heap; 0 stands for nothing.
class PpmdHeap {
public:
    using Offset = uint32_t;
    static constexpr unsigned unitSize = 12;
    static constexpr unsigned listCount = 38;

    // How the count of allocations between two gatherings of free blocks develops. The rarer ones also wait until no
    // larger block is free.
    enum class Gathering { steady, rarer };

    explicit PpmdHeap(Gathering gathering) : m_gathering(gathering) {}

    bool allocate(size_t size);
    void release();
    bool allocated() const { return bool(m_memory); }

    // Forgets every unit and the text.
    void clear();

    uint8_t* at(Offset offset) const { return m_base + offset; }
    template <class T>
    T* at(Offset offset) const {
        return reinterpret_cast<T*>(m_base + offset);
    }
    Offset offsetOf(const void* p) const { return Offset(static_cast<const uint8_t*>(p) - m_base); }

    // The text area. Offsets below unitsStart() are positions in the text, the others are units.
    Offset text() const { return m_text; }
    Offset unitsStart() const { return m_unitsStart; }
    bool appendText(uint8_t byte) {
        m_base[m_text++] = byte;
        return m_text < m_unitsStart;
    }
    void takeBackText() { --m_text; }
    void restartText(unsigned keep) { m_text = textStart + keep; }

    // Units. Allocations give null when memory has run out.
    void* allocateContext() {
        if (m_high != m_low) return at(m_high -= unitSize);
        return m_lists[0] ? removeFree(0) : allocateRarely(0);
    }
    void* allocateUnits(unsigned units) {
        unsigned list = listOf(units);
        if (m_lists[list]) return removeFree(list);
        uint32_t bytes = unitsIn[list] * unitSize;
        if (bytes <= m_high - m_low) {
            uint8_t* block = at(m_low);
            m_low += bytes;
            return block;
        }
        return allocateRarely(list);
    }
    void* growByOne(void* block, unsigned units);
    void* shrink(void* block, unsigned oldUnits, unsigned newUnits);
    void freeUnits(void* block, unsigned units) { insertFree(block, listOf(units)); }
    void freeLowestUnit(void* unit);
    void* moveUp(void* block, unsigned units);

    // Hands the free blocks at the start of the units area to the text.
    void expandText();
    uint32_t usedBytes() const;
    uint32_t size() const { return m_size; }
    void gatherSoon() { m_gatherCount = 0; }
    void gatherLaterIfEven() { m_gatherCount += !(m_freeBlocks[1] & 1); }

private:
    static constexpr Offset textStart = 4;  // keeps units aligned and 0 free to mean nothing
    static constexpr uint32_t freeMark = 0xFFFFFFFF;

    // What a free block starts with. No unit in use starts with freeMark: its second byte is a frequency or flags.
    struct [[gnu::packed, gnu::may_alias]] FreeBlock {
        uint32_t mark;
        Offset next;
        uint32_t units;
    };

    static constexpr auto unitsIn = [] {
        std::array<uint8_t, listCount> sizes{};
        for (unsigned list = 0, units = 0; list < listCount; ++list)
            sizes[list] = uint8_t(units += list >= 12 ? 4 : list / 4 + 1);
        return sizes;
    }();
    static constexpr auto listsBySize = [] {
        std::array<uint8_t, 129> lists{};
        for (unsigned units = 1, list = 0; units <= 128; ++units) {
            if (units > unitsIn[list]) ++list;
            lists[units] = uint8_t(list);
        }
        return lists;
    }();
    static unsigned listOf(unsigned units) { return listsBySize[units]; }

    void insertFree(void* block, unsigned list) {
        auto* free = static_cast<FreeBlock*>(block);
        free->mark = freeMark;
        free->next = m_lists[list];
        free->units = unitsIn[list];
        m_lists[list] = offsetOf(block);
        ++m_freeBlocks[list];
    }
    void* removeFree(unsigned list) {
        auto* free = at<FreeBlock>(m_lists[list]);
        m_lists[list] = free->next;
        --m_freeBlocks[list];
        return free;
    }
    void insertFreeUnits(uint8_t* block, unsigned units);
    void* cutLarger(unsigned list);
    void* allocateRarely(unsigned list);
    void gatherFreeBlocks();

    uint8_t* m_base = nullptr;
    Offset m_text = 0, m_unitsStart = 0, m_low = 0, m_high = 0;
    std::array<Offset, listCount> m_lists{};
    std::array<uint32_t, listCount> m_freeBlocks{};
    uint32_t m_gatherCount = 0;
    unsigned m_gatherings = 0;
    uint32_t m_size = 0;
    Gathering m_gathering;

    struct Free {
        void operator()(uint8_t* p) const;
    };
    std::unique_ptr<uint8_t, Free> m_memory;
};

}  // namespace quarvel
