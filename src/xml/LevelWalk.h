#pragma once

#include <vector>

#include "xml/TreeNode.h"

namespace quarvel {

// Visits an element and all in it, level by level. Nothing may be moved or removed meanwhile.
class LevelWalk {
public:
    explicit LevelWalk(TreeNode& start) : m_start(&start) {}

    // The next element, or null behind the last.
    TreeNode* next() {
        if (!m_begun) {
            m_begun = true;
            return m_current = m_start;
        }
        if (!m_current) return nullptr;
        if (m_current->getFirstChild() && !m_skipChildren) m_parents.push_back(m_current);
        m_skipChildren = false;
        if (m_current != m_start && m_current->getNextSibling()) return m_current = m_current->getNextSibling();
        if (m_next == m_parents.size()) return m_current = nullptr;
        m_current = m_parents[m_next++]->getFirstChild();
        if (m_next > 1000 && m_next > m_parents.size() / 2) {
            m_parents.erase(m_parents.begin(), m_parents.begin() + long(m_next));
            m_next = 0;
        }
        return m_current;
    }
    // Leaves out what is in the current element.
    void skipChildren() { m_skipChildren = true; }

    bool isAt(const TreeNode* start, const TreeNode* current) const { return m_start == start && m_current == current; }

private:
    TreeNode* m_start;
    TreeNode* m_current = nullptr;
    std::vector<TreeNode*> m_parents;  // whose children are still to be visited, from m_next on
    size_t m_next = 0;
    bool m_begun = false;
    bool m_skipChildren = false;
};

}  // namespace quarvel
