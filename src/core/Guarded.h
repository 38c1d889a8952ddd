#pragma once

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace quarvel {

template <class T>
class Guarded;

// The settings that a task works with: those that its objects had when it was made. A class names them in keepSettings
// (ClsBase.h), and Guarded finds them on the task's thread. Nothing is copied unless the program sets others before the
// task has ended, and tasks that were made between two changes share a copy.
//
// What a task changes there (an IV that it made up) is in the object, too: a function that is given to change or learn
// may run twice, and moves nothing out of its captures. What tasks find for each other (an access token) is no
// setting, and is not kept.
class KeptSettings {
public:
    template <class... T>
    KeptSettings& keep(const Guarded<T>&... settings) {
        (m_all.emplace_back(&settings, settings.keep()), ...);
        return *this;
    }
    // What the task alone has there.
    template <class T>
    KeptSettings& keepAs(const Guarded<T>& setting, T value) {
        using Kept = typename Guarded<T>::Kept;
        m_all.emplace_back(&setting, std::make_shared<Kept>(Kept{std::make_unique<T>(std::move(value))}));
        return *this;
    }
    void clear() { m_all.clear(); }

    // While it is there, its thread works with them.
    class Use {
    public:
        explicit Use(const KeptSettings& settings) : m_outer(std::exchange(s_inUse, &settings)) {}
        ~Use() { s_inUse = m_outer; }
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;

    private:
        const KeptSettings* const m_outer;
    };

private:
    template <class T>
    friend class Guarded;
    static void* find(const void* settings) {
        if (s_inUse) [[unlikely]]
            for (auto& [of, kept] : s_inUse->m_all)
                if (of == settings) return kept.get();
        return nullptr;
    }

    std::vector<std::pair<const void*, std::shared_ptr<void>>> m_all;
    static inline thread_local const KeptSettings* s_inUse = nullptr;
};

// The settings of an object that works: a plain struct under a lock of its own, held for the copy alone, so that
// nobody who reads or sets one waits for the work. A method takes one snapshot at its start.
template <class T>
class Guarded {
public:
    Guarded() = default;
    explicit Guarded(T value) : m_value(std::move(value)) {}

    T snapshot() const {
        std::lock_guard lock(m_lock);
        return value();
    }
    // One field, without a copy of all: read([&](auto& settings) { out = settings.name; }).
    template <class Read>
    auto read(Read read) const {
        std::lock_guard lock(m_lock);
        return read(value());
    }
    template <class Change>
    auto change(Change change) {
        std::lock_guard lock(m_lock);
        Kept* const own = ofTask();
        if (m_kept && m_kept.get() != own) leaveKept();
        if (own && own->value) {
            change(m_value);
            return change(*own->value);
        }
        return change(m_value);
    }
    // For what a method learns of a server, say: all tasks have it, whenever they were made.
    template <class Change>
    auto learn(Change change) {
        std::lock_guard lock(m_lock);
        for (auto& left : m_left)
            if (const auto kept = left.lock()) change(*kept->value);
        return change(m_value);
    }

private:
    friend class KeptSettings;
    struct Kept {
        std::unique_ptr<T> value;  // none: the object still has it
        std::unique_ptr<T> (*copy)(const T&) = [](const T& value) { return std::make_unique<T>(value); };
    };

    std::shared_ptr<Kept> keep() const {
        std::lock_guard lock(m_lock);
        if (!m_kept) m_kept = std::make_shared<Kept>();
        return m_kept;
    }
    // The tasks that have the value now keep it.
    void leaveKept() {
        if (m_kept.use_count() > 1) {
            m_kept->value = m_kept->copy(m_value);
            if (m_left.size() == m_left.capacity()) {
                std::erase_if(m_left, [](auto& left) { return left.expired(); });
                m_left.reserve(2 * m_left.size() + 1);
            }
            m_left.push_back(m_kept);
        }
        m_kept.reset();
    }
    Kept* ofTask() const { return static_cast<Kept*>(KeptSettings::find(this)); }
    const T& value() const {
        Kept* const own = ofTask();
        return own && own->value ? *own->value : m_value;
    }

    mutable std::mutex m_lock;
    mutable std::shared_ptr<Kept> m_kept;     // for the tasks that were made since the last change
    std::vector<std::weak_ptr<Kept>> m_left;  // for those before
    T m_value;
};

// A single setting, which reads and is set like a plain value.
template <class T>
class Setting : public Guarded<T> {
public:
    using Guarded<T>::Guarded;
    operator T() const { return this->snapshot(); }
    void operator=(const T& value) {
        this->change([&](T& own) { own = value; });
    }
};

}  // namespace quarvel
