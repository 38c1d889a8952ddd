#pragma once

#include <cstdint>
#include <memory>

namespace quarvel {

class TreeNode;

// The children of an element, which owns them. Adding and removing is cheap at both ends.
//
// A child's slot is its place in memory here. It stays the same while others come and go at the ends, which makes it a
// good guess at where a child is.
class ChildList {
public:
    size_t size() const { return m_size; }
    bool empty() const { return m_size == 0; }
    TreeNode*& operator[](size_t index) { return m_slots[m_first + index]; }
    TreeNode* operator[](size_t index) const { return m_slots[m_first + index]; }
    TreeNode** begin() { return m_slots.get() + m_first; }
    TreeNode** end() { return begin() + m_size; }
    TreeNode* front() const { return m_slots[m_first]; }
    TreeNode* back() const { return m_slots[m_first + m_size - 1]; }

    void insert(size_t index, TreeNode* child);
    void erase(size_t index);
    void truncate(size_t size) { m_size = uint32_t(size); }

    uint32_t slotOf(size_t index) const { return uint32_t(m_first + index); }
    // Whether the child is in that slot.
    bool isAt(uint32_t slot, const TreeNode* child) const {
        return slot >= m_first && slot - m_first < m_size && m_slots[slot] == child;
    }
    size_t indexOfSlot(uint32_t slot) const { return slot - m_first; }

private:
    void makeRoom(bool inFront);

    std::unique_ptr<TreeNode*[]> m_slots;
    uint32_t m_first = 0;
    uint32_t m_size = 0;
    uint32_t m_capacity = 0;
};

}  // namespace quarvel
