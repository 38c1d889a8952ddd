#include "compress/PpmdHeap.h"

#include <cstdlib>
#include <cstring>

namespace quarvel {

void PpmdHeap::Free::operator()(uint8_t* p) const { std::free(p); }

bool PpmdHeap::allocate(size_t size) {
    // Pages that the model never reaches are never touched, so a large heap costs a short stream nothing. The unit
    // beyond the end keeps a look at a block's neighbour inside the memory.
    release();
    m_memory.reset(static_cast<uint8_t*>(std::calloc(textStart + size + unitSize, 1)));
    m_base = m_memory.get();
    m_size = uint32_t(size);
    return bool(m_memory);
}

void PpmdHeap::release() {
    m_memory.reset();
    m_base = nullptr;
}

void PpmdHeap::clear() {
    m_lists.fill(0);
    m_freeBlocks.fill(0);
    m_text = textStart;
    m_high = textStart + m_size;
    m_low = m_unitsStart = m_high - m_size / 8 / unitSize * 7 * unitSize;
    m_gatherCount = 0;
    m_gatherings = 0;
}

// Puts free units into the lists: as one block when a list has that size, else as two.
void PpmdHeap::insertFreeUnits(uint8_t* block, unsigned units) {
    unsigned list = listOf(units);
    if (unitsIn[list] != units) {
        unsigned first = unitsIn[--list];
        insertFree(block + first * unitSize, listOf(units - first));
    }
    insertFree(block, list);
}

// From the first larger free block; the rest goes back into the lists.
void* PpmdHeap::cutLarger(unsigned list) {
    for (unsigned larger = list + 1; larger < listCount; ++larger) {
        if (!m_lists[larger]) continue;
        auto* block = static_cast<uint8_t*>(removeFree(larger));
        insertFreeUnits(block + unitsIn[list] * unitSize, unitsIn[larger] - unitsIn[list]);
        return block;
    }
    return nullptr;
}

void* PpmdHeap::allocateRarely(unsigned list) {
    if (m_gathering == Gathering::steady && m_gatherCount == 0) {
        gatherFreeBlocks();
        if (m_lists[list]) return removeFree(list);
    }
    if (void* block = cutLarger(list)) return block;
    if (m_gathering == Gathering::rarer && m_gatherCount == 0) {
        gatherFreeBlocks();
        if (m_lists[list]) return removeFree(list);
        if (void* block = cutLarger(list)) return block;
    }
    --m_gatherCount;
    uint32_t bytes = unitsIn[list] * unitSize;
    return m_unitsStart - m_text > bytes ? at(m_unitsStart -= bytes) : nullptr;
}

// Joins free blocks that lie side by side and sorts them into the lists anew.
void PpmdHeap::gatherFreeBlocks() {
    m_gatherCount = 1u << (13 + (m_gathering == Gathering::rarer ? std::min(m_gatherings++, 18u) : 0));
    m_freeBlocks.fill(0);

    // The gap between the two ends of the units area is no free block. Above the area stands the order-0 context.
    if (m_low != m_high) at<FreeBlock>(m_low)->mark = 0;

    Offset first = 0;
    FreeBlock* last = nullptr;
    for (Offset& list : m_lists) {
        Offset next = list;
        list = 0;
        while (next) {
            auto* block = at<FreeBlock>(next);
            Offset here = next;
            next = block->next;
            if (block->units == 0) continue;  // joined to the one before it
            (last ? last->next : first) = here;
            last = block;
            for (auto* after = block + block->units; after->mark == freeMark; after = block + block->units) {
                block->units += after->units;
                after->units = 0;
            }
        }
    }
    if (last) last->next = 0;

    while (first) {
        auto* block = at<FreeBlock>(first);
        first = block->next;
        uint32_t units = block->units;
        if (units == 0) continue;
        for (; units > 128; units -= 128, block += 128) insertFree(block, listCount - 1);
        insertFreeUnits(reinterpret_cast<uint8_t*>(block), units);
    }
}

void* PpmdHeap::growByOne(void* block, unsigned units) {
    unsigned list = listOf(units);
    if (list == listOf(units + 1)) return block;
    void* larger = allocateUnits(units + 1);
    if (!larger) return nullptr;
    std::memcpy(larger, block, units * unitSize);
    insertFree(block, list);
    return larger;
}

void* PpmdHeap::shrink(void* block, unsigned oldUnits, unsigned newUnits) {
    unsigned oldList = listOf(oldUnits), newList = listOf(newUnits);
    if (oldList == newList) return block;
    if (m_lists[newList]) {
        void* smaller = removeFree(newList);
        std::memcpy(smaller, block, newUnits * unitSize);
        insertFree(block, oldList);
        return smaller;
    }
    insertFreeUnits(static_cast<uint8_t*>(block) + unitsIn[newList] * unitSize, unitsIn[oldList] - unitsIn[newList]);
    return block;
}

// The text gets the unit when it borders on it.
void PpmdHeap::freeLowestUnit(void* unit) {
    if (offsetOf(unit) == m_unitsStart)
        m_unitsStart += unitSize;
    else
        insertFree(unit, 0);
}

// Moves a block near the text to a free place further up.
void* PpmdHeap::moveUp(void* block, unsigned units) {
    unsigned list = listOf(units);
    Offset offset = offsetOf(block);
    if (offset > m_unitsStart + 16 * 1024 || offset > m_lists[list]) return block;
    void* higher = removeFree(list);
    std::memcpy(higher, block, units * unitSize);
    if (offset == m_unitsStart)
        m_unitsStart += unitsIn[list] * unitSize;
    else
        insertFree(block, list);
    return higher;
}

void PpmdHeap::expandText() {
    std::array<uint32_t, listCount> taken{};
    if (m_low != m_high) at<FreeBlock>(m_low)->mark = 0;

    auto* block = at<FreeBlock>(m_unitsStart);
    for (; block->mark == freeMark; block += block->units) {
        block->mark = 0;
        ++taken[listOf(block->units)];
    }
    m_unitsStart = offsetOf(block);

    for (unsigned list = 0; list < listCount; ++list) {
        Offset previous = 0;
        for (Offset next = m_lists[list]; taken[list] != 0 && next;) {
            auto* free = at<FreeBlock>(next);
            next = free->next;
            if (free->mark == 0) {
                (previous ? at<FreeBlock>(previous)->next : m_lists[list]) = next;
                --m_freeBlocks[list];
                --taken[list];
            } else {
                previous = offsetOf(free);
            }
        }
    }
}

uint32_t PpmdHeap::usedBytes() const {
    uint32_t freeUnits = 0;
    for (unsigned list = 0; list < listCount; ++list) freeUnits += m_freeBlocks[list] * unitsIn[list];
    return m_size - (m_high - m_low) - (m_unitsStart - m_text) - freeUnits * unitSize;
}

}  // namespace quarvel
