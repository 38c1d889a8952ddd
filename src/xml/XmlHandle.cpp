#include "xml/XmlHandle.h"

#include <functional>

#include "xml/TreeNode.h"

namespace quarvel {

XmlHandle::Access::Access(const XmlHandle& handle) : m_node(handle.m_node) {
    for (;;) {
        handle.m_lock->enterCriticalSection();
        Ref<XmlLock> successor = handle.m_lock->m_successor;
        if (!successor) break;
        handle.m_lock->leaveCriticalSection();
        handle.m_lock = std::move(successor);
    }
    m_lock = handle.m_lock;
}

XmlHandle::Access::~Access() {
    m_node->document().heapSize.update();
    m_lock->leaveCriticalSection();
}

size_t XmlHandle::documentSize() const {
    Access access(*this);
    return m_node->document().heapSize.tellTo(m_node);
}

XmlHandle::PairAccess::PairAccess(const XmlHandle& a, const XmlHandle& b) : first(*a.m_node), second(*b.m_node) {
    for (;;) {
        XmlLock *low = a.m_lock.get(), *high = b.m_lock.get();
        if (std::less<>()(high, low)) std::swap(low, high);
        low->enterCriticalSection();
        high->enterCriticalSection();
        Ref<XmlLock> afterA = a.m_lock->m_successor, afterB = b.m_lock->m_successor;
        if (!afterA && !afterB) break;
        high->leaveCriticalSection();
        low->leaveCriticalSection();
        if (afterA) a.m_lock = std::move(afterA);
        if (afterB) b.m_lock = std::move(afterB);
    }
    m_firstLock = a.m_lock;
    m_secondLock = b.m_lock;
}

XmlHandle::PairAccess::~PairAccess() {
    m_firstLock->leaveCriticalSection();
    m_secondLock->leaveCriticalSection();
}

void XmlHandle::PairAccess::unite() {
    XmlLock *winner = m_firstLock.get(), *follower = m_secondLock.get();
    if (winner == follower || winner->m_successor || follower->m_successor) return;
    if (winner->m_rank < follower->m_rank) std::swap(winner, follower);
    winner->m_rank = std::max(winner->m_rank, follower->m_rank + 1);
    follower->m_successor = Ref<XmlLock>(winner);
}

XmlHandle::XmlHandle(std::unique_ptr<TreeInfo> document)
    : m_lock(makeRef<XmlLock>()), m_node(&document.release()->root()) {
    m_node->incTreeRefCount();
}

XmlHandle::XmlHandle(const XmlHandle& other, TreeNode& node) : m_lock(other.m_lock), m_node(&node) {
    node.incTreeRefCount();
}

XmlHandle::XmlHandle(const XmlHandle& other) : m_node(other.m_node) {
    Access access(other);
    m_lock = other.m_lock;
    m_node->incTreeRefCount();
}

XmlHandle::XmlHandle(XmlHandle&& other) noexcept
    : m_lock(std::move(other.m_lock)), m_node(std::exchange(other.m_node, nullptr)) {}

XmlHandle& XmlHandle::operator=(XmlHandle other) noexcept {
    std::swap(m_lock, other.m_lock);
    std::swap(m_node, other.m_node);
    return *this;
}

XmlHandle::~XmlHandle() {
    if (!m_node) return;
    std::unique_ptr<TreeInfo> unused;  // freed when the lock is left: nothing else can reach it
    Access access(*this);
    m_node->document().heapSize.forget(m_node);
    m_node->decTreeRefCount();
    if (m_node->getDocumentRefCount() == 0) unused.reset(&m_node->document());
}

}  // namespace quarvel
