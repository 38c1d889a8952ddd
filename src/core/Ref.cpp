#include "core/Ref.h"

namespace quarvel {

int RefCountedObject::decRefCount() const {
    int left = m_count.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (left > 0) return left;
    if (_qvWeakPtr* weak = m_weak.load(std::memory_order_acquire)) {
        {
            CritSecExitor lock(weak);
            weak->m_target = nullptr;
        }
        weak->decRefCount();
    }
    delete this;
    return 0;
}

bool RefCountedObject::incRefCountUnlessZero() const {
    int count = m_count.load(std::memory_order_relaxed);
    while (count > 0) {
        if (m_count.compare_exchange_weak(count, count + 1, std::memory_order_acq_rel)) return true;
    }
    return false;
}

Ref<_qvWeakPtr> RefCountedObject::weakPtr() const {
    _qvWeakPtr* weak = m_weak.load(std::memory_order_acquire);
    if (!weak) {
        auto* made = new _qvWeakPtr(this);
        if (m_weak.compare_exchange_strong(weak, made, std::memory_order_acq_rel))
            weak = made;
        else
            made->decRefCount();
    }
    return Ref<_qvWeakPtr>(weak);
}

Ref<RefCountedObject> _qvWeakPtr::lockPointer() const {
    CritSecExitor lock(*this);
    if (!m_target || !m_target->incRefCountUnlessZero()) return nullptr;
    return Ref<RefCountedObject>::adopt(const_cast<RefCountedObject*>(m_target));
}

}  // namespace quarvel
