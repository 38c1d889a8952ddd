#pragma once

#include <memory>

#include "core/Ref.h"

namespace quarvel {

class TreeInfo;
class TreeNode;

// The lock of a document. A part that is cut out of a document keeps its lock; when parts of two documents meet, one of
// their locks becomes the other's follower for good. So whoever holds the lock that a handle leads to can be sure of
// the element, however it was moved in the meantime.
class XmlLock final : public RefCountedObject {
private:
    friend class XmlHandle;

    Ref<XmlLock> m_successor;  // read and set while the lock is held
    int m_rank = 0;            // how long a chain of followers may be
};

// A place on an element, which keeps the element and its document alive.
//
// A handle is used by one thread at a time: the object that has it sees to that with its own lock, which it takes
// first. Two objects, and two documents, are locked in the order of their addresses.
class XmlHandle {
public:
    // Holds the document's lock. Handles may be made, moved and dropped meanwhile.
    class Access {
    public:
        explicit Access(const XmlHandle& handle);
        ~Access();
        Access(const Access&) = delete;
        Access& operator=(const Access&) = delete;
        TreeNode& operator*() const { return *m_node; }

    private:
        Ref<XmlLock> m_lock;
        TreeNode* m_node;
    };

    // Holds the locks of two documents, which may be one.
    class PairAccess {
    public:
        PairAccess(const XmlHandle& first, const XmlHandle& second);
        ~PairAccess();
        PairAccess(const PairAccess&) = delete;
        PairAccess& operator=(const PairAccess&) = delete;
        // To be called before elements go from one document to the other.
        void unite();

        TreeNode& first;
        TreeNode& second;

    private:
        Ref<XmlLock> m_firstLock, m_secondLock;
    };

    // On the root of a document, which is its handles' from now on.
    explicit XmlHandle(std::unique_ptr<TreeInfo> document);
    // On another element of the same document, whose lock is held.
    XmlHandle(const XmlHandle& other, TreeNode& node);
    XmlHandle(const XmlHandle& other);
    XmlHandle(XmlHandle&& other) noexcept;
    XmlHandle& operator=(XmlHandle other) noexcept;
    ~XmlHandle();

    // Of the document; 0 where another handle tells it.
    size_t documentSize() const;

private:
    mutable Ref<XmlLock> m_lock;
    TreeNode* m_node;
};

}  // namespace quarvel
