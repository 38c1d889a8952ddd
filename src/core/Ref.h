#pragma once

#include <atomic>
#include <cstddef>
#include <type_traits>
#include <utility>

#include "core/Lock.h"

namespace quarvel {

template <class T>
class Ref;
class _qvWeakPtr;

// The base of objects that several owners share. An object is born with one reference, which its
// creator owns (see makeRef), and deletes itself when the last one is released.
class RefCountedObject : public QuarvelCritSec {
public:
    void incRefCount() const { m_count.fetch_add(1, std::memory_order_relaxed); }
    int decRefCount() const;
    int getRefCount() const { return m_count.load(std::memory_order_relaxed); }

    // The object's weak pointer, made at the first call.
    Ref<_qvWeakPtr> weakPtr() const;

protected:
    RefCountedObject() = default;
    virtual ~RefCountedObject() = default;

private:
    friend class _qvWeakPtr;
    bool incRefCountUnlessZero() const;

    mutable std::atomic<int> m_count{1};
    mutable std::atomic<_qvWeakPtr*> m_weak{nullptr};
};

// A counted reference to a shared object, or to none.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    // Shares the object: takes a reference of its own.
    explicit Ref(T* object) : m_object(object) {
        if (m_object) m_object->incRefCount();
    }
    explicit Ref(T& object) : Ref(&object) {}
    // Takes over a reference that the caller owns.
    static Ref adopt(T* object) {
        Ref ref;
        ref.m_object = object;
        return ref;
    }

    Ref(const Ref& other) : Ref(other.m_object) {}
    Ref(Ref&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> Ref(Ref<U> other) : m_object(other.release()) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~Ref() {
        if (m_object) m_object->decRefCount();
    }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    bool operator==(const Ref& other) const { return m_object == other.m_object; }

    // Hands the reference over to the caller.
    T* release() { return std::exchange(m_object, nullptr); }

private:
    T* m_object = nullptr;
};

template <class T, class... Args>
Ref<T> makeRef(Args&&... args) {
    return Ref<T>::adopt(new T(std::forward<Args>(args)...));
}

// Finds an object as long as it lives, without keeping it alive. The object clears its weak pointer
// before any of its destructors runs.
class _qvWeakPtr final : public RefCountedObject {
public:
    // A counted reference, or none once the object's last reference was released.
    Ref<RefCountedObject> lockPointer() const;

private:
    friend class RefCountedObject;
    explicit _qvWeakPtr(const RefCountedObject* target) : m_target(target) {}

    const RefCountedObject* m_target;
};

}  // namespace quarvel
