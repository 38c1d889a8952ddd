/*
 * Keeps child pointers in one block with free slots at either end, so that an insertion or removal
 * moves only the shorter side. insert has makeRoom provide a slot on that side first.
 */
#include "xml/ChildList.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace quarvel {

// Makes a free slot before the first child or behind the last. Where half of the memory is free at the other end, the
// children move there.
void ChildList::makeRoom(bool inFront) {
    uint32_t back = m_capacity - m_first - m_size;
    if (inFront ? m_first : back) return;
    uint32_t free = m_capacity - m_size;
    if (free * 2 >= m_capacity && free > 1) {
        // Three quarters of the free slots go to the side that ran out: with 8 slots and 4
        // children, 3 are then free there and 1 at the other end.
        uint32_t first = inFront ? free - free / 4 : free / 4;
        std::memmove(m_slots.get() + first, begin(), m_size * sizeof(TreeNode*));
        m_first = first;
        return;
    }
    if (m_capacity > INT32_MAX / 2) throw std::bad_alloc();
    uint32_t grown = m_capacity < 2 ? m_capacity + 1 : m_capacity + m_capacity / 2 + 1;
    std::unique_ptr<TreeNode*[]> slots(new TreeNode*[grown]);
    // All new slots go to the full side. Capacity runs 0, 1, 2, 4, 7, 11.
    uint32_t first = inFront ? grown - m_capacity + m_first : m_first;
    std::copy(begin(), end(), slots.get() + first);
    m_slots = std::move(slots);
    m_first = first;
    m_capacity = grown;
}

void ChildList::insert(size_t index, TreeNode* child) {
    bool inFront = index < m_size / 2;
    makeRoom(inFront);
    if (inFront) {
        std::copy(begin(), begin() + index, begin() - 1);
        --m_first;
    } else {
        std::copy_backward(begin() + index, end(), end() + 1);
    }
    ++m_size;
    (*this)[index] = child;
}

void ChildList::erase(size_t index) {
    if (index < m_size / 2) {
        std::copy_backward(begin(), begin() + index, begin() + index + 1);
        ++m_first;
    } else {
        std::copy(begin() + index + 1, end(), begin() + index);
    }
    --m_size;
}

}  // namespace quarvel
